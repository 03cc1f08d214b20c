/// The software key in which an encryption or a decryption runs.
#pragma once

#include "crypto/keys/key_asymetric.h"
#include "crypto/keys/key_symetric.h"
#include "pkcs11/slots/session.h"
#include "token/operations/mechanism_checks.h"

/// All in which encryption and decryption differ, but for the step of an RSA key.
struct cipher_direction
{
    const char* name;
    mechanism_purpose purpose;
    CK_ATTRIBUTE_TYPE usage;
    CK_OBJECT_CLASS rsaKeyClass;
    key_operation rsaOperation;
    symmetric_direction blockDirection;
    const char* lengthName; // of the output's length, in the log
    CKeyContext* (CP11Session::*getContext)() const;
    void (CP11Session::*setContext)(std::unique_ptr<CKeyContext>);
};

inline constexpr cipher_direction kEncryption = {"ENCRYPT",
                                                 {CKF_ENCRYPT, "CKF_ENCRYPT"},
                                                 CKA_ENCRYPT,
                                                 CKO_PUBLIC_KEY,
                                                 KEY_OP_ENCRYPT,
                                                 SYM_DIR_ENCRYPT,
                                                 "pulEncryptedDataLen",
                                                 &CP11Session::EncryptCtxGet,
                                                 &CP11Session::EncryptCtxSet};
inline constexpr cipher_direction kDecryption = {"DECRYPT",
                                                 {CKF_DECRYPT, "CKF_DECRYPT"},
                                                 CKA_DECRYPT,
                                                 CKO_PRIVATE_KEY,
                                                 KEY_OP_DECRYPT,
                                                 SYM_DIR_DECRYPT,
                                                 "pulDataLen",
                                                 &CP11Session::DecryptCtxGet,
                                                 &CP11Session::DecryptCtxSet};

/// Checks mechanism, parameter and key, and returns a context that has them but is not started. Of a private key on the
/// card it knows only the size.
std::unique_ptr<CKeyContext> prepareCipherContext(const CP11CardToken& token, CK_SESSION_HANDLE hSession,
                                                  const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE hKey,
                                                  const cipher_direction& direction);
