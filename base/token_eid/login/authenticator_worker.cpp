#include "base/token_eid/login/authenticator_worker.h"

#include "base/token_eid/login/token_authenticator.h"
#include "common/threads/no_cancel.h"
#include "pkcs11/api/log_frame.h"

namespace eid {

CAuthenticatorWorker::CAuthenticatorWorker(CTokenAuthenticator& authenticator, bool authenticate, bool checkLogged)
    : m_authenticator(authenticator), m_isAuthenticated(authenticate && authenticator.Authenticate(checkLogged))
{}

CAuthenticatorWorker::~CAuthenticatorWorker()
{
    if (!m_isAuthenticated)
        return;
    const CTNoCancel untilTheCardIsSafe;
    const auto deauthenticate = [&] { m_authenticator.DeAuthenticate(); };
    GetFailureOf([&] {
        RunLoggingFailure("CP11Token_eiD::CAuthenticatorWorker::~CAuthenticatorWorker", [&] {
            if (GetFailureOf(deauthenticate) != CKR_OK) // the card would stay open to every program
                deauthenticate();
        });
    });
}

} // namespace eid
