/// Objects of the right C++ class, for a PKCS#11 class and key type.
#pragma once

#include "pkcs11/objects/object.h"

#include <memory>

/// An object with the first values of its class. The key type counts for public and private keys only.
/// CKR_ATTRIBUTE_TYPE_INVALID for what applications cannot create.
std::unique_ptr<CP11Object> MakeObject(CK_OBJECT_CLASS objectClass, CK_KEY_TYPE keyType);

/// A copy of the same class, with the same handle; CKR_OBJECT_HANDLE_INVALID for a class that has none.
std::unique_ptr<CP11Object> CloneObject(const CP11Object& object);
