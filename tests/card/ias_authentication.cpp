#include "tests/card/ias_authentication.h"

#include "tests/card/card_tlv.h"
#include "tests/card/cv_certificate.h"

namespace {

constexpr uint16_t kRefused = 0x6300;

constexpr size_t kChallengeSize = 8;
constexpr size_t kSharesSize = 64; // two challenges, two serial numbers, 32 bytes for the session's keys
constexpr size_t kMacSize = 8;

Bytes exclusiveOr(Bytes first, const Bytes& second)
{
    for (size_t i = 0; i < first.size(); ++i)
        first[i] ^= second[i];
    return first;
}

} // namespace

IasAuthentication::IasAuthentication(IasAccess& access, CardRandom& random, const IasProfile& profile)
    : m_access(access), m_random(random), m_serial(profile.serial)
{
    const Bytes keys = test_keys::encryption() + test_keys::mac();
    keySets = {{1, profile.wrongKey1 ? Bytes(keys.size(), 0xEE) : keys}, {2, keys}, {3, keys}};
}

void IasAuthentication::forgetSteps()
{
    m_challenge.clear();
    m_terminalPoint.clear();
}

void IasAuthentication::endSession()
{
    m_session.reset();
    m_access.session = false;
    m_access.sessionKeySet = 0;
}

void IasAuthentication::beginSession(const Bytes& agreed, size_t keySize, uint8_t keySet)
{
    m_session = std::make_shared<IasSession>(agreed, keySize);
    m_access.session = true;
    m_access.sessionKeySet = keySet;
}

/// It serves for one try.
Bytes IasAuthentication::takeChallenge()
{
    demand(!m_challenge.empty(), 0x6985);
    return std::exchange(m_challenge, {});
}

CardAnswer IasAuthentication::getChallenge(const CardCommand& command)
{
    demand(command.p1 == 0 && command.p2 <= 1, 0x6A86);
    const Bytes random = m_random.draw(kChallengeSize);
    if (command.p2 == 0)
        m_challenge = random;
    return random;
}

CardAnswer IasAuthentication::authenticate(const CardCommand& command)
{
    if (command.p1p2() == 0) {
        demand(m_access.session, kRefused);
        return {};
    }
    if (command.p2 == kAdministratorKey) {
        demand(command.p1 == 0x00 || command.p1 == 0xFF, 0x6A86);
        if (command.p1 == 0x00)
            return authenticateAdministrator(command.data);
        m_access.administrator = false;
        return {};
    }
    demand(command.p1 == 0 && keySets.count(command.p2) > 0, 0x6A86);
    return authenticateMutually(command.p2, command.data);
}

/// Without a response it asks for the state.
CardAnswer IasAuthentication::authenticateAdministrator(const Bytes& response)
{
    if (!response.empty()) {
        demand(response.size() == kChallengeSize, 0x6700);
        m_access.administrator = response == tripleDesEncrypt(administratorKey, takeChallenge());
    }
    demand(m_access.administrator, kRefused);
    return {};
}

CardAnswer IasAuthentication::authenticateMutually(uint8_t keySet, const Bytes& data)
{
    const Bytes& keys = keySets.at(keySet);
    const size_t keySize = keys.size() / 2;
    const Bytes encryptionKey = slice(keys, 0, keySize);
    const Bytes macKey = slice(keys, keySize, keySize);

    demand(data.size() == kSharesSize + kMacSize, 0x6700);
    const Bytes cardPart = takeChallenge() + m_serial;
    const Bytes cryptogram = slice(data, 0, kSharesSize);
    demand(aesMac(macKey, cryptogram) == slice(data, kSharesSize, kMacSize), kRefused);
    const Bytes shares = aesDecrypt(encryptionKey, {}, cryptogram);
    demand(slice(shares, 16, 16) == cardPart, kRefused);

    const Bytes hostPart = slice(shares, 0, 16);
    const Bytes hostShare = slice(shares, 32, 32);
    const Bytes cardShare = m_random.draw(32);
    const Bytes answer = aesEncrypt(encryptionKey, {}, cardPart + hostPart + cardShare);
    beginSession(exclusiveOr(hostShare, cardShare), keySize, keySet);
    return answer + aesMac(macKey, answer);
}

CardAnswer IasAuthentication::verifyTerminal(const CardCommand& command)
{
    CvCertificate certificate;
    demand(readCertificate(command.data, publicPoint(test_keys::kCurve, test_keys::root()), certificate), kRefused);
    m_terminalPoint = certificate.point;
    return {};
}

CardAnswer IasAuthentication::agreeOnKeys(const CardCommand& command)
{
    demand(command.p1p2() == 0, 0x6A86);
    const Bytes challenge = takeChallenge();
    demand(!m_terminalPoint.empty(), 0x6985);
    const Bytes hostPoint = valueAt(command.data, "7C/80");
    const Bytes signature = valueAt(command.data, "7C/9E");
    const Bytes secret = agreeOnKey(test_keys::kCurve, test_keys::card(), hostPoint);
    demand(!secret.empty() &&
               ecdsaVerify(test_keys::kCurve, m_terminalPoint, sha256(challenge + m_serial + hostPoint), signature),
           kRefused);

    const Bytes random = m_random.draw(16);
    beginSession(secret + random, 16, 0);
    return element("7C", element("81", random) + element("82", aesMac(m_session->macKey(), hostPoint)));
}

Bytes IasAuthentication::certificate() const
{
    return issueCertificate({m_serial, publicPoint(test_keys::kCurve, test_keys::card())}, test_keys::root());
}

void IasAuthentication::writeKeySet(const Bytes& object)
{
    demand(m_access.session && m_access.sessionKeySet == 2, 0x6982);
    c_ias_applet_key_aes given;
    uint8_t reference = 0;
    demand(given.decode(object.data(), object.size()) && given.get_byte(kObjectReference, &reference) &&
               given.has(kAesEncryptionKey) && given.has(kAesMacKey),
           0x6A80);
    demand(keySets.count(reference) > 0, 0x6A88);
    keySets[reference] = valueOf(given, kAesEncryptionKey) + valueOf(given, kAesMacKey);
}

void IasAuthentication::writeAdministratorKey(const Bytes& object)
{
    demand(m_access.administrator, 0x6982);
    c_ias_applet_key_ms_3des3 given;
    demand(given.decode(object.data(), object.size()) && given.has(kMs3Des3Key), 0x6A80);
    administratorKey = valueOf(given, kMs3Des3Key);
}
