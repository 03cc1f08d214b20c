/// The wrapper's operations on PINs with texts for arguments, and a user who answers its dialogs.
#pragma once

#include "pinui/module/ui_pin_manager.h"
#include "tests/md/wrapped_card.h"

/// Each returns the wrapper's last error.
namespace pin_calls {

inline unsigned long errorOf(const CMDWrapper& wrapper, bool done) { return done ? 0 : wrapper.GetLastError(); }

inline const uint8_t* octets(const std::string& text) { return reinterpret_cast<const uint8_t*>(text.data()); }

inline unsigned long verify(CMDWrapper& wrapper, unsigned long role, const std::string& pin, bool secureMessaging,
                            uint8_t* tries = nullptr)
{
    return errorOf(wrapper, wrapper.AuthenticateRolePin(role, octets(pin), pin.size(), tries, secureMessaging));
}

inline unsigned long change(CMDWrapper& wrapper, unsigned long role, const std::string& current,
                            const std::string& changed, uint8_t* tries = nullptr)
{
    return errorOf(
        wrapper, wrapper.ChangeRolePin(role, octets(current), current.size(), octets(changed), changed.size(), tries));
}

inline unsigned long unblock(CMDWrapper& wrapper, unsigned long role, const std::string& puk,
                             const std::string& changed, uint8_t* tries = nullptr)
{
    return errorOf(wrapper,
                   wrapper.UnblockRolePin(role, octets(puk), puk.size(), octets(changed), changed.size(), tries));
}

inline unsigned long unblockByKey(CMDWrapper& wrapper, unsigned long role, const std::string& changed)
{
    return errorOf(wrapper, wrapper.MS3DesUnblockRolePin(role, octets(changed), changed.size()));
}

inline unsigned long authenticateKey(CMDWrapper& wrapper, const Bytes& key = test_keys::administrator())
{
    return errorOf(wrapper, wrapper.MS3DesKeyAuthenticate(key.data(), key.size()));
}

} // namespace pin_calls

/// Answers the dialog in which a PIN is changed; no other one is expected.
struct PinChanger final : CMDPinFactory
{
    static constexpr unsigned long kNotExpected = 0x54;

    PinChanger(std::string currentPin, std::string newPin) : current(std::move(currentPin)), changed(std::move(newPin))
    {}

    unsigned long ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t*,
                                      unsigned long*) override
    {
        requests += "role " + std::to_string(role) + " flags " + std::to_string(flags);
        const bool stored =
            manager->SetParam(UI_PIN_PP_DEVICE_TYPE, device) &&
            (current.empty() || manager->SetParam(UI_PIN_PP_VALUE_CURRENT, current.data(), current.size())) &&
            (changed.empty() || manager->SetParam(UI_PIN_PP_VALUE_NEW, changed.data(), changed.size()));
        return stored ? result : kNotExpected;
    }
    unsigned long UnblockAuthenticator(CUIPinManager*, unsigned long, unsigned long, uint8_t*, unsigned long*) override
    {
        return kNotExpected;
    }
    unsigned long Authenticate(CUIPinManager*, unsigned long, unsigned long, uint8_t*, unsigned long*) override
    {
        return kNotExpected;
    }

    std::string current;
    std::string changed;
    uint64_t device = UI_PIN_PP_DEVICE_DIALOG;
    unsigned long result = 0;
    std::string requests;
};
