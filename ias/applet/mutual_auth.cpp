#include "ias/applet/mutual_auth.h"

#include "common/random_source.h"

#include <algorithm>
#include <functional>

bool c_ias_mutual_auth::make_proof(const uint8_t (&challenge)[kIasChallengeLength],
                                   const uint8_t (&serial)[kCplcSerialLength], uint8_t (&proof)[kProofLength])
{
    static_assert(sizeof m_shares + kIasMacLength == kProofLength);
    memcpy(m_shares.to.challenge, challenge, sizeof challenge);
    memcpy(m_shares.to.serial, serial, sizeof serial);
    return FillRandom(&m_shares.from, sizeof m_shares.from) && FillRandom(m_shares.key, sizeof m_shares.key) &&
           aes_cbc(SYM_DIR_ENCRYPT, m_keys.encryption, nullptr, &m_shares, sizeof m_shares, proof) &&
           aes_mac(m_keys.mac, {{proof, sizeof m_shares}}, proof + sizeof m_shares);
}

bool c_ias_mutual_auth::begin_session(const CBuffer& proof, c_ias_aes_provider& provider, unsigned long epoch)
{
    const uint8_t* cryptogram = proof.GetData();
    uint8_t mac[kIasMacLength];
    s_shares theirs;
    CScopedWipe wipe(theirs);
    if (proof.GetLength() != kProofLength || !aes_mac(m_keys.mac, {{cryptogram, sizeof theirs}}, mac) ||
        !is_same_secret(mac, cryptogram + sizeof theirs, sizeof mac) ||
        !aes_cbc(SYM_DIR_DECRYPT, m_keys.encryption, nullptr, cryptogram, sizeof theirs, &theirs) ||
        !is_same_secret(&theirs.from, &m_shares.to, sizeof theirs.from) ||
        !is_same_secret(&theirs.to, &m_shares.from, sizeof theirs.to))
        return false;
    std::transform(theirs.key, std::end(theirs.key), m_shares.key, theirs.key, std::bit_xor<>());
    return provider.begin_session(theirs.key, sizeof theirs.key, m_keys.encryption.size(), epoch);
}
