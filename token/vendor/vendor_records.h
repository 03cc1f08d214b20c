/// The records that applications get as values of vendor attributes, and how a value reaches them.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/certificates/x509.h"
#include "token/vendor/vendor_constants.h"

#include <type_traits>

class CCardConnection;
class CP11Base;
class CP11Container;
class CP11Object;

struct CUSTOM_PIN_INFO
{
    CK_ULONG tryLimit;
    CK_ULONG triesLeft;
    CK_ULONG maxTries;
    CK_USER_TYPE userType; // that presents this PIN
};

struct CUSTOM_PIN_INFO_EX
{
    CUSTOM_PIN_INFO pin;
    CK_ULONG minLength;
    CK_ULONG maxLength;
    CK_ULONG isInitialized;
    CK_USER_TYPE unblockingUserType;
    CK_ULONG isChanged;
};

struct CUSTOM_KEY_INFO
{
    CK_ULONG bits;
    CK_ULONG containers;
    CK_ULONG freeContainers;
};

struct CUSTOM_KEY_INFO_EX
{
    CUSTOM_KEY_INFO keys;
    CK_ULONG signatureContainers;
    CK_ULONG freeSignatureContainers;
    CK_ULONG isFilled;
};

// What the key of a container is for. The EC kinds count up through the five sizes from 224 to 521 bits.
constexpr CK_ULONG kCustomKeySignature = 0x80004001;
constexpr CK_ULONG kCustomKeyExchange = 0x80004002;
constexpr CK_ULONG kCustomKeyEcdsa224 = 0x80004010;
constexpr CK_ULONG kCustomKeyEcdhe224 = 0x80004020;

struct CUSTOM_CONTAINER_INFO
{
    CK_UTF8CHAR label[40]; // filled up with blanks
    CK_ULONG keyKind;
    CK_ULONG keyBytes;
    CK_OBJECT_HANDLE publicKey; // 0 for a missing member
    CK_OBJECT_HANDLE privateKey;
    CK_OBJECT_HANDLE certificate;
};

/// For an application that drives the reader's PIN pad itself.
struct CUSTOM_PINPAD_INFO
{
    CK_BYTE command[264];
    CK_ULONG commandLength;
    CK_ULONG timeOut;
    CK_ULONG pinBlockString;
    CK_ULONG minLength;
    CK_ULONG maxLength;
    CK_BYTE messageIndex;
    CK_BBOOL givesSessionPin;
    CK_BYTE reserved[6];
};

static_assert(sizeof(CUSTOM_PIN_INFO_EX) == 72 && sizeof(CUSTOM_KEY_INFO_EX) == 48);
static_assert(sizeof(CUSTOM_CONTAINER_INFO) == 80 && sizeof(CUSTOM_PINPAD_INFO) == 312);

/// A value can be a session PIN.
using vendor_value = CSecureBytes;

vendor_value MakeVendorValue(const void* data, size_t size);

/// A record or a number, as it lies in memory.
template <typename Record>
void AppendRecord(vendor_value& value, const Record& record)
{
    static_assert(std::has_unique_object_representations_v<Record>, "padding would show the stack to the application");
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    value.insert(value.end(), bytes, bytes + sizeof record);
}

template <typename Record>
vendor_value MakeVendorValue(const Record& record)
{
    vendor_value value;
    AppendRecord(value, record);
    return value;
}

/// Whether a value of this size can be written. Without a buffer it tells the size; too small a one gets
/// CK_UNAVAILABLE_INFORMATION as its length, and CKR_BUFFER_TOO_SMALL is thrown.
[[nodiscard]] bool HasRoomForVendorValue(CK_ATTRIBUTE& attribute, size_t size);
/// By the same rules; true when the value was copied.
bool DeliverVendorValue(const vendor_value& value, CK_ATTRIBUTE& attribute);

/// The bytes of an attribute, or CKR_ATTRIBUTE_TYPE_INVALID.
vendor_value GetStoredValue(const CP11Base& holder, CK_ATTRIBUTE_TYPE type);
/// The same of the hardware-feature object; CKR_OBJECT_HANDLE_INVALID for any other, or none.
vendor_value GetHwFeatureValue(const CP11Object* object, CK_ATTRIBUTE_TYPE type);

/// CKR_DEVICE_ERROR without a connection.
vendor_value GetAtrValue(const CCardConnection* connection);

/// Without a terminator.
vendor_value GetContainerNameValue(const CP11Container& container);
/// Whether there is anything to tell of it.
bool HasMembers(const CP11Container& container);
/// With the key kind and the length of an RSA key; both are 0 for other keys.
CUSTOM_CONTAINER_INFO MakeContainerInfo(const CP11Container& container);
/// The length of the modulus (X509_RSA_KEY) or of the point (X509_EC_KEY) in the container's certificate; else 0.
CK_ULONG GetCertifiedKeyLength(const CP11Container& container, asn_x509_field kind);

/// From a PIN_VERIFY_STRUCTURE of this size.
CUSTOM_PINPAD_INFO MakePinPadInfo(const uint8_t* structure, size_t size, bool givesSessionPin);
