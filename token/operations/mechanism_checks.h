/// What every function checks of the mechanism that an application names. Failures are thrown as CP11Exception.
#pragma once

#include "token/card_token.h"

struct mechanism_purpose
{
    CK_FLAGS flag;
    const char* name;
};

/// The token's row for the mechanism, which must serve this purpose.
const CP11Mechanism& GetMechanismFor(const CP11Token& token, const CK_MECHANISM& mechanism, mechanism_purpose purpose);
/// The same at the start of a cryptographic operation, which first logs the mechanism; it must not be null.
const CP11Mechanism& CheckOperationMechanism(const CP11CardToken& token, const CK_MECHANISM* mechanism,
                                             mechanism_purpose purpose);

/// The mechanism's name in a line of this format, then where its parameter is.
void LogMechanism(const token_dialect& dialect, const char* format, const CK_MECHANISM& mechanism);
void RequireNoParameter(const CK_MECHANISM& mechanism);
