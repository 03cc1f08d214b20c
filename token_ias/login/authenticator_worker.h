/// The scope in which the card knows that its holder is there.
#pragma once

class CTokenAuthenticator;

/// Verifies the held PIN on the card, and undoes that at its end. Take the card first, so that it is let go last.
class CAuthenticatorWorker
{
public:
    /// Does nothing at either end when `authenticate` is false. Throws what CTokenAuthenticator::Authenticate throws.
    CAuthenticatorWorker(CTokenAuthenticator& authenticator, bool authenticate);
    /// Only logs a failure.
    ~CAuthenticatorWorker();

    CAuthenticatorWorker(const CAuthenticatorWorker&) = delete;
    CAuthenticatorWorker& operator=(const CAuthenticatorWorker&) = delete;

private:
    CTokenAuthenticator& m_authenticator;
    const bool m_isAuthenticated;
};
