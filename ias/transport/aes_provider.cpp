/*
 * Encrypts and authenticates commands to the card, and checks and decrypts its answers.
 * begin_session derives the two session keys and clears the counter; after that each command goes
 * through wrap and its answer through unwrap, in turn. Both step the counter, which enters every
 * IV and MAC of the exchange, so host and card must count alike: a step too many or too few makes
 * the next MAC fail. The static key sets are only stored and handed out here, apart from the
 * session.
 */
#include "ias/transport/aes_provider.h"

#include "common/tlv/ber_codec.h"
#include "crypto/digest.h"
#include "ias/transport/status_word.h"

namespace {

constexpr uint8_t kSecure = 0x0C; // bits of the class byte

constexpr uint8_t kDataObject = 0x87;    // padded, as its first byte tells
constexpr uint8_t kElementObject = 0x85; // the data of odd instructions, which carry elements
constexpr uint8_t kLeObject = 0x97;
constexpr uint8_t kStatusObject = 0x99;
constexpr uint8_t kMacObject = 0x8E;
constexpr uint8_t kPadded = 0x01;

constexpr uint64_t kLongestData = 255; // of a command
constexpr size_t kDigestLength = 32;

/// At least one byte, up to the next whole block.
constexpr uint8_t kPadding[kAesBlock] = {0x80};
// A length of 4 gets 12 bytes, 80 and eleven zeros; a length of 16 gets a whole block more. That
// there is always an 80 lets unwrap find the end of the data.
CByteRun pad(uint64_t length) { return {kPadding, kAesBlock - length % kAesBlock}; }

bool is_key_length(uint64_t length) { return length == 16 || length == 24 || length == 32; }

bool set_key(CSecureBytes& key, const void* value, uint64_t length)
{
    // A refused key leaves the old one in place.
    if (value == nullptr || !is_key_length(length))
        return false;
    const auto* bytes = static_cast<const uint8_t*>(value);
    key.assign(bytes, bytes + length);
    return true;
}

/// The part of an answer that the MAC covers, and what it holds.
struct s_protected_answer
{
    // Counted from the start of the answer to the end of the status object; the MAC object is left
    // out.
    uint64_t covered;
    CBerElement data; // without octets when there is none
    const uint8_t* status;
    const uint8_t* mac;
};

bool is_object(const CBerElement& element, uint8_t tag, uint64_t length)
{
    return element.octets[0] == tag && element.length == length;
}

/// [data] status MAC, and nothing else.
bool read_answer(const uint8_t* octets, uint64_t length, uint8_t data_tag, s_protected_answer* answer)
{
    CBerElement element;
    uint64_t position = 0;
    // Reads the element at `position` and moves behind it, so `position` is always the end of what
    // was read.
    const auto next = [&] {
        if (!ReadBerElement(octets + position, length - position, &element))
            return false;
        position += element.size;
        return true;
    };
    if (!next())
        return false;
    if (element.octets[0] == data_tag) {
        answer->data = element;
        if (!next())
            return false;
    }
    // Taken before the element is known to be a status; the caller may use it only when the result
    // is true.
    answer->status = element.value;
    // Must be noted before the next step moves on to the MAC. Without data the status object takes
    // 4 bytes, so 4 are covered, and the whole answer has 14.
    answer->covered = position;
    if (!is_object(element, kStatusObject, kStatusSize) || !next())
        return false;
    answer->mac = element.value;
    return is_object(element, kMacObject, kIasMacLength) && position == length;
}

// By the lowest bit: B0 gives 87, CB gives 85.
uint8_t get_data_tag(uint8_t ins) { return ins & 1 ? kElementObject : kDataObject; }

} // namespace

bool c_ias_aes_provider::set_encryption_key(int key_set, const void* key, uint64_t length)
{
    return key_set >= 1 && key_set <= kIasKeySets && set_key(m_key_sets[key_set - 1].encryption, key, length);
}

bool c_ias_aes_provider::set_mac_key(int key_set, const void* key, uint64_t length)
{
    return key_set >= 1 && key_set <= kIasKeySets && set_key(m_key_sets[key_set - 1].mac, key, length);
}

const s_ias_aes_keys* c_ias_aes_provider::get_keys(int key_set) const
{
    if (key_set < 1 || key_set > kIasKeySets)
        return nullptr;
    const s_ias_aes_keys& keys = m_key_sets[key_set - 1];
    return keys.encryption.empty() || keys.mac.empty() ? nullptr : &keys;
}

bool c_ias_aes_provider::begin_session(const void* agreed, uint64_t length, size_t key_length, unsigned long epoch)
{
    if (agreed == nullptr || length == 0 || !is_key_length(key_length))
        return false;
    // Each key is the start of SHA-256 over the agreed value and this number, 1 for encryption and
    // 2 for the MAC. The order of the loop must therefore stay as it is, or the card would derive
    // other keys.
    uint8_t number[] = {0, 0, 0, 1};
    for (CSecureBytes* key : {&m_session.encryption, &m_session.mac}) {
        CSHA256 digest;
        digest.Update(agreed, length);
        digest.Update(number, sizeof number);
        digest.Final();
        key->resize(kDigestLength);
        digest.GetResult(key->data(), DIGEST_FORMAT_RAW);
        key->resize(key_length);
        ++number[3];
    }
    // The first command is thus sent with counter 1, and its answer is checked with 2.
    memset(m_counter, 0, sizeof m_counter);
    set_epoch(epoch);
    return true;
}

void c_ias_aes_provider::end_session()
{
    // With the MAC key empty, wrap refuses until a new session begins.
    m_session = {};
    c_ias_sm_provider::end_session();
}

bool c_ias_aes_provider::make_mac(const void* data, uint64_t length, uint8_t (&mac)[kIasMacLength]) const
{
    return aes_mac(m_session.mac, {{data, length}}, mac);
}

void c_ias_aes_provider::count()
{
    // Adds one to a big-endian number: the loop goes on to the next higher byte only while a byte
    // has turned over to 0, as from 00FF to 0100.
    for (size_t i = sizeof m_counter; i-- > 0 && ++m_counter[i] == 0;) {
    }
}

/// With the IV that belongs to the counter.
bool c_ias_aes_provider::crypt(symmetric_direction direction, const void* data, uint64_t length, void* output) const
{
    // The IV is the counter, encrypted as one block. It is encrypted for decryption too, as both
    // sides must arrive at the same IV.
    uint8_t iv[kAesBlock];
    return aes_cbc(SYM_DIR_ENCRYPT, m_session.encryption, nullptr, m_counter, sizeof m_counter, iv) &&
           aes_cbc(direction, m_session.encryption, iv, data, length, output);
}

bool c_ias_aes_provider::wrap(const s_ias_command& command, CBuffer& frame)
{
    if (m_session.mac.empty())
        return false;
    // Also counts when a later step fails; the transport then ends the session.
    count();
    CBuffer objects;
    if (command.data.size > 0) {
        // A copy, since it is encrypted in place and the caller's data must stay as they are.
        CBuffer cryptogram(command.data.data, command.data.size, true);
        const CByteRun padding = pad(command.data.size);
        cryptogram.Append(padding.data, padding.size);
        if (!crypt(SYM_DIR_ENCRYPT, cryptogram.GetData(), cryptogram.GetLength(), cryptogram.GetData()))
            return false;
        const uint8_t tag = get_data_tag(command.ins);
        const bool tells_padding = tag == kDataObject;
        uint8_t length[5];
        objects.AppendByte(tag);
        // The length includes the padding byte of 87: 20 bytes of data become 32 encrypted ones
        // and a length of 33, but of 32 under 85.
        objects.Append(length, EncodeBerLength(static_cast<uint32_t>(cryptogram.GetLength() + tells_padding), length));
        if (tells_padding)
            objects.AppendByte(kPadded);
        objects.Append(cryptogram.GetData(), cryptogram.GetLength());
    }
    if (command.le != kNoLe) {
        const uint8_t le[] = {kLeObject, 1, static_cast<uint8_t>(command.le == kLeOfStatus ? 0 : command.le)};
        objects.Append(le, sizeof le);
    }

    const uint8_t header[] = {static_cast<uint8_t>(command.cla | kSecure), command.ins, command.p1, command.p2};
    const uint64_t covered = objects.GetLength();
    uint8_t mac[2 + kIasMacLength] = {kMacObject, kIasMacLength};
    // The header is padded to a block of its own, so that it can't run into the objects. Without
    // objects no second padding follows. The MAC covers the class byte with the secure bits, as it
    // is sent.
    if (!aes_mac(m_session.mac,
                 {{m_counter, sizeof m_counter},
                  {header, sizeof header},
                  pad(sizeof header),
                  {objects.GetData(), covered},
                  covered > 0 ? pad(covered) : CByteRun{nullptr, 0}},
                 mac + 2))
        return false;
    objects.Append(mac, sizeof mac);

    frame.Set(header, sizeof header, true);
    frame.AppendByte(static_cast<uint8_t>(objects.GetLength()));
    // The length byte above holds only up to 255, so a longer body is refused here and the frame
    // must not be used. With 20 bytes of data and an Le it is 35 + 3 + 10 = 48 bytes.
    return objects.GetLength() <= kLongestData && frame.Append(objects.GetData(), objects.GetLength());
}

bool c_ias_aes_provider::unwrap(uint8_t ins, CBuffer& answer)
{
    count();
    const uint8_t* octets = answer.GetData();
    // The answer must hold at least its plain status word, which exchange makes sure of.
    const uint64_t length = answer.GetLength() - kStatusSize;
    const uint8_t data_tag = get_data_tag(ins);
    s_protected_answer found = {};
    uint8_t mac[kIasMacLength];
    // Nothing is decrypted before the MAC has matched. The status word in plain is not covered by
    // it, so it must equal the protected one.
    if (!read_answer(octets, length, data_tag, &found) ||
        !aes_mac(m_session.mac, {{m_counter, sizeof m_counter}, {octets, found.covered}, pad(found.covered)}, mac) ||
        !is_same_secret(mac, found.mac, sizeof mac) || memcmp(found.status, octets + length, kStatusSize) != 0)
        return false;

    CBuffer plain;
    if (found.data.octets != nullptr) {
        // 1 under tag 87, to pass over the byte that tells of padding; 0 under 85.
        const uint64_t skipped = data_tag == kDataObject;
        if (found.data.length <= skipped || (skipped && found.data.value[0] != kPadded))
            return false;
        uint64_t size = found.data.length - skipped;
        uint8_t* data = plain.Alloc(size);
        if (data == nullptr || !crypt(SYM_DIR_DECRYPT, found.data.value + skipped, size, data))
            return false;
        // Goes back over the zeros to the 80 and drops that too: 41 80 and fourteen zeros leave
        // one byte, 41. Zeros at the end of the data survive, as they stand in front of the 80.
        while (size > 0 && data[size - 1] == 0)
            --size;
        if (size == 0 || data[size - 1] != kPadding[0])
            return false;
        plain.Resize(size - 1);
    }
    // The caller finds data and status word just as in a plain answer. `octets` still points into
    // `answer`, so that is replaced last.
    plain.Append(octets + length, kStatusSize);
    return answer.Set(plain);
}
