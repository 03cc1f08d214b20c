#include "token_ias/login/login_state.h"

#include "token/card_token.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/card/card_access.h"

#include <utility>

CLoginState::CLoginState(CP11CardToken& token, CCardAccess& card)
    : m_token(token), m_card(card), m_authenticator(nullptr, card), m_pinCache(token, card)
{}

void CLoginState::Initialize()
{
    m_authenticator.SetToken(&m_token);
    if (CTokenAuthenticator* cached = m_pinCache.GetAuthenticator())
        cached->SetToken(&m_token);
}

void CLoginState::Finalize()
{
    CTokenAuthenticator* cached = m_pinCache.GetAuthenticator();
    GetFailureOf([&] {
        if (!m_token.HasWorkToEnd())
            return;
        m_authenticator.DeAuthenticate(true);
        if (cached != nullptr)
            cached->DeAuthenticate(false);
    });
    for (CTokenAuthenticator* authenticator : {&m_authenticator, cached}) {
        if (authenticator != nullptr) {
            authenticator->Clear();
            authenticator->SetToken(nullptr);
        }
    }
}

bool CLoginState::IsEmulated() const { return m_token.GetBool(CKA_CUSTOM_EMULATE_SESSION_USER); }

bool CLoginState::HavePinsChanged()
{
    const std::optional<unsigned long> changes = m_card.ReadForeignPinChanges();
    if (!m_knownPinChanges)
        m_knownPinChanges = changes;
    return changes && changes != m_knownPinChanges;
}

void CLoginState::EndLogin(bool allRoles)
{
    const CK_RV failure = GetFailureOf([&] { m_authenticator.DeAuthenticate(allRoles); });
    ForgetLogin();
    m_knownPinChanges = m_card.GetForeignPinChanges();
    EndSelection();
    Require(failure == CKR_OK, failure);
}

void CLoginState::ForgetLogin()
{
    m_authenticator.Clear();
    DropLoginTraces(m_token);
}

void CLoginState::NoteRefusedSignaturePin(const CSecureBytes& pin, uint8_t triesLeft)
{
    m_refusedSignaturePins[EncryptPin(pin.data(), pin.size())] = triesLeft;
}

bool CLoginState::IsRefusedSignaturePin(const CSecureBytes& pin, uint8_t triesLeft) const
{
    const auto refused = m_refusedSignaturePins.find(EncryptPin(pin.data(), pin.size()));
    return refused != m_refusedSignaturePins.end() && triesLeft <= refused->second;
}

void CLoginState::SelectSignaturePin(bool endsWithLogin)
{
    const bool isSelectedForGood = m_token.GetBool(CKA_IAS_PIN_ROLE_3) && !m_selectionEndsWithLogin;
    m_selectionEndsWithLogin = endsWithLogin && !isSelectedForGood;
    m_token.SetBool(CKA_IAS_PIN_ROLE_3, CK_TRUE);
}

void CLoginState::EndSelection()
{
    if (std::exchange(m_selectionEndsWithLogin, false)) // else the next officer would set the wrong PIN
        m_token.SetBool(CKA_IAS_PIN_ROLE_3, CK_FALSE);
}

void CLoginState::deauthenticateSigPin()
{
    GetFailureOf([&] {
        CMDWrapper wrapper = m_card.MakeDialogWrapper();
        if (!wrapper.AuthenticatedStatus(ROLE_3, EStatusQuery::Glance))
            return;
        if (wrapper.DeauthenticateRolePin(ROLE_3, true))
            LogPrint(LOG_INFO, "MD_ROLE_3 deathenticated.\n");
        else
            LogPrint(LOG_ERROR, "MD_ROLE_3 not deathenticated.\n");
    });
}

void CLoginState::updateTokenPinInfo(unsigned long acceptedRole)
{
    m_card.updateTokenPinInfo(GetRole() != ROLE_UNDEFINED, acceptedRole);
}
