/// The software key in which a signature is made, prepared for the card, or verified.
#pragma once

#include "common/bytes/byte_block.h"
#include "crypto/keys/key_asymetric.h"
#include "pkcs11/slots/session.h"
#include "token/operations/mechanism_checks.h"

class CContainerList;
class CKeyContainer;

/// All in which the starts of signing and verification differ.
struct signature_direction
{
    mechanism_purpose purpose;
    CK_ATTRIBUTE_TYPE usage;
    CK_OBJECT_CLASS keyClass;
    key_operation operation;
    CKeyContext* (CP11Session::*getContext)() const;
    void (CP11Session::*setContext)(std::unique_ptr<CKeyContext>);
};

inline constexpr signature_direction kSigning = {
    {CKF_SIGN, "CKF_SIGN"}, CKA_SIGN, CKO_PRIVATE_KEY, KEY_OP_SIGN, &CP11Session::SignCtxGet, &CP11Session::SignCtxSet};
inline constexpr signature_direction kVerification = {
    {CKF_VERIFY, "CKF_VERIFY"}, CKA_VERIFY, CKO_PUBLIC_KEY, KEY_OP_VERIFY, &CP11Session::VerifyCtxGet,
    &CP11Session::VerifyCtxSet};

/// Checks mechanism, parameter and key, and gives the session a started context. A failure leaves the session as it
/// was.
void StartSignature(const CP11CardToken& token, const signature_direction& direction, CK_SESSION_HANDLE hSession,
                    const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE hKey);

/// What the card has made of some data with a private key.
struct card_result
{
    uint64_t scheme; // a `key_mechanism` without a digest
    CByteRun data;
    CByteRun made;
};

/// Tries the result on the public key of the container whose private key has made it. CKR_OBJECT_HANDLE_INVALID when
/// another program has put a new key in that one's place; CKR_DEVICE_ERROR when the result is wrong all the same. One
/// that can't be checked passes.
void RequireRightResult(const CContainerList& containers, const CKeyContainer& container, const card_result& result);

/// The running context, when it still takes data; otherwise CKR_OPERATION_NOT_INITIALIZED.
CKeyAsymetric& GetOpenSignature(CKeyContext* context);
