/// Attribute values in the log, without those that nobody may read there.
#pragma once

#include "pkcs11/api/const_tables.h"

#include <cstdint>

/// Whether the value is, or may be, a secret: parts of private keys, and CKA_VALUE of anything but a certificate.
bool IsSecretAttribute(CK_ATTRIBUTE_TYPE type, CK_OBJECT_CLASS objectClass);

/// A hex dump of the value; "( hidden, %d bytes )" in the place of a secret.
void DumpAttributeValue(uint64_t level, CK_ATTRIBUTE_TYPE type, CK_OBJECT_CLASS objectClass, const void* value,
                        CK_ULONG length);

/// The constant that a number of this kind stands for; null when it has no name.
const char* GetNumberName(EP11Kind kind, CK_ULONG number);
