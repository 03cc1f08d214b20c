/// The card's security environments: which PINs and keys guard what is bound to them.
#pragma once

#include "ias/applet/ias_applet.h"

#include <functional>
#include <map>
#include <optional>
#include <vector>

/// Who authenticates for an environment, and how.
struct s_ias_authentication
{
    uint8_t algorithm; // 0 for PINs
    uint8_t reference;
    uint8_t usage;

    bool operator==(const s_ias_authentication& other) const
    {
        return algorithm == other.algorithm && reference == other.reference && usage == other.usage;
    }
};

constexpr s_ias_authentication kIasAdministrator{0x9C, 0x31, kUsageUserAuthentication};
constexpr s_ias_authentication by_pin(uint8_t pin) { return {0, pin, kUsageUserAuthentication}; }

using s_ias_authentications = std::vector<s_ias_authentication>;
s_ias_authentications get_authentications(const c_ias_applet_env& environment);

/// Reads each environment once. Those that the card lacks are remembered too.
class c_ias_environments
{
public:
    explicit c_ias_environments(c_ias_applet& applet) : m_applet(applet) {}

    /// Null for one that the card lacks. All of these throw c_ias_exception when the card can't be asked.
    const c_ias_applet_env* read(uint8_t number);

    // They throw when there is none.

    /// The first that names this one, perhaps among others.
    const c_ias_applet_env& find(const s_ias_authentication& wanted);
    /// The one that names these two and nothing else.
    const c_ias_applet_env& find_pair(const s_ias_authentication& first, const s_ias_authentication& second);

private:
    const c_ias_applet_env& find(const std::function<bool(const s_ias_authentications&)>& matches);

    c_ias_applet& m_applet;
    std::map<uint8_t, std::optional<c_ias_applet_env>> m_known; // or known to be missing
};
