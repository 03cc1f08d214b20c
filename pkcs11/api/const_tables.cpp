#include "pkcs11/api/const_tables.h"

#include <cstring>
#include <iterator>

namespace {

#define NAME(constant)                                                                                                 \
    {                                                                                                                  \
        constant, #constant                                                                                            \
    }

constexpr CConstantName kReturnValues[] = {
    NAME(CKR_OK),
    NAME(CKR_CANCEL),
    NAME(CKR_HOST_MEMORY),
    NAME(CKR_SLOT_ID_INVALID),
    NAME(CKR_GENERAL_ERROR),
    NAME(CKR_FUNCTION_FAILED),
    NAME(CKR_ARGUMENTS_BAD),
    NAME(CKR_NO_EVENT),
    NAME(CKR_NEED_TO_CREATE_THREADS),
    NAME(CKR_CANT_LOCK),
    NAME(CKR_ATTRIBUTE_READ_ONLY),
    NAME(CKR_ATTRIBUTE_SENSITIVE),
    NAME(CKR_ATTRIBUTE_TYPE_INVALID),
    NAME(CKR_ATTRIBUTE_VALUE_INVALID),
    NAME(CKR_DATA_INVALID),
    NAME(CKR_DATA_LEN_RANGE),
    NAME(CKR_DEVICE_ERROR),
    NAME(CKR_DEVICE_MEMORY),
    NAME(CKR_DEVICE_REMOVED),
    NAME(CKR_ENCRYPTED_DATA_INVALID),
    NAME(CKR_ENCRYPTED_DATA_LEN_RANGE),
    NAME(CKR_FUNCTION_CANCELED),
    NAME(CKR_FUNCTION_NOT_PARALLEL),
    NAME(CKR_FUNCTION_NOT_SUPPORTED),
    NAME(CKR_KEY_HANDLE_INVALID),
    NAME(CKR_KEY_SIZE_RANGE),
    NAME(CKR_KEY_TYPE_INCONSISTENT),
    NAME(CKR_KEY_NOT_NEEDED),
    NAME(CKR_KEY_CHANGED),
    NAME(CKR_KEY_NEEDED),
    NAME(CKR_KEY_INDIGESTIBLE),
    NAME(CKR_KEY_FUNCTION_NOT_PERMITTED),
    NAME(CKR_KEY_NOT_WRAPPABLE),
    NAME(CKR_KEY_UNEXTRACTABLE),
    NAME(CKR_MECHANISM_INVALID),
    NAME(CKR_MECHANISM_PARAM_INVALID),
    NAME(CKR_OBJECT_HANDLE_INVALID),
    NAME(CKR_OPERATION_ACTIVE),
    NAME(CKR_OPERATION_NOT_INITIALIZED),
    NAME(CKR_PIN_INCORRECT),
    NAME(CKR_PIN_INVALID),
    NAME(CKR_PIN_LEN_RANGE),
    NAME(CKR_PIN_EXPIRED),
    NAME(CKR_PIN_LOCKED),
    NAME(CKR_SESSION_CLOSED),
    NAME(CKR_SESSION_COUNT),
    NAME(CKR_SESSION_HANDLE_INVALID),
    NAME(CKR_SESSION_PARALLEL_NOT_SUPPORTED),
    NAME(CKR_SESSION_READ_ONLY),
    NAME(CKR_SESSION_EXISTS),
    NAME(CKR_SESSION_READ_ONLY_EXISTS),
    NAME(CKR_SESSION_READ_WRITE_SO_EXISTS),
    NAME(CKR_SIGNATURE_INVALID),
    NAME(CKR_SIGNATURE_LEN_RANGE),
    NAME(CKR_TEMPLATE_INCOMPLETE),
    NAME(CKR_TEMPLATE_INCONSISTENT),
    NAME(CKR_TOKEN_NOT_PRESENT),
    NAME(CKR_TOKEN_NOT_RECOGNIZED),
    NAME(CKR_TOKEN_WRITE_PROTECTED),
    NAME(CKR_UNWRAPPING_KEY_HANDLE_INVALID),
    NAME(CKR_UNWRAPPING_KEY_SIZE_RANGE),
    NAME(CKR_UNWRAPPING_KEY_TYPE_INCONSISTENT),
    NAME(CKR_USER_ALREADY_LOGGED_IN),
    NAME(CKR_USER_NOT_LOGGED_IN),
    NAME(CKR_USER_PIN_NOT_INITIALIZED),
    NAME(CKR_USER_TYPE_INVALID),
    NAME(CKR_USER_ANOTHER_ALREADY_LOGGED_IN),
    NAME(CKR_USER_TOO_MANY_TYPES),
    NAME(CKR_WRAPPED_KEY_INVALID),
    NAME(CKR_WRAPPED_KEY_LEN_RANGE),
    NAME(CKR_WRAPPING_KEY_HANDLE_INVALID),
    NAME(CKR_WRAPPING_KEY_SIZE_RANGE),
    NAME(CKR_WRAPPING_KEY_TYPE_INCONSISTENT),
    NAME(CKR_RANDOM_SEED_NOT_SUPPORTED),
    NAME(CKR_RANDOM_NO_RNG),
    NAME(CKR_DOMAIN_PARAMS_INVALID),
    NAME(CKR_BUFFER_TOO_SMALL),
    NAME(CKR_SAVED_STATE_INVALID),
    NAME(CKR_INFORMATION_SENSITIVE),
    NAME(CKR_STATE_UNSAVEABLE),
    NAME(CKR_CRYPTOKI_NOT_INITIALIZED),
    NAME(CKR_CRYPTOKI_ALREADY_INITIALIZED),
    NAME(CKR_MUTEX_BAD),
    NAME(CKR_MUTEX_NOT_LOCKED),
    NAME(CKR_NEW_PIN_MODE),
    NAME(CKR_NEXT_OTP),
    NAME(CKR_FUNCTION_REJECTED),
    NAME(CKR_VENDOR_DEFINED),
};

constexpr CConstantName kObjectClasses[] = {
    NAME(CKO_DATA),       NAME(CKO_CERTIFICATE),    NAME(CKO_PUBLIC_KEY),        NAME(CKO_PRIVATE_KEY),
    NAME(CKO_SECRET_KEY), NAME(CKO_HW_FEATURE),     NAME(CKO_DOMAIN_PARAMETERS), NAME(CKO_MECHANISM),
    NAME(CKO_OTP_KEY),    NAME(CKO_VENDOR_DEFINED),
};

constexpr CConstantName kHardwareFeatures[] = {
    NAME(CKH_MONOTONIC_COUNTER),
    NAME(CKH_CLOCK),
    NAME(CKH_USER_INTERFACE),
    NAME(CKH_VENDOR_DEFINED),
};

constexpr CConstantName kCertificateTypes[] = {
    NAME(CKC_X_509),
    NAME(CKC_X_509_ATTR_CERT),
    NAME(CKC_WTLS),
    NAME(CKC_VENDOR_DEFINED),
};

constexpr CConstantName kKeyTypes[] = {
    NAME(CKK_RSA),
    NAME(CKK_DSA),
    NAME(CKK_DH),
    NAME(CKK_EC),
    NAME(CKK_X9_42_DH),
    NAME(CKK_KEA),
    NAME(CKK_GENERIC_SECRET),
    NAME(CKK_RC2),
    NAME(CKK_RC4),
    NAME(CKK_DES),
    NAME(CKK_DES2),
    NAME(CKK_DES3),
    NAME(CKK_CAST),
    NAME(CKK_CAST3),
    NAME(CKK_CAST5),
    NAME(CKK_CAST128),
    NAME(CKK_RC5),
    NAME(CKK_IDEA),
    NAME(CKK_SKIPJACK),
    NAME(CKK_BATON),
    NAME(CKK_JUNIPER),
    NAME(CKK_CDMF),
    NAME(CKK_AES),
    NAME(CKK_BLOWFISH),
    NAME(CKK_TWOFISH),
    NAME(CKK_SECURID),
    NAME(CKK_HOTP),
    NAME(CKK_ACTI),
    NAME(CKK_CAMELLIA),
    NAME(CKK_ARIA),
    NAME(CKK_VENDOR_DEFINED),
};

} // namespace

CK_ULONG FindConstValue(const CConstantName* rows, CK_ULONG count, const char* name)
{
    for (CK_ULONG i = 0; rows != nullptr && name != nullptr && i < count; ++i)
        if (strcmp(rows[i].name, name) == 0)
            return rows[i].value;
    return kNoConstant;
}

const char* GetCkrName(CK_RV code) { return FindConstName(kReturnValues, std::size(kReturnValues), code); }
const char* GetCkoName(CK_OBJECT_CLASS objectClass)
{
    return FindConstName(kObjectClasses, std::size(kObjectClasses), objectClass);
}
const char* GetCkhName(CK_HW_FEATURE_TYPE feature)
{
    return FindConstName(kHardwareFeatures, std::size(kHardwareFeatures), feature);
}
const char* GetCkcName(CK_CERTIFICATE_TYPE type)
{
    return FindConstName(kCertificateTypes, std::size(kCertificateTypes), type);
}
const char* GetCkkName(CK_KEY_TYPE type) { return FindConstName(kKeyTypes, std::size(kKeyTypes), type); }

CK_ULONG GetCkoValue(const char* name) { return FindConstValue(kObjectClasses, std::size(kObjectClasses), name); }

void GetCkoList(CK_ULONG* values, uint32_t* size)
{
    ListConstValues(kObjectClasses, std::size(kObjectClasses), values, size);
}
void GetCkhList(CK_ULONG* values, uint32_t* size)
{
    ListConstValues(kHardwareFeatures, std::size(kHardwareFeatures), values, size);
}
void GetCkcList(CK_ULONG* values, uint32_t* size)
{
    ListConstValues(kCertificateTypes, std::size(kCertificateTypes), values, size);
}
void GetCkkList(CK_ULONG* values, uint32_t* size) { ListConstValues(kKeyTypes, std::size(kKeyTypes), values, size); }
