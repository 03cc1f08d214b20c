/*
 * Reads, compares, writes and copies single attributes, and copies whole certificates and keys.
 * GetRun is the base of the reading side: HaveSameValue and CopyValue take their bytes from it,
 * without a copy of their own. The typed copies share CopyAs, which checks the class before
 * CloneObject does the work.
 */
#include "token/objects/object_attributes.h"

#include "token/objects/object_classes.h"
#include "token/require.h"

namespace {

template <typename Class>
std::unique_ptr<Class> CopyAs(const CP11Object& object)
{
    // The check makes the downcast below valid: CloneObject keeps the class, so a copy of
    // something that is a Class is one too.
    Require(dynamic_cast<const Class*>(&object) != nullptr, CKR_TEMPLATE_INCONSISTENT);
    return std::unique_ptr<Class>(static_cast<Class*>(CloneObject(object).release()));
}

} // namespace

CByteRun GetRun(const CP11Base& object, CK_ATTRIBUTE_TYPE type)
{
    CK_ULONG length = 0;
    const uint8_t* value = object.GetBytes(type, &length);
    // An empty value is always a null pointer with length 0, whatever GetBytes returned.
    return {length > 0 ? value : nullptr, length};
}

const char* GetText(const CP11Base& object, CK_ATTRIBUTE_TYPE type)
{
    const char* text = object.GetString(type);
    return text != nullptr ? text : "";
}

bool HaveSameValue(const CP11Base& first, const CP11Base& second, CK_ATTRIBUTE_TYPE type)
{
    // The two sides differ: an attribute missing in the first object gives false even if the
    // second lacks it too, while one missing in the second is compared as an empty value.
    const CAttribute* held = first.FindAttribute(type);
    const CByteRun value = GetRun(second, type);
    return held != nullptr && HasValue(*held, value.data, value.size);
}

void CopyValue(const CP11Base& from, CP11Base& to, CK_ATTRIBUTE_TYPE type)
{
    const CByteRun value = GetRun(from, type);
    Require(to.SetBytes(type, value.data, value.size), CKR_HOST_MEMORY);
}

void SetInternally(CP11Object& object, CK_ATTRIBUTE_TYPE type, const void* data, CK_ULONG length)
{
    // The cast is needed because CK_ATTRIBUTE has no const pointer.
    const CK_ATTRIBUTE attribute = {type, length > 0 ? const_cast<void*>(data) : nullptr, length};
    object.SetAttribute(&attribute, P11_SET_INTERNAL);
}

bool LabelIfUnlabelled(CP11Object& object, const char* label)
{
    return IsEmpty(object, CKA_LABEL) && object.SetString(CKA_LABEL, label);
}

bool HasCipherUsage(const CP11Object& key) { return key.GetBool(CKA_DECRYPT) || key.GetBool(CKA_ENCRYPT); }

bool HasSignatureUsage(const CP11Object& key) { return key.GetBool(CKA_SIGN) || key.GetBool(CKA_VERIFY); }

std::unique_ptr<CP11Certificate> CopyCertificate(const CP11Object& certificate)
{
    return CopyAs<CP11Certificate>(certificate);
}

std::unique_ptr<CP11PublicKey> CopyPublicKey(const CP11Object& key) { return CopyAs<CP11PublicKey>(key); }

std::unique_ptr<CP11PrivateKey> CopyPrivateKey(const CP11Object& key) { return CopyAs<CP11PrivateKey>(key); }
