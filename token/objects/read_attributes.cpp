// C_GetAttributeValue and C_GetObjectSize.

#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/key_object.h"
#include "token/objects/object_rules.h"
#include "token/require.h"
#include "token/token_store.h"

#include <algorithm>

namespace {

// Vendor types have the bit 0x80000000 set: 0x80000001 is one, CKA_VALUE (0x11) is not.
bool IsVendorType(const CK_ATTRIBUTE& entry) { return (entry.type & CKA_VENDOR_DEFINED) != 0; }

const CP11Object& GetMember(const CP11Container& container, CK_OBJECT_HANDLE handle)
{
    // The container was found by the handle of one of its members, so the handle is compared again
    // to tell which one was meant. A container may lack some of the three.
    const CP11Object* members[] = {container.GetCertificate(), container.GetPrivateKey(), container.GetPublicKey()};
    for (const CP11Object* member : members)
        if (member != nullptr && member->GetHandle() == handle)
            return *member;
    throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
}

/// The public key of an EC private key on the card tells its point for it, also while it is hidden: OpenSSL's engine
/// asks the private key, and without its point can't use it, not even to request a certificate.
const CP11Object& GetHolder(CTokenStore& store, const CP11Object& object, CK_ATTRIBUTE_TYPE type)
{
    // The store is asked only for the point of a private key that is a token object; each other
    // request is answered by the object itself.
    if (type != CKA_EC_POINT || object.GetULong(CKA_CLASS) != CKO_PRIVATE_KEY || !object.GetBool(CKA_TOKEN))
        return object;
    const CP11Object* publicKey = store.FindContainer(object.GetHandle()).GetPublicKey();
    return publicKey != nullptr ? *publicKey : object;
}

void AnswerEncoding(const CP11Object& member, CK_ATTRIBUTE& entry)
{
    const asn_node_ptr encoding = member.Encode();
    // Without a buffer WriteEncoded only measures. If the encoding takes 300 bytes and the caller
    // brought 100, the length becomes CK_UNAVAILABLE_INFORMATION and nothing is written; with a
    // null pValue this check is skipped and the caller just learns the 300.
    if (entry.pValue != nullptr && entry.ulValueLen < CP11Object::WriteEncoded(encoding.get())) {
        entry.ulValueLen = CK_UNAVAILABLE_INFORMATION;
        throw CP11Exception(CKR_BUFFER_TOO_SMALL);
    }
    entry.ulValueLen = CP11Object::WriteEncoded(encoding.get(), static_cast<uint8_t*>(entry.pValue));
}

} // namespace

// Goes on after a failure, so that the remaining entries still get their values, and returns the
// code of the first one. If the second of four entries fails as sensitive and the third as an
// unknown type, the first and fourth are still answered and the result is the code for sensitive.
CK_RV CP11CardToken::answerAttributes(CP11Session& session, CP11Object* object, CK_ATTRIBUTE* attributes,
                                      CK_ULONG count)
{
    CK_RV firstFailure = CKR_OK;
    for (CK_ATTRIBUTE* entry = attributes; entry != attributes + count; ++entry) {
        try {
            // The object is null when the request is for the token. GetAttributeValue lets only
            // vendor types through in that case, and the other branch relies on it, as it
            // dereferences the object.
            if (IsVendorType(*entry))
                getVendorAttribute(session, object, *entry);
            else
                GetHolder(*m_store, *object, entry->type).GetAttributeValue(entry);
        } catch (const CP11Exception& e) {
            // With CKR_OK the entry has no value, and the call succeeds all the same.
            entry->ulValueLen = CK_UNAVAILABLE_INFORMATION;
            // An exception that carries CKR_OK leaves this unset, so a later real failure is still
            // reported.
            if (firstFailure == CKR_OK)
                firstFailure = e.GetCode();
        }
    }
    return firstFailure;
}

void CP11CardToken::GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                                      CK_ULONG ulCount)
{
    CMethodFrame(m_dialect, __func__, hSession, hObject, pTemplate, ulCount).Run([&] {
        Require(pTemplate != nullptr, CKR_ARGUMENTS_BAD);
        CP11Session& session = *GetSession(hSession);

        // Stays null for the token only. An empty template passes the check below too, since
        // all_of holds for no entries, and the loop over the entries then does nothing.
        CP11Object* object = nullptr;
        if (hObject == CK_INVALID_HANDLE) // stands for the token
            Require(std::all_of(pTemplate, pTemplate + ulCount, IsVendorType), CKR_OBJECT_HANDLE_INVALID);
        else if (ulCount == 1 && pTemplate->type == CKA_CUSTOM_OBJECT_ENCODING)
            return AnswerEncoding(GetMember(m_store->FindContainer(hObject), hObject), *pTemplate);
        else
            object = GetObject(hObject);

        // Throws only after the whole template has been gone through, so the caller can use the
        // entries that succeeded.
        const CK_RV failure = answerAttributes(session, object, pTemplate, ulCount);
        if (failure != CKR_OK)
            throw CP11Exception(mapFailure(failure));
    });
}

void CP11CardToken::GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize)
{
    const auto work = [&] {
        endSigPin();
        Require(pulSize != nullptr, CKR_ARGUMENTS_BAD);
        *pulSize = 0;
        // The result is not used; the call looks up the session before the object. The size is
        // already 0 here, so a lookup that throws does not leave an old value with the caller.
        GetSession(hSession);
        *pulSize = GetObject(hObject)->GetSize();
    };
    runOperation(__func__, work, hSession, hObject, pulSize);
}
