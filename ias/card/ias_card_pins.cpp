/// Who may use what on the card: its environments, and the PINs that it was delivered with.
#include "ias/card/ias_card.h"

#include "common/bytes/hex_text.h"
#include "common/log/log.h"
#include "deployment_keys.h"
#include "ias/card/root_files.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint8_t kFirstPin = 0x80; // PIN references lie above
constexpr uint8_t kUserPin = 0x81;
constexpr uint8_t kAdminPin = 0x82;
constexpr uint8_t kSignaturePuk = 0x84;

constexpr uint8_t kRuleNotSet = 0xFF;
constexpr uint8_t kPadding = 0xFF;
constexpr uint64_t kPinStateSize = 2;

/// The serial number, which is the usual value, wouldn't keep such rules.
bool has_rules(const c_ias_applet_pin& pin)
{
    for (const uint32_t rule : {kPolicyMaxAdjacentChars, kPolicyComplexityRule1, kPolicyComplexityRule2}) {
        uint8_t value = kRuleNotSet;
        if (pin.get_byte(rule, &value) && value != kRuleNotSet)
            return true;
    }
    return false;
}

} // namespace

bool c_ias_card::get_pin_reference(const c_ias_applet_env& environment, uint8_t* reference)
{
    for (const s_ias_authentication& one : get_authentications(environment))
        if (one.reference > kFirstPin && one.usage == kUsageUserAuthentication) {
            *reference = one.reference;
            return true;
        }
    return false;
}

bool c_ias_card::env_read(uint8_t number, c_ias_applet_env& environment)
{
    LogEnter("c_ias_card::env_read(%d)\n", number);
    return run("env_read", [&] {
        const c_ias_applet_env* known = m_environments.read(number);
        require_ias(known != nullptr, kNteNotFound);
        require_ias(environment.copy_from(*known), kErrorNotEnoughMemory);
    });
}

bool c_ias_card::env_find_user_auth(uint8_t pin, c_ias_applet_env& environment)
{
    LogEnter("c_ias_card::env_find_user_auth(0x%.2x)\n", pin);
    return run("env_find_user_auth",
               [&] { require_ias(environment.copy_from(m_environments.find(by_pin(pin))), kErrorNotEnoughMemory); });
}

bool c_ias_card::env_find_user_auth_pair(uint8_t first, uint8_t second, c_ias_applet_env& environment)
{
    LogEnter("c_ias_card::env_find_user_auth_pair(0x%.2x,0x%.2x)\n", first, second);
    return run("env_find_user_auth_pair", [&] {
        require_ias(environment.copy_from(m_environments.find_pair(by_pin(first), by_pin(second))),
                    kErrorNotEnoughMemory);
    });
}

bool c_ias_card::env_find_user_and_admin_auth(uint8_t pin, c_ias_applet_env& environment)
{
    LogEnter("c_ias_card::env_find_user_and_admin_auth(0x%.2x)\n", pin);
    return run("env_find_user_and_admin_auth", [&] {
        require_ias(environment.copy_from(m_environments.find_pair(by_pin(pin), kIasAdministrator)),
                    kErrorNotEnoughMemory);
    });
}

uint8_t c_ias_card::provide_sign_pin_state()
{
    uint8_t state = 0;
    if (get_value_byte(kCardSignPinState, &state))
        return state;
    if (m_keys.get_version() == 0)
        read_key_items();
    state = kSignPinNone;
    if (m_keys.get_version() > 1) {
        c_ias_applet_pin puk;
        puk.set_byte(kObjectReference, kSignaturePuk);
        const bool exists = m_applet.get_data(puk);
        require_ias(exists || m_applet.get_last_error() == kNteBadData, m_applet); // which means that there is none
        state = exists ? kSignPinWithPuk : kSignPinWithoutPuk;
    }
    set_value_byte(kCardSignPinState, state);
    return state;
}

bool c_ias_card::sign_pin_state_read(uint8_t* state)
{
    LogEnter("c_ias_card::sign_pin_state_read()\n");
    return run("sign_pin_state_read", [=] { *state = provide_sign_pin_state(); });
}

bool c_ias_card::pin_default_cache_init()
{
    LogEnter("c_ias_card::pin_default_cache_init()\n");
    return run("pin_default_cache_init", [this] {
        for (const uint8_t reference : {kUserPin, kAdminPin}) {
            c_ias_applet_pin pin;
            pin.set_byte(kObjectReference, reference);
            require_ias(m_applet.get_data(pin), m_applet);
            require_ias(m_pins.replace(pin), kErrorNotEnoughMemory);
        }
    });
}

bool c_ias_card::pin_default_construct(int pin, uint8_t (&block)[kIasPinBlock])
{
    LogEnter("c_ias_card::pin_default_construct(%d)\n", pin);
    return run("pin_default_construct", [&] {
        require_ias(pin == 1 || pin == 2, kScardUnexpected);
        const c_ias_applet_pin* known = m_pins.find(kFirstPin + pin);
        if (known != nullptr && has_rules(*known)) {
            static_assert(sizeof deployment::kDefaultPinText == sizeof block - 1);
            memcpy(block + 1, deployment::kDefaultPinText, sizeof block - 1);
        } else {
            const uint8_t* serial = nullptr;
            uint64_t length = 0;
            require_ias(get_value_bytes(kCardSerial, &serial, &length), kScardUnexpected);
            const std::string text = ToHexText(serial, length);
            memset(block, kPadding, sizeof block);
            memcpy(block, text.data(), std::min(text.size(), sizeof block));
        }
        block[0] = static_cast<uint8_t>('0' + pin);
    });
}

bool c_ias_card::pin_default_state_read(uint64_t* flags)
{
    LogEnter("c_ias_card::pin_default_state_read(%p)\n", static_cast<void*>(flags));
    return run("pin_default_state_read", [=] {
        require_ias(flags != nullptr, kScardInvalidParameter);
        *flags = 0;
        require_ias(select_root_file(m_applet, kLayoutPinCf) == kPinStateSize, kScardUnexpected);
        CBuffer state;
        require_ias(m_applet.read_binary(0, kPinStateSize, state), m_applet);
        *flags = (state.GetData()[0] != 0 ? kPinDefaultUser : 0) | (state.GetData()[1] != 0 ? kPinDefaultAdmin : 0);
    });
}

bool c_ias_card::pin_default_state_write(uint64_t flags)
{
    LogEnter("c_ias_card::pin_default_state_write(0x%.8lx)\n", flags);
    return run("pin_default_state_write", [=] {
        require_ias(select_root_file(m_applet, kLayoutPinCf) == kPinStateSize, kScardUnexpected);
        const uint8_t state[kPinStateSize] = {(flags & kPinDefaultUser) != 0, (flags & kPinDefaultAdmin) != 0};
        require_ias(m_applet.update_binary(0, sizeof state, state), m_applet);
    });
}
