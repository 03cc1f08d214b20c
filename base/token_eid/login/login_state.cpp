#include "base/token_eid/login/login_state.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/store/object_store.h"
#include "token/card_token.h"
#include "token/session_rules.h"

namespace eid {

void CLoginState::Finalize()
{
    if (m_token.HasWorkToEnd())
        GetFailureOf([&] { EndLogin(); });
    m_authenticator.SetToken(nullptr);
}

bool CLoginState::IsEmulated() const { return m_token.GetBool(CKA_EID_EMULATE_AUTH_SESSION_USER); }

void CLoginState::EndLogin()
{
    const bool isLast = m_token.GetSessions().GetCount() == 0;
    if (isLast)
        m_authenticator.Clear(); // so that every role is deauthenticated: the token's end may not ask the card again
    CCleanUp cleanUp;
    if (m_card.IsOpen())
        cleanUp.Run([&] {
            const CCardLock lock = m_card.Lock();
            m_authenticator.DeAuthenticate();
        });
    ForgetLogin();
    cleanUp.ReportFirstFailure();
    if (isLast)
        m_token.NoteEndOfWork();
}

void CLoginState::ForgetLogin()
{
    m_authenticator.Clear();
    DropLoginTraces(m_token);
}

void CLoginState::MakeSessionsPublic()
{
    m_token.updateSessionsState(kNoUserType);
    m_store.updateObjects(false);
}

void CLoginState::ShowLoggedOut()
{
    CCleanUp cleanUp;
    cleanUp.Run([&] { m_token.logoutSessions(); });
    cleanUp.Run([&] { m_token.updateSessionsState(kNoUserType); });
    cleanUp.Run([&] { updateTokenPinInfo(); });
    cleanUp.Run([&] { m_store.updateObjects(false); });
    cleanUp.ReportFirstFailure();
}

void CLoginState::updateTokenPinInfo() { m_card.updateTokenPinInfo(GetRole()); }

} // namespace eid
