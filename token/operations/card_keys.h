/// The private keys that never leave the card, as the shared cryptographic functions see them.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/keys/key_asymetric.h"
#include "pkcs11/api/cryptoki.h"

/// The handle of the key object that a context was made for.
inline CK_OBJECT_HANDLE GetKeyHandle(const CKeyContext& context)
{
    return reinterpret_cast<CK_OBJECT_HANDLE>(context.GetUserData());
}
inline void SetKeyHandle(CKeyContext& context, CK_OBJECT_HANDLE handle)
{
    context.SetUserData(reinterpret_cast<void*>(handle));
}

/// KEY_P_MECHANISM: a `key_mechanism` plus a `digest_type`.
uint64_t GetKeyMechanism(CKeyAsymetric& key);
/// The length of the modulus, or of the curve's prime.
CK_ULONG GetKeyBytes(CKeyAsymetric& key);
/// The length of the modulus, or twice that of the prime. What a context prepares for the card can be longer.
CK_ULONG GetSignatureSize(CKeyAsymetric& key);

/// A context knows its key's handle, size and mechanism, and was started with the dialect's `cardKeyFlag`. Sign and
/// Decrypt take the card and authenticate it for their duration. Failures are thrown as CP11Exception.
class CCardKeys
{
public:
    /// The room that C_Sign asks for before it takes any data; for session keys too.
    [[nodiscard]] virtual CK_ULONG GetSignatureLength(CKeyAsymetric& key) = 0;
    /// Signs what the context's Final has prepared, and returns the signature's length. The room is at least
    /// GetSignatureSize; the buffer is written only on success.
    [[nodiscard]] virtual CK_ULONG Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG room) = 0;
    /// The plaintext, without padding, of a cryptogram as long as the modulus. The context is freshly started.
    [[nodiscard]] virtual CSecureBytes Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length) = 0;

protected:
    ~CCardKeys() = default;
};
