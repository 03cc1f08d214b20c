/*
 * Turns what the token's objects, the card connection and a PIN pad structure hold into byte
 * values and fixed records, and copies such values into an application's buffer. Values are built
 * first and delivered afterwards, so the size is known before the buffer is looked at. Container
 * records draw on up to three members, any of which may be missing; records start zeroed, so that
 * what isn't found reads as 0.
 */
#include "token/vendor/vendor_records.h"

#include "pkcs11/api/padded_text.h"
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/key_object.h"
#include "reader/channel.h"
#include "token/require.h"

#include <algorithm>
#include <reader.h>

namespace {

CK_OBJECT_HANDLE GetHandleOf(const CP11Object* member) { return member != nullptr ? member->GetHandle() : 0; }

CK_ULONG GetModulusLength(const CP11Object* key)
{
    // Stays 0 without a key, which the caller takes as a sign to look elsewhere.
    CK_ULONG length = 0;
    if (key != nullptr)
        key->GetBytes(CKA_MODULUS, &length);
    return length;
}

CK_ULONG GetRsaKeyLength(const CP11Container& container)
{
    // The first source with a length other than 0 wins: public key, private key, then certificate.
    // A container that holds just a certificate still tells its key's length this way.
    if (const CK_ULONG length = GetModulusLength(container.GetPublicKey()))
        return length;
    if (const CK_ULONG length = GetModulusLength(container.GetPrivateKey()))
        return length;
    return GetCertifiedKeyLength(container, X509_RSA_KEY);
}

CK_ULONG GetRsaKeyKind(CK_ULONG containerType)
{
    return containerType == CKCT_EXCHANGE    ? kCustomKeyExchange
           : containerType == CKCT_SIGNATURE ? kCustomKeySignature
                                             : 0;
}

/// The record at the start of a field; its pointers are of no use afterwards.
template <typename Record>
Record ReadKeyRecord(const asn_x509* certificate, asn_x509_field field)
{
    Record record{};
    const int size = asn_x509_get(certificate, field);
    // The cast keeps the comparison signed. Against a plain sizeof, a negative size would turn
    // into a huge unsigned one, pass this check and then size the vector.
    if (size < static_cast<int>(sizeof record))
        return record;
    std::vector<uint8_t> bytes(size);
    // The record is copied only if the second call reports the same size as the first; otherwise
    // it stays zeroed.
    if (asn_x509_get(certificate, field, bytes.data()) == size)
        memcpy(&record, bytes.data(), sizeof record);
    return record;
}

} // namespace

vendor_value MakeVendorValue(const void* data, size_t size)
{
    const auto* bytes = static_cast<const uint8_t*>(data);
    return vendor_value(bytes, bytes + size);
}

bool HasRoomForVendorValue(CK_ATTRIBUTE& attribute, size_t size)
{
    // A missing buffer is a question for the size, whatever ulValueLen holds, so this comes before
    // the length is compared.
    if (attribute.pValue == nullptr) {
        attribute.ulValueLen = size;
        return false;
    }
    if (attribute.ulValueLen < size) {
        attribute.ulValueLen = CK_UNAVAILABLE_INFORMATION;
        throw CP11Exception(CKR_BUFFER_TOO_SMALL);
    }
    return true;
}

bool DeliverVendorValue(const vendor_value& value, CK_ATTRIBUTE& attribute)
{
    if (!HasRoomForVendorValue(attribute, value.size()))
        return false;
    std::copy(value.begin(), value.end(), static_cast<uint8_t*>(attribute.pValue));
    // Replaces the buffer's capacity by the real length: a value of 40 bytes in a buffer of 100
    // leaves 40 here.
    attribute.ulValueLen = value.size();
    return true;
}

vendor_value GetStoredValue(const CP11Base& holder, CK_ATTRIBUTE_TYPE type)
{
    const CAttribute* attribute = holder.FindAttribute(type);
    Require(attribute != nullptr, CKR_ATTRIBUTE_TYPE_INVALID);
    return MakeVendorValue(attribute->GetValue(), attribute->GetSize());
}

vendor_value GetHwFeatureValue(const CP11Object* object, CK_ATTRIBUTE_TYPE type)
{
    Require(object != nullptr && object->GetULong(CKA_CLASS) == CKO_HW_FEATURE, CKR_OBJECT_HANDLE_INVALID);
    return GetStoredValue(*object, type);
}

vendor_value GetAtrValue(const CCardConnection* connection)
{
    Require(connection != nullptr, CKR_DEVICE_ERROR);
    unsigned long length = 0;
    const unsigned char* atr = connection->GetATR(&length);
    return MakeVendorValue(atr, length);
}

vendor_value GetContainerNameValue(const CP11Container& container)
{
    const char* label = container.GetString(CKA_CONTAINER_LABEL);
    return label != nullptr ? MakeVendorValue(label, strlen(label)) : vendor_value();
}

bool HasMembers(const CP11Container& container)
{
    return container.GetCertificate() != nullptr || container.GetPrivateKey() != nullptr ||
           container.GetPublicKey() != nullptr;
}

CUSTOM_CONTAINER_INFO MakeContainerInfo(const CP11Container& container)
{
    CUSTOM_CONTAINER_INFO info{};
    const char* label = container.GetString(CKA_CONTAINER_LABEL);
    // A label of exactly 40 characters still fits, as the field needs no terminator. A longer one
    // is not cut, but handled like a missing one.
    SetPaddedText(info.label, label != nullptr && strlen(label) <= sizeof info.label ? label : nullptr);
    info.keyKind = GetRsaKeyKind(container.GetULong(CKA_CONTAINER_TYPE));
    info.keyBytes = GetRsaKeyLength(container);
    info.publicKey = GetHandleOf(container.GetPublicKey());
    info.privateKey = GetHandleOf(container.GetPrivateKey());
    info.certificate = GetHandleOf(container.GetCertificate());
    return info;
}

CK_ULONG GetCertifiedKeyLength(const CP11Container& container, asn_x509_field kind)
{
    if (container.GetCertificate() == nullptr)
        return 0;
    CK_ULONG length = 0;
    const uint8_t* der = container.GetCertificate()->GetBytes(CKA_VALUE, &length);
    asn_x509* parsed = nullptr;
    // A certificate that can't be parsed gives 0, like a missing one, so the container's record
    // can still be made.
    if (asn_x509_init(der, length, &parsed) != 0)
        return 0;
    const asn_x509_ptr certificate(parsed);
    return kind == X509_RSA_KEY ? ReadKeyRecord<asn_x509_rsa_key>(parsed, kind).modulus.length
                                : ReadKeyRecord<asn_x509_ec_key>(parsed, kind).point.length;
}

CUSTOM_PINPAD_INFO MakePinPadInfo(const uint8_t* structure, size_t size, bool givesSessionPin)
{
    constexpr size_t kHeaderSize = offsetof(PIN_VERIFY_STRUCTURE, abData);
    // Besides guarding the reads of the header's fields, this keeps `size - kHeaderSize` below
    // from wrapping round.
    Require(structure != nullptr && size >= kHeaderSize, CKR_DEVICE_ERROR);
    const auto* verify = reinterpret_cast<const PIN_VERIFY_STRUCTURE*>(structure);

    CUSTOM_PINPAD_INFO info{};
    // The smallest of the length that the structure claims, the bytes that really follow its
    // header and the room in the record. A claim of 300 with 280 bytes present gives 264.
    info.commandLength = std::min<size_t>({verify->ulDataLength, size - kHeaderSize, sizeof info.command});
    memcpy(info.command, structure + kHeaderSize, info.commandLength);
    info.timeOut = verify->bTimerOut;
    info.pinBlockString = verify->bmPINBlockString;
    // The high byte is the minimum and the low byte the maximum: 0x0408 means 4 to 8 digits.
    info.minLength = verify->wPINMaxExtraDigit >> 8;
    info.maxLength = verify->wPINMaxExtraDigit & 0xFF;
    info.messageIndex = verify->bMsgIndex;
    info.givesSessionPin = givesSessionPin;
    return info;
}
