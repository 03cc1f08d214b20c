/// The PINs of a simulated eiD card, as another program would see them between two calls of the token.
#pragma once

#include "tests/base/token_eid/fixture/eid_module.h"

constexpr EidPins::Index kUser = EidPins::kUser;
constexpr EidPins::Index kAdmin = EidPins::kAdmin;

constexpr uint8_t kInsChangePin = 0x24;
constexpr uint8_t kInsDeauthenticate = 0x26;
constexpr unsigned long kPinCounter = 1;

// Types of information.
constexpr uint8_t kStaticInformation = 0x05;
constexpr uint8_t kFeatures = 0x0C;
constexpr uint8_t kPinLengths = 0x0E;

inline Bytes pinBlockOf(const std::string& pin)
{
    Bytes block = bytesOf(pin);
    block.resize(EidPins::kBlockLength, 0xFF);
    return block;
}

/// What the card answers besides its status word, which must be 9000.
inline Bytes runElsewhere(RecordedEidCard& card, uint8_t ins, uint8_t p1, uint8_t p2, const Bytes& data)
{
    const Bytes answer =
        card.transmitUnseen(Bytes{0xB0, ins, p1, p2, static_cast<uint8_t>(data.size())} + data + Bytes{0});
    EXPECT_EQ(0x9000, twoBytesAt(answer, answer.size() - 2));
    return slice(answer, 0, answer.size() - 2);
}

/// Leaves the role authenticated.
inline void verifyElsewhere(RecordedEidCard& card, EidPins::Index pin, const std::string& value)
{
    runElsewhere(card, kInsVerifyPin, pin, 0, pinBlockOf(value));
}

/// It takes the place of the one before.
inline Bytes makeSessionPin(RecordedEidCard& card, EidPins::Index pin, const std::string& value)
{
    return runElsewhere(card, kInsVerifyPin, 0x20 | pin, 0, pinBlockOf(value));
}

/// Without raising the card's counter.
inline void changeElsewhere(RecordedEidCard& card, EidPins::Index pin, const std::string& from, const std::string& to)
{
    runElsewhere(card, kInsChangePin, pin, pin, Bytes{EidPins::kBlockLength, 3} + pinBlockOf(from) + pinBlockOf(to));
}

/// No text for a PIN that was never set.
inline std::string valueOf(RecordedEidCard& card, EidPins::Index pin)
{
    const Bytes saved = card.inside().pins().save(pin);
    return std::string(saved.begin() + 1, std::find(saved.begin(), saved.end(), 0xFF));
}

inline int triesOf(RecordedEidCard& card, EidPins::Index pin) { return card.inside().pins().triesLeft(pin); }
inline bool isAuthenticated(RecordedEidCard& card) { return card.inside().pins().roles() != 0; }

/// The usual card, but for one field of its profile.
template <typename Field, typename Value>
EidSetup with(Field EidProfile::*field, Value value, EidSetup setup = {})
{
    setup.profile.*field = value;
    return setup;
}

inline EidSetup withoutSessionPins(EidSetup setup = {}) { return with(&EidProfile::sessionPins, false, setup); }

inline EidSetup withSettings(const std::string& lines, EidSetup setup = {})
{
    setup.settings += lines + "\n";
    return setup;
}

/// Where the settings don't ask for them, they are used only on a PIN pad.
inline EidSetup withSessionPins(EidSetup setup = {}) { return withSettings("SessionPinP11=1", std::move(setup)); }

/// Inserts a card whose static information tells of these PINs, four bytes each, in the place of the usual three.
inline void describePins(EidModule& module, const Bytes& descriptors)
{
    const Bytes header = {0, 1, 1, 2, 0, 0, EidPins::kBlockLength, EidPins::kSessionPinLength, 0, 0};
    module.card().forgeInformation(kStaticInformation, header + descriptors);
    module.insertCard();
}

/// The code of a signature with the key of `withKey`.
inline CK_RV signWith(const Session& session, CK_OBJECT_HANDLE key)
{
    return TestKey::rsa(1).checkSigning(session, key);
}

inline CK_RV signInLogin(const Session& session)
{
    return signWith(session, session.findOne(CKO_PRIVATE_KEY, kRsaKey));
}

inline bool showsPrivateKey(const Session& session) { return !session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).empty(); }

/// A null PIN is left to the dialog or the PIN pad.
inline CK_RV initToken(const char* pin)
{
    Bytes value = bytesOf(pin != nullptr ? pin : ""), label(32, ' ');
    return C_InitToken(EidModule::kSlot, value.data(), value.size(), label.data());
}

// Calls that leave all their PINs to the dialog or the PIN pad, for tables.
using Call = std::function<CK_RV(EidModule&)>;

inline Call askingLogin(CK_USER_TYPE userType)
{
    return [=](EidModule& module) { return module.open().login(userType, nullptr); };
}
inline CK_RV askingInitToken(EidModule&) { return initToken(nullptr); }
inline CK_RV askingInitPin(EidModule& module) { return module.open().initPin(nullptr); }
inline CK_RV askingSetPin(EidModule& module) { return module.open().setPin(nullptr, nullptr); }
