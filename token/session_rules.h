/// What the tokens of all cards ask of a new session, and how they clean up behind an old one.
#pragma once

#include "pkcs11/api/log_frame.h"

class CP11CardToken;

constexpr bool IsReadWrite(CK_FLAGS sessionFlags) { return (sessionFlags & CKF_RW_SESSION) != 0; }

/// The arguments of C_OpenSession. Sets the handle to 0.
void CheckSessionRequest(CK_FLAGS flags, CK_SESSION_HANDLE* phSession);

/// Refuses a read-only session during an SO login, and a session beyond the token's limits. A read-write session is
/// counted only against others of its kind. `loggedIn` is CKU_SO, CKU_USER or kNoUserType.
void AdmitSession(const CP11CardToken& token, CK_FLAGS flags, CK_USER_TYPE loggedIn);

/// At the end of a login: forgets the security officer's PIN in every session, and that the login was emulated.
void DropLoginTraces(CP11CardToken& token);

/// Steps that must all run, whichever of them fails: a login has to end even when the card no longer answers.
class CCleanUp
{
public:
    template <typename Step>
    void Run(const Step& step)
    {
        const CK_RV failure = GetFailureOf(step);
        if (m_firstFailure == CKR_OK)
            m_firstFailure = failure;
    }

    /// Throws it, when there was one.
    void ReportFirstFailure() const;

private:
    CK_RV m_firstFailure = CKR_OK;
};
