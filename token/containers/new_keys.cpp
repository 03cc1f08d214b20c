#include "token/containers/new_keys.h"

#include "pkcs11/objects/attribute_dump.h"
#include "pkcs11/objects/rsa_components.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "pkcs11/slots/token.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"

#include <algorithm>

namespace {

constexpr uint8_t kUsualExponentBytes[] = {0x01, 0x00, 0x01};

} // namespace

CK_ULONG CheckRsaKey(const CP11Object& key)
{
    CRSA context;
    for (const rsa_component& component : kRsaComponents) {
        const CByteRun value = GetRun(key, component.attribute);
        Require(value.size > 0 && context.SetAttribute(component.keyAttribute, value.data, value.size),
                CKR_ATTRIBUTE_VALUE_INVALID, "Unexpected '%s' attribute value for test.\n", component.name);
    }
    Require(context.CheckPrivateKey(), CKR_TEMPLATE_INCONSISTENT, "RSA key attributes inconsistent.\n");
    return 8 * GetRun(key, CKA_MODULUS).size;
}

void RequireKeySize(const CP11Token& token, CK_KEY_TYPE keyType, CK_ULONG keyBits)
{
    const bool isRsa = keyType == CKK_RSA;
    Require(keyBits >= token.GetULong(isRsa ? TOKEN_A_MIN_RSA_KEY_SIZE : TOKEN_A_MIN_ECC_KEY_SIZE) &&
                keyBits <= token.GetULong(isRsa ? TOKEN_A_MAX_RSA_KEY_SIZE : TOKEN_A_MAX_ECC_KEY_SIZE),
            CKR_KEY_SIZE_RANGE);
}

void WipeSecrets(CP11PrivateKey& key)
{
    for (const CAttribute* attribute : key.GetAttributes())
        if (IsSecretAttribute(attribute->GetId(), CKO_PRIVATE_KEY))
            SetInternally(key, attribute->GetId(), nullptr, 0);
}

std::unique_ptr<CP11PublicKey> DeriveHiddenPublicKey(const CP11PrivateKey& rsaKey)
{
    std::unique_ptr<CP11PublicKey> key = static_cast<const CP11RSAPrivateKey&>(rsaKey).MakePublicKey();
    key->SetBool(CKA_HIDDEN, CK_TRUE);
    return key;
}

void CompleteImportedPair(const CKeyContainer& container, const CObjectFiller& filler)
{
    CP11Object& privateKey = *container.GetPrivateKey();
    filler.fillPrivateKey(privateKey);
    filler.fillPublicKey(*container.GetPublicKey(), &privateKey);
    LabelIfUnlabelled(privateKey, GetText(container, CKA_CONTAINER_LABEL));
    CopyValue(privateKey, *container.GetPublicKey(), CKA_LABEL);
}

void SettleExponent(CP11Object& publicKey, CP11Object& privateKey, std::initializer_list<uint64_t> offered,
                    uint64_t logLevel)
{
    CK_ULONG length = 0;
    const uint8_t* given = publicKey.GetBytes(CKA_PUBLIC_EXPONENT, &length);
    if (length == 0) {
        for (CP11Object* key : {&publicKey, &privateKey})
            key->SetBytes(CKA_PUBLIC_EXPONENT, kUsualExponentBytes, sizeof kUsualExponentBytes);
        return;
    }
    LogPrint(logLevel, "CKA_PUBLIC_EXPONENT :\n");
    LogDump(logLevel, given, length);
    uint64_t exponent = 0;
    for (CK_ULONG i = 0; i < length; ++i)
        exponent = exponent << 8 | given[i];
    Require(length <= sizeof exponent && std::count(offered.begin(), offered.end(), exponent) > 0,
            CKR_ATTRIBUTE_VALUE_INVALID, "Unexpected 'CKA_PUBLIC_EXPONENT' attribute value.\n");
}

void CompleteGeneratedPair(const CKeyContainer& container, CK_MECHANISM_TYPE mechanism, const CObjectFiller& filler)
{
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    for (CP11Object* key : {&publicKey, &privateKey}) {
        SetInternally(*key, CKA_KEY_GEN_MECHANISM, &mechanism, sizeof mechanism);
        key->SetBool(CKA_LOCAL, CK_TRUE);
    }
    filler.fillPublicKey(publicKey, &privateKey);
    if (IsEmpty(privateKey, CKA_ID))
        CopyValue(publicKey, privateKey, CKA_ID);
}
