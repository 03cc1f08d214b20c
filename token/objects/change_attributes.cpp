// C_SetAttributeValue.

#include "token/error_lines.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_classes.h"
#include "token/objects/object_rules.h"
#include "token/require.h"
#include "token/token_store.h"

namespace {

void RefuseIf(bool refused, const char* name)
{
    Require(!refused, CKR_ATTRIBUTE_READ_ONLY, "Attribute [ %s ] can not be modified!\n", name);
}

void CheckRightToChange(const CCallingSession& caller, const CP11Object& object, bool isTokenObject,
                        attribute_list attributes)
{
    const CK_OBJECT_CLASS objectClass = object.GetULong(CKA_CLASS);
    Require(!object.IsStorageObject() || object.GetBool(CKA_MODIFIABLE), CKR_ATTRIBUTE_READ_ONLY, kNotPermittedLine,
            "CKA_MODIFIABLE");
    caller.RequireLoginIf(isTokenObject || objectClass == CKO_HW_FEATURE || object.GetBool(CKA_PRIVATE));
    if (CanBeTrusted(objectClass) && !caller.IsOfficer())
        RefuseIf(object.GetBool(CKA_TRUSTED) || attributes.HasTrue(CKA_TRUSTED), "CKA_TRUSTED");

    // The store keeps the name and the state of a data object's file there.
    if (isTokenObject && objectClass == CKO_DATA) {
        RefuseIf(attributes.Has(CKA_USER_ID), "CKA_USER_ID");
        RefuseIf(attributes.Has(CKA_USER_FLAGS), "CKA_USER_FLAGS");
    }
}

/// For an object that another program has changed: the token goes on showing it as it was.
void RestoreValues(const CP11Object& before, attribute_list changed, CP11Object& object)
{
    for (const CK_ATTRIBUTE& entry : changed) {
        const CByteRun value = GetRun(before, entry.type);
        SetInternally(object, entry.type, value.data, value.size);
    }
}

} // namespace

void CP11CardToken::SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                      CK_ULONG ulCount)
{
    const auto work = [&] {
        endSigPin();
        Require(pTemplate != nullptr && ulCount > 0, CKR_ARGUMENTS_BAD);
        logCaptioned(m_dialect.changeCaption, pTemplate, ulCount);

        const CCallingSession caller(*this, hSession);
        if (ulCount == 1 && applyTokenSetting(caller.Get(), *pTemplate))
            throw CP11Exception(CKR_OK); // the log ends a setting with the line of a failure, and this code

        const bool isTokenObject = GetSession(hObject, false) == nullptr;
        caller.RequireWritableIf(isTokenObject);
        CP11Object& object = *GetObject(hObject);
        const attribute_list attributes{pTemplate, ulCount};
        CheckRightToChange(caller, object, isTokenObject, attributes);

        // A copy takes the changes first, so that a refused entry leaves the object as it was.
        attributes.ApplyTo(*CloneObject(object), P11_SET_MODIFY);
        const std::unique_ptr<CP11Object> before = CloneObject(object);
        attributes.ApplyTo(object, P11_SET_MODIFY);
        if (isTokenObject)
            RunReported([&] { m_store->Rewrite(object); },
                        [&](CK_RV code) {
                            if (code == CKR_OBJECT_HANDLE_INVALID)
                                RestoreValues(*before, attributes, object);
                        });
    };
    try {
        runOperation(__func__, work, hSession, hObject, pTemplate, ulCount);
    } catch (const CP11Exception& e) {
        if (e.GetCode() != CKR_OK)
            throw;
    }
}
