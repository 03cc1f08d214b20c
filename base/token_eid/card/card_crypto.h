/// Secure messaging around one card operation with a private key.
#pragma once

#include "base/cardlib/cardlib.h"

namespace eid {

/// For the length of a scope, binds a DES provider with the module's static key to a card context. The end of the scope
/// closes the session, if one was asked for, and wipes all keys. The caller holds the card.
class CCardCrypto
{
public:
    /// CKR_GENERAL_ERROR when the provider can't be made.
    explicit CCardCrypto(BKMD_CARD_DATA& card);
    ~CCardCrypto(); // NOLINT(bugprone-exception-escape): see its definition

    CCardCrypto(const CCardCrypto&) = delete;
    CCardCrypto& operator=(const CCardCrypto&) = delete;

    /// BKMD_OpenSM with the static key, for BK_MD_SM_LEVEL_KEY_USE or BK_MD_SM_LEVEL_KEY_IMPORT.
    [[nodiscard]] BKMD_RESULT OpenSession(uint8_t level);

private:
    static constexpr size_t kKeyEntries = 7;

    void openCrypto();
    void closeCrypto();
    void Wipe();

    BKMD_CARD_DATA& m_card;
    BKMD_DESKEY m_keys[kKeyEntries] = {};
    BKMD_DESKEYSTORAGE m_storage = {kKeyEntries, m_keys};
    BKMD_SM_STATE m_state = {};
    BKMD_DESSWPROV m_provider = {};
    BKMD_CRYPTO_PROVIDER_REF m_reference = {&m_provider, &m_storage};
    bool m_hasSession = false;
};

} // namespace eid
