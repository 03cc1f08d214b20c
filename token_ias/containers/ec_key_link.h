/// Whether two halves of an EC key belong together. A private key does not know its point, so it signs a text, and
/// the signature is verified with the point. Such a signature may also be stored with a container: its key link.
#pragma once

#include "crypto/keys/ecc_key.h"
#include "token/containers/key_container.h"

/// One half of an EC key that looks for its other half.
class CEcKeyHalf
{
public:
    /// Checks the public or private key, which must outlive this object; failures are thrown as CP11Exception.
    explicit CEcKeyHalf(const CP11Object& key);

    /// Whether the container has the other half, and nothing in the place of this one.
    [[nodiscard]] bool Completes(const CKeyContainer& container);

private:
    bool IsPublicKeyOf(const CP11Object& privateKey, const CKeyContainer& container);
    bool IsPrivateKeyOf(const CP11Object& publicKey);

    const CP11Object& m_key;
    const bool m_isPublic;
    CECC m_context;
};
