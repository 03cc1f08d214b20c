/// Whether the administrator's key counts beside the administrator's PIN, for files and containers. An edition that
/// answers otherwise links its own admin_rights.cpp.
#pragma once

#include "ias/card/ias_card.h"

#include <optional>

// The security environments of new files and directories. After false the card object's last error tells why.

/// For the user's directories.
[[nodiscard]] bool FindUserDirectoryEnvironment(c_ias_card& card, c_ias_applet_env& environment);
/// For the administrator's directories and files.
[[nodiscard]] bool FindAdminEnvironment(c_ias_card& card, c_ias_applet_env& environment);

/// The security condition of what an administrator may change: every directory, and the administrator's own files.
uint8_t EncodeAdminCondition(uint8_t environment);

/// Whether the key is authenticated. Nothing where it does not count, or the card does not tell.
std::optional<bool> QueryAdminKey(c_ias_applet& applet);
