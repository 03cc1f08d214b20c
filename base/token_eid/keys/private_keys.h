/// Signing and deciphering with the private keys of the eiD card.
#pragma once

#include "token/operations/card_keys.h"

class CP11CardToken;
class CP11Object;

namespace eid {

class CCardAccess;
class CContainers;
class CTokenAuthenticator;

/// Keeps nothing. The card does the bare RSA operation, and the key's context the padding. The card is held, and the
/// login's PIN verified on it, for the card's step alone.
class CPrivateKeys final : public CCardKeys
{
public:
    CPrivateKeys(CP11CardToken& token, CCardAccess& card, CTokenAuthenticator& login, const CContainers& containers)
        : m_token(token), m_card(card), m_login(login), m_containers(containers)
    {}

    CK_ULONG GetSignatureLength(CKeyAsymetric& key) override { return GetKeyBytes(key); }
    CK_ULONG Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG room) override;
    CSecureBytes Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length) override;

private:
    enum class EUse
    {
        Sign,
        Decrypt,
    };

    // The result takes the place of the block, which is as long as the modulus.
    void applyKey(const CKeyAsymetric& key, CSecureBytes& block, EUse use);
    void cryptPrivateRSA(const CP11Object& key, CSecureBytes& block, EUse use);

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CTokenAuthenticator& m_login;
    const CContainers& m_containers;
};

} // namespace eid
