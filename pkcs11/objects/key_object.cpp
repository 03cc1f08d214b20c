/*
 * Holds the attribute rules, defaults and checks that keys share whatever their algorithm. CP11Key
 * gives the common layer, and the public, private and secret classes each put theirs on top.
 * SetAttribute also keeps the two flags that tell a key's history in step with its present state.
 * Validate goes from the derived class to CP11Key and on to the storage object, checking the
 * object class first.
 */
#include "pkcs11/objects/key_object.h"

#include "pkcs11/generation.h"

#include <cstring>

namespace {

// For attributes that the module sets itself. CP11Object's setters pass P11_SET_CREATE, which this
// mask doesn't name, so the code below writes the history flags through CP11Base.
constexpr uint32_t kInternal = WrittenBy(P11_SET_INTERNAL);

// The key type starts as unavailable and is filled in by the constructor for the algorithm;
// Validate refuses a key that still has the default.
constexpr CP11AttributeRule kKeyRules[] = {
    {CKA_KEY_TYPE, P11_FORM_ULONG, CK_UNAVAILABLE_INFORMATION, kMade, P11_RULE_SIZE},
    {CKA_ID, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_START_DATE, P11_FORM_DATE_ONCE, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_END_DATE, P11_FORM_DATE_ONCE, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_DERIVE, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_LOCAL, P11_FORM_BOOL, CK_FALSE, kCreated, P11_RULE_SIZE},
    {CKA_KEY_GEN_MECHANISM, P11_FORM_ULONG, CK_UNAVAILABLE_INFORMATION, kInternal},
    {CKA_ALLOWED_MECHANISMS, P11_FORM_MECHANISMS, 0, kWrittenByAll},
};

// Unless the template says otherwise, a public key may encrypt and verify but not wrap.
constexpr CP11AttributeRule kPublicRules[] = {
    {CKA_SUBJECT, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_ENCRYPT, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_VERIFY, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_VERIFY_RECOVER, P11_FORM_BOOL, CK_TRUE, kMade},
    {CKA_WRAP, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_TRUSTED, P11_FORM_BOOL, CK_FALSE, kWrittenByAll, P11_RULE_SIZE},
    {CKA_WRAP_TEMPLATE, P11_FORM_EMPTY, 0, kWrittenByAll},
};

// CKA_ALWAYS_SENSITIVE and CKA_NEVER_EXTRACTABLE stand behind what they depend on, so that a stored key gets back
// what was stored.
constexpr CP11AttributeRule kPrivateRules[] = {
    {CKA_SUBJECT, P11_FORM_BYTES, 0, kWrittenByAll, P11_RULE_SIZE},
    {CKA_SENSITIVE, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_DECRYPT, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_SIGN, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_SIGN_RECOVER, P11_FORM_BOOL, CK_TRUE, kMade},
    {CKA_UNWRAP, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_EXTRACTABLE, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_ALWAYS_SENSITIVE, P11_FORM_BOOL, CK_TRUE, kInternal},
    {CKA_NEVER_EXTRACTABLE, P11_FORM_BOOL, CK_TRUE, kInternal},
    {CKA_WRAP_WITH_TRUSTED, P11_FORM_BOOL, CK_FALSE, kMade},
};

// CKA_VALUE and CKA_VALUE_LEN carry no flags, so the key bytes don't count in GetSize.
constexpr CP11AttributeRule kSecretRules[] = {
    {CKA_SENSITIVE, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_ENCRYPT, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_DECRYPT, P11_FORM_BOOL, CK_TRUE, kMade, P11_RULE_SIZE},
    {CKA_SIGN, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_VERIFY, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_WRAP, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_UNWRAP, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_EXTRACTABLE, P11_FORM_BOOL, CK_FALSE, kMade, P11_RULE_SIZE},
    {CKA_ALWAYS_SENSITIVE, P11_FORM_BOOL, CK_TRUE, kInternal},
    {CKA_NEVER_EXTRACTABLE, P11_FORM_BOOL, CK_FALSE, kInternal},
    {CKA_CHECK_VALUE, P11_FORM_BYTES, 0, kCreated},
    {CKA_WRAP_WITH_TRUSTED, P11_FORM_BOOL, CK_FALSE, kMade},
    {CKA_TRUSTED, P11_FORM_BOOL, CK_FALSE, kWrittenByAll},
    {CKA_VALUE, P11_FORM_BYTES, 0, kCreated},
    {CKA_VALUE_LEN, P11_FORM_ULONG, 0, kMade},
};

} // namespace

const CP11Layer CP11Key::kLayer("CP11Key::CP11Key ", &CP11StorageObject::kLayer, kKeyRules);
const CP11Layer CP11PublicKey::kLayer("CP11PublicKey::CP11PublicKey ", &CP11Key::kLayer, kPublicRules);
const CP11Layer CP11PrivateKey::kCommonLayer("CP11PrivateKey::CP11PrivateKey ", &CP11Key::kLayer, kPrivateRules);
const CP11Layer CP11SecretKey::kLayer("CP11SecretKey::CP11SecretKey ", &CP11Key::kLayer, kSecretRules);

CP11Key::CP11Key() { AddLayer(kLayer); }

CP11PublicKey::CP11PublicKey()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CLASS, CKO_PUBLIC_KEY);
}

CP11PrivateKey::CP11PrivateKey()
{
    // The common layer has to come first, because the one of this generation rests on it.
    AddLayer(kCommonLayer);
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CLASS, CKO_PRIVATE_KEY);
}

CP11SecretKey::CP11SecretKey()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_CLASS, CKO_SECRET_KEY);
}

// The list is a packed array of mechanism numbers, compared as bytes so that its alignment doesn't
// matter.
bool CP11Key::IsMechanismAllowed(CK_MECHANISM_TYPE mechanism) const
{
    CK_ULONG size = 0;
    bool limited = false;
    const uint8_t* list = GetBytes(CKA_ALLOWED_MECHANISMS, &size, &limited);
    // The sum is compared so that an incomplete entry at the end is never read: with numbers of 8
    // bytes and a size of 20, the entries at 0 and 8 are tested, and 16 + 8 > 20 ends the loop.
    for (CK_ULONG i = 0; i + sizeof mechanism <= size; i += sizeof mechanism)
        if (memcmp(list + i, &mechanism, sizeof mechanism) == 0)
            return true;
    // Set when the key has the attribute at all, even an empty one, so an empty list allows
    // nothing and only a key without the attribute is unlimited.
    return !limited;
}

void CP11Key::SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode)
{
    // The base has to store the value first, since the tests below read the new state. If it
    // throws, the history flags stay as they were.
    CP11StorageObject::SetAttribute(attribute, mode);
    // A key that was readable once can no longer claim that it never was.
    if (attribute->type == CKA_SENSITIVE && !GetBool(CKA_SENSITIVE))
        CP11Base::SetBool(CKA_ALWAYS_SENSITIVE, CK_FALSE);
    // This goes one way only: setting CKA_EXTRACTABLE to true and then back to false leaves
    // CKA_NEVER_EXTRACTABLE false.
    if (attribute->type == CKA_EXTRACTABLE && GetBool(CKA_EXTRACTABLE))
        CP11Base::SetBool(CKA_NEVER_EXTRACTABLE, CK_FALSE);
}

void CP11Key::Validate(EP11SetMode mode)
{
    // Only creation is checked, because a key brought in from outside can't claim to have been
    // made here.
    RequireValid(mode != P11_SET_CREATE || !GetBool(CKA_LOCAL), CKA_LOCAL, CKR_ATTRIBUTE_VALUE_INVALID);
    // The attribute must still have its default, so a generating mechanism can be recorded only
    // after validation.
    RequireValid(GetULong(CKA_KEY_GEN_MECHANISM) == CK_UNAVAILABLE_INFORMATION, CKA_KEY_GEN_MECHANISM,
                 CKR_ATTRIBUTE_VALUE_INVALID);
    RequireValid(GetULong(CKA_KEY_TYPE) != CK_UNAVAILABLE_INFORMATION, CKA_KEY_TYPE, CKR_KEY_TYPE_INCONSISTENT);
    CP11StorageObject::Validate(mode);
}

void CP11PublicKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CLASS) == CKO_PUBLIC_KEY, CKA_CLASS, CKR_ATTRIBUTE_VALUE_INVALID);
    CP11Key::Validate(mode);
}

// More than a check: in every mode but P11_SET_GENERATE it withdraws CKA_ALWAYS_SENSITIVE, so a
// created or copied key loses that claim even if CKA_SENSITIVE is true.
void CP11PrivateKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CLASS) == CKO_PRIVATE_KEY, CKA_CLASS, CKR_ATTRIBUTE_VALUE_INVALID);
    // A private key that isn't sensitive passes only as a session object, and only where the
    // generation allows it; with CKA_TOKEN true it is refused everywhere.
    const bool mayBeReadable = kPkcs11Generation.allowsReadableSessionKeys && !GetBool(CKA_TOKEN);
    RequireValid(GetBool(CKA_SENSITIVE) || mayBeReadable, CKA_SENSITIVE, CKR_ATTRIBUTE_VALUE_INVALID);
    if (mode != P11_SET_GENERATE) // who knows where the key was before
        CP11Base::SetBool(CKA_ALWAYS_SENSITIVE, CK_FALSE);
    CP11Key::Validate(mode);
}

void CP11SecretKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_CLASS) == CKO_SECRET_KEY, CKA_CLASS, CKR_ATTRIBUTE_VALUE_INVALID);
    // A created key brings its bytes, whereas in the other modes there are none to ask for and the
    // length must say how many to make.
    if (mode == P11_SET_CREATE)
        RequireValue(CKA_VALUE);
    else
        RequireValid(GetULong(CKA_VALUE_LEN) != 0, CKA_VALUE_LEN);
    CP11Key::Validate(mode);
}
