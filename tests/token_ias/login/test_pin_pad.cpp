/// PINs that the holder types on the reader.
#include "tests/token_ias/login/scripted_holder.h"

#include <PCSC/reader.h>
#include <cstring>

namespace {

ModuleSetup onPinPad(ModuleSetup setup = {}, PinPadMode mode = PinPadMode::Direct)
{
    setup.pinPad = mode;
    return setup;
}

/// How the record begins that tells an application how to drive the reader.
struct pin_pad_record
{
    uint8_t command[264];
    CK_ULONG commandLength;
    CK_ULONG seconds;
    CK_ULONG blockString;
    CK_ULONG minLength;
    CK_ULONG maxLength;
};

} // namespace

TEST(PinPadLogin, HoldsASessionPinInPlaceOfTheUsersPin)
{
    for (const PinPadMode mode : {PinPadMode::Direct, PinPadMode::StartFinish}) {
        SCOPED_TRACE(nameOf(mode));
        TestModule module(onPinPad(withKeys(withSettings("ExceptionP11=0x80000000")), mode));
        const Session session = module.open();
        module.pinPad().press("9999E1234E");
        ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
        EXPECT_FALSE(isAnyVerified(module.card()));

        module.card().takeCommands();
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
        EXPECT_EQ(CKR_OK, signWith(session, kRsaKey));
        const Commands commands = module.card().takeCommands();
        EXPECT_EQ(0u, countPinAttempts(commands, kUser));

        // What was sent stops being a PIN with the logout.
        const auto isSessionPin = [](const Bytes& command) { return command[1] == kVerify && command[2] == 0xFE; };
        const auto sent = std::find_if(commands.begin(), commands.end(), isSessionPin);
        ASSERT_NE(commands.end(), sent);
        EXPECT_EQ((Bytes{0x90, 0x00}), module.card().transmitUnseen(*sent));
        ASSERT_EQ(CKR_OK, session.logout());
        EXPECT_NE((Bytes{0x90, 0x00}), module.card().transmitUnseen(*sent));
        EXPECT_EQ(3, triesOf(module.card(), kUser));
    }
}

TEST(PinPadLogin, TellsHowTheEntryEnded)
{
    const struct
    {
        const char* keys;
        ModuleSetup setup;
        CK_RV code;
    } rows[] = {
        {"12X", {}, CKR_FUNCTION_CANCELED},
        {"T", {}, CKR_FUNCTION_CANCELED},
        {"9999E1234E", withSettings("ExceptionP11=0x04000000"), CKR_PIN_INCORRECT},
        {"9999E9999E9999E", {}, CKR_PIN_LOCKED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.keys);
        TestModule module(onPinPad(row.setup));
        const Session session = module.open();
        module.pinPad().press(row.keys);
        EXPECT_EQ(row.code, session.login(CKU_USER, nullptr));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
    }
}

TEST(PinPadLogin, LeavesTheSignaturePinToTheReader)
{
    TestModule module(onPinPad(withKeys(withSettings("P11PCUN=5"))));
    const Session session = module.openAsUser();
    module.pinPad().press("123456E");
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, nullptr));
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));

    unverifyElsewhere(module.card(), kSignature);
    module.pinPad().press("123456E"); // the signature itself asks for it
    EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));
    EXPECT_FALSE(module.pinPad().hasKeys());

    unverifyElsewhere(module.card(), kSignature);
    module.pinPad().press("654321E654321E654321E");
    EXPECT_EQ(CKR_PIN_LOCKED, signWith(session, kQualifiedKey));
}

TEST(PinPadLogin, AsksForTheSecurityOfficersPinInTheDialog)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(onPinPad()));
    holder.will("pin=12345678");
    EXPECT_EQ(CKR_OK, module.open().login(CKU_SO, nullptr));
    EXPECT_EQ(UI_PIN_PP_DEVICE_DIALOG, holder.takeDialog().number(UI_PIN_PP_DEVICE_TYPE));
}

TEST(PinPadLogin, HasAFirstValueChangedAndThenAsksForTheNewOne)
{
    TestModule module(onPinPad(withKeys(withFirstValue(kUser))));
    const Session session = module.open();
    module.pinPad().press("1234E2468E2468E2468E");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    EXPECT_TRUE(hasValue(module.card(), kUser, "2468"));
}

TEST(PinPadAdministration, PutsTheNewPinIntoTheSecondBlockWhateverItsLongestLength)
{
    const struct
    {
        const char* what;
        std::function<CK_RV(const Session&)> call;
        const char* checkedPin;
        uint8_t changed;
    } rows[] = {
        {"C_SetPIN", [](const Session& session) { return session.setPin(nullptr, nullptr); }, kUserPin, kUser},
        {"PUK change", [](const Session& session) { return session.login(CKU_CUSTOM_DLG_PUK_CHANGE, nullptr); }, kSoPin,
         kAdmin},
        {"unblocking", [](const Session& session) { return session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr); },
         kSoPin, kUser},
        {"QPIN unblocking", [](const Session& session) { return session.login(CKU_CUSTOM_DLG_QPIN_UNBLOCK, nullptr); },
         kSignaturePuk, kSignature},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(onPinPad(withPin(row.changed, &IasPinProfile::maxLength, 8)));
        const Session session = module.open();
        const std::string checked = row.checkedPin + std::string("E");
        module.pinPad().press(checked + "246E246E" + checked + "246802468E246802468E" + checked + "24680E24680E");
        EXPECT_EQ(CKR_OK, row.call(session)); // after one PIN that is too short, and one that is too long
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_TRUE(hasValue(module.card(), row.changed, "24680"));
        const size_t prompts = offsetof(PIN_MODIFY_STRUCTURE, bMsgIndex1);
        EXPECT_EQ((Bytes{0, 1, 2}), slice(module.pinPad().lastStructure(), prompts, 3)); // old, new, new once more
    }
}

TEST(PinPadAdministration, SetsAFirstPinWithThePinThatUnblocksIt)
{
    const struct
    {
        CK_USER_TYPE userType;
        uint8_t reference;
        uint8_t unblocking;
        std::string unblockingPin;
    } rows[] = {
        {CKU_CUSTOM_DLG_PIN_UNBLOCK, kUser, kAdmin, kSoPin},
        {CKU_CUSTOM_DLG_QPIN_UNBLOCK, kSignature, kPuk, kSignaturePuk},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.unblockingPin);
        TestModule module(onPinPad(withPin(row.reference, &IasPinProfile::value, "")));
        module.pinPad().press(row.unblockingPin + "E24680E24680E");
        EXPECT_EQ(CKR_OK, module.open().login(row.userType, nullptr));
        EXPECT_EQ(3, triesOf(module.card(), row.unblocking));
        EXPECT_TRUE(hasValue(module.card(), row.reference, "24680"));
    }
}

TEST(PinPadAdministration, AsksForAFirstAdministratorsPinAloneAndLeavesTheFirstBlockAsItIs)
{
    TestModule module(
        onPinPad(withPin(kAdmin, &IasPinProfile::value, "", withPin(kAdmin, &IasPinProfile::maxLength, 8))));
    module.card().takeCommands();
    module.pinPad().press("24682468E24682468E");
    EXPECT_NE(CKR_OK, initToken(nullptr)); // this card has no PIN that would unblock it

    const Commands commands = module.card().takeCommands();
    const auto sent = std::find_if(commands.begin(), commands.end(),
                                   [](const Bytes& command) { return command[1] == kResetRetryCounter; });
    ASSERT_NE(commands.end(), sent);
    EXPECT_EQ(pinBlockOf("24682468"), slice(*sent, 5 + 16, 16));
    EXPECT_NE(bytesOf("24682468"), slice(*sent, 5, 8));
    EXPECT_NE(bytesOf("24682468"), slice(*sent, 5 + 8, 8));
}

TEST(PinPadAdministration, EndsTheLoginWithAChangeOrAnInitToken)
{
    for (const bool byInitToken : {false, true}) {
        TestModule module(onPinPad(withSettings("ExceptionP11=1")));
        const Session session = module.openAsUser();
        module.pinPad().press(byInitToken ? "12345678E" : "1234E2468E2468E");
        EXPECT_EQ(CKR_OK, byInitToken ? initToken(nullptr) : session.setPin(nullptr, nullptr));
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
        EXPECT_EQ(CKR_OK, session.login(CKU_USER, byInitToken ? kUserPin : "2468"));
    }
}

TEST(PinPadSettings, GiveTheReaderItsTimeInOneByte)
{
    const struct
    {
        const char* settings;
        CK_ULONG seconds;
    } rows[] = {{"", 40}, {"DlgTout=45500", 45}, {"DlgTout=256000", 255}, {"DlgTout=300000", 255}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.settings);
        TestModule module(onPinPad(withSettings(row.settings)));
        const Bytes value = module.open().get(0, CKA_CUSTOM_TOKEN_PINPAD_VERIFY_SO);
        pin_pad_record record;
        ASSERT_GE(value.size(), sizeof record);
        memcpy(&record, value.data(), sizeof record);
        EXPECT_EQ(row.seconds, record.seconds);
        EXPECT_EQ(0x0Fu, record.blockString);
    }
}

TEST(PinPadSettings, BarReadersByAPartOfTheirNames)
{
    const struct
    {
        const char* entries;
        bool isPinPad;
    } rows[] = {
        {"other", true},    {"other,  ES  ,third", false}, {"desk", false}, {"desks", true},
        {"one,,two", true}, {"one, ,two", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.entries);
        TestModule module(onPinPad(withSettings(std::string("P11NonPPadReaders=") + row.entries)));
        EXPECT_EQ(row.isPinPad, (module.tokenInfo().flags & CKF_PROTECTED_AUTHENTICATION_PATH) != 0);
    }
}

TEST(PinPadSettings, LeaveTheSignaturePinToTheDialogOnABarredReader)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(onPinPad(withKeys(withSettings("P11NonPPadReaders=desk")))));
    holder.will("pin=123456");
    EXPECT_EQ(CKR_OK, signWith(module.openAsUser(), kQualifiedKey));
    EXPECT_EQ(UI_PIN_PP_DEVICE_DIALOG, holder.takeDialog().number(UI_PIN_PP_DEVICE_TYPE));
}
