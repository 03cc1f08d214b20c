/// The plain question to the card whether a PIN is verified.
#pragma once

#include "ias/applet/ias_applet.h"
#include "md/pins/pin_roles.h"

#include <optional>

/// Nothing when the card does not tell.
inline std::optional<bool> QueryRolePin(c_ias_applet& applet, unsigned long role)
{
    bool verified = false;
    if (!applet.pin_verify_status(GetPinReference(role), &verified))
        return std::nullopt;
    return verified;
}
