/// The host's side of the mutual authentication with static keys: both show that they know the keys, and agree on those
/// of a session.
#pragma once

#include "ias/records/card_data.h"
#include "ias/transport/aes_provider.h"

constexpr size_t kIasChallengeLength = 8;

class c_ias_mutual_auth
{
public:
    static constexpr size_t kProofLength = 72;

    explicit c_ias_mutual_auth(const s_ias_aes_keys& keys) : m_keys(keys) {}
    ~c_ias_mutual_auth() { SecureWipe(&m_shares, sizeof m_shares); }

    c_ias_mutual_auth(const c_ias_mutual_auth&) = delete;
    c_ias_mutual_auth& operator=(const c_ias_mutual_auth&) = delete;

    /// What the host answers to the card's challenge. False when there are no random numbers.
    bool make_proof(const uint8_t (&challenge)[kIasChallengeLength], const uint8_t (&serial)[kCplcSerialLength],
                    uint8_t (&proof)[kProofLength]);

    /// Checks the card's proof, and begins the session that both have agreed on.
    bool begin_session(const CBuffer& proof, c_ias_aes_provider& provider, unsigned long epoch);

private:
    struct s_party
    {
        uint8_t challenge[kIasChallengeLength];
        uint8_t serial[kCplcSerialLength];
    };
    struct s_shares
    {
        s_party from;
        s_party to;
        uint8_t key[32];
    };

    const s_ias_aes_keys& m_keys;
    s_shares m_shares = {}; // as the host has sent them
};
