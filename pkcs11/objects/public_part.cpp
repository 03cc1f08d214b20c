/// What a public key takes over from its private key.
#include "pkcs11/objects/key_object.h"

#include <cstring>

namespace {

// Each row names the private key's attribute and the public key's that receives its value. Most
// keep their type; the usages change to their counterparts, so a key that may decrypt gets a
// public key that may encrypt.
constexpr struct
{
    CK_ATTRIBUTE_TYPE from;
    CK_ATTRIBUTE_TYPE to;
} kShared[] = {
    {CKA_TOKEN, CKA_TOKEN},
    {CKA_MODIFIABLE, CKA_MODIFIABLE},
    {CKA_LABEL, CKA_LABEL},
    {CKA_ID, CKA_ID},
    {CKA_START_DATE, CKA_START_DATE},
    {CKA_END_DATE, CKA_END_DATE},
    {CKA_DERIVE, CKA_DERIVE},
    {CKA_LOCAL, CKA_LOCAL},
    {CKA_ALLOWED_MECHANISMS, CKA_ALLOWED_MECHANISMS},
    {CKA_SUBJECT, CKA_SUBJECT},
    {CKA_DECRYPT, CKA_ENCRYPT},
    {CKA_SIGN, CKA_VERIFY},
    {CKA_UNWRAP, CKA_WRAP},
    {CKA_MODULUS, CKA_MODULUS},
    {CKA_PUBLIC_EXPONENT, CKA_PUBLIC_EXPONENT},
    {CKA_EC_PARAMS, CKA_EC_PARAMS},
};

} // namespace

void CP11PrivateKey::CopyPublicPart(CP11PublicKey& key) const
{
    for (const auto& row : kShared) {
        const CAttribute* held = FindAttribute(row.from);
        // Lets one table serve RSA and EC keys alike: rows that this key has no attribute for are
        // passed over.
        if (held == nullptr)
            continue;
        // Text is therefore cut there, while other values are copied at full size.
        const char* text = held->GetString(); // ends at its first NUL
        key.SetBytes(row.to, held->GetValue(), text ? strlen(text) : held->GetSize());
    }
}
