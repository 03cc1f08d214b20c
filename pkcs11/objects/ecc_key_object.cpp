/*
 * Adds the curve and the key material to the public and private key classes, and fixes the key
 * type to CKK_EC. What must be present depends on the mode: creation brings the material along,
 * generation does not. Each Validate checks its own attributes before those of its base.
 */
#include "pkcs11/objects/ecc_key_object.h"

#include "pkcs11/api/log_frame.h"

namespace {

// Counted by GetSize, and reported by IsOnCard.
constexpr uint8_t kMaterial = P11_RULE_SIZE | P11_RULE_ON_CARD;

constexpr CP11AttributeRule kPublicRules[] = {
    {CKA_EC_PARAMS, P11_FORM_DER, 0, kMade, kMaterial},
    {CKA_EC_POINT, P11_FORM_BYTES, 0, kCreated, kMaterial},
};

constexpr CP11AttributeRule kPrivateRules[] = {
    {CKA_EC_PARAMS, P11_FORM_DER, 0, kMade, kMaterial},
    {CKA_VALUE, P11_FORM_BYTES, 0, kCreated, kMaterial},
};

} // namespace

const CP11Layer CP11ECCPublicKey::kLayer("CP11ECCPublicKey::CP11ECCPublicKey ", &CP11PublicKey::kLayer, kPublicRules,
                                         true);
const CP11Layer CP11ECCPrivateKey::kLayer("CP11ECCPrivateKey::CP11ECCPrivateKey ", &CP11PrivateKey::kLayer,
                                          kPrivateRules, true);

CP11ECCPublicKey::CP11ECCPublicKey()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_KEY_TYPE, CKK_EC);
}

CP11ECCPrivateKey::CP11ECCPrivateKey()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_KEY_TYPE, CKK_EC);
}

void CP11ECCPublicKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_KEY_TYPE) == CKK_EC, CKA_KEY_TYPE);
    // Generation needs the curve but can't have the point yet, so only creation asks for both.
    if (mode == P11_SET_CREATE || mode == P11_SET_GENERATE)
        RequireValue(CKA_EC_PARAMS);
    if (mode == P11_SET_CREATE)
        RequireValue(CKA_EC_POINT);
    CP11PublicKey::Validate(mode);
}

void CP11ECCPrivateKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_KEY_TYPE) == CKK_EC, CKA_KEY_TYPE);
    // The second argument turns the check round: creation needs both the curve and the value,
    // while every other mode but copying needs both empty. A private template for generation that
    // names a curve thus fails with CKR_TEMPLATE_INCONSISTENT.
    if (mode != P11_SET_COPY)
        for (const CP11AttributeRule& rule : kLayer)
            RequireValue(rule.type, mode == P11_SET_CREATE);
    CP11PrivateKey::Validate(mode);
}

// The caller owns the result, and must give it CKA_EC_POINT before it can pass Validate with
// P11_SET_CREATE.
std::unique_ptr<CP11ECCPublicKey> CP11ECCPrivateKey::MakePublicKey() const
{
    return RunLoggingFailure("CP11ECCPrivateKey::MakePublicKey ", [&] {
        auto key = std::make_unique<CP11ECCPublicKey>();
        CopyPublicPart(*key);
        return key;
    });
}
