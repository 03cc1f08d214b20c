/*
 * Builds the context in which an encryption or a decryption will run, and leaves starting it to
 * the caller. The mechanism is checked first and decides between an RSA context with its padding
 * and a block cipher context with its mode and IV; then the session is looked up and the key is
 * loaded. Class, type, permitted mechanisms and usage are checked before a key's value goes into
 * the context. A failure at any step is thrown, and the unfinished context is destroyed.
 */
#include "token/operations/cipher_context.h"

#include "crypto/keys/rsa_key.h"
#include "pkcs11/objects/secret_key_types.h"
#include "token/error_lines.h"
#include "token/operations/card_keys.h"
#include "token/operations/operation_rules.h"
#include "token/operations/padding_parameters.h"
#include "token/require.h"

namespace {

// A block mechanism without a row here is refused by GetBlockMode, even when the token's own
// mechanism checks have accepted it.
constexpr struct
{
    CK_MECHANISM_TYPE mechanism;
    symmetric_mode mode;
} kBlockModes[] = {
    {CKM_DES_ECB, SYM_MODE_ECB},      {CKM_DES_CBC, SYM_MODE_CBC},      {CKM_DES_CBC_PAD, SYM_MODE_CBC_PAD},
    {CKM_DES3_ECB, SYM_MODE_ECB},     {CKM_DES3_CBC, SYM_MODE_CBC},     {CKM_DES3_CBC_PAD, SYM_MODE_CBC_PAD},
    {CKM_AES_ECB, SYM_MODE_ECB},      {CKM_AES_CBC, SYM_MODE_CBC},      {CKM_AES_CBC_PAD, SYM_MODE_CBC_PAD},
    {CKM_CAMELLIA_ECB, SYM_MODE_ECB}, {CKM_CAMELLIA_CBC, SYM_MODE_CBC}, {CKM_CAMELLIA_CBC_PAD, SYM_MODE_CBC_PAD},
};

symmetric_mode GetBlockMode(CK_MECHANISM_TYPE mechanism)
{
    for (const auto& row : kBlockModes)
        if (row.mechanism == mechanism)
            return row.mode;
    throw CP11Exception(CKR_MECHANISM_INVALID);
}

std::unique_ptr<CKeyContext> MakeBlockContext(const CK_MECHANISM& mechanism, CK_KEY_TYPE keyType)
{
    const symmetric_mode mode = GetBlockMode(mechanism.mechanism);
    // ECB has no IV and allows no parameter. Both CBC modes need one, of which only the presence
    // is checked here, not whether its length fits the block.
    if (mode == SYM_MODE_ECB)
        RequireNoParameter(mechanism);
    else
        Require(mechanism.pParameter != nullptr && mechanism.ulParameterLen > 0, CKR_MECHANISM_PARAM_INVALID);

    std::unique_ptr<CKeyContext> context = GetSecretKeyType(keyType).make();
    RequireDone(context->SetParam(SYM_P_MODE, mode) &&
                    context->SetAttribute(SYM_A_IV, mechanism.pParameter, mechanism.ulParameterLen),
                *context);
    return context;
}

uint64_t GetRsaPadding(const CK_MECHANISM& mechanism)
{
    // One number carries both the padding and the digest named in the OAEP parameter. The other
    // two paddings have no digest and allow no parameter.
    if (mechanism.mechanism == CKM_RSA_PKCS_OAEP)
        return uint64_t{KEY_MECH_RSA_OAEP} + GetOaepDigest(mechanism);
    Require(mechanism.mechanism == CKM_RSA_PKCS || mechanism.mechanism == CKM_RSA_X_509, CKR_MECHANISM_INVALID);
    RequireNoParameter(mechanism);
    return mechanism.mechanism == CKM_RSA_PKCS ? KEY_MECH_RSA_PKCS1 : KEY_MECH_RSA_RAW;
}

std::unique_ptr<CKeyContext> MakeRsaContext(const CK_MECHANISM& mechanism)
{
    auto context = std::make_unique<CRSA>();
    RequireDone(context->SetParam(KEY_P_MECHANISM, GetRsaPadding(mechanism)), *context);
    return context;
}

void LoadKey(const CP11CardToken& token, const CP11Mechanism& row, CK_OBJECT_HANDLE hKey,
             const cipher_direction& direction, CKeyContext& context)
{
    const bool isRsa = context.IsType(KEY_CTX_T_ASYMETRIC);
    // True for decryption only: encryption asks for a public key, and that one is loaded and used
    // in software even if it is on the card.
    const bool staysOnCard = IsCardKey(token, hKey) && isRsa && direction.rsaKeyClass == CKO_PRIVATE_KEY;
    const CP11Object& key = *token.GetObject(hKey);

    // Where the dialect wants it, the size is read ahead of the checks, so a failure to read it is
    // reported before a wrong class, type or usage. It is loaded again below.
    if (staysOnCard && token.GetDialect().readsModulusFirst)
        LoadModulusSize(key, context);
    if (isRsa)
        RequireKeyClass(key, direction.rsaKeyClass);
    bool hasType = false;
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE, &hasType);
    // Both sides are mapped first, so key types that ToCipherKeyType treats alike match. A key
    // without a type is refused.
    Require(hasType && ToCipherKeyType(keyType) == ToCipherKeyType(row.GetKeyType()), CKR_KEY_TYPE_INCONSISTENT,
            kWrongKeyTypeLine);
    RequireAllowed(key, row.GetType());
    RequireUsage(key, direction.usage);

    if (staysOnCard)
        LoadModulusSize(key, context);
    else
        CP11Session::WriteKeyToCtx(&key, &context);
    // StartRsa reads this handle back to decide whether the card has to do the private key's step.
    SetKeyHandle(context, hKey);
}

} // namespace

std::unique_ptr<CKeyContext> prepareCipherContext(const CP11CardToken& token, CK_SESSION_HANDLE hSession,
                                                  const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE hKey,
                                                  const cipher_direction& direction)
{
    const token_dialect& dialect = token.GetDialect();
    const CMethodName method(dialect.className, __func__);
    std::unique_ptr<CKeyContext> context;
    CLogFrame(method.Get(), "0x%.8lx,%p,0x%.8lx,%s", dialect.toLogged(hSession), static_cast<const void*>(mechanism),
              dialect.toLogged(hKey), direction.name)
        .Run([&] {
            const CP11Mechanism& row = CheckOperationMechanism(token, mechanism, direction.purpose);
            const CK_KEY_TYPE keyType = row.GetKeyType();
            context = keyType == CKK_RSA ? MakeRsaContext(*mechanism) : MakeBlockContext(*mechanism, keyType);
            // Called for the lookup alone. Its place sets which error wins: a bad mechanism or
            // parameter is reported before a bad session, and that before a bad key.
            token.GetSession(hSession);
            LoadKey(token, row, hKey, direction, *context);
            // The frame gets a bare pointer only; the variable outside the lambda keeps ownership
            // until the function returns it.
            return context.get();
        });
    return context;
}
