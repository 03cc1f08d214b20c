#include "base/token_eid/card/card_crypto.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/eid_dialect.h"
#include "deployment_keys.h"
#include "token/require.h"

namespace eid {
namespace {

constexpr char kStaticKeyLabel[] = "MK";

} // namespace

CCardCrypto::CCardCrypto(BKMD_CARD_DATA& card) : m_card(card) { openCrypto(); }

// NOLINTNEXTLINE(bugprone-exception-escape): the log frame only passes exceptions on, and wiping throws none.
CCardCrypto::~CCardCrypto()
{
    if (m_hasSession)
        BKMD_CloseSM(m_card);
    closeCrypto();
}

BKMD_RESULT CCardCrypto::OpenSession(uint8_t level)
{
    m_hasSession = true; // also a handshake that fails has left something behind
    return BKMD_OpenSM(m_card, kStaticKeyLabel, 0, 0, level);
}

void CCardCrypto::openCrypto()
{
    const auto open = [&] {
        RequireSuccess(BKMD_DESSWProv_InitCryptoProvider(&m_provider, 0, 0, 0), "BKMD_DESSWProv_InitCryptoProvider",
                       CKR_GENERAL_ERROR);
        RequireSuccess(BKMD_DESSWProv_InitDESKeyStorage(&m_provider, &m_storage), "BKMD_DESSWProv_InitDESKeyStorage",
                       CKR_GENERAL_ERROR);
        const BKMD_DESKEY* key = m_provider.set_key(&m_storage, kStaticKeyLabel, BK_MD_KEY_KIND_DES,
                                                    deployment::kEidKeyMaterial, sizeof deployment::kEidKeyMaterial);
        Require(key != nullptr, CKR_GENERAL_ERROR, "m_des_manipulator.set_key function call failed.\n");
        RequireSuccess(BKMD_CryptoSWProviderInit(&m_card.secureMessaging, &m_state, &m_reference),
                       "BKMD_CryptoSWProviderInit", CKR_GENERAL_ERROR);
    };
    CMethodFrame(kEidDialect, __func__).Run([&] { RunReported(open, [&](CK_RV) { Wipe(); }); });
}

void CCardCrypto::closeCrypto()
{
    CMethodFrame(kEidDialect, __func__).Run([&] { Wipe(); });
}

void CCardCrypto::Wipe()
{
    BKMD_DESSWProv_FreeDESKeyStorage(&m_provider, &m_storage);
    BKMD_DESSWProv_FreeCryptoProvider(&m_provider);
    SecureWipe(&m_state, sizeof m_state);
    m_card.secureMessaging = {};
}

} // namespace eid
