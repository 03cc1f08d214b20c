// The sessions of the IAS token. Its objects and its login last from the first one to the last.

#include "pkcs11/slots/session.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/token_ias.h"
#include "token_ias/variant/admin_key_end.h"
#include "token_ias/variant/exclusive_mode.h"

namespace {

CK_USER_TYPE GetLoggedInType(unsigned long role)
{
    return role == ROLE_UNDEFINED ? kNoUserType : role == ROLE_ADMIN ? CKU_SO : CKU_USER;
}

void LogObjectCount(CP11Token& token)
{
    LogPrint(LOG_INFO, "Object count : 0x%.8lx\n", static_cast<CK_ULONG>(token.GetObjects().GetCount()));
}

} // namespace

void CP11TokenIAS::OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                               CK_SESSION_HANDLE_PTR phSession)
{
    const auto work = [&] {
        endSigPin();
        CheckSessionRequest(flags, phSession);
        const CK_USER_TYPE loggedIn = GetLoggedInType(m_loginState.GetRole());
        AdmitSession(*this, flags, loggedIn);

        CP11Session* session = nullptr;
        const auto open = [&] {
            const bool isFirst = m_sessions.GetCount() == 0;
            const CChannelLocker lock(m_card.GetChannel(), m_card.GetConnection(), isFirst);
            if (isFirst)
                loadObjects(loggedIn != kNoUserType);
            session = &addSession(flags, loggedIn);
            countSession(flags, +1);
            if (isFirst)
                m_dialogs.runApcupPinChange();
        };
        RunReported(open, [&](CK_RV) {
            if (session != nullptr)
                deleteSession(*session);
            if (m_sessions.GetCount() == 0)
                releaseAfterLastSession();
        });
        *phSession = session->GetULong(SESSION_A_ID);
    };
    runOperation(__func__, work, flags, pApplication, Notify, phSession);
}

void CP11TokenIAS::loadObjects(bool all)
{
    CChannelLocker lock = m_card.Lock();
    if (isExclusiveModeNeeded(*this))
        m_card.KeepTransaction(lock);
    m_card.RunDespiteReset([&] {
        if (m_objects.GetCount() != 0) // a reset has spoilt the first reading
            m_store.Clear();
        m_store.Build();
        m_loginState.GetPinCache().initPinCache();
        m_store.updateObjects(all);
        LogObjectCount(*this);
        m_card.updateTokenMemoryInfo();
    });
}

void CP11TokenIAS::CloseSession(CK_SESSION_HANDLE hSession)
{
    const auto work = [&] {
        deleteSession(*GetSession(hSession));
        const bool wasLast = m_sessions.GetCount() == 0;
        const CChannelLocker lock = m_card.Lock();
        if (!m_loginState.HavePinsChanged() && !wasLast)
            return;

        CCleanUp cleanUp;
        endLogin(cleanUp);
        if (wasLast) {
            cleanUp.Run([&] { releaseAfterLastSession(); });
            endAdminKey(m_card, EWorkEnd::LastSessionClosed);
        } else {
            cleanUp.Run([&] { m_store.updateObjects(false); });
        }
        cleanUp.ReportFirstFailure();
    };
    runOperation(__func__, work, hSession);
}

void CP11TokenIAS::endLogin(CCleanUp& cleanUp)
{
    cleanUp.Run([&] { m_loginState.EndLogin(); });
    cleanUp.Run([&] { m_loginState.updateTokenPinInfo(); });
    cleanUp.Run([&] { updateSessionsState(kNoUserType); });
}

CK_RV CP11TokenIAS::mapFailure(CK_RV code)
{
    if (m_loginState.GetAuthenticator().IsRefused())
        endRefusedLogin();
    return m_card.checkCardRemoved(code);
}

void CP11TokenIAS::endRefusedLogin()
{
    const CChannelLocker lock = m_card.Lock();
    CCleanUp cleanUp;
    endLogin(cleanUp);
    cleanUp.Run([&] { m_store.updateObjects(false); });
}

void CP11TokenIAS::CloseAllSessions()
{
    runOperation(__func__, [&] {
        const CChannelLocker lock = m_card.Lock();
        CCleanUp cleanUp;
        cleanUp.Run([&] { CP11CardToken::CloseAllSessions(); });
        cleanUp.Run([&] { m_loginState.EndLogin(); });
        endSigPin();
        endAdminKey(m_card, EWorkEnd::AllSessionsClosed);
        cleanUp.Run([&] { m_loginState.updateTokenPinInfo(); });
        m_loginState.ForgetRefusedSignaturePins();
        cleanUp.Run([&] { dropObjects(); }); // the limits of the PIN cache stay
        endExclusiveMode();
        cleanUp.ReportFirstFailure();
    });
}

void CP11TokenIAS::GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    CMethodFrame(kIasDialect, __func__, hSession, pInfo).Run([&] { GetSession(hSession)->GetInfo(pInfo); });
}

void CP11TokenIAS::deleteSession(CP11Session& session)
{
    removeSession(&session);
    const std::unique_ptr<CP11Session> owned(&session);
    countSession(session.GetULong(SESSION_A_FLAGS), -1);
}

void CP11TokenIAS::countSession(CK_FLAGS flags, int change)
{
    SetULong(TOKEN_A_OPEN_SESSIONS, GetULong(TOKEN_A_OPEN_SESSIONS) + change);
    if (IsReadWrite(flags))
        SetULong(TOKEN_A_OPEN_RW_SESSIONS, GetULong(TOKEN_A_OPEN_RW_SESSIONS) + change);
}

void CP11TokenIAS::dropObjects()
{
    m_store.Clear();
    restartHandles();
}

void CP11TokenIAS::releaseAfterLastSession()
{
    dropObjects();
    LogObjectCount(*this);
    m_loginState.ForgetRefusedSignaturePins();
    m_loginState.GetPinCache().resetPinCache();
    endExclusiveMode();
}

void CP11TokenIAS::endExclusiveMode()
{
    // The setting can have changed since the transaction was kept.
    if (isExclusiveModeNeeded(*this) || m_card.KeepsTransaction())
        m_card.EndKeptTransaction();
}
