/*
 * Defines RSA public and private keys as layers of attribute rules on top of the general key
 * classes. Each constructor adds its layer and fixes the key type; Validate later checks that a
 * template brought the key's numbers when creating and left them out when generating, then hands
 * on to the base class. A private key can also produce its public key, by filling a new object
 * from its own attributes.
 */
#include "pkcs11/objects/rsa_key_object.h"

#include "pkcs11/api/log_frame.h"

namespace {

constexpr uint8_t kMaterial = P11_RULE_SIZE | P11_RULE_ON_CARD;

constexpr CP11AttributeRule kPublicRules[] = {
    {CKA_MODULUS, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_MODULUS_BITS, P11_FORM_ULONG, 0, kMade, kMaterial},
    {CKA_PUBLIC_EXPONENT, P11_FORM_BYTES, 0, kMade, kMaterial},
};

constexpr CP11AttributeRule kPrivateRules[] = {
    {CKA_MODULUS, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_PUBLIC_EXPONENT, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_PRIVATE_EXPONENT, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_PRIME_1, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_PRIME_2, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_EXPONENT_1, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_EXPONENT_2, P11_FORM_BYTES, 0, kCreated, kMaterial},
    {CKA_COEFFICIENT, P11_FORM_BYTES, 0, kCreated, kMaterial},
};

} // namespace

const CP11Layer CP11RSAPublicKey::kLayer("CP11RSAPublicKey::CP11RSAPublicKey ", &CP11PublicKey::kLayer, kPublicRules,
                                         true);
const CP11Layer CP11RSAPrivateKey::kLayer("CP11RSAPrivateKey::CP11RSAPrivateKey ", &CP11PrivateKey::kLayer,
                                          kPrivateRules, true);

CP11RSAPublicKey::CP11RSAPublicKey()
{
    AddLayer(kLayer);
    // Named with its class to get past the override in CP11Object, which would send the value
    // through SetAttribute and its rules.
    CP11Base::SetULong(CKA_KEY_TYPE, CKK_RSA);
}

CP11RSAPrivateKey::CP11RSAPrivateKey()
{
    AddLayer(kLayer);
    CP11Base::SetULong(CKA_KEY_TYPE, CKK_RSA);
}

void CP11RSAPublicKey::SetAttribute(const CK_ATTRIBUTE* attribute, EP11SetMode mode)
{
    CP11PublicKey::SetAttribute(attribute, mode);
    // Reached only if the base class accepted the modulus, as refusals are thrown. A stored
    // modulus of 256 bytes, read by Decode, sets the size to 2048 bits.
    if (attribute->type == CKA_MODULUS && mode == P11_SET_INTERNAL)
        CP11Base::SetULong(CKA_MODULUS_BITS, 8 * attribute->ulValueLen);
}

void CP11RSAPublicKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_KEY_TYPE) == CKK_RSA, CKA_KEY_TYPE);
    if (mode == P11_SET_CREATE || mode == P11_SET_GENERATE) {
        // An application gives either the modulus or its size.
        const bool created = mode == P11_SET_CREATE;
        // With false as second argument RequireValue demands that there is no value, so a template
        // for generating must not bring a modulus.
        RequireValue(CKA_MODULUS, created);
        const CK_ULONG bits = GetULong(CKA_MODULUS_BITS);
        // Creating needs a size of 0 and generating any other: 2048 passes when generating and is
        // refused when creating.
        if ((bits == 0) != created) {
            LogPrint(LOG_ERROR, "Attribute [ %s ] value invalid (%d-0x%.8lx) !\n", GetCkaName(CKA_MODULUS_BITS),
                     static_cast<int>(bits), bits);
            throw CP11Exception(CKR_TEMPLATE_INCONSISTENT);
        }
        // When generating, the exponent may be left out.
        if (created)
            RequireValue(CKA_PUBLIC_EXPONENT);
    }
    CP11PublicKey::Validate(mode);
}

void CP11RSAPrivateKey::Validate(EP11SetMode mode)
{
    RequireValid(GetULong(CKA_KEY_TYPE) == CKK_RSA, CKA_KEY_TYPE);
    // Going through the layer's own table means that a number added to kPrivateRules is checked
    // here as well. Creating requires each of them; generating forbids them, since the numbers are
    // still to be made. A copy is not checked for them.
    if (mode != P11_SET_COPY)
        for (const CP11AttributeRule& rule : kLayer)
            RequireValue(rule.type, mode == P11_SET_CREATE);
    CP11PrivateKey::Validate(mode);
}

std::unique_ptr<CP11RSAPublicKey> CP11RSAPrivateKey::MakePublicKey() const
{
    return RunLoggingFailure("CP11RSAPrivateKey::MakePublicKey ", [&] {
        // The constructor has to come first: it adds the attributes, and CopyPublicPart only sets
        // values. If one is refused, the unfinished key is freed.
        auto key = std::make_unique<CP11RSAPublicKey>();
        CopyPublicPart(*key);
        return key;
    });
}
