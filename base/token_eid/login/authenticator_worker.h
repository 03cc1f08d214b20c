/// The scope in which the card knows that its holder is there.
#pragma once

namespace eid {

class CTokenAuthenticator;

/// Verifies the held PIN on the card, and undoes that at its end. Take the card first, so that it is let go last.
/// Workers nest: only the outermost one authenticates.
class CAuthenticatorWorker
{
public:
    /// Does nothing at either end when `authenticate` is false. Throws what CTokenAuthenticator::Authenticate throws;
    /// the login may have ended then, and with it the private objects of all sessions.
    CAuthenticatorWorker(CTokenAuthenticator& authenticator, bool authenticate, bool checkLogged = true);
    /// Only logs a failure.
    ~CAuthenticatorWorker();

    CAuthenticatorWorker(const CAuthenticatorWorker&) = delete;
    CAuthenticatorWorker& operator=(const CAuthenticatorWorker&) = delete;

private:
    CTokenAuthenticator& m_authenticator;
    const bool m_isAuthenticated;
};

} // namespace eid
