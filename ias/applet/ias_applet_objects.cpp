/// Commands on the card's data objects and keys.
#include "ias/applet/ias_applet.h"

#include <algorithm>
#include <cstring>

namespace {

// Keys and PINs are read and written as objects.
constexpr s_ias_command kGetObject{0x00, 0xCB, 0x00, 0xFF, {}, kLeAll};
constexpr s_ias_command kPutObject{0x00, 0xDB, 0x00, 0xFF};
constexpr s_ias_command kPutSecretObject{0x00, 0xDB, 0x00, 0xFF, {}, kNoLe, true};

bool is_one_of(uint64_t length, std::initializer_list<uint64_t> lengths)
{
    return std::find(lengths.begin(), lengths.end(), length) != lengths.end();
}

} // namespace

bool c_ias_applet::read_exactly(const char* name, const s_ias_command& command, void* out, uint64_t length,
                                unsigned long error)
{
    CBuffer answer;
    if (!send(name, command, &answer))
        return false;
    if (answer.GetLength() != length)
        return finish(error);
    memcpy(out, answer.GetData(), length);
    return true;
}

bool c_ias_applet::send_object(const char* name, const s_ias_command& command, const c_ias_applet_object& object,
                               std::initializer_list<uint32_t> ids, CBuffer* answer)
{
    CBuffer encoded;
    if (!object.encode(encoded, ids))
        return refuse(kNteBadKeysetParam);
    s_ias_command full = command;
    full.data = {encoded.GetData(), encoded.GetLength()};
    return send(name, full, answer);
}

bool c_ias_applet::get_data(c_ias_data& object, bool log)
{
    const uint16_t tag = object.get_tag();
    const s_ias_command command{0x00, 0xCA, static_cast<uint8_t>(tag >> 8), static_cast<uint8_t>(tag), {}, kLeAll};
    CBuffer answer;
    if (!send(log ? __func__ : nullptr, command, &answer) ||
        !check(object.decode(answer.GetData(), answer.GetLength()), kScardUnexpected))
        return false;
    const uint8_t* serial = nullptr;
    uint64_t length = 0;
    // The first one stays: the card's signature vouches for it, and every mutual authentication depends on it.
    if (!m_has_serial && object.get_item(kCplcSerial, &serial, &length)) {
        memcpy(m_serial, serial, length);
        m_has_serial = true;
    }
    return true;
}

bool c_ias_applet::get_card_serial(uint8_t (&serial)[kCplcSerialLength])
{
    c_ias_data_cplc cplc;
    if (!m_has_serial && !get_data(cplc))
        return false;
    memcpy(serial, m_serial, sizeof serial);
    return finish(0);
}

bool c_ias_applet::read_object(c_ias_applet_object& object, unsigned long error)
{
    CBuffer answer;
    return send_object("get_data", kGetObject, object, {kObjectReference}, &answer) &&
           check(object.decode(answer.GetData(), answer.GetLength()), error);
}

bool c_ias_applet::get_data(c_ias_applet_object& object) { return read_object(object, kScardUnexpected); }

bool c_ias_applet::get_data(c_ias_applet_key& key) { return read_object(key, kNteBadKeyState); }

bool c_ias_applet::put_data(const c_ias_applet_key_aes& key) { return send_object(__func__, kPutSecretObject, key); }

// A key object without key values would delete the key.

bool c_ias_applet::put_data_update(const c_ias_applet_key_rsa& key)
{
    return key.has(kRsaModulus) ? send_object(__func__, kPutSecretObject, key) : refuse(kNteBadKeysetParam);
}

bool c_ias_applet::put_data_update(const c_ias_applet_key_ecc& key, bool parts)
{
    if (!key.has(kEccP) && !key.has(kEccOid))
        return refuse(kNteBadKeysetParam);
    if (parts)
        return send_object(__func__, kPutSecretObject, key);
    return send_object(
        __func__, kPutSecretObject, key,
        {kObjectReference, kKeyPurpose, kEccOid, kEccP, kEccA, kEccB, kEccG, kEccOrder, kEccCofactor, kEccPublicPoint});
}

bool c_ias_applet::put_data_update(const c_ias_applet_key_ms_3des3& key)
{
    return send_object(__func__, kPutSecretObject, key);
}

bool c_ias_applet::resize(const c_ias_applet_key_rsa& key, uint16_t bits)
{
    c_ias_applet_key_rsa slot;
    if (!slot.copy_from(key) || !slot.set_int(kRsaBits, bits))
        return refuse(kNteBadKeysetParam);
    return send_object(__func__, kPutObject, slot, {kObjectReference, kKeyPurpose, kRsaBits});
}

bool c_ias_applet::invalidate(const c_ias_applet_key& key)
{
    return send_object(__func__, kPutObject, key, {kObjectReference, kKeyPurpose});
}

bool c_ias_applet::generate_key_pair(const c_ias_applet_key& key)
{
    return send_object(__func__, {0x00, 0x47, 0x00, 0x00}, key);
}

bool c_ias_applet::get_reset_select_info(uint16_t* resets, uint16_t* selects, void* identifier, uint64_t capacity,
                                         uint64_t* length)
{
    constexpr uint64_t kCounters = 4;
    CBuffer answer;
    CBerElement element;
    if (!send(__func__, kGetSelection, &answer))
        return false;
    if (!ReadBerElement(answer.GetData(), answer.GetLength(), &element) || element.length < kCounters)
        return finish(kScardUnexpected);
    const uint8_t* value = element.value;
    const uint64_t size = element.length - kCounters;
    if (size > capacity)
        return finish(kScardInsufficientBuffer);
    *resets = static_cast<uint16_t>(value[0] << 8 | value[1]);
    *selects = static_cast<uint16_t>(value[2] << 8 | value[3]);
    memcpy(identifier, value + kCounters, size);
    *length = size;
    return true;
}

bool c_ias_applet::mse_set(const c_ias_crt& crt)
{
    CBuffer encoded;
    CBerElement element;
    if (!crt.encode(encoded) || !ReadBerElement(encoded.GetData(), encoded.GetLength(), &element))
        return refuse(kScardInvalidValue);
    return send(__func__, {0x00, 0x22, 0x41, element.octets[0], {element.value, element.length}});
}

bool c_ias_applet::pso_hash_set(const void* data, uint64_t length)
{
    if (data == nullptr || length == 0 || length > 0xFF)
        return refuse(kScardInvalidValue);
    const uint8_t head[] = {0x90, static_cast<uint8_t>(length)}; // one byte also above 127
    CBuffer hash(head, sizeof head, true);
    hash.Append(data, length);
    return send(__func__, {0x00, 0x2A, 0x90, 0xA0, {hash.GetData(), hash.GetLength()}});
}

bool c_ias_applet::pso_sign(void* signature, uint64_t length)
{
    return read_exactly(__func__, {0x00, 0x2A, 0x9E, 0x9A, {}, kLeAll}, signature, length, kScardInvalidValue);
}

bool c_ias_applet::pso_decipher_rsa(const void* data, uint64_t length, void* output, uint64_t* output_length,
                                    uint64_t capacity)
{
    if (data == nullptr || !is_one_of(length, {128, 192, 256, 384, 512}))
        return refuse(kScardInvalidValue);
    CBuffer cryptogram(uint8_t{0x81}, false); // tells that the card removes the padding
    cryptogram.Append(data, length);
    CBuffer answer;
    if (!send(__func__, {0x00, 0x2A, 0x80, 0x86, {cryptogram.GetData(), cryptogram.GetLength()}, kLeAll}, &answer))
        return false;
    if (answer.GetLength() > capacity)
        return finish(kScardInvalidValue);
    if (answer.GetLength() > 0)
        memcpy(output, answer.GetData(), answer.GetLength());
    *output_length = answer.GetLength();
    return true;
}
