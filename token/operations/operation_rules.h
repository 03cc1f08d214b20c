/// What the cryptographic functions share: when an operation ends, how lengths are told, and what a key may do.
#pragma once

#include "pkcs11/slots/session.h"
#include "token/card_token.h"

/// Runs a call of an operation that is under way, with its session. Any failure but a short buffer ends the operation,
/// through the session's setter of its kind.
template <typename Context, typename Work>
void RunStep(const CP11Token& token, CK_SESSION_HANDLE hSession,
             void (CP11Session::*setContext)(std::unique_ptr<Context>), const Work& work)
{
    CP11Session& session = *token.GetSession(hSession);
    RunReported([&] { work(session); },
                [&](CK_RV code) {
                    if (code != CKR_BUFFER_TOO_SMALL)
                        (session.*setContext)(nullptr);
                });
}

/// The context of the operation under way, or CKR_OPERATION_NOT_INITIALIZED.
template <typename Wanted, typename Context>
Wanted& GetRunning(Context* context)
{
    if (context == nullptr)
        throw CP11Exception(CKR_OPERATION_NOT_INITIALIZED);
    return static_cast<Wanted&>(*context);
}

/// Input is never empty: CKR_ARGUMENTS_BAD.
void RequireInput(const CK_BYTE* data, CK_ULONG length);
/// The same for a call that also has an output.
void RequireInput(const CK_BYTE* data, CK_ULONG length, const CK_ULONG* outputLength);

/// Whether the output can be written. If not, the length becomes the need: that is all when there is no buffer, and
/// CKR_BUFFER_TOO_SMALL when there is one.
[[nodiscard]] bool HasRoom(CK_ULONG need, const CK_BYTE* output, CK_ULONG* length);

/// A key that no session holds is the card's.
bool IsCardKey(const CP11Token& token, CK_OBJECT_HANDLE hKey);
/// All that a context learns of an RSA key on the card: the length of its modulus.
void LoadModulusSize(const CP11Object& key, CKeyContext& context);

/// For operations with one half of a pair: the object must be of this class.
void RequireKeyClass(const CP11Object& key, CK_OBJECT_CLASS wanted);
/// The key's CKA_ALLOWED_MECHANISMS must list the mechanism; where that is tolerated, a warning is all.
void RequireAllowed(const CP11Object& key, CK_MECHANISM_TYPE mechanism, bool tolerated = false);
/// The key must have this attribute true: CKA_SIGN, for example.
void RequireUsage(const CP11Object& key, CK_ATTRIBUTE_TYPE usage);
