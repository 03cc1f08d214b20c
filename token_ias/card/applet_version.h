/// The version of the card's applet.
#pragma once

#include "token_ias/card/card_access.h"

#include <optional>

struct applet_version
{
    uint8_t major = 0;
    uint8_t minor = 0;
    uint8_t build = 0;

    /// Version 4.4.0 generates no RSA key of more than 2048 bits.
    bool IsLimited() const { return major == 4 && minor == 4 && build == 0; }
};

/// Nothing when the card doesn't tell.
inline std::optional<applet_version> ReadAppletVersion(const CCardAccess& card)
{
    applet_version version;
    if (!card.MakeWrapper().GetAppletVersion(&version.major, &version.minor, &version.build))
        return std::nullopt;
    return version;
}
