/// Signing and deciphering with the private keys of the IAS card.
#pragma once

#include "token/operations/card_keys.h"

class CCardAccess;
class CContainers;
class CLoginState;
class CP11CardToken;
class CP11Object;
struct signing_input;

/// Keeps nothing. Each operation holds the card, and has the login's PIN verified on it for its duration.
class CPrivateKeys final : public CCardKeys
{
public:
    CPrivateKeys(CP11CardToken& token, CCardAccess& card, CLoginState& login, const CContainers& containers)
        : m_token(token), m_card(card), m_login(login), m_containers(containers)
    {}

    CK_ULONG GetSignatureLength(CKeyAsymetric& key) override;
    /// A key that needs the signature PIN may open a dialog. An emulated login verifies no PIN.
    CK_ULONG Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG room) override;
    CSecureBytes Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length) override;

private:
    /// The log calls it signPrivateRSA or signPrivateECC, by the key.
    std::vector<uint8_t> signPrivate(const CP11Object& key, const signing_input& input, CK_ULONG room);
    /// Throws the code for an error of the wrapper. A signature PIN that was refused leaves the cache.
    [[noreturn]] void failSigning(uint8_t index, unsigned long error);
    /// The plaintext takes the place of the cryptogram.
    void cryptPrivateRSA(const char* algorithm, const CP11Object& key, CSecureBytes& block);

    uint8_t findIndex(const CP11Object& key) const;
    /// Whose PIN guards signing with the container's key; ROLE_UNDEFINED when the card doesn't tell.
    unsigned long readSigningRole(uint8_t index) const;

    CP11CardToken& m_token;
    CCardAccess& m_card;
    CLoginState& m_login;
    const CContainers& m_containers;
};
