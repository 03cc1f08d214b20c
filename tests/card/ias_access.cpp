#include "tests/card/ias_access.h"

#include "tests/card/card_tlv.h"

#include <algorithm>

namespace {

// What each environment names: PINs from 81 up, the administrator's key 31, key sets of the mutual authentication.
const std::vector<uint8_t> kEnvironments[] = {
    {},
    {0x81},
    {0x82},
    {0x81, 0x82},
    {0x81, 0x82, 0x83},
    {0x83},
    {kAdministratorKey, 0x01},
    {0x81, kAdministratorKey},
    {0x82, kAdministratorKey},
    {0x84},
    {0x85},
    {},
    {0x02},
    {0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87, kAdministratorKey},
};

bool isPin(uint8_t key) { return key >= 0x80; }

constexpr uint8_t kNever = 0xFF;
constexpr uint8_t kAll = 0x80; // of the kinds below, not any
constexpr uint8_t kSecureMessaging = 0x40;
constexpr uint8_t kExternalAuthentication = 0x20;
constexpr uint8_t kUserAuthentication = 0x10;

} // namespace

const std::vector<uint8_t>& IasAccess::keys(uint8_t environment) const
{
    const bool missing = environment >= std::size(kEnvironments) || (m_layout < 3 && environment == 9) ||
                         (m_layout < 2 && (environment == 4 || environment == 5));
    return kEnvironments[missing ? 0 : environment];
}

Bytes IasAccess::templates(uint8_t environment) const
{
    Bytes templates;
    for (uint8_t key : keys(environment)) {
        const Bytes algorithm = key == kAdministratorKey ? element("80", {0x9C}) : Bytes{};
        const uint8_t usage = isPin(key) || key == kAdministratorKey ? 0x08 : 0xC0;
        templates += element("A4", algorithm + element("83", {key}) + element("95", {usage}));
    }
    return templates;
}

bool IasAccess::isVerified(uint8_t pin) const
{
    return verifiedPins.count(pin) > 0 || (pin == kAdministratorPin && administrator);
}

bool IasAccess::isUserVerified(uint8_t environment) const
{
    const auto& named = keys(environment);
    return std::any_of(named.begin(), named.end(), [this](uint8_t key) { return isPin(key) && isVerified(key); });
}

bool IasAccess::permits(uint8_t condition) const
{
    if (condition == 0)
        return true;
    if (condition == kNever)
        return false;

    const uint8_t environment = condition & 0x0F;
    const auto& named = keys(environment);
    const bool external = std::any_of(named.begin(), named.end(), [this](uint8_t key) {
        return key == kAdministratorKey ? administrator : !isPin(key) && session && key == sessionKeySet;
    });
    const struct
    {
        uint8_t kind;
        bool holds;
    } kinds[] = {
        {kSecureMessaging, session},
        {kExternalAuthentication, external},
        {kUserAuthentication, isUserVerified(environment)},
    };
    int asked = 0;
    int held = 0;
    for (const auto& row : kinds)
        if (condition & row.kind) {
            ++asked;
            held += row.holds;
        }
    return condition & kAll ? asked > 0 && held == asked : held > 0;
}
