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
