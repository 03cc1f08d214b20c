/// The kinds of login that only some editions have.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

#include <optional>

class CMDWrapper;

/// What a user type means for the login.
struct login_kind
{
    unsigned long role;        // ROLE_USER, ROLE_ADMIN, or ROLE_3 for the signature PIN
    bool isEmulated = false;   // no PIN is verified, and none is held
    bool isSessionPin = false; // the value is one that the card has given for an entry on the PIN pad
    bool needsSetPin = true;   // the token's flags must show the role's PIN as initialised
};

/// Nothing for a user type that the edition doesn't know. Runs while the card is held, before the login's own tests;
/// throws CP11Exception to refuse the login.
std::optional<login_kind> resolveFurtherUserType(CMDWrapper& wrapper, CK_USER_TYPE userType, const CSecureBytes& pin);
