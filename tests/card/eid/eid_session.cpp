#include "tests/card/eid/eid_session.h"

#include "tests/card/block_padding.h"
#include "tests/card/card_crypto.h"
#include "tests/card/eid/eid_status.h"

using namespace eid_status;

namespace {

constexpr size_t kBlock = 8;
constexpr uint8_t kPlainClass = 0xB0;

// The second byte of the block from which a session key is derived.
constexpr uint8_t kForMacs = 0x01;
constexpr uint8_t kForEncryption = 0x02;

Bytes cbcMac(const Bytes& key, const Bytes& data, const Bytes& iv = {})
{
    const Bytes enciphered = tripleDesEncrypt(key, pad(data, kBlock), iv);
    return tail(enciphered, enciphered.size() - kBlock);
}

Bytes deriveKey(const Bytes& staticKey, uint8_t purpose, const Bytes& cardChallenge)
{
    return tripleDesEncrypt(staticKey, Bytes{0x01, purpose} + slice(cardChallenge, 0, 2) + Bytes(12));
}

Bytes takeMac(Bytes& data)
{
    demand(data.size() >= kBlock, kNotAllowed);
    const Bytes mac = tail(data, data.size() - kBlock);
    data.resize(data.size() - kBlock);
    return mac;
}

} // namespace

EidSession::EidSession(const Bytes& staticKey, const Bytes& hostChallenge, const Bytes& cardChallenge)
    : m_encryptionKey(deriveKey(staticKey, kForEncryption, cardChallenge)),
      m_macKey(deriveKey(staticKey, kForMacs, cardChallenge)),
      m_greeting(cardChallenge + cbcMac(m_encryptionKey, hostChallenge + cardChallenge)),
      m_hostCryptogram(cbcMac(m_encryptionKey, cardChallenge + hostChallenge)), m_chain(m_hostCryptogram)
{}

void EidSession::authenticate(const CardCommand& command)
{
    CardCommand plain = command;
    const Bytes mac = takeMac(plain.data);
    demand(m_level == 0 && plain.data == m_hostCryptogram, kNotAllowed);
    checkMac(plain, mac);
    m_level = command.p1;
}

Bytes EidSession::nextMac(const Bytes& data) { return m_chain = cbcMac(m_macKey, data, m_chain); }

/// The MAC covers the command as it was before the host protected it.
void EidSession::checkMac(const CardCommand& plain, const Bytes& mac)
{
    const Bytes header{kPlainClass, plain.ins, plain.p1, plain.p2, static_cast<uint8_t>(plain.data.size())};
    demand(nextMac(header + plain.data) == mac, kNotAllowed);
}

void EidSession::unwrap(CardCommand& command)
{
    demand(m_level & (kCommandMac | kCommandEncryption), kNotAllowed);
    const Bytes mac = m_level & kCommandMac ? takeMac(command.data) : Bytes{};
    if (m_level & kCommandEncryption) {
        demand(command.data.size() % kBlock == 0, kNotAllowed);
        command.data = unpad(tripleDesDecrypt(m_encryptionKey, command.data), kNotAllowed);
    }
    if (m_level & kCommandMac)
        checkMac(command, mac);
}

Bytes EidSession::wrap(const Bytes& data, bool spoilMac)
{
    if (data.empty())
        return data;
    Bytes wrapped = m_level & kAnswerEncryption ? tripleDesEncrypt(m_encryptionKey, pad(data, kBlock)) : data;
    if (m_level & kAnswerMac) {
        wrapped += nextMac(data);
        wrapped.back() ^= spoilMac;
    }
    return wrapped;
}
