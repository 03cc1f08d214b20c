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
    GetFailureOf([&] {
        RunLoggingFailure("CP11Token_eiD::CAuthenticatorWorker::~CAuthenticatorWorker",
                          [&] { m_authenticator.DeAuthenticate(); });
    });
}

} // namespace eid
