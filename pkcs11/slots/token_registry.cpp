// The sessions and objects of a token.

#include "pkcs11/api/log_frame.h"
#include "pkcs11/generation.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

#include <vector>

namespace {

constexpr CK_ULONG kLastFreeSessionNumber = 0xFFFE;

struct session_state
{
    CK_STATE state;
    const char* name;
};

session_state GetStateAfter(CK_USER_TYPE userType, bool readWrite)
{
#define STATE(constant)                                                                                                \
    session_state { constant, #constant }
    switch (userType) {
    case CKU_SO:
        return STATE(CKS_RW_SO_FUNCTIONS);
    case CKU_USER:
        return readWrite ? STATE(CKS_RW_USER_FUNCTIONS) : STATE(CKS_RO_USER_FUNCTIONS);
    default:
        return readWrite ? STATE(CKS_RW_PUBLIC_SESSION) : STATE(CKS_RO_PUBLIC_SESSION);
    }
#undef STATE
}

const char* GetUserTypeName(CK_USER_TYPE userType)
{
    return userType == CKU_SO ? "CKU_SO" : userType == CKU_USER ? "CKU_USER" : "CKU_CONTEXT_SPECIFIC";
}

bool IsReadWrite(const CP11Session* session) { return (session->GetULong(SESSION_A_FLAGS) & CKF_RW_SESSION) != 0; }

} // namespace

CP11Session* CP11Token::GetSession(CK_SESSION_HANDLE hSession) const
{
    return CLogFrame("CP11Token::GetSession", "0x%.8lx", hSession).Run([&] {
        for (CP11Session* session : m_sessions)
            if (session->GetULong(SESSION_A_ID) == hSession)
                return session;
        throw CP11Exception(CKR_SESSION_HANDLE_INVALID);
    });
}

CP11Session* CP11Token::GetSession(CK_OBJECT_HANDLE hObject, bool mustExist) const
{
    return CLogFrame("CP11Token::GetSession", "0x%.8lx,%s", hObject, TrueFalse(mustExist)).Run([&]() -> CP11Session* {
        for (CP11Session* session : m_sessions)
            if (session->GetObject(hObject, false) != nullptr)
                return session;
        if (mustExist)
            throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
        return nullptr;
    });
}

CP11Object* CP11Token::FindObject(CK_OBJECT_HANDLE hObject) const
{
    for (CP11Object* object : m_objects)
        if (object->GetHandle() == hObject)
            return object;
    return nullptr;
}

CP11Object* CP11Token::GetObject(CK_OBJECT_HANDLE hObject) const
{
    return CLogFrame("CP11Token::GetObject", "0x%.8lx", hObject).Run([&] {
        CP11Object* object = FindObject(hObject);
        if (object == nullptr)
            throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
        return object;
    });
}

CP11Object* CP11Token::RemoveObject(CK_OBJECT_HANDLE hObject)
{
    return CLogFrame("CP11Token::RemoveObject", "0x%.8lx", hObject).Run([&] {
        CP11Object* object = FindObject(hObject);
        if (object == nullptr)
            throw CP11Exception(CKR_OBJECT_HANDLE_INVALID);
        m_objects.Remove(object);
        return object;
    });
}

void CP11Token::RemoveObject(CP11Object* object)
{
    CLogFrame("CP11Token::RemoveObject", "%p", static_cast<void*>(object)).Run([&] { m_objects.Remove(object); });
}

CP11Session& CP11Token::addSession(CK_FLAGS flags, CK_USER_TYPE loggedIn)
{
    const CK_SLOT_ID slotId = m_slot->GetULong(SLOT_A_ID);
    const CK_ULONG number =
        m_lastSessionNumber <= kLastFreeSessionNumber ? ++m_lastSessionNumber : getFreeSessionId(slotId);
    auto session = std::make_unique<CP11Session>(this, slotId << 16 | number);
    session->SetULong(SESSION_A_FLAGS, flags);
    session->SetULong(SESSION_A_STATE, GetStateAfter(loggedIn, IsReadWrite(session.get())).state);
    if (!m_sessions.PushBack(session.get()))
        throw CP11Exception(CKR_HOST_MEMORY);
    return *session.release();
}

void CP11Token::restartHandles()
{
    m_lastSessionNumber = getSpentHandles().sessionNumber;
    m_lastObjectHandle = getSpentHandles().objectHandle;
}

void CP11Token::removeSession(CP11Session* session)
{
    CLogFrame("CP11Token::removeSession", "%p", static_cast<void*>(session)).Run([&] {
        if (!m_sessions.Remove(session))
            return;
        CK_ULONG id = session->GetULong(SESSION_A_ID);
        LogPrint(LOG_INFO, "Session(%p) ID[ 0x%.8lx ( %d ) ] removed.\n", static_cast<void*>(session), id,
                 static_cast<int>(id));
    });
}

void CP11Token::releaseSessions()
{
    CLogFrame("CP11Token::releaseSessions").Run([&] {
        while (m_sessions.GetCount() > 0) {
            CP11Session* session = *m_sessions.Begin();
            CK_ULONG id = session->GetULong(SESSION_A_ID);
            LogPrint(LOG_DEBUG, "Session : %p\n", static_cast<void*>(session));
            LogPrint(LOG_INFO, "Session(%p) ID[ 0x%.8lx ( %d ) ] released.\n", static_cast<void*>(session), id,
                     static_cast<int>(id));
            m_sessions.Erase(m_sessions.Begin());
            delete session;
        }
    });
}

void CP11Token::releaseObjects()
{
    CLogFrame("CP11Token::releaseObjects").Run([&] {
        while (m_objects.GetCount() > 0) {
            CP11Object* object = *m_objects.Begin();
            CK_OBJECT_HANDLE handle = object->GetHandle();
            LogPrint(LOG_DEBUG, "Object : %p\n", static_cast<void*>(object));
            LogPrint(LOG_INFO, "Object(%p) handle[ 0x%.8lx ( %d ) ] released\n", static_cast<void*>(object), handle,
                     static_cast<int>(handle));
            m_objects.Erase(m_objects.Begin());
            delete object;
        }
    });
}

void CP11Token::releaseMechanisms()
{
    CLogFrame("CP11Token::releaseMechanisms").Run([&] {
        for (CP11Mechanism* mechanism : m_mechanisms)
            delete mechanism;
        m_mechanisms.RemoveAll();
    });
}

void CP11Token::CloseAllSessions()
{
    CLogFrame("CP11Token::CloseAllSessions").Run([&] {
        releaseSessions();
        SetULong(TOKEN_A_OPEN_SESSIONS, 0);
        SetULong(TOKEN_A_OPEN_RW_SESSIONS, 0);
    });
}

void CP11Token::logoutSessions()
{
    CLogFrame("CP11Token::logoutSessions").Run([&] {
        for (CP11Session* session : m_sessions)
            session->Logout();
    });
}

void CP11Token::updateSessionsState(CK_USER_TYPE userType)
{
    CLogFrame("CP11Token::updateSessionsState", "%s", GetUserTypeName(userType)).Run([&] {
        // Looked for first, so that a refused login leaves every state as it was.
        if (userType == CKU_SO)
            for (CP11Session* session : m_sessions)
                if (!IsReadWrite(session)) {
                    LogPrint(LOG_ERROR, "Session(%p) is  READ ONLY!\n", static_cast<void*>(session));
                    throw CP11Exception(kPkcs11Generation.readOnlySessionCode);
                }

        for (CP11Session* session : m_sessions) {
            bool readWrite = IsReadWrite(session);
            session_state after = GetStateAfter(userType, readWrite);
            LogPrint(LOG_DEBUG, "Session           : %p\n", static_cast<void*>(session));
            LogPrint(LOG_DEBUG, "Session flags     : %s\n", readWrite ? "CKF_RW_SESSION" : "-");
            LogPrint(LOG_DEBUG, "Session new state : %s\n", after.name);
            session->SetULong(SESSION_A_STATE, after.state);
        }
    });
}

void CP11Token::updateSessionObjects(bool all)
{
    CLogFrame("CP11Token::updateSessionObjects", "%s", all ? "ALL" : "PUBLIC").Run([&] {
        for (CP11Session* session : m_sessions)
            for (CP11Object* object : session->GetObjects())
                if (all || !object->GetBool(CKA_PRIVATE)) {
                    LogPrint(LOG_DEBUG, "Object ID(0x%.8lx) -> PUSHED\n", object->GetHandle());
                    if (!m_objects.PushBack(object))
                        throw CP11Exception(CKR_HOST_MEMORY);
                }
    });
}

CK_ULONG CP11Token::getSessionCount(CK_FLAGS flags, bool exact) const
{
    return CLogFrame("CP11Token::getSessionCount", "0x%.8lx,%s", flags, exact ? "EXACT" : "NON-EXACT").Run([&] {
        CK_ULONG count = 0;
        for (CP11Session* session : m_sessions) {
            CK_FLAGS present = session->GetULong(SESSION_A_FLAGS);
            if (exact ? present == flags : (present & flags) == flags)
                ++count;
        }
        return count;
    });
}

CK_ULONG CP11Token::getFreeSessionId(CK_SLOT_ID slotId) const
{
    return CLogFrame("CP11Token::getFreeSessionId", "0x%.8lx", slotId).Run([&] {
        std::vector<bool> taken(0x10000);
        for (CP11Session* session : m_sessions) {
            CK_SESSION_HANDLE handle = session->GetULong(SESSION_A_ID);
            if (handle >> 16 == slotId)
                taken[handle & 0xFFFF] = true;
        }
        for (CK_ULONG number = 1; number <= kLastFreeSessionNumber; ++number)
            if (!taken[number])
                return number;
        return CK_ULONG{0};
    });
}
