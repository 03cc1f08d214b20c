/// PINs that are set and changed on the PIN pad, and the card's note of default PINs afterwards.
#include "tests/token_ias/edition_lx/managed_card.h"

namespace {

constexpr char kNewPin[] = "246802";
// The pad wants a new PIN twice, each entry ended by E, so these 14 keys stand for one new value.
constexpr char kNewPinTwice[] = "246802E246802E";

ModuleSetup onPinPad(ModuleSetup setup)
{
    setup.pinPad = PinPadMode::Direct;
    setup.profile.selectClearsPins = true; // so that a selection between the entry and the note shows
    return setup;
}

CK_RV initPin(const TestModule& module) { return module.open().initPin(nullptr); }
CK_RV setPin(const TestModule& module) { return module.open().setPin(nullptr, nullptr); }
CK_RV initTokenOnPad(const TestModule&) { return initToken(nullptr); }
CK_RV changePuk(const TestModule& module) { return module.open().login(CKU_CUSTOM_DLG_PUK_CHANGE, nullptr); }

CK_RV initPinWithKey(const TestModule& module)
{
    const Session session = module.open();
    EXPECT_EQ(CKR_OK, loginWithKey(session));
    return session.initPin(nullptr);
}

// Each row pairs a call with the PIN that it replaces and the notes expected afterwards: "0001"
// once the user's PIN is replaced, "0100" once the administrator's is.
const struct
{
    CK_RV (*call)(const TestModule&);
    uint8_t reference;
    const char* notesAfterwards;
} kReplacements[] = {
    {initPinWithKey, kUser, "0001"},  {initPin, kUser, "0001"},    {setPin, kUser, "0001"},
    {initTokenOnPad, kAdmin, "0100"}, {changePuk, kAdmin, "0100"},
};

} // namespace

TEST(LxPinPad, ReplacesADefaultPinAndNotesIt)
{
    for (const auto& row : kReplacements) {
        SCOPED_TRACE(&row - kReplacements);
        TestModule module(onPinPad(withDefaultPins()));
        // The keys hold no present PIN, since the token has to supply a default one itself. A
        // prompt for it would swallow the first 246802E and leave too few keys for the new PIN.
        module.pinPad().press(kNewPinTwice);
        EXPECT_EQ(CKR_OK, row.call(module));
        EXPECT_EQ(row.notesAfterwards, defaultPinNotes(module.card()));
        // Asked before hasValue(), which ends by unverifying the PIN and would hide that the call
        // had left it verified.
        EXPECT_FALSE(module.card().isVerified(row.reference));
        EXPECT_EQ(0u, countOf(module.card().takeCommands(), kResetRetryCounter));
        EXPECT_TRUE(hasValue(module.card(), row.reference, kNewPin));
    }
}

TEST(LxPinPad, LeavesADefaultPinAsItWasWhenTheEntryIsCancelled)
{
    for (const auto& row : kReplacements) {
        SCOPED_TRACE(&row - kReplacements);
        TestModule module(onPinPad(withDefaultPins()));
        const std::string before = module.card().save();
        // Two digits and then C, so the entry is broken off halfway, before a new PIN is complete.
        module.pinPad().press("24C");
        EXPECT_EQ(CKR_FUNCTION_CANCELED, row.call(module));
        EXPECT_FALSE(module.card().isVerified(row.reference));
        EXPECT_EQ(before, module.card().save());
    }
}

TEST(LxPinPad, ChangesAPinOfTheHoldersOwn)
{
    for (const ModuleSetup& setup : {ModuleSetup(), withDefaultPins()}) {
        TestModule module(onPinPad(setup));
        const Session session = module.open();
        // On the card with default PINs the holder's own PIN is set first, so that the 1234 typed
        // below is the present PIN in both rounds.
        if (setup.profile.defaultPins) {
            ASSERT_EQ(CKR_OK, session.initPin(kUserPin));
        }
        // Read after initPin(), which may alter the notes itself, so that the comparison concerns
        // setPin() alone.
        const std::string notes = defaultPinNotes(module.card());
        module.pinPad().press(std::string("1234E") + kNewPinTwice);
        EXPECT_EQ(CKR_OK, session.setPin(nullptr, nullptr));
        EXPECT_EQ(notes, defaultPinNotes(module.card()));
        EXPECT_TRUE(hasValue(module.card(), kUser, kNewPin));
    }
}

TEST(LxPinPad, SetsAFirstPinWithoutSpendingTriesOfTheOfficersPin)
{
    // A key login needs no PIN typed first, initPin() without it needs the officer's PIN, and
    // setPin() has no present user PIN to check, so its 1234 ends in CKR_PIN_LOCKED.
    const struct
    {
        CK_RV (*call)(const TestModule&);
        std::string before; // what is typed before the new PIN
        CK_RV code;
    } rows[] = {{initPinWithKey, "", CKR_OK}, {initPin, "12345678E", CKR_OK}, {setPin, "1234E", CKR_PIN_LOCKED}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        TestModule module(onPinPad(withPin(kUser, &IasPinProfile::value, "")));
        module.pinPad().press(row.before + kNewPinTwice);
        EXPECT_EQ(row.code, row.call(module));
        // triesOf() also fails for a verified PIN, so this shows too that the administrator's PIN
        // was not left verified.
        EXPECT_EQ(3, triesOf(module.card(), kAdmin));
        EXPECT_EQ(row.code == CKR_OK, hasValue(module.card(), kUser, kNewPin));
    }
}
