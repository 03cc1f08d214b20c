// C_CopyObject.

#include "token/objects/object_classes.h"
#include "token/objects/object_rules.h"
#include "token/require.h"
#include "token/token_store.h"

namespace {

/// A validated copy with the template's values, when the caller may have one.
std::unique_ptr<CP11Object> MakeCopy(const CP11Token& token, const CCallingSession& caller, CK_OBJECT_HANDLE hSource,
                                     attribute_list attributes)
{
    const bool isFromToken = token.GetSession(hSource, false) == nullptr;
    const CP11Template checked(attributes.first, attributes.count);
    const bool asksForToken = attributes.HasTrue(CKA_TOKEN);
    caller.RequireWritableIf(asksForToken && isFromToken);

    const CP11Object& source = *token.GetObject(hSource);
    const CK_OBJECT_CLASS objectClass = source.GetULong(CKA_CLASS);
    const bool isForToken = attributes.Has(CKA_TOKEN) ? asksForToken : source.GetBool(CKA_TOKEN);
    caller.RequireLoginIf(isForToken || source.GetBool(CKA_PRIVATE));
    caller.RequireOfficerIf(
        CanBeTrusted(objectClass) && (source.GetBool(CKA_TRUSTED) || attributes.HasTrue(CKA_TRUSTED)), CKA_TRUSTED);
    Require(objectClass != CKO_PRIVATE_KEY || !isFromToken, CKR_FUNCTION_NOT_SUPPORTED,
            "Unsupported operation for private token object.\n");
    Require(objectClass != CKO_PUBLIC_KEY || !isForToken, CKR_FUNCTION_NOT_SUPPORTED,
            "Unsupported operation for public token object.\n");
    Require(source.IsStorageObject(), CKR_OBJECT_HANDLE_INVALID);

    std::unique_ptr<CP11Object> copy = CloneObject(source);
    attributes.ApplyTo(*copy, P11_SET_COPY);
    copy->Validate(P11_SET_COPY);
    return copy;
}

} // namespace

void CP11CardToken::CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                               CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phNewObject)
{
    const auto work = [&] {
        endSigPin();
        Require(phNewObject != nullptr && (pTemplate == nullptr) == (ulCount == 0), CKR_ARGUMENTS_BAD);
        if (ulCount > 0)
            logCaptioned(kObjectCaption, pTemplate, ulCount);
        *phNewObject = CK_INVALID_HANDLE;

        const CCallingSession caller(*this, hSession);
        std::unique_ptr<CP11Object> copy = MakeCopy(*this, caller, hObject, {pTemplate, ulCount});
        if (copy->GetBool(CKA_TOKEN))
            return m_store->Store(*copy, nullptr, EStoreReason::Copy, phNewObject);
        const CK_OBJECT_HANDLE handle = nextObjectHandle();
        caller.Get().PushObject(copy, handle);
        *phNewObject = handle;
    };
    runOperation(__func__, work, hSession, hObject, pTemplate, ulCount, phNewObject);
}
