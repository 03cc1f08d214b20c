/*
 * Derives two AES keys from an agreed secret, takes the protection off commands and puts it on
 * answers. unwrap() and wrap() share m_counter, which starts as sixteen zero bytes and grows at
 * the start of either call, so they must alternate as command and answer do, or the counter no
 * longer fits the host's. The counter goes in front of what is MACed and, encrypted, is the vector
 * for the data. A command's MAC is checked before anything is decrypted.
 */
#include "tests/card/ias_session.h"

#include "common/tlv/ber_codec.h"
#include "tests/card/block_padding.h"
#include "tests/card/card_crypto.h"
#include "tests/card/card_tlv.h"

namespace {

constexpr uint16_t kObjectMissing = 0x6987;
constexpr uint16_t kObjectWrong = 0x6988;

constexpr size_t kBlock = 16;
constexpr uint8_t kPadded = 0x01; // in front of the cryptogram in object 87

// Odd instructions carry elements, even ones plain data.
bool carriesElements(uint8_t ins) { return ins & 1; }

} // namespace

// A four-byte number after the secret keeps the two keys apart, 1 for encryption and 2 for the
// MAC. Of each 32-byte digest the first `size` bytes are used.
IasSession::IasSession(const Bytes& agreed, size_t size)
    : m_encryptionKey(slice(sha256(agreed + Bytes{0, 0, 0, 1}), 0, size)),
      m_macKey(slice(sha256(agreed + Bytes{0, 0, 0, 2}), 0, size))
{}

Bytes IasSession::vector() const { return aesEncrypt(m_encryptionKey, {}, m_counter); }

void IasSession::unwrap(CardCommand& command)
{
    increment(m_counter);
    Bytes cryptogram;
    Bytes le;
    Bytes mac;
    size_t covered = 0; // by the MAC
    CBerElement object;
    for (size_t position = 0; mac.empty(); position += object.size) {
        demand(ReadBerElement(command.data.data() + position, command.data.size() - position, &object), kObjectMissing);
        const Bytes value(object.value, object.value + object.length);
        switch (command.data[position]) {
        case 0x85:
        case 0x87:
            demand(command.data[position] == (carriesElements(command.ins) ? 0x85 : 0x87), kObjectWrong);
            cryptogram = value;
            break;
        case 0x97:
            le = value;
            break;
        case 0x8E:
            mac = value;
            covered = position;
            break;
        default:
            throw CardRefusal(kObjectWrong);
        }
    }

    // The header is padded to a block of its own. Without objects before the MAC nothing may
    // follow it, as a block of mere padding would change the MAC.
    Bytes signedPart = m_counter + pad({command.cla, command.ins, command.p1, command.p2}, kBlock);
    if (covered > 0)
        signedPart += pad(slice(command.data, 0, covered), kBlock);
    demand(mac == aesMac(m_macKey, signedPart), kObjectWrong);

    command.data.clear();
    if (!cryptogram.empty()) {
        if (!carriesElements(command.ins)) {
            demand(cryptogram[0] == kPadded, kObjectWrong);
            cryptogram.erase(cryptogram.begin());
        }
        demand(!cryptogram.empty() && cryptogram.size() % kBlock == 0, kObjectWrong);
        command.data = unpad(aesDecrypt(m_encryptionKey, vector(), cryptogram), kObjectWrong);
    }
    // Without a value in object 97 the command has no Le; a value of 0 stands for 256.
    command.le.reset();
    if (!le.empty())
        command.le = le[0] == 0 ? 256 : le[0];
}

Bytes IasSession::wrap(const CardAnswer& answer, uint8_t ins, bool spoil)
{
    increment(m_counter);
    Bytes objects;
    if (!answer.data.empty()) {
        const Bytes cryptogram = aesEncrypt(m_encryptionKey, vector(), pad(answer.data, kBlock));
        objects = carriesElements(ins) ? element("85", cryptogram) : element("87", Bytes{kPadded} + cryptogram);
    }
    objects += element("99", twoBytes(answer.status));
    Bytes mac = aesMac(m_macKey, m_counter + pad(objects, kBlock));
    if (spoil)
        mac[0] ^= 0x01;
    return objects + element("8E", mac);
}
