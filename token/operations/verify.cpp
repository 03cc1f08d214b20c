// Verification, in software for the keys of the card too.

#include "token/operations/operation_rules.h"
#include "token/operations/signature_context.h"
#include "token/require.h"

void CP11CardToken::VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    const auto work = [&] {
        // Comes before the checks, so it runs even when the start is then refused.
        endSigPin();
        // kVerification demands a public key, so StartSignature never treats the key as staying on
        // the card and loads all of it into the context.
        StartSignature(*this, kVerification, hSession, pMechanism, hKey);
    };
    runOperation(__func__, work, hSession, pMechanism, hKey);
}

void CP11CardToken::Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                           CK_ULONG ulSignatureLen)
{
    const auto work = [&] {
        // There is no output whose room must be checked first, as Sign has to do. Empty data
        // already fails here and ends the operation before the signature is looked at.
        VerifyUpdate(hSession, pData, ulDataLen);
        VerifyFinal(hSession, pSignature, ulSignatureLen);
    };
    runOperation(__func__, work, hSession, pData, ulDataLen, pSignature, ulSignatureLen);
}

void CP11CardToken::VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    const auto work = [&] {
        // Stands outside RunStep: a failure here would leave the verification open, while one in
        // the step below ends it.
        endSigPin();
        RunStep(*this, hSession, &CP11Session::VerifyCtxSet, [&](CP11Session& session) {
            RequireInput(pPart, ulPartLen);
            CKeyAsymetric& key = GetOpenSignature(session.VerifyCtxGet());
            RequireDone(key.Update(pPart, ulPartLen), key);
        });
    };
    runOperation(__func__, work, hSession, pPart, ulPartLen);
}

void CP11CardToken::VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen)
{
    const auto work = [&] {
        endSigPin();
        RunStep(*this, hSession, &CP11Session::VerifyCtxSet, [&](CP11Session& session) {
            // An empty signature is a bad argument rather than a wrong signature, but it ends the
            // operation just the same.
            RequireInput(pSignature, ulSignatureLen);
            CKeyAsymetric& key = GetOpenSignature(session.VerifyCtxGet());
            Require(!(key.GetState() & KEY_STATE_STARTED), CKR_OPERATION_ACTIVE);
            // A signature that doesn't match makes Final fail, and the context is dropped by
            // RunStep on the way out. The next line does the same after a match, so a new
            // verification needs a new VerifyInit.
            RequireDone(key.Final(pSignature, ulSignatureLen), key);
            session.VerifyCtxSet(nullptr);
        });
    };
    // Readers of logs know this length in the form of a pointer.
    runOperation(__func__, work, hSession, pSignature, reinterpret_cast<const void*>(ulSignatureLen));
}
