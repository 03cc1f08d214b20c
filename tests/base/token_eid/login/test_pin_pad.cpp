/// PINs that the holder types on the reader.
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/login/eid_pins.h"
#include "tests/token/fixture/scripted_dialogs.h"

namespace {

// Drives logins and PIN changes in which the application passes no PIN and the holder types it on
// a simulated reader. A test queues key strokes with press(), makes the PKCS #11 call, and
// compares the return code, the structure sent to the reader and the PINs left on the card. Keys
// have to be queued before the call that reads them, and forged card information has to be in
// place before insertCard(). PinPadEntry adds a scripted window, which most tests only need to
// close or to find unused.
constexpr uint8_t kInsGetResponse = 0xC0;

// Sets the reader's mode last, so it replaces a mode that the given setup already has.
EidSetup onPinPad(EidSetup setup = {}, PinPadMode mode = PinPadMode::Direct)
{
    setup.pinPad = mode;
    return setup;
}

/// A reader's entry goes on behind a window that closes at once.
class PinPadEntry : public testing::Test
{
protected:
    // Adds the settings that lead the module to the scripted window. Tests that need no window
    // call onPinPad() directly.
    EidSetup at(EidSetup setup = {}) const { return onPinPad(withSettings(holder.setting(), std::move(setup))); }

    const ScriptedDialogs holder;
};

// Drops the blanks that group the digits and appends the filler of the PIN block, so "B0 20" with
// a padding of 2 gives B0 20 FF FF.
Bytes fromHex(std::string text, size_t paddingLength)
{
    text.erase(std::remove(text.begin(), text.end(), ' '), text.end());
    return FromHexText(text.c_str()) + Bytes(paddingLength, 0xFF);
}

} // namespace

TEST_F(PinPadEntry, GetsTheExactStructureAndDoesItsWork)
{
    const struct
    {
        EidSetup setup;
        Call call;
        // E ends an entry. A change such as "1234E2468E2468E" types the old PIN, the new one and
        // the new one again; a first PIN needs just the last two.
        const char* keys;
        Bytes structure;
        const char* pins; // the user's and the administrator's afterwards
    } rows[] = {
        {withSettings("Language=DE"), askingLogin(CKU_USER), "1234E",
         fromHex("2828 82 0F 00 0804 02 01 0704 00 000000 14000000 B02060000F", 15), "1234 12345678"},
        {withSettings("DlgTout=300000"), askingInitToken, "12345678E",
         fromHex("2C2C 82 0F 00 0C06 02 01 0504 00 000000 14000000 B02061000F", 15), "1234 12345678"},
        {{},
         askingSetPin,
         "1234E2468E2468E",
         fromHex("2828 92 0F 00 000F 0804 03 02 03 0504 000102 000000 25000000 B024000020 0F03", 30),
         "2468 12345678"},
        {{},
         askingLogin(CKU_CUSTOM_DLG_PUK_CHANGE),
         "12345678E864286E864286E",
         fromHex("2828 92 0F 00 000F 0C06 03 02 03 0504 000102 000000 25000000 B024010120 0F03", 30),
         "1234 864286"},
        {with(&EidProfile::userTries, 0), askingLogin(CKU_CUSTOM_DLG_PIN_UNBLOCK), "12345678E2468E2468E",
         fromHex("2828 92 0F 00 000F 0804 03 02 03 0504 000102 000000 25000000 B024010020 8F03", 30), "2468 12345678"},
        {with(&EidProfile::userPin, ""), askingInitPin, "2468E2468E",
         fromHex("2828 92 08 00 0F0F 0804 01 02 02 0504 010200 000000 25000000 B024000020 8F03", 30), "2468 12345678"},
        {with(&EidProfile::recyclable, true), askingInitToken, "864286E864286E",
         fromHex("2828 92 0C 00 0F0F 0C06 01 02 02 0504 010200 000000 25000000 B024010120 8F03", 30), " 864286"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.keys);
        EidModule module(at(row.setup));
        module.card().forgeInformation(kPinLengths, {4, 8, 6, 12, 0, 0});
        // Inserted again after the forging, so that the module works with the forged lengths and
        // not with what it read before.
        module.insertCard();
        module.pinPad().press(row.keys);
        EXPECT_EQ(CKR_OK, row.call(module));
        EXPECT_EQ(row.structure, module.pinPad().lastStructure());
        // Joins both PINs with a blank. A recycled card has no user PIN, so its text begins with
        // the blank, as in " 864286".
        EXPECT_EQ(row.pins, valueOf(module.card(), kUser) + " " + valueOf(module.card(), kAdmin));
        const CK_FLAGS flags = module.tokenInfo().flags;
        // The blocked PIN of one row must have become usable, so the lock flag has to be off in
        // all of them.
        EXPECT_EQ(CKF_TOKEN_INITIALIZED, flags & (CKF_TOKEN_INITIALIZED | CKF_USER_PIN_LOCKED));
        // A leading blank means that there is no user PIN, and then the flag must be off too.
        EXPECT_EQ(*row.pins != ' ', (flags & CKF_USER_PIN_INITIALIZED) != 0);
    }
}

TEST_F(PinPadEntry, NamesThePinByItsPlaceAndGivesTheCardsBlockSize)
{
    EidModule module(at(withSettings("Language=de")));
    module.card().forgeInformation(kStaticInformation,
                                   {0, 1, 1, 2, 0, 0, 0x0C, 8, 0, 0, 3, 0x03, 4, 0, 3, 0x13, 2, 1, 1, 0x02, 4, 0});
    module.card().forgeInformation(kPinLengths, {6, 12, 4, 8, 0, 0});
    module.insertCard();
    module.pinPad().press("X");
    // The cancelled entry is enough here, because the structure has reached the reader before the
    // key is read.
    EXPECT_EQ(CKR_FUNCTION_CANCELED, module.open().login(CKU_USER, nullptr));
    EXPECT_EQ(fromHex("2828 82 0C 00 0804 02 01 0704 00 000000 14000000 B02061000F", 15),
              module.pinPad().lastStructure());

    module.pinPad().press("12345678E2468E2468E");
    // Neither PIN is given, so the old one and both entries of the new one come from the keys
    // queued above.
    EXPECT_EQ(CKR_OK, module.open().setPin(nullptr, nullptr));
    EXPECT_EQ("2468", valueOf(module.card(), kAdmin)); // the second PIN of this card
}

TEST_F(PinPadEntry, LeavesASessionPinForTheLoginAndNeedsNoWindow)
{
    for (const PinPadMode mode : {PinPadMode::Direct, PinPadMode::StartFinish}) {
        SCOPED_TRACE(nameOf(mode));
        // The outer onPinPad() must come last, since at() has already chosen the Direct mode.
        EidModule module(withKey(onPinPad(at(withSettings("ExceptionP11=0x80000000")), mode)));
        const Session session = module.open();
        // One C_Login takes both entries: after the wrong PIN the holder is asked again. In
        // TellsHowItEnded a setting makes the same keys end with CKR_PIN_INCORRECT.
        module.pinPad().press("9999E1234E");
        ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
        EXPECT_FALSE(isAuthenticated(module.card()));
        // The typed keys are used up by now, so signing has to manage with the session PIN that
        // the login has left.
        EXPECT_EQ(CKR_OK, signInLogin(session));
        EXPECT_FALSE(holder.isShown());
    }
}

TEST_F(PinPadEntry, TellsHowItEnded)
{
    const struct
    {
        const char* keys;
        EidSetup setup;
        CK_RV code;
    } rows[] = {
        {"T", {}, CKR_FUNCTION_CANCELED},
        {"9999E1234E", withSettings("ExceptionP11=0x04000000"), CKR_PIN_INCORRECT},
        {"9999E9999E9999E", {}, CKR_PIN_LOCKED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.keys);
        EidModule module(onPinPad(row.setup));
        module.pinPad().press(row.keys);
        EXPECT_EQ(row.code, module.open().login(CKU_USER, nullptr));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
    }
}

TEST_F(PinPadEntry, HasItsSessionPinFetchedWhereTheAppletKeepsIt)
{
    for (const bool isStubborn : {false, true}) {
        EidModule module(onPinPad());
        module.card().forge = [&](const Bytes& command, Bytes& answer) {
            // Repeats the demand for another length even when that length was asked for. The
            // module must give up after the second request instead of going on forever.
            if (isStubborn && command[1] == kInsGetResponse)
                answer = {0x6C, EidPins::kSessionPinLength};
        };
        module.card().forgeInformation(kFeatures, {0, 0x26, 0, 0, 0, 5});
        module.insertCard();
        module.pinPad().press("1234E");
        EXPECT_EQ(isStubborn ? CKR_DATA_INVALID : CKR_OK, module.open().login(CKU_USER, nullptr));
        // The card names the length that it wants, and is asked once more.
        EXPECT_EQ(2u, countOf(module.card().takeCommands(), kInsGetResponse));
    }
}

TEST_F(PinPadEntry, ThatOnlyProvesAPinLeavesTheLoginAsItWas)
{
    EidModule module(withKey(at(withSettings("ExceptionP11=1"))));
    const Session session = module.open();
    module.pinPad().press("1234E");
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, nullptr));
    // The typed PIN was right, yet the emulated login still gives no use of the key.
    EXPECT_EQ(CKR_DATA_INVALID, signInLogin(session));
    ASSERT_EQ(CKR_OK, session.logout());

    module.pinPad().press("12345678E");
    ASSERT_EQ(CKR_OK, initToken(nullptr));
    // C_InitToken has checked the administrator's PIN, but that must not log anybody in.
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
    ASSERT_EQ(CKR_OK, session.login());
    module.pinPad().press("12345678E");
    ASSERT_EQ(CKR_OK, initToken(nullptr));
    // The second check happens under a user's login, which has to remain usable for signing.
    EXPECT_EQ(CKR_OK, signInLogin(session));
}

TEST_F(PinPadEntry, IsNotForAPinThatCannotHaveASessionPin)
{
    EidModule module(at());
    holder.will("pin=12345678");
    // No key is queued, as the officer's PIN comes from the scripted window although the reader
    // has a PIN pad.
    EXPECT_EQ(CKR_OK, module.open().login(CKU_SO, nullptr));
    EXPECT_EQ(UI_PIN_PP_DEVICE_DIALOG, holder.takeDialog().number(UI_PIN_PP_DEVICE_TYPE));
}

TEST_F(PinPadEntry, IsBarredByAPartOfTheReadersName)
{
    const struct
    {
        // A list separated by commas, whose entries lose the blanks around them, so " ES " counts
        // as "ES". The blank entry in "abc, ,def" must be skipped, because an empty text is part
        // of every name.
        const char* barred;
        bool hasPinPad;
    } rows[] = {{"other, ES ", false}, {"other", true}, {"Desk", true}, {"abc, ,def", true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.barred);
        EidModule module(onPinPad(withSettings(std::string("P11NonPPadReaders=") + row.barred)));
        EXPECT_EQ(row.hasPinPad, (module.tokenInfo().flags & CKF_PROTECTED_AUTHENTICATION_PATH) != 0);
    }
}
