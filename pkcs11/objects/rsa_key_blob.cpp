/// An RSA private key as an "RSA2" blob: a header, then the numbers in fields of fixed sizes, all little-endian.
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/rsa_key_object.h"

#include <algorithm>
#include <array>

namespace {

constexpr uint32_t kPrivateKeyBlobVersion2 = 0x0207; // type 7, version 2, two reserved bytes
constexpr uint32_t kExchangeAlgorithm = 0xA400;
constexpr uint32_t kSignatureAlgorithm = 0x2400;
constexpr uint32_t kMagic = 0x32415352; // "RSA2"
constexpr CK_ULONG kExponentSize = 4;
// Four words of 4 bytes, for version, algorithm, magic and modulus bits, and the public exponent,
// which is the first field: 20 bytes.
constexpr CK_ULONG kHeaderSize = 16 + kExponentSize;

struct field
{
    CK_ATTRIBUTE_TYPE type;
    CK_ULONG size;
};

// The order is that of the blob, since GetKeyBlob writes the fields one after another. A modulus
// of 256 bytes gives halves of 128.
std::array<field, 8> GetFields(CK_ULONG modulusSize)
{
    const CK_ULONG half = modulusSize / 2;
    return {{
        {CKA_PUBLIC_EXPONENT, kExponentSize},
        {CKA_MODULUS, modulusSize},
        {CKA_PRIME_1, half},
        {CKA_PRIME_2, half},
        {CKA_EXPONENT_1, half},
        {CKA_EXPONENT_2, half},
        {CKA_COEFFICIENT, half},
        {CKA_PRIVATE_EXPONENT, modulusSize},
    }};
}

void RequireFit(const CP11Base& key, const field& place)
{
    CK_ULONG length = 0;
    key.GetBytes(place.type, &length);
    if (length <= place.size)
        return;
    LogPrint(LOG_ERROR, "Attribute [ %s ] size invalid ( 0x%.8lx / 0x%.8lx )!\n", GetCkaName(place.type), length,
             place.size);
    throw CP11Exception(CKR_DATA_INVALID);
}

// Decrypting or unwrapping outweighs signing, so a key that may do both is marked for exchange;
// one that may do none of these gets 0.
uint32_t GetAlgorithm(const CP11Base& key)
{
    if (key.GetBool(CKA_DECRYPT) || key.GetBool(CKA_UNWRAP))
        return kExchangeAlgorithm;
    return key.GetBool(CKA_SIGN) ? kSignatureAlgorithm : 0;
}

} // namespace

CK_ULONG CP11RSAPrivateKey::GetKeyBlob(uint8_t* blob) const
{
    CK_ULONG modulusSize = 0;
    GetBytes(CKA_MODULUS, &modulusSize);
    // For a modulus of 256 bytes: 20 + 1024 + 128 = 1172.
    const CK_ULONG size = kHeaderSize + 4 * modulusSize + modulusSize / 2; // two bytes to spare for an odd modulus size
    if (blob == nullptr)
        return size;

    const auto fields = GetFields(modulusSize);
    // All numbers are checked before the first byte is written, which keeps the buffer untouched
    // on failure.
    for (const field& place : fields)
        RequireFit(*this, place);

    // A number shorter than its field leaves these zeros behind it, which are its high bytes in
    // little-endian order.
    std::fill_n(blob, size, 0);
    // Lowest byte first: 0x0207 becomes 07 02 00 00.
    for (uint32_t word : {kPrivateKeyBlobVersion2, GetAlgorithm(*this), kMagic, static_cast<uint32_t>(8 * modulusSize)})
        for (size_t i = 0; i < sizeof word; ++i)
            *blob++ = static_cast<uint8_t>(word >> 8 * i);
    for (const field& place : fields) {
        CK_ULONG length = 0;
        const uint8_t* number = GetBytes(place.type, &length);
        // PKCS#11 holds big integers with the highest byte first, hence the reversal. The position
        // then moves by the field's size, not the number's length: an exponent of 3 bytes, 01 00
        // 01, still takes up 4.
        std::reverse_copy(number, number + length, blob);
        blob += place.size;
    }
    return size;
}
