/// A card of edition LX, as another program would see it between two calls of the token.
#pragma once

#include "tests/token_ias/fixture/administrator.h"
#include "tests/token_ias/login/card_pins.h"

constexpr uint8_t kExternalAuthenticate = 0x82;
constexpr uint8_t kGetChallenge = 0x84;
constexpr uint8_t kPutData = 0xDB;

/// As it is delivered.
inline ModuleSetup withDefaultPins(ModuleSetup setup = {})
{
    setup.profile.defaultPins = true;
    return setup;
}

inline bool hasAdminRight(RecordedCard& card)
{
    return card.transmitUnseen({0x00, kExternalAuthenticate, 0x00, 0x31}) == Bytes{0x90, 0x00};
}

/// How many take that right off the card, in plain or under secure messaging.
inline size_t countAdminResets(const Commands& commands)
{
    return std::count_if(commands.begin(), commands.end(), [](const Bytes& command) {
        return slice(command, 1, 3) == Bytes{kExternalAuthenticate, 0xFF, 0x31};
    });
}

/// The content of "pincf" in hexadecimal: "0100" while only the user's PIN has its default value.
inline std::string defaultPinNotes(const RecordedCard& card)
{
    const std::string state = card.save();
    return state.substr(state.find('\n', state.find("file.3F00.0011")) - 4, 4);
}
