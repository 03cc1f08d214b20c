// C_CreateObject.

#include "pkcs11/objects/secret_key_types.h"
#include "token/error_lines.h"
#include "token/objects/object_classes.h"
#include "token/objects/object_filler.h"
#include "token/objects/object_rules.h"
#include "token/require.h"
#include "token/token_store.h"

#include <string>

namespace {

constexpr bool IsKey(CK_OBJECT_CLASS objectClass)
{
    return objectClass == CKO_PUBLIC_KEY || objectClass == CKO_PRIVATE_KEY || objectClass == CKO_SECRET_KEY;
}

void CheckKeyTemplate(const CP11CardToken& token, const CP11Template& wanted)
{
    const CK_RV missing = token.GetDialect().missingTypeCode;
    bool found = false;
    const CK_KEY_TYPE keyType = wanted.GetULong(CKA_KEY_TYPE, &found);
    Require(found, missing, "Missing 'CKA_KEY_TYPE' attribute.\n");
    if (wanted.GetULong(CKA_CLASS) != CKO_SECRET_KEY)
        return Require(token.hasKeyPairType(keyType), CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);

    CK_ULONG length = 0;
    wanted.GetBytes(CKA_VALUE, &length, &found);
    Require(found, missing, "Missing 'CKA_VALUE' attribute.\n");
    const secret_key_type* type = FindSecretKeyType(keyType);
    Require(type != nullptr, CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
    Require(type->HasLength(length), CKR_KEY_SIZE_RANGE);
}

void CheckCertificateTemplate(const token_dialect& dialect, const CP11Template& wanted)
{
    bool found = false;
    const CK_CERTIFICATE_TYPE type = wanted.GetULong(CKA_CERTIFICATE_TYPE, &found);
    Require(found && type == CKC_X_509, found ? CKR_ATTRIBUTE_VALUE_INVALID : dialect.missingTypeCode,
            "Unexpected 'CKA_CERTIFICATE_TYPE' attribute value.\n");
}

/// An object of the template's class, without the template's values yet.
std::unique_ptr<CP11Object> MakeObjectFor(const CP11CardToken& token, const CCallingSession& caller,
                                          attribute_list attributes)
{
    const CP11Template wanted(attributes.first, attributes.count);
    caller.RequireWritableIf(wanted.GetBool(CKA_TOKEN));

    bool found = false;
    const CK_OBJECT_CLASS objectClass = wanted.GetULong(CKA_CLASS, &found);
    Require(found, token.GetDialect().missingClassCode);
    if (IsKey(objectClass))
        CheckKeyTemplate(token, wanted);
    if (objectClass == CKO_CERTIFICATE)
        CheckCertificateTemplate(token.GetDialect(), wanted);
    caller.RequireOfficerIf(CanBeTrusted(objectClass) && attributes.HasTrue(CKA_TRUSTED), CKA_TRUSTED);
    return MakeObject(objectClass, wanted.GetULong(CKA_KEY_TYPE));
}

/// Gives the object the template's values; returns the container's name, which may be empty.
std::string ApplyTemplate(const CP11CardToken& token, CP11Object& object, attribute_list attributes)
{
    const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
    std::string containerName;
    for (const CK_ATTRIBUTE& entry : attributes)
        if (entry.type != CKA_CUSTOM_TOKEN_CONTAINER_NAME)
            object.SetAttribute(&entry, P11_SET_CREATE);
        else if (const auto* name = static_cast<const char*>(entry.pValue))
            containerName.assign(name, strnlen(name, std::min(entry.ulValueLen, token.GetDialect().maxContainerName)));

    if (IsKey(objectClass))
        CompleteKey(token, object, attributes, objectClass == CKO_PUBLIC_KEY ? kPublicKeyPurposes : kPrivateKeyPurposes,
                    P11_SET_CREATE);
    else
        object.Validate(P11_SET_CREATE);
    return containerName;
}

} // namespace

void CP11CardToken::CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                                 CK_OBJECT_HANDLE_PTR phObject)
{
    const auto work = [&] {
        endSigPin();
        Require(phObject != nullptr && pTemplate != nullptr && ulCount > 0, CKR_ARGUMENTS_BAD);
        logCaptioned(kObjectCaption, pTemplate, ulCount);

        const CCallingSession caller(*this, hSession);
        std::unique_ptr<CP11Object> object = MakeObjectFor(*this, caller, {pTemplate, ulCount});
        const std::string name = ApplyTemplate(*this, *object, {pTemplate, ulCount});
        const bool isTokenObject = object->GetBool(CKA_TOKEN);
        Require(!isTokenObject || object->GetULong(CKA_CLASS) != CKO_SECRET_KEY, CKR_FUNCTION_NOT_SUPPORTED);
        caller.RequireLoginIf(isTokenObject || object->GetBool(CKA_PRIVATE));

        if (isTokenObject)
            return m_store->Store(*object, name.empty() ? nullptr : name.c_str(), EStoreReason::Create, phObject);
        m_filler->fillObject(*object);
        const CK_OBJECT_HANDLE handle = nextObjectHandle();
        caller.Get().PushObject(object, handle);
        *phObject = handle;
    };
    runOperation(__func__, work, hSession, pTemplate, ulCount, phObject);
}
