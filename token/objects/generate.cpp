// C_GenerateKey and C_GenerateKeyPair.

#include "pkcs11/objects/secret_key_types.h"
#include "token/error_lines.h"
#include "token/objects/object_classes.h"
#include "token/objects/object_rules.h"
#include "token/operations/mechanism_checks.h"
#include "token/require.h"
#include "token/token_store.h"

namespace {

constexpr char kMechanismLine[] = "Mechanism : %s\n";
constexpr template_caption kPublicKeyCaption = {"*** Public key template ***", "***************************"};

/// The template's number, or this one when it has none.
CK_ULONG GetOr(const CP11Template& wanted, CK_ATTRIBUTE_TYPE type, CK_ULONG otherwise)
{
    // The flag tells a missing attribute from one whose value is 0, which must be returned as it
    // stands.
    bool found = false;
    const CK_ULONG value = wanted.GetULong(type, &found);
    return found ? value : otherwise;
}

void CheckOfficerAttributes(const token_dialect& dialect, const CCallingSession& caller, attribute_list attributes)
{
    // A dialect without an officer attribute of its own has kNoAttribute here, and that entry is
    // passed over. HasTrue looks at each entry of the type, so a false entry cannot hide a true
    // one in the same template.
    for (CK_ATTRIBUTE_TYPE type : {dialect.officerAttribute, CK_ATTRIBUTE_TYPE{CKA_TRUSTED}})
        caller.RequireOfficerIf(type != kNoAttribute && attributes.HasTrue(type), type);
}

void ApplyTemplate(const CP11CardToken& token, CP11Object& key, attribute_list attributes, CK_FLAGS purposes)
{
    // The template goes in first, because CompleteKey validates the key as it then stands and adds
    // allowed mechanisms only where the template names none.
    attributes.ApplyTo(key, P11_SET_GENERATE);
    CompleteKey(token, key, attributes, purposes, P11_SET_GENERATE);
}

// --- secret keys

const secret_key_type& GetGeneratedType(const CP11Token& token, const CK_MECHANISM& mechanism)
{
    const CP11Mechanism& row = GetMechanismFor(token, mechanism, {CKF_GENERATE, "CKF_GENERATE"});
    const secret_key_type* type = FindSecretKeyType(row.GetKeyType());
    // The lookup goes from the mechanism to its key type and back to that type's generator. A
    // mechanism that carries the generate flag but is not the generator listed for its key type is
    // refused like an unknown one.
    Require(type != nullptr && type->generator == mechanism.mechanism, CKR_MECHANISM_INVALID);
    RequireNoParameter(mechanism);
    return *type;
}

// For a type of fixed length the attribute is optional but must be right: with both limits at 24,
// a template without CKA_VALUE_LEN yields 24 and one that asks for 16 is refused. For a type of
// variable length the attribute must be there, since the minimum that GetOr falls back on is no
// choice of the application.
CK_ULONG GetKeyLength(const token_dialect& dialect, const secret_key_type& type, const CP11Template& wanted)
{
    const CK_ULONG length = GetOr(wanted, CKA_VALUE_LEN, type.minLength);
    if (type.minLength == type.maxLength)
        Require(length == type.minLength, CKR_ATTRIBUTE_VALUE_INVALID, "Unexpected 'CKA_VALUE_LEN' attribute value.\n");
    else
        Require(wanted.FindAttribute(CKA_VALUE_LEN), dialect.missingClassCode, "Missing 'CKA_VALUE_LEN' attribute.\n");
    return length;
}

/// The key with all its attributes but those of its value.
std::unique_ptr<CP11Object> PrepareSecretKey(const CP11CardToken& token, const CCallingSession& caller,
                                             const secret_key_type& type, attribute_list attributes)
{
    const CP11Template wanted(attributes.first, attributes.count);
    // This comes before the refusal of token keys at the end, so a read-only session that asks for
    // one gets CKR_SESSION_READ_ONLY, and a writable one gets CKR_FUNCTION_NOT_SUPPORTED.
    caller.RequireWritableIf(wanted.GetBool(CKA_TOKEN));
    // Not const, as is the length below, because a CK_ATTRIBUTE holds a plain void pointer to its
    // value.
    CK_KEY_TYPE keyType = type.keyType;
    // A class or key type that the template leaves out counts as the right one; only a
    // contradiction is refused.
    Require(GetOr(wanted, CKA_CLASS, CKO_SECRET_KEY) == CKO_SECRET_KEY, CKR_ATTRIBUTE_VALUE_INVALID, kWrongClassLine);
    Require(GetOr(wanted, CKA_KEY_TYPE, keyType) == keyType, CKR_ATTRIBUTE_VALUE_INVALID, kWrongKeyTypeLine);
    CK_ULONG length = GetKeyLength(token.GetDialect(), type, wanted);
    CheckOfficerAttributes(token.GetDialect(), caller, attributes);

    std::unique_ptr<CP11Object> key = MakeObject(CKO_SECRET_KEY, keyType);
    // The template may name neither the key type nor, for a fixed length, the length. Both are
    // therefore written in internal mode before the template is applied, so that validation finds
    // them.
    const CK_ATTRIBUTE own[] = {{CKA_KEY_TYPE, &keyType, sizeof keyType}, {CKA_VALUE_LEN, &length, sizeof length}};
    attribute_list{own, std::size(own)}.ApplyTo(*key, P11_SET_INTERNAL);
    ApplyTemplate(token, *key, attributes, kSecretKeyPurposes);
    // Asked of the finished key and not of the template, so that a CKA_PRIVATE value the key has
    // from its creation counts too.
    caller.RequireLoginIf(key->GetBool(CKA_PRIVATE));
    // Only session keys are made on this path. The test reads the key itself, after the template
    // has been applied.
    Require(!key->GetBool(CKA_TOKEN), CKR_FUNCTION_NOT_SUPPORTED);
    return key;
}

// --- key pairs

struct key_pair
{
    std::unique_ptr<CP11Object> publicKey;
    std::unique_ptr<CP11Object> privateKey;
};

// The answer comes from the raw templates, before any key exists, and decides only whether the
// session must be writable. If the public template says nothing, a true value in the private one
// is enough. If the public one says false and the private one true, the answer is false unless the
// dialect lets either template decide; PrepareKeyPair then refuses the pair for its differing
// CKA_TOKEN values.
bool AsksForTokenPair(const token_dialect& dialect, attribute_list publicEntries, attribute_list privateEntries)
{
    const bool privateCounts = dialect.eitherTemplateMakesTokenPair || !publicEntries.Has(CKA_TOKEN);
    return publicEntries.HasTrue(CKA_TOKEN) || (privateCounts && privateEntries.HasTrue(CKA_TOKEN));
}

/// The key type that the template names, or the given one.
CK_KEY_TYPE CheckPairTemplate(const CP11CardToken& token, const CP11Template& wanted, CK_OBJECT_CLASS objectClass,
                              CK_KEY_TYPE otherwise)
{
    // A missing class passes as the expected one, so only a template that names another class is
    // refused.
    Require(GetOr(wanted, CKA_CLASS, objectClass) == objectClass, CKR_ATTRIBUTE_TYPE_INVALID, kWrongClassLine);
    const CK_KEY_TYPE keyType = GetOr(wanted, CKA_KEY_TYPE, otherwise);
    Require(token.hasKeyPairType(keyType), CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
    return keyType;
}

/// The two keys with all their attributes but those of their values.
key_pair PrepareKeyPair(const CP11CardToken& token, const CCallingSession& caller, CK_KEY_TYPE mechanismKeyType,
                        attribute_list publicEntries, attribute_list privateEntries)
{
    const token_dialect& dialect = token.GetDialect();
    const CP11Template publicWanted(publicEntries.first, publicEntries.count);
    const CP11Template privateWanted(privateEntries.first, privateEntries.count);
    caller.RequireWritableIf(AsksForTokenPair(dialect, publicEntries, privateEntries));

    // The private template has the last word on the type. NSS and p11tool name none at all.
    CK_KEY_TYPE keyType = CheckPairTemplate(token, publicWanted, CKO_PUBLIC_KEY, mechanismKeyType);
    // Only the public template is checked for officer attributes; CanBeTrusted does not count
    // private keys among the classes that have CKA_TRUSTED.
    CheckOfficerAttributes(dialect, caller, publicEntries);
    // The type found so far is the fallback for the private template, and the result holds for
    // both keys. If the mechanism stands for RSA, the public template names CKK_EC and the private
    // one is silent, both objects are made as EC keys, provided the token has that pair type.
    keyType = CheckPairTemplate(token, privateWanted, CKO_PRIVATE_KEY, keyType);

    key_pair pair{MakeObject(CKO_PUBLIC_KEY, keyType), MakeObject(CKO_PRIVATE_KEY, keyType)};
    ApplyTemplate(token, *pair.publicKey, publicEntries, kPublicKeyPurposes);
    ApplyTemplate(token, *pair.privateKey, privateEntries, kPrivateKeyPurposes);

    // Read after both templates have been applied, so it also covers a private template without
    // CKA_TOKEN, where the value is the one the new object began with.
    const CK_BBOOL isTokenPair = pair.privateKey->GetBool(CKA_TOKEN);
    // A silent public template follows the private key. The comparison below can thus only fail
    // when the public template names CKA_TOKEN itself.
    if (!publicEntries.Has(CKA_TOKEN)) {
        LogPrint(LOG_WARNING, "'CKA_TOKEN' attribute value copied from private key.\n");
        pair.publicKey->SetBool(CKA_TOKEN, isTokenPair);
    }
    // The negation on both sides reduces the values to true or false, so two different non-zero
    // bytes still count as equal.
    Require(!pair.publicKey->GetBool(CKA_TOKEN) == !isTokenPair, dialect.missingClassCode,
            "Different 'CKA_TOKEN' attribute in templates.\n");
    // One private object in the pair is enough to need a login, even if the other is public.
    caller.RequireLoginIf(pair.publicKey->GetBool(CKA_PRIVATE) || pair.privateKey->GetBool(CKA_PRIVATE));
    return pair;
}

} // namespace

void CP11CardToken::GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                                CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey)
{
    const auto work = [&] {
        // Comes before the argument check, so it takes effect even for a call that is then
        // refused.
        endSigPin();
        Require(pMechanism != nullptr && pTemplate != nullptr && ulCount > 0 && phKey != nullptr, CKR_ARGUMENTS_BAD);
        LogMechanism(m_dialect, kMechanismLine, *pMechanism);
        logCaptioned(m_dialect.secretKeyCaption, pTemplate, ulCount);

        // The mechanism is settled before the session is looked up, so with both wrong the caller
        // learns of the mechanism first.
        const secret_key_type& type = GetGeneratedType(*this, *pMechanism);
        const CCallingSession caller(*this, hSession);
        std::unique_ptr<CP11Object> key = PrepareSecretKey(*this, caller, type, {pTemplate, ulCount});
        // The handle is drawn only once the template has passed, so a refused template uses up
        // none. The caller's variable is written last and stays as it was when generation throws.
        const CK_OBJECT_HANDLE handle = nextObjectHandle();
        caller.Get().GenerateKey(key, handle);
        *phKey = handle;
    };
    runOperation(__func__, work, hSession, pMechanism, pTemplate, ulCount, phKey);
}

void CP11CardToken::GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism,
                                    CK_ATTRIBUTE_PTR pPublicKeyTemplate, CK_ULONG ulPublicKeyAttributeCount,
                                    CK_ATTRIBUTE_PTR pPrivateKeyTemplate, CK_ULONG ulPrivateKeyAttributeCount,
                                    CK_OBJECT_HANDLE_PTR phPublicKey, CK_OBJECT_HANDLE_PTR phPrivateKey)
{
    // The lists are built outside the work so that the argument check, the log and the preparation
    // see the same entries. A private count of 0 turns any pointer into null; a null pointer with
    // a count above 0 is kept and refused below.
    const attribute_list publicEntries{pPublicKeyTemplate, ulPublicKeyAttributeCount};
    // Java asks for nothing of the private key of an EC pair, and its pointer to that is not null.
    const attribute_list privateEntries{ulPrivateKeyAttributeCount > 0 ? pPrivateKeyTemplate : nullptr,
                                        ulPrivateKeyAttributeCount};
    const auto work = [&] {
        endSigPin();
        // The public template must have entries, while the private one may be absent altogether.
        Require(pMechanism != nullptr && publicEntries.first != nullptr && publicEntries.count > 0 &&
                    (privateEntries.first != nullptr || privateEntries.count == 0) && phPublicKey != nullptr &&
                    phPrivateKey != nullptr,
                CKR_ARGUMENTS_BAD);
        LogMechanism(m_dialect, kMechanismLine, *pMechanism);
        logCaptioned(kPublicKeyCaption, publicEntries.first, publicEntries.count);
        logCaptioned(m_dialect.privateKeyCaption, privateEntries.first, privateEntries.count);

        const CP11Mechanism& row =
            GetMechanismFor(*this, *pMechanism, {CKF_GENERATE_KEY_PAIR, "CKF_GENERATE_KEY_PAIR"});
        RequireNoParameter(*pMechanism);
        const CCallingSession caller(*this, hSession);
        key_pair pair = PrepareKeyPair(*this, caller, row.GetKeyType(), publicEntries, privateEntries);

        // The private key can stand for both here, because PrepareKeyPair has made sure that the
        // two agree on CKA_TOKEN. The store writes both handles itself. It is told about the login
        // because a pair with CKA_PRIVATE false in both keys gets this far without one.
        if (pair.privateKey->GetBool(CKA_TOKEN))
            return m_store->GeneratePair(*pair.publicKey, *pair.privateKey, caller.IsLoggedIn(), phPublicKey,
                                         phPrivateKey);
        // The handles are only foretold here and drawn after success, so a failed generation does
        // not use them up. With m_lastObjectHandle at 7 the session gets 8 for the public key and
        // 9 for the private one, and the two calls below must yield the same numbers. Their order
        // therefore has to stay, public key first, and nothing may draw a handle in between.
        caller.Get().GenerateKeyPair(pair.publicKey, pair.privateKey, m_lastObjectHandle + 1, m_lastObjectHandle + 2);
        *phPublicKey = nextObjectHandle();
        *phPrivateKey = nextObjectHandle();
    };

    // The call is logged under one class name on entry and another at its end, so it builds its
    // own frame where GenerateKey uses runOperation. Only this copy of the dialect is changed;
    // m_dialect keeps the name used for the end.
    token_dialect atEntry = m_dialect;
    atEntry.className = m_dialect.keyPairEntryClass;
    const CMethodName atEnd(m_dialect.className, __func__);
    CMethodFrame(atEntry, __func__, hSession, pMechanism, pPublicKeyTemplate, ulPublicKeyAttributeCount,
                 pPrivateKeyTemplate, ulPrivateKeyAttributeCount, phPublicKey, phPrivateKey)
        .EndsAs(atEnd.Get())
        .Run([&] { runMapped(work); });
}
