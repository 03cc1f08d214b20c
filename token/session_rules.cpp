/*
 * Checks the request for a new session against the token's limits and its login, and clears what a
 * login leaves behind.
 */
#include "token/session_rules.h"

#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/require.h"

void CheckSessionRequest(CK_FLAGS flags, CK_SESSION_HANDLE* phSession)
{
    // Tested before the handle is written through it. The handle is cleared before the flags are
    // judged, so a refused request leaves no old value there.
    Require(phSession != nullptr, CKR_ARGUMENTS_BAD);
    *phSession = CK_INVALID_HANDLE;
    Require((flags & CKF_SERIAL_SESSION) != 0, CKR_SESSION_PARALLEL_NOT_SUPPORTED);
}

void AdmitSession(const CP11CardToken& token, CK_FLAGS flags, CK_USER_TYPE loggedIn)
{
    if (IsReadWrite(flags)) {
        // The new session must not be counted yet: with a limit of 4, three open ones let it in
        // and four don't.
        Require(token.getSessionCount(CKF_RW_SESSION, false) < token.GetULong(TOKEN_A_MAX_RW_SESSIONS),
                CKR_SESSION_COUNT);
        return;
    }
    Require(loggedIn != CKU_SO, CKR_SESSION_READ_WRITE_SO_EXISTS);
    Require(token.GetSessions().GetCount() < token.GetULong(TOKEN_A_MAX_SESSIONS), CKR_SESSION_COUNT);
}

void DropLoginTraces(CP11CardToken& token)
{
    // In whichever session it was given: used after a change, it would cost the administrator's PIN a try.
    for (CP11Session* session : token.GetSessions())
        session->SetEncryptedPin(nullptr, 0);
    if (token.GetBool(CKA_CUSTOM_EMULATE_SESSION_USER)) {
        token.SetBool(CKA_CUSTOM_EMULATE_SESSION_USER, CK_FALSE);
        LogPrint(LOG_INFO, "Emulated session as 'CKU_USER' -> CLEAR!\n");
    }
}

void CCleanUp::ReportFirstFailure() const { Require(m_firstFailure == CKR_OK, m_firstFailure); }
