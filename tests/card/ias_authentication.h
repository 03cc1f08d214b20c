/// How host and IAS card prove themselves to each other, and the session that comes of it.
#pragma once

#include "tests/card/ias_access.h"
#include "tests/card/ias_profile.h"
#include "tests/card/ias_session.h"
#include "tests/card/test_keys.h"

#include <map>
#include <memory>

class IasAuthentication
{
public:
    IasAuthentication(IasAccess& access, CardRandom& random, const IasProfile& profile);

    // Commands.
    CardAnswer getChallenge(const CardCommand& command);
    CardAnswer authenticate(const CardCommand& command);
    CardAnswer verifyTerminal(const CardCommand& command);
    CardAnswer agreeOnKeys(const CardCommand& command);

    // Key objects, encoded.
    void writeKeySet(const Bytes& object);
    void writeAdministratorKey(const Bytes& object);

    Bytes certificate() const;

    /// Null without secure messaging. Shared, because an answer is protected by the session of its command.
    const std::shared_ptr<IasSession>& session() const { return m_session; }
    void endSession();
    void forgetSteps();

    /// The encryption key, then the MAC key.
    std::map<uint8_t, Bytes> keySets;
    Bytes administratorKey = test_keys::administrator();

private:
    CardAnswer authenticateAdministrator(const Bytes& response);
    CardAnswer authenticateMutually(uint8_t keySet, const Bytes& data);
    Bytes takeChallenge();
    void beginSession(const Bytes& agreed, size_t keySize, uint8_t keySet);

    IasAccess& m_access;
    CardRandom& m_random;
    const Bytes m_serial;
    Bytes m_challenge;
    Bytes m_terminalPoint;
    std::shared_ptr<IasSession> m_session;
};
