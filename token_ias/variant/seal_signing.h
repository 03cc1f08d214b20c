/// Where an edition for unattended seals signs with a signature PIN that it has kept. The others keep none.
#pragma once

class CCardAccess;
class CP11CardToken;
class CP11Container;
class CPinCache;
class CTokenAuthenticator;

/// After a successful signature-PIN login; `verified` holds what the card has accepted, and is cleared next.
void afterSignatureLogin(CPinCache& cache, const CTokenAuthenticator& verified);

/// The PIN under which one signature is made.
struct signing_pin
{
    CTokenAuthenticator* authenticator;
    bool isEmulated;           // nothing is verified before the signature
    bool needsRecheck = false; // afterSigning asks whether the card still has the role verified
};

/// Runs while the card is locked, before any PIN is verified. `role` guards the container's key, 0 when unknown;
/// `usual` is the login's PIN. Throws CP11Exception to refuse the signature.
signing_pin chooseSigningPin(CP11CardToken& token, CPinCache& cache, const CP11Container& container, unsigned long role,
                             signing_pin usual);

/// After a signature was made, before the PIN is deauthenticated.
void afterSigning(CCardAccess& card, const signing_pin& pin);
