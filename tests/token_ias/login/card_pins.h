/// The PINs of a simulated card, as another program would see them between two calls of the token.
#pragma once

#include "tests/token_ias/fixture/test_module.h"

// The card's references.
constexpr uint8_t kUser = 0x81;
constexpr uint8_t kAdmin = 0x82;
constexpr uint8_t kSignature = 0x83;
constexpr uint8_t kPuk = 0x84;

constexpr uint8_t kVerify = 0x20;
constexpr uint8_t kChangeReferenceData = 0x24;
constexpr uint8_t kResetRetryCounter = 0x2C;
constexpr uint8_t kUpdateBinary = 0xD6;

inline Bytes pinBlockOf(const std::string& pin)
{
    Bytes block = bytesOf(pin);
    block.resize(16, 0xFF);
    return block;
}

/// Leaves it verified.
inline bool verifyElsewhere(RecordedCard& card, uint8_t reference, const std::string& pin)
{
    return card.transmitUnseen(Bytes{0x00, kVerify, 0x00, reference, 16} + pinBlockOf(pin)) == Bytes{0x90, 0x00};
}

inline void unverifyElsewhere(RecordedCard& card, uint8_t reference)
{
    card.transmitUnseen({0x00, kVerify, 0xFF, reference});
}

/// Whether this is the PIN's value; a wrong one costs a try.
inline bool hasValue(RecordedCard& card, uint8_t reference, const std::string& pin)
{
    const bool isRight = verifyElsewhere(card, reference, pin);
    unverifyElsewhere(card, reference);
    return isRight;
}

inline void changeElsewhere(RecordedCard& card, uint8_t reference, const std::string& oldPin, const std::string& newPin)
{
    const Bytes command =
        Bytes{0x00, kChangeReferenceData, 0x00, reference, 32} + pinBlockOf(oldPin) + pinBlockOf(newPin);
    EXPECT_EQ((Bytes{0x90, 0x00}), card.transmitUnseen(command));
}

/// With the administrator's PIN.
inline void unblockElsewhere(RecordedCard& card, uint8_t reference, const std::string& newPin)
{
    const Bytes command =
        Bytes{0x00, kResetRetryCounter, 0x00, reference, 32} + pinBlockOf(kSoPin) + pinBlockOf(newPin);
    EXPECT_EQ((Bytes{0x90, 0x00}), card.transmitUnseen(command));
}

/// Of a PIN that is not verified.
inline int triesOf(RecordedCard& card, uint8_t reference)
{
    const Bytes status = card.transmitUnseen({0x00, kVerify, 0x00, reference});
    EXPECT_NE(0x90, status.at(0));
    return status.at(0) == 0x63 ? status.at(1) & 0x0F : 0;
}

inline bool isAnyVerified(RecordedCard& card)
{
    return card.isVerified(kUser) || card.isVerified(kAdmin) || card.isVerified(kSignature) || card.isVerified(kPuk);
}

/// The usual card, but for one field of one PIN.
template <typename Field, typename Value>
ModuleSetup withPin(uint8_t reference, Field IasPinProfile::*field, Value value, ModuleSetup setup = {})
{
    setup.profile.pins.at(reference).*field = value;
    return setup;
}

inline ModuleSetup withFirstValue(uint8_t reference, ModuleSetup setup = {})
{
    return withPin(reference, &IasPinProfile::changed, 0, std::move(setup));
}

inline ModuleSetup withSettings(const std::string& lines, ModuleSetup setup = {})
{
    setup.settings += lines + "\n";
    return setup;
}

/// The code of a signature with the key of this label, on the card of `withKeys`.
inline CK_RV signWith(const Session& session, const char* label)
{
    const TestKey key = TestKey::of(session, session.findOne(CKO_PUBLIC_KEY, label));
    return key.checkSigning(session, session.findOne(CKO_PRIVATE_KEY, label));
}

inline CK_RV initToken(const char* pin, const char* labelText = "")
{
    Bytes label = bytesOf(labelText);
    label.resize(32, ' ');
    Bytes value = bytesOf(pin != nullptr ? pin : "");
    return C_InitToken(TestModule::kSlot, pin != nullptr ? value.data() : nullptr, value.size(), label.data());
}
