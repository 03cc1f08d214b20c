// Message digests, all in software.

#include "token/error_lines.h"
#include "token/operations/mechanism_checks.h"
#include "token/operations/operation_rules.h"
#include "token/require.h"

namespace {

constexpr struct
{
    CK_MECHANISM_TYPE mechanism;
    digest_type digest;
} kDigests[] = {
    {CKM_MD5, DIGEST_MD5},       {CKM_SHA_1, DIGEST_SHA1},    {CKM_SHA224, DIGEST_SHA224},
    {CKM_SHA256, DIGEST_SHA256}, {CKM_SHA384, DIGEST_SHA384}, {CKM_SHA512, DIGEST_SHA512},
};

// A mechanism without a row in the table is refused here, whatever the token's mechanism checks
// have said.
std::unique_ptr<CDigest> MakeDigest(CK_MECHANISM_TYPE mechanism)
{
    for (const auto& row : kDigests)
        if (row.mechanism == mechanism)
            return CDigest::Create(row.digest);
    throw CP11Exception(CKR_MECHANISM_INVALID);
}

/// The running digest, when no query for its length has finished it.
CDigest& GetOpenDigest(const CP11Session& session)
{
    auto& digest = GetRunning<CDigest>(session.DigestCtxGet());
    // A query for the length in DigestFinal finishes the digest but leaves it in the session, so
    // that its result can still be fetched. More data can't be added to it then.
    Require(digest.GetState() != DIGEST_STATE_FINAL, CKR_OPERATION_NOT_INITIALIZED);
    return digest;
}

// Without a buffer GetResult only tells the length, such as 32 for SHA-256.
CK_ULONG GetLength(const CDigest& digest) { return digest.GetResult(nullptr, DIGEST_FORMAT_RAW); }

/// A call of the digest that is under way.
template <typename Step, typename... Args>
void RunDigestCall(CP11CardToken& token, const char* name, const Step& step, CK_SESSION_HANDLE hSession, Args... args)
{
    // The step decides whether the operation goes on: when it just returns, the digest stays in
    // the session for the next call, and only DigestFinal takes it out after success.
    const auto work = [&] {
        token.endSigPin();
        RunStep(token, hSession, &CP11Session::DigestCtxSet, step);
    };
    token.runOperation(name, work, hSession, args...);
}

} // namespace

void CP11CardToken::DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism)
{
    const auto work = [&] {
        endSigPin();
        CheckOperationMechanism(*this, pMechanism, {CKF_DIGEST, "CKF_DIGEST"});
        RequireNoParameter(*pMechanism);
        CP11Session& session = *GetSession(hSession);
        // Comes after the checks of the mechanism, so a bad mechanism is reported first even while
        // a digest is running. The running digest is left as it is.
        Require(session.DigestCtxGet() == nullptr, CKR_OPERATION_ACTIVE);
        session.DigestCtxSet(MakeDigest(pMechanism->mechanism));
    };
    runOperation(__func__, work, hSession, pMechanism);
}

void CP11CardToken::Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
                           CK_ULONG_PTR pulDigestLen)
{
    const auto step = [&](CP11Session& session) {
        RequireInput(pData, ulDataLen, pulDigestLen);
        // A query for the length returns here, before any data is hashed; otherwise the second
        // call, with a buffer, would hash the same data again. A digest that is already finished
        // still answers the query, and is refused only by DigestUpdate.
        if (!HasRoom(GetLength(GetRunning<CDigest>(session.DigestCtxGet())), pDigest, pulDigestLen))
            return;
        // These are the public methods, so each goes through runOperation and RunStep again,
        // inside the call that is under way.
        DigestUpdate(hSession, pData, ulDataLen);
        DigestFinal(hSession, pDigest, pulDigestLen);
    };
    RunDigestCall(*this, __func__, step, hSession, pData, ulDataLen, pDigest, pulDigestLen);
}

void CP11CardToken::DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen)
{
    const auto step = [&](CP11Session& session) {
        RequireInput(pPart, ulPartLen);
        GetOpenDigest(session).Update(pPart, ulPartLen);
    };
    RunDigestCall(*this, __func__, step, hSession, pPart, ulPartLen);
}

void CP11CardToken::DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey)
{
    const auto step = [&](CP11Session& session) {
        // Decided by the handle alone, before the object is looked up.
        Require(!IsCardKey(*this, hKey), CKR_KEY_INDIGESTIBLE);
        const CP11Object& key = *GetObject(hKey);
        Require(key.GetULong(CKA_CLASS) == CKO_SECRET_KEY, CKR_KEY_INDIGESTIBLE, kWrongClassLine);
        CDigest& digest = GetOpenDigest(session);
        // Starts at 0, so a key for which GetBytes reports no length is refused instead of being
        // hashed as empty data.
        CK_ULONG length = 0;
        const uint8_t* value = key.GetBytes(CKA_VALUE, &length);
        Require(length > 0, CKR_KEY_INDIGESTIBLE, kWrongValueLine);
        digest.Update(value, length);
    };
    RunDigestCall(*this, __func__, step, hSession, hKey);
}

void CP11CardToken::DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen)
{
    const auto step = [&](CP11Session& session) {
        Require(pulDigestLen != nullptr, CKR_ARGUMENTS_BAD);
        auto& digest = GetRunning<CDigest>(session.DigestCtxGet());
        Require(digest.GetState() != DIGEST_STATE_RESET, CKR_OPERATION_ACTIVE);
        // Finishing must happen once, though the call may come twice. For SHA-1, a call with a
        // null pDigest finishes the digest, reports 20 and returns below; the next call finds it
        // finished, skips this step and copies the 20 bytes.
        if (digest.GetState() != DIGEST_STATE_FINAL)
            digest.Final();
        if (!HasRoom(GetLength(digest), pDigest, pulDigestLen))
            return;
        *pulDigestLen = digest.GetResult(pDigest, DIGEST_FORMAT_RAW);
        // Ends the operation, and only after the result has been handed over. DigestInit refuses
        // to start while a digest is still set.
        session.DigestCtxSet(nullptr);
    };
    RunDigestCall(*this, __func__, step, hSession, pDigest, pulDigestLen);
}
