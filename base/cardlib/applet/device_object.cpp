#include "base/cardlib/applet/device_object.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/transport/size_code.h"
#include "crypto/digest.h"
#include "crypto/mbedtls_rsa.h"
#include "deployment_keys.h"

#include <utility>

using namespace cardlib;

namespace {

constexpr size_t kCountLength = 2;
constexpr size_t kOffsetArgumentLength = 1 + 2 * kCountLength;
constexpr uint8_t kByOffset = 0x00;
constexpr uint8_t kNextPart = 0xFF;
constexpr size_t kMostParts = 256;
constexpr size_t kMostRecords = 256;

constexpr uint8_t kIssuerExponent[] = {0x01, 0x00, 0x01};

BKMD_RESULT RequestPart(BKMD_CARD_DATA& card, uint8_t mode, size_t received, size_t remaining)
{
    uint8_t argument[kOffsetArgumentLength] = {mode};
    BKMD_PutBigEndian(argument + 1, received, kCountLength);
    BKMD_PutBigEndian(argument + 1 + kCountLength, remaining, kCountLength);
    return BKMD_GetInfoWithData(card, &card.info, BK_MD_INFO_TYPE_DEVICE_DATA, argument,
                                mode == kByOffset ? sizeof argument : 1);
}

/// Each answer starts with the count of the bytes that remain behind it.
BKMD_RESULT ReadParts(BKMD_CARD_DATA& card, uint8_t mode, CCardBuffer& object)
{
    size_t remaining = 0;
    for (size_t part = 0; part < kMostParts; ++part) {
        if (BKMD_RESULT result =
                RequestPart(card, part == 0 || mode == kByOffset ? mode : kNextPart, object.GetLength(), remaining))
            return result;
        const size_t behind = BKMD_GetBigEndian(card.transport.response, kCountLength);
        const size_t length = card.transport.GetDataLength() - kCountLength;
        if (part > 0 && length + behind != remaining)
            return SCARD_E_UNEXPECTED;
        if (BKMD_RESULT result = object.Reserve(card, length + behind))
            return result;
        if (BKMD_RESULT result = object.Append(card, card.transport.response + kCountLength, length))
            return result;
        remaining = behind;
        if (remaining == 0)
            return 0;
    }
    return SCARD_E_UNEXPECTED;
}

struct record_value
{
    const uint8_t* data = nullptr;
    size_t length = 0;
};

bool FindValue(const CCardBuffer& object, uint8_t tag, record_value& value)
{
    return BKMD_TLV_Find(object.GetData(), object.GetLength(), tag, value.data, value.length) == 0 &&
           value.data != nullptr;
}

bool HashSignedValues(const BKMD_CARD_INFO& info, const CCardBuffer& object, CDigest& digest)
{
    record_value tags;
    // A longer list names a tag twice, and could have us hash a gigabyte.
    if (!FindValue(object, BK_MD_TAG_SIGNED_TAGS, tags) || tags.length > kMostRecords)
        return false;
    for (size_t i = 0; i < tags.length; ++i) {
        record_value value{info.cardIdentifier, kCardIdentifierLength};
        if (tags.data[i] != BK_MD_TAG_CARD_IDENTIFIER && !FindValue(object, tags.data[i], value))
            return false;
        digest.Update(value.data, value.length);
    }
    digest.Final();
    return true;
}

/// RSA with the padding of PKCS#1 v1.5.
bool IsSignedByIssuer(const BKMD_CARD_INFO& info, const CCardBuffer& object, CDigest&& digest)
{
    record_value signature;
    if (!FindValue(object, BK_MD_TAG_SIGNATURE, signature) || !HashSignedValues(info, object, digest))
        return false;
    uint8_t hash[MBEDTLS_MD_MAX_SIZE];
    const auto hashLength = static_cast<unsigned>(digest.GetResult(hash, DIGEST_FORMAT_RAW));

    mbedtls_rsa_context key;
    mbedtls_rsa_init(&key);
    const bool verified =
        mbedtls_rsa_import_raw(&key, deployment::kEidIssuerModulus, sizeof deployment::kEidIssuerModulus, nullptr, 0,
                               nullptr, 0, nullptr, 0, kIssuerExponent, sizeof kIssuerExponent) == 0 &&
        mbedtls_rsa_complete(&key) == 0 && signature.length == mbedtls_rsa_get_len(&key) &&
        mbedtls_rsa_pkcs1_verify(&key, GetMbedTlsDigest(digest.GetType()), hashLength, hash, signature.data) == 0;
    mbedtls_rsa_free(&key);
    return verified;
}

} // namespace

BKMD_RESULT BKMD_ReadDeviceObject(BKMD_CARD_DATA& card, uint32_t, const uint8_t* argument, size_t argumentLength,
                                  CCardBuffer& object)
{
    object.Clear();
    if (argument == nullptr || (argumentLength != 1 && argumentLength != kOffsetArgumentLength))
        return SCARD_E_UNEXPECTED;
    const BKMD_RESULT result = ReadParts(card, argument[0], object);
    if (result != 0)
        object.Clear();
    return result;
}

BKMD_RESULT BKMD_TLV_Find(const uint8_t* buffer, size_t length, uint8_t tag, const uint8_t*& value, size_t& valueLength)
{
    value = nullptr;
    valueLength = 0;
    for (size_t records = 0; records < kMostRecords; ++records) {
        if (length == 0)
            return 0;
        // A bare header at the end passes only as the empty value that is sought.
        if (length < kRecordHeaderLength || (length == kRecordHeaderLength && buffer[0] != tag))
            return SCARD_E_UNEXPECTED;
        const size_t recordLength = kRecordHeaderLength + BKMD_GetBigEndian(buffer + 1, kCountLength);
        if (recordLength > length)
            return SCARD_E_UNEXPECTED;
        if (buffer[0] == tag) {
            value = buffer + kRecordHeaderLength;
            valueLength = recordLength - kRecordHeaderLength;
            return 0;
        }
        buffer += recordLength;
        length -= recordLength;
    }
    return SCARD_E_UNEXPECTED;
}

BKMD_RESULT BKMD_VerifyCardData(BKMD_CARD_DATA& card)
{
    if (BKMD_RESULT result = LoadCardIdentifierOnce(card))
        return result;
    CCardBuffer object;
    if (BKMD_RESULT result = ReadDeviceObject(card, object))
        return result;
    const bool genuine = IsSignedByIssuer(card.info, object, CSHA1()) || IsSignedByIssuer(card.info, object, CSHA256());
    return genuine ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT cardlib::ReadDeviceObject(BKMD_CARD_DATA& card, CCardBuffer& object)
{
    const uint8_t argument[kOffsetArgumentLength] = {kByOffset};
    return BKMD_ReadDeviceObject(card, 0, argument, sizeof argument, object);
}

BKMD_RESULT cardlib::LoadCardIdentifierOnce(BKMD_CARD_DATA& card)
{
    return LoadInfoOnce(card, &BKMD_CARD_INFO::cardIdentifierValid, BK_MD_INFO_TYPE_CARD_IDENTIFIER);
}
