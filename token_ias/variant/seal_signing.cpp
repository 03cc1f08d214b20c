/*
 * Keeps no signature PIN: the steps after login and signing do nothing, and each signature uses
 * the login's PIN.
 */
#include "token_ias/variant/seal_signing.h"

void afterSignatureLogin(CPinCache&, const CTokenAuthenticator&) {}

signing_pin chooseSigningPin(CP11CardToken&, CPinCache&, const CP11Container&, unsigned long, signing_pin usual)
{
    return usual;
}

void afterSigning(CCardAccess&, const signing_pin&) {}
