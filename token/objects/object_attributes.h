/// Short ways to read and copy the attributes of objects and containers. An object always has all attributes of
/// its class, so a missing one is one that is empty.
#pragma once

#include "common/bytes/byte_block.h"
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/key_object.h"

#include <memory>

/// Points into the object.
[[nodiscard]] CByteRun GetRun(const CP11Base& object, CK_ATTRIBUTE_TYPE type);
[[nodiscard]] inline bool IsEmpty(const CP11Base& object, CK_ATTRIBUTE_TYPE type)
{
    return GetRun(object, type).size == 0;
}
/// Never null.
[[nodiscard]] const char* GetText(const CP11Base& object, CK_ATTRIBUTE_TYPE type);
[[nodiscard]] bool HaveSameValue(const CP11Base& first, const CP11Base& second, CK_ATTRIBUTE_TYPE type);

void CopyValue(const CP11Base& from, CP11Base& to, CK_ATTRIBUTE_TYPE type);
/// Writes what only the token may write.
void SetInternally(CP11Object& object, CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length);
/// Gives an object without a label this one, and tells whether it did.
bool LabelIfUnlabelled(CP11Object& object, const char* label);

/// Whether the key is to encrypt or decrypt, which asks for an exchange container.
[[nodiscard]] bool HasCipherUsage(const CP11Object& key);
[[nodiscard]] bool HasSignatureUsage(const CP11Object& key);

// Copies in the class of the original, with its handle. The keys are RSA or EC keys.
[[nodiscard]] std::unique_ptr<CP11Certificate> CopyCertificate(const CP11Object& certificate);
[[nodiscard]] std::unique_ptr<CP11PublicKey> CopyPublicKey(const CP11Object& key);
[[nodiscard]] std::unique_ptr<CP11PrivateKey> CopyPrivateKey(const CP11Object& key);
