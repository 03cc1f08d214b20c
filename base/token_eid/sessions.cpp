// The sessions of the eiD token. Its objects and its login last from the first one to the last.

#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/token_eid.h"
#include "pkcs11/slots/session.h"
#include "token/session_rules.h"

using namespace eid;

namespace {

[[noreturn]] void Refuse() { throw CP11Exception(CKR_FUNCTION_NOT_SUPPORTED); }

} // namespace

void CP11Token_eiD::OpenSession(CK_FLAGS flags, CK_VOID_PTR pApplication, CK_NOTIFY Notify,
                                CK_SESSION_HANDLE_PTR phSession)
{
    const auto work = [&] {
        CheckSessionRequest(flags, phSession);
        const CK_USER_TYPE loggedIn = getLoggedInType();
        AdmitSession(*this, flags, loggedIn);
        const CP11Session& session =
            m_sessions.GetCount() == 0 ? openFirstSession(flags, loggedIn) : addCountedSession(flags, loggedIn);
        *phSession = session.GetULong(SESSION_A_ID);
        LogPrint(LOG_INFO, "SessionHandle : (0x%.8lx)\n", kEidDialect.toLogged(*phSession));
    };
    runOperation(__func__, work, flags, pApplication, Notify, phSession);
}

CK_USER_TYPE CP11Token_eiD::getLoggedInType()
{
    const uint32_t role = m_loginState.GetRole();
    const uint32_t adminRole = m_card.FindAdminRole();
    if (role == BK_MD_ROLE_NONE)
        return m_loginState.IsEmulated() ? CKU_USER : kNoUserType;
    return adminRole != BK_MD_ROLE_NONE && (role & adminRole) == adminRole ? CKU_SO : CKU_USER;
}

CP11Session& CP11Token_eiD::addCountedSession(CK_FLAGS flags, CK_USER_TYPE loggedIn)
{
    CP11Session& session = addSession(flags, loggedIn);
    countSession(flags, +1);
    return session;
}

// The session comes last, so that a failure leaves none whose handle the application never got.
CP11Session& CP11Token_eiD::openFirstSession(CK_FLAGS flags, CK_USER_TYPE loggedIn)
{
    const auto drop = [&](CK_RV) { dropObjects(); };
    const auto read = [&] {
        m_store.Build();
        m_store.updateObjects(loggedIn != kNoUserType);
        m_card.updateTokenMemoryInfo();
    };
    const auto open = [&]() -> CP11Session& {
        const CCardLock lock = m_card.Lock();
        m_card.RunDespiteReset([&] { RunReported(read, drop); });
        return addCountedSession(flags, loggedIn);
    };
    return RunReported(open, drop);
}

void CP11Token_eiD::CloseSession(CK_SESSION_HANDLE hSession)
{
    const auto work = [&] {
        deleteSession(*GetSession(hSession));
        CCleanUp cleanUp;
        std::optional<CCardLock> lock;
        CK_ULONG moved = 0;
        cleanUp.Run([&] {
            lock.emplace(m_card);
            moved = m_card.tokenCacheSynchronize(BK_MD_OPERATION_CHANGE_CACHE_PIN);
        });

        if (m_sessions.GetCount() == 0) {
            endLogin(cleanUp);
            dropObjects();
        } else if ((moved & BK_MD_OPERATION_CHANGE_CACHE_PIN) != 0) {
            endLogin(cleanUp);
            updateSessionsState(kNoUserType);
            cleanUp.Run([&] { m_store.updateObjects(false); });
        }
        cleanUp.ReportFirstFailure();
    };
    runOperation(__func__, work, hSession);
}

void CP11Token_eiD::CloseAllSessions()
{
    runOperation(__func__, [&] {
        CCleanUp cleanUp;
        std::optional<CCardLock> lock;
        cleanUp.Run([&] { lock.emplace(m_card); });
        cleanUp.Run([&] { CP11CardToken::CloseAllSessions(); });
        endLogin(cleanUp);
        dropObjects();
        cleanUp.ReportFirstFailure();
    });
}

void CP11Token_eiD::endLogin(CCleanUp& cleanUp)
{
    cleanUp.Run([&] { m_loginState.EndLogin(); });
    cleanUp.Run([&] { m_loginState.updateTokenPinInfo(); });
}

void CP11Token_eiD::dropObjects()
{
    m_store.Clear();
    restartHandles();
}

void CP11Token_eiD::deleteSession(CP11Session& session)
{
    const std::unique_ptr<CP11Session> owned(&session);
    removeSession(&session);
    countSession(session.GetULong(SESSION_A_FLAGS), -1);
}

// This token counts the two kinds apart: ulSessionCount is the number of read-only sessions.
void CP11Token_eiD::countSession(CK_FLAGS flags, int change)
{
    const CK_ATTRIBUTE_TYPE counter = IsReadWrite(flags) ? TOKEN_A_OPEN_RW_SESSIONS : TOKEN_A_OPEN_SESSIONS;
    SetULong(counter, GetULong(counter) + change);
}

void CP11Token_eiD::GetSessionInfo(CK_SESSION_HANDLE hSession, CK_SESSION_INFO_PTR pInfo)
{
    CMethodFrame(kEidDialect, __func__, hSession, pInfo).Run([&] { GetSession(hSession)->GetInfo(pInfo); });
}

void CP11Token_eiD::GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                      CK_ULONG_PTR pulOperationStateLen)
{
    CMethodFrame(kEidDialect, __func__, hSession, pOperationState, pulOperationStateLen).Run(Refuse);
}

void CP11Token_eiD::SetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pOperationState,
                                      CK_ULONG ulOperationStateLen, CK_OBJECT_HANDLE hEncryptionKey,
                                      CK_OBJECT_HANDLE hAuthenticationKey)
{
    CMethodFrame(kEidDialect, __func__, hSession, pOperationState, ulOperationStateLen, hEncryptionKey,
                 hAuthenticationKey)
        .Run(Refuse);
}
