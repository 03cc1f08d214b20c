/*
 * Keeps secret attribute values out of the log and prints the rest as hex. What counts as secret
 * depends on the object's class as well as the type, and CP11Object::IsSensitive starts from the
 * same test.
 */
#include "pkcs11/objects/attribute_dump.h"

#include "common/log/log.h"

bool IsSecretAttribute(CK_ATTRIBUTE_TYPE type, CK_OBJECT_CLASS objectClass)
{
    switch (type) {
    case CKA_PRIVATE_EXPONENT:
    case CKA_PRIME_1:
    case CKA_PRIME_2:
    case CKA_EXPONENT_1:
    case CKA_EXPONENT_2:
    case CKA_COEFFICIENT:
        return true;
    // A class that is not set yet counts as secret, and so does the value of a data object.
    case CKA_VALUE:
        return objectClass != CKO_CERTIFICATE;
    default:
        return false;
    }
}

void DumpAttributeValue(uint64_t level, CK_ATTRIBUTE_TYPE type, CK_OBJECT_CLASS objectClass, const void* value,
                        CK_ULONG length)
{
    if (IsSecretAttribute(type, objectClass))
        LogPrint(level, "( hidden, %d bytes )\n", static_cast<int>(length));
    else
        LogDump(level, value, length);
}

const char* GetNumberName(EP11Kind kind, CK_ULONG number)
{
    switch (kind) {
    case P11_KIND_CLASS:
        return GetCkoName(number);
    case P11_KIND_CERT_TYPE:
        return GetCkcName(number);
    case P11_KIND_MECHANISM:
        return GetCkmName(number);
    case P11_KIND_KEY_TYPE:
        return GetCkkName(number);
    case P11_KIND_HW_FEATURE:
        return GetCkhName(number);
    // Callers must be ready for null, which also comes back for kinds without a table of names.
    default:
        return nullptr;
    }
}
