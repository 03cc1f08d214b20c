#include "token_ias/login/authenticator_worker.h"

#include "common/threads/no_cancel.h"
#include "pkcs11/api/log_frame.h"
#include "token_ias/login/token_authenticator.h"

CAuthenticatorWorker::CAuthenticatorWorker(CTokenAuthenticator& authenticator, bool authenticate)
    : m_authenticator(authenticator), m_isAuthenticated(authenticate)
{
    if (!authenticate)
        return;
    RunLoggingFailure("CAuthenticatorWorker::CAuthenticatorWorker", [&] { authenticator.Authenticate(true); });
    LogPrint(LOG_INFO, "### Card authenticated ###\n");
}

CAuthenticatorWorker::~CAuthenticatorWorker()
{
    if (!m_isAuthenticated)
        return;
    const CTNoCancel untilTheCardIsSafe;
    const auto deauthenticate = [&] { m_authenticator.DeAuthenticate(false); };
    GetFailureOf([&] {
        RunLoggingFailure("CAuthenticatorWorker::~CAuthenticatorWorker", [&] {
            if (GetFailureOf(deauthenticate) != CKR_OK) // the card would refuse every later operation
                deauthenticate();
        });
        LogPrint(LOG_INFO, "### Card deauthenticated ###\n");
    });
}
