/// Checks that go by the flags with which a token tells of its PINs.
#pragma once

#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/token.h"

/// Another program can have put a PIN right since the token has read the flags. So a check of them fails only when it
/// still does after `login`, the token's login state, has refreshed them.
template <typename LoginState, typename Check>
void CheckPinFlags(const CP11Token& token, LoginState& login, const Check& check)
{
    const auto run = [&] { check(token.GetULong(TOKEN_A_PKCS11_FLAGS)); };
    if (GetFailureOf(run) == CKR_OK)
        return;
    login.updateTokenPinInfo();
    run();
}
