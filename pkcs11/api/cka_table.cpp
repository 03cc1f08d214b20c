#include "pkcs11/api/const_rows.h"

#include <cstring>
#include <iterator>

namespace {

#define ROW(constant, kind)                                                                                            \
    {                                                                                                                  \
        constant, #constant, P11_KIND_##kind                                                                           \
    }

constexpr CAttributeEntry kAttributes[] = {
    ROW(CKA_CLASS, CLASS),
    ROW(CKA_TOKEN, BOOL),
    ROW(CKA_PRIVATE, BOOL),
    ROW(CKA_LABEL, STRING),
    ROW(CKA_APPLICATION, STRING),
    ROW(CKA_VALUE, BYTES),
    ROW(CKA_OBJECT_ID, ULONG),
    ROW(CKA_CERTIFICATE_TYPE, CERT_TYPE),
    ROW(CKA_ISSUER, DER),
    ROW(CKA_SERIAL_NUMBER, DER),
    ROW(CKA_AC_ISSUER, DER),
    ROW(CKA_OWNER, DER),
    ROW(CKA_ATTR_TYPES, DER),
    ROW(CKA_TRUSTED, BOOL),
    ROW(CKA_CERTIFICATE_CATEGORY, ULONG),
    ROW(CKA_JAVA_MIDP_SECURITY_DOMAIN, ULONG),
    ROW(CKA_URL, STRING),
    ROW(CKA_HASH_OF_SUBJECT_PUBLIC_KEY, BYTES),
    ROW(CKA_HASH_OF_ISSUER_PUBLIC_KEY, BYTES),
    ROW(CKA_CHECK_VALUE, BYTES),
    ROW(CKA_KEY_TYPE, KEY_TYPE),
    ROW(CKA_SUBJECT, DER),
    ROW(CKA_ID, BYTES),
    ROW(CKA_SENSITIVE, BOOL),
    ROW(CKA_ENCRYPT, BOOL),
    ROW(CKA_DECRYPT, BOOL),
    ROW(CKA_WRAP, BOOL),
    ROW(CKA_UNWRAP, BOOL),
    ROW(CKA_SIGN, BOOL),
    ROW(CKA_SIGN_RECOVER, BOOL),
    ROW(CKA_VERIFY, BOOL),
    ROW(CKA_VERIFY_RECOVER, BOOL),
    ROW(CKA_DERIVE, BOOL),
    ROW(CKA_START_DATE, DATE),
    ROW(CKA_END_DATE, DATE),
    ROW(CKA_MODULUS, BYTES),
    ROW(CKA_MODULUS_BITS, ULONG),
    ROW(CKA_PUBLIC_EXPONENT, BYTES),
    ROW(CKA_PRIVATE_EXPONENT, BYTES),
    ROW(CKA_PRIME_1, BYTES),
    ROW(CKA_PRIME_2, BYTES),
    ROW(CKA_EXPONENT_1, BYTES),
    ROW(CKA_EXPONENT_2, BYTES),
    ROW(CKA_COEFFICIENT, BYTES),
    ROW(CKA_PRIME, BYTES),
    ROW(CKA_SUBPRIME, BYTES),
    ROW(CKA_BASE, BYTES),
    ROW(CKA_PRIME_BITS, ULONG),
    ROW(CKA_SUBPRIME_BITS, ULONG),
    ROW(CKA_SUB_PRIME_BITS, ULONG),
    ROW(CKA_VALUE_BITS, ULONG),
    ROW(CKA_VALUE_LEN, ULONG),
    ROW(CKA_EXTRACTABLE, BOOL),
    ROW(CKA_LOCAL, BOOL),
    ROW(CKA_NEVER_EXTRACTABLE, BOOL),
    ROW(CKA_ALWAYS_SENSITIVE, BOOL),
    ROW(CKA_KEY_GEN_MECHANISM, MECHANISM),
    ROW(CKA_MODIFIABLE, BOOL),
    ROW(CKA_EC_PARAMS, DER),
    ROW(CKA_ECDSA_PARAMS, DER),
    ROW(CKA_EC_POINT, DER),
    ROW(CKA_SECONDARY_AUTH, BOOL),
    ROW(CKA_AUTH_PIN_FLAGS, ULONG),
    ROW(CKA_ALWAYS_AUTHENTICATE, BOOL),
    ROW(CKA_WRAP_WITH_TRUSTED, BOOL),
    ROW(CKA_WRAP_TEMPLATE, ATTR_ARRAY),
    ROW(CKA_UNWRAP_TEMPLATE, ATTR_ARRAY),
    ROW(CKA_OTP_FORMAT, ULONG),
    ROW(CKA_OTP_LENGTH, ULONG),
    ROW(CKA_OTP_TIME_INTERVAL, ULONG),
    ROW(CKA_OTP_USER_FRIENDLY_MODE, BOOL),
    ROW(CKA_OTP_CHALLENGE_REQUIREMENT, ULONG),
    ROW(CKA_OTP_TIME_REQUIREMENT, ULONG),
    ROW(CKA_OTP_COUNTER_REQUIREMENT, ULONG),
    ROW(CKA_OTP_PIN_REQUIREMENT, ULONG),
    ROW(CKA_OTP_COUNTER, ULONG),
    ROW(CKA_OTP_TIME, STRING),
    ROW(CKA_OTP_USER_IDENTIFIER, STRING),
    ROW(CKA_OTP_SERVICE_IDENTIFIER, STRING),
    ROW(CKA_OTP_SERVICE_LOGO, BYTES),
    ROW(CKA_OTP_SERVICE_LOGO_TYPE, STRING),
    ROW(CKA_HW_FEATURE_TYPE, HW_FEATURE),
    ROW(CKA_RESET_ON_INIT, BOOL),
    ROW(CKA_HAS_RESET, BOOL),
    ROW(CKA_PIXEL_X, ULONG),
    ROW(CKA_PIXEL_Y, ULONG),
    ROW(CKA_RESOLUTION, ULONG),
    ROW(CKA_CHAR_ROWS, ULONG),
    ROW(CKA_CHAR_COLUMNS, ULONG),
    ROW(CKA_COLOR, BOOL),
    ROW(CKA_BITS_PER_PIXEL, ULONG),
    ROW(CKA_CHAR_SETS, STRING),
    ROW(CKA_ENCODING_METHODS, STRING),
    ROW(CKA_MIME_TYPES, STRING),
    ROW(CKA_MECHANISM_TYPE, MECHANISM),
    ROW(CKA_REQUIRED_CMS_ATTRIBUTES, BYTES),
    ROW(CKA_DEFAULT_CMS_ATTRIBUTES, BYTES),
    ROW(CKA_SUPPORTED_CMS_ATTRIBUTES, BYTES),
    ROW(CKA_ALLOWED_MECHANISMS, MECH_ARRAY),
    ROW(CKA_VENDOR_DEFINED, NONE),
};

} // namespace

const CAttributeEntry* FindAttributeRow(CK_ATTRIBUTE_TYPE type)
{
    return FindConstRow(kAttributes, std::size(kAttributes), type);
}

const CAttributeEntry* FindAttributeEntryByName(const char* name)
{
    for (const CAttributeEntry& row : kAttributes)
        if (name != nullptr && strcmp(row.name, name) == 0)
            return &row;
    return nullptr;
}

const char* GetCkaName(CK_ATTRIBUTE_TYPE type)
{
    const CAttributeEntry* row = FindAttributeEntry(type);
    return row ? row->name : nullptr;
}

EP11Kind GetCkaValueKind(CK_ATTRIBUTE_TYPE type)
{
    const CAttributeEntry* row = FindAttributeEntry(type);
    return row ? row->kind : P11_KIND_NONE;
}

CK_ULONG GetCkaType(const char* name)
{
    const CAttributeEntry* row = FindAttributeEntryByName(name);
    return row ? row->value : kNoConstant;
}

void GetCkaList(CK_ULONG* values, uint32_t* size)
{
    ListConstValues(kAttributes, std::size(kAttributes), values, size);
}
