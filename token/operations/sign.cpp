// Signing. These four functions leave the signature PIN alone: the signature needs it.

#include "token/operations/card_keys.h"
#include "token/operations/operation_rules.h"
#include "token/operations/signature_context.h"
#include "token/require.h"

namespace {

/// A call of the signature that is under way.
template <typename Step, typename... Args>
void RunSignCall(CP11CardToken& token, const char* name, const Step& step, CK_SESSION_HANDLE hSession, Args... args)
{
    // RunStep is given the setter of the signing context, so any failure of the step but a short
    // buffer drops that context.
    const auto work = [&] { RunStep(token, hSession, &CP11Session::SignCtxSet, step); };
    token.runOperation(name, work, hSession, args...);
}

} // namespace

void CP11CardToken::SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    // Not run through RunStep: a second start is refused with CKR_OPERATION_ACTIVE, and RunStep
    // would answer that by ending the signature already under way.
    const auto work = [&] { StartSignature(*this, kSigning, hSession, pMechanism, hKey); };
    runOperation(__func__, work, hSession, pMechanism, hKey);
}

void CP11CardToken::Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                         CK_ULONG_PTR pulSignatureLen)
{
    const auto step = [&](CP11Session& session) {
        RequireInput(pData, ulDataLen, pulSignatureLen);
        auto& key = GetRunning<CKeyAsymetric>(session.SignCtxGet());
        // Asked before any data goes into the key. After a length query or a short buffer the
        // context is unchanged, and the caller can pass the same data again.
        if (!HasRoom(m_cardKeys->GetSignatureLength(key), pSignature, pulSignatureLen))
            return;
        SignUpdate(hSession, pData, ulDataLen);
        // On success this drops the session's context, so key must not be used after it.
        SignFinal(hSession, pSignature, pulSignatureLen);
    };
    RunSignCall(*this, __func__, step, hSession, pData, ulDataLen, pSignature, pulSignatureLen);
}

void CP11CardToken::SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    const auto step = [&](CP11Session& session) {
        RequireInput(pPart, ulPartLen);
        // Refuses data once SignFinal has completed the key, even if that call only told the
        // length. The refusal also ends the operation.
        CKeyAsymetric& key = GetOpenSignature(session.SignCtxGet());
        LogPrint(kLogStyle.signedDataLevel, "Data :\n");
        LogDump(kLogStyle.signedDataLevel, pPart, ulPartLen);
        RequireDone(key.Update(pPart, ulPartLen), key);
    };
    RunSignCall(*this, __func__, step, hSession, pPart, ulPartLen);
}

void CP11CardToken::SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen)
{
    const auto step = [&](CP11Session& session) {
        Require(pulSignatureLen != nullptr, CKR_ARGUMENTS_BAD);
        auto& key = GetRunning<CKeyAsymetric>(session.SignCtxGet());
        Require(!(key.GetState() & KEY_STATE_STARTED), CKR_OPERATION_ACTIVE);
        // An earlier call that only told the length, or found the buffer too short, has already
        // completed the key. Final must not run a second time then.
        if (!(key.GetState() & KEY_STATE_COMPLETE))
            RequireDone(key.Final(), key);
        // A length query returns here, before the key on the card is used, and keeps the completed
        // context for the call that brings a buffer.
        if (!HasRoom(GetSignatureSize(key), pSignature, pulSignatureLen))
            return;
        *pulSignatureLen = IsCardKey(*this, GetKeyHandle(key)) ? m_cardKeys->Sign(key, pSignature, *pulSignatureLen)
                                                               : key.GetOutput(pSignature);
        // Comes last, because key refers to the context that this drops. When the signature fails,
        // RunStep drops it instead.
        session.SignCtxSet(nullptr);
    };
    RunSignCall(*this, __func__, step, hSession, pSignature, pulSignatureLen);
}
