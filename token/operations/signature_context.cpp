#include "token/operations/signature_context.h"

#include "crypto/keys/ecc_key.h"
#include "crypto/keys/rsa_key.h"
#include "pkcs11/objects/ec_domain.h"
#include "token/containers/container_list.h"
#include "token/error_lines.h"
#include "token/objects/object_attributes.h"
#include "token/operations/card_keys.h"
#include "token/operations/operation_rules.h"
#include "token/operations/padding_parameters.h"
#include "token/require.h"

namespace {

/// Which of them a token offers is up to its mechanism table.
constexpr struct
{
    CK_MECHANISM_TYPE mechanism;
    key_mechanism scheme;
    digest_type digest;
} kSchemes[] = {
    {CKM_RSA_X_509, KEY_MECH_RSA_RAW, DIGEST_NONE},
    {CKM_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_NONE},
    {CKM_SHA1_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_SHA1},
    {CKM_SHA224_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_SHA224},
    {CKM_SHA256_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_SHA256},
    {CKM_SHA384_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_SHA384},
    {CKM_SHA512_RSA_PKCS, KEY_MECH_RSA_PKCS1, DIGEST_SHA512},
    {CKM_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_NONE},
    {CKM_SHA1_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_SHA1},
    {CKM_SHA224_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_SHA224},
    {CKM_SHA256_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_SHA256},
    {CKM_SHA384_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_SHA384},
    {CKM_SHA512_RSA_PKCS_PSS, KEY_MECH_RSA_PSS, DIGEST_SHA512},
    {CKM_ECDSA, KEY_MECH_ECDSA, DIGEST_NONE},
    {CKM_ECDSA_SHA1, KEY_MECH_ECDSA, DIGEST_SHA1},
    {CKM_ECDSA_SHA224, KEY_MECH_ECDSA, DIGEST_SHA224},
    {CKM_ECDSA_SHA256, KEY_MECH_ECDSA, DIGEST_SHA256},
    {CKM_ECDSA_SHA384, KEY_MECH_ECDSA, DIGEST_SHA384},
    {CKM_ECDSA_SHA512, KEY_MECH_ECDSA, DIGEST_SHA512},
};

uint64_t ToKeyMechanism(CK_MECHANISM_TYPE mechanism)
{
    for (const auto& row : kSchemes)
        if (row.mechanism == mechanism)
            return uint64_t{row.scheme} + row.digest;
    throw CP11Exception(CKR_MECHANISM_INVALID);
}

void CheckKey(const CP11CardToken& token, const signature_direction& direction, const CP11Mechanism& row,
              const CP11Object& key)
{
    RequireKeyClass(key, direction.keyClass);
    bool hasType = false;
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE, &hasType);
    Require(hasType && token.hasKeyPairType(keyType), CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
    RequireAllowed(key, row.GetType(), row.IsPSS() && token.GetDialect().toleratesUnlistedPss);
    RequireUsage(key, direction.usage);
}

/// All that a context learns of an EC key on the card.
void LoadCurve(const CP11Object& key, CKeyContext& context)
{
    CK_ULONG length = 0;
    const uint8_t* params = key.GetBytes(CKA_EC_PARAMS, &length);
    try {
        LoadEcDomain(params, length, context);
    } catch (const CP11Exception& e) {
        throw CP11Exception(e.GetCode() == CKR_ATTRIBUTE_VALUE_INVALID ? CKR_KEY_TYPE_INCONSISTENT : e.GetCode());
    }
}

std::unique_ptr<CKeyAsymetric> LoadKey(const CP11Object& key, bool staysOnCard)
{
    const bool isRsa = key.GetULong(CKA_KEY_TYPE) == CKK_RSA;
    std::unique_ptr<CKeyAsymetric> context;
    if (isRsa)
        context = std::make_unique<CRSA>();
    else
        context = std::make_unique<CECC>();

    if (!staysOnCard)
        CP11Session::WriteKeyToCtx(&key, context.get());
    else if (isRsa)
        LoadModulusSize(key, *context);
    else
        LoadCurve(key, *context);
    SetKeyHandle(*context, key.GetHandle());
    return context;
}

/// A PSS encoding has one bit less than the modulus, whose length in bytes does not tell its bits.
void LoadModulus(const CP11Object& key, CKeyContext& context)
{
    CK_ULONG length = 0;
    const uint8_t* modulus = key.GetBytes(CKA_MODULUS, &length);
    RequireDone(context.SetAttribute(RSA_A_MODULUS, modulus, length), context);
}

/// CKR_SIGNATURE_INVALID for a result that is wrong. Any other failure tells that it can't be checked: there is no
/// public key, or the software can't compute with it.
CK_RV CheckResult(const CP11Object* publicKey, const card_result& result)
{
    return GetFailureOf([&] {
        Require(publicKey != nullptr, CKR_KEY_HANDLE_INVALID);
        const std::unique_ptr<CKeyAsymetric> context = LoadKey(*publicKey, false);
        RequireDone(context->CheckPublicKey() && context->SetParam(KEY_P_MECHANISM, result.scheme) &&
                        context->Init(KEY_OP_VERIFY) &&
                        context->Process(result.data.data, result.data.size, result.made.data, result.made.size),
                    *context);
    });
}

} // namespace

void StartSignature(const CP11CardToken& token, const signature_direction& direction, CK_SESSION_HANDLE hSession,
                    const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE hKey)
{
    const CP11Mechanism& row = CheckOperationMechanism(token, mechanism, direction.purpose);
    if (row.IsPSS())
        checkPssParams(*mechanism);
    else
        RequireNoParameter(*mechanism);

    CP11Session& session = *token.GetSession(hSession);
    const bool staysOnCard = direction.keyClass == CKO_PRIVATE_KEY && IsCardKey(token, hKey);
    const CP11Object& key = *token.GetObject(hKey);
    CheckKey(token, direction, row, key);
    Require((session.*direction.getContext)() == nullptr, CKR_OPERATION_ACTIVE);

    std::unique_ptr<CKeyAsymetric> context = LoadKey(key, staysOnCard);
    const uint64_t cardKeyFlag = staysOnCard ? token.GetDialect().cardKeyFlag : 0;
    if (row.IsPSS() && (cardKeyFlag & KEY_OP_PADDING_ONLY) != 0)
        LoadModulus(key, *context);
    RequireDone(context->SetParam(KEY_P_MECHANISM, ToKeyMechanism(row.GetType())) &&
                    context->Init(direction.operation | cardKeyFlag),
                *context);
    (session.*direction.setContext)(std::move(context));
}

void RequireRightResult(const CContainerList& containers, const CKeyContainer& container, const card_result& result)
{
    const CK_RV failure = CheckResult(container.GetPublicKey(), result);
    if (failure == CKR_OK)
        return;
    // Another program can have put a new key in this one's place. To ask the card each time would cost commands.
    containers.requireSameKeyOnCard(container);
    if (failure != CKR_SIGNATURE_INVALID)
        return;
    // The object may have its numbers from a file or an application. The card's own have the last word.
    const std::unique_ptr<CP11PublicKey> publicKey = CopyPublicKey(*container.GetPublicKey());
    containers.readPublicKey(container, *publicKey);
    // A wrong result is of no use, and that of an RSA key can give the private key away.
    Require(CheckResult(publicKey.get(), result) != CKR_SIGNATURE_INVALID, CKR_DEVICE_ERROR,
            "The key of container %d has given a wrong result.\n", container.GetIndex());
}

CKeyAsymetric& GetOpenSignature(CKeyContext* context)
{
    auto& key = GetRunning<CKeyAsymetric>(context);
    Require(!(key.GetState() & KEY_STATE_COMPLETE), CKR_OPERATION_NOT_INITIALIZED);
    return key;
}
