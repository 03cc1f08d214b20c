/// Which cards get a token, what it reads when they are inserted, and what C_GetTokenInfo then tells.
#include "common/linux/process_info.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/fixture/test_module.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr CK_FLAGS kUsualFlags = CKF_RNG | CKF_LOGIN_REQUIRED | CKF_TOKEN_INITIALIZED | CKF_USER_PIN_INITIALIZED;

template <size_t Size>
std::string textOf(const CK_UTF8CHAR (&field)[Size])
{
    const std::string text(field, field + Size);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

bool hasToken()
{
    CK_TOKEN_INFO info;
    return C_GetTokenInfo(TestModule::kSlot, &info) == CKR_OK;
}

bool endsSignaturePin(const Commands& commands)
{
    return std::any_of(commands.begin(), commands.end(), [](const Bytes& command) {
        return slice(command, 1, 3) == Bytes{0x20, 0xFF, 0x83};
    });
}

} // namespace

TEST(TokenInfo, TellsOfTheCard)
{
    ModuleSetup setup;
    setup.profile.appletVersion = "5.2.7";
    TestModule module(setup);
    const CK_TOKEN_INFO info = module.tokenInfo();

    const std::string serial = textOf(info.serialNumber);
    EXPECT_EQ("6031000000010001", serial);
    EXPECT_EQ("Talvo+K " + serial, textOf(info.label));
    EXPECT_EQ("RadovEdeRE", textOf(info.model));
    EXPECT_EQ("Brenk+,a.s.", textOf(info.manufacturerID));
    EXPECT_EQ(kUsualFlags, info.flags);
    EXPECT_EQ(Bytes({1, 0}), memoryOf(info.hardwareVersion));
    EXPECT_EQ(Bytes({5, 2}), memoryOf(info.firmwareVersion));
    EXPECT_EQ(16u, info.ulMaxSessionCount);
    EXPECT_EQ(16u, info.ulMaxRwSessionCount);
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION, info.ulTotalPublicMemory);
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION, info.ulTotalPrivateMemory);
    EXPECT_THAT(info.ulFreePublicMemory, testing::AllOf(testing::Gt(40000u), testing::Lt(setup.profile.capacity)));
    EXPECT_EQ(info.ulFreePublicMemory, info.ulFreePrivateMemory);
}

TEST(TokenInfo, TellsTheStateOfBothPins)
{
    const struct
    {
        const char* state;
        uint8_t reference;
        const char* value;
        uint8_t tries, maxTries, changed;
        CK_FLAGS added, removed;
    } rows[] = {
        {"a wrong try", 0x81, kUserPin, 2, 3, 1, CKF_USER_PIN_COUNT_LOW, 0},
        {"one try left", 0x81, kUserPin, 1, 3, 1, CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY, 0},
        {"one try in all", 0x81, kUserPin, 1, 1, 1, CKF_USER_PIN_FINAL_TRY, 0},
        {"blocked", 0x81, kUserPin, 0, 3, 1, CKF_USER_PIN_LOCKED, 0},
        {"never changed", 0x81, kUserPin, 3, 3, 0, CKF_USER_PIN_TO_BE_CHANGED, 0},
        {"never set", 0x81, "", 1, 3, 0, 0, CKF_USER_PIN_INITIALIZED},
        {"SO: one try left, never changed", 0x82, kSoPin, 1, 3, 0,
         CKF_SO_PIN_COUNT_LOW | CKF_SO_PIN_FINAL_TRY | CKF_SO_PIN_TO_BE_CHANGED, 0},
        {"SO: blocked", 0x82, kSoPin, 0, 3, 1, CKF_SO_PIN_LOCKED, 0},
        {"SO: never set", 0x82, "", 1, 3, 0, 0, CKF_TOKEN_INITIALIZED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.state);
        ModuleSetup setup;
        IasPinProfile& pin = setup.profile.pins.at(row.reference);
        pin.value = row.value;
        pin.tries = row.tries;
        pin.maxTries = row.maxTries;
        pin.changed = row.changed;
        EXPECT_EQ((kUsualFlags | row.added) & ~row.removed, TestModule(setup).tokenInfo().flags);
    }
}

TEST(TokenInfo, RequiresALoginOnlyWhileThereIsNone)
{
    TestModule module;
    const Session session = module.openAsUser();
    EXPECT_EQ(kUsualFlags & ~CKF_LOGIN_REQUIRED, module.tokenInfo().flags);
    EXPECT_EQ(CKR_OK, session.close());
    EXPECT_EQ(kUsualFlags, module.tokenInfo().flags);
}

TEST(TokenInfo, BoundsTheLengthsOfBothPins)
{
    const struct
    {
        uint8_t userMin, userMax, soMin, soMax;
        CK_ULONG shortest, longest;
    } rows[] = {{4, 8, 6, 12, 4, 12}, {7, 14, 5, 9, 5, 14}, {4, 255, 8, 12, 4, 12}};
    for (const auto& row : rows) {
        ModuleSetup setup;
        setup.profile.pins.at(0x81).minLength = row.userMin;
        setup.profile.pins.at(0x81).maxLength = row.userMax;
        setup.profile.pins.at(0x82).minLength = row.soMin;
        setup.profile.pins.at(0x82).maxLength = row.soMax;
        const CK_TOKEN_INFO info = TestModule(setup).tokenInfo();
        EXPECT_EQ(row.shortest, info.ulMinPinLen);
        EXPECT_EQ(row.longest, info.ulMaxPinLen);
    }
}

TEST(TokenInfo, TellsOfAPinPadThatMayBeUsed)
{
    const struct
    {
        PinPadMode reader;
        const char* settings;
        bool isUsed;
        const char* logged;
    } rows[] = {
        {PinPadMode::Direct, "", true, "PinPad operations enabled !"},
        {PinPadMode::None, "", false, ""},
        {PinPadMode::Direct, "ExceptionP11=0x40000000", false, "PinPad operations disabled (CKF_EX_NO_PPAD_SUPPORT)."},
        {PinPadMode::Direct, "P11NonPPadReaders=desk", false, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.settings);
        CRecordingLog log;
        TestModule module({editionProfile(), "", row.settings, row.reader});
        EXPECT_EQ(kUsualFlags | (row.isUsed ? CKF_PROTECTED_AUTHENTICATION_PATH : 0), module.tokenInfo().flags);
        EXPECT_THAT(log.GetText(), HasSubstr(row.logged));
    }
}

TEST(Insertion, ReadsTheSettings)
{
    CRecordingLog log;
    TestModule module(
        {editionProfile(), "", "ExceptionP11=0x1\nDlgTout=45000\nLanguage=CS\nP11PinProvider=Remote\nKOVV=2"});
    for (const char* line : {"Config[ExceptionP11] : 1 (0x00000001)\n", "Config[DlgTout] : 45000 (0x0000afc8)\n",
                             "Config[Language] : cs\n", "Config[P11PinProvider] : Remote\n", "Config[KOVVer] : 2\n"})
        EXPECT_THAT(log.GetText(), HasSubstr(line));

    const size_t before = log.GetText().size();
    module.writeSettings("Language=fr\nDlgTout=soon");
    module.insertCard();
    EXPECT_THAT(log.GetText().substr(before), Not(HasSubstr("Config[")));
}

TEST(Insertion, FindsTheProgramInTheListOfThoseThatChangeFirstPins)
{
    char name[256];
    ASSERT_TRUE(GetExecutablePath(false, name, sizeof name));
    const std::string program = name;
    std::string capitals = program;
    std::transform(capitals.begin(), capitals.end(), capitals.begin(), toupper);

    const std::pair<std::string, bool> rows[] = {
        {"other," + capitals, true}, {program + ",other", true}, {program.substr(1) + "," + program + "2", false}};
    for (const auto& [list, isListed] : rows) {
        SCOPED_TRACE(list);
        ModuleSetup setup = {editionProfile(), "", "ExceptionP11=0x80000000\nAPCUP=" + list, PinPadMode::Direct};
        setup.profile.pins.at(0x81).changed = 0;
        TestModule module(setup);
        module.pinPad().press("1234E2580E2580E");
        module.open();
        EXPECT_EQ(isListed, !module.pinPad().hasKeys());
    }
}

TEST(Insertion, DistrustsTheCardsCountersWhenTheSettingsSaySo)
{
    const auto countReadsOfFirstSession = [](const char* settings) {
        TestModule module(withKeys({editionProfile(), "", settings}));
        module.card().takeCommands();
        module.open();
        const Commands commands = module.card().takeCommands();
        const Bytes selectFileList = {0x00, 0x06};
        return std::count_if(commands.begin(), commands.end(), [&](const Bytes& command) {
            return command[1] == 0xA4 && command[4] == 2 && slice(command, 5, 2) == selectFileList;
        });
    };
    EXPECT_EQ(0, countReadsOfFirstSession("ExceptionP11=0x20000000"));
    EXPECT_LT(0, countReadsOfFirstSession("ExceptionP11=0x10000000"));
}

TEST(Insertion, GivesNoTokenToAnotherEditionsCard)
{
    ModuleSetup setup;
    setup.profile.edition = IasEdition::LX;
    TestModule module(setup);
    EXPECT_FALSE(hasToken());
    EXPECT_EQ(1u, module.card().takeCommands().size()); // the refused SELECT

    module.insertCard(std::make_shared<RecordedCard>());
    EXPECT_TRUE(hasToken());
}

TEST(Insertion, EndsWithAWorkingTokenOrWithNoneWhicheverCommandFails)
{
    TestModule module;
    const int commands = static_cast<int>(module.card().takeCommands().size());
    for (int failing = 1; failing <= commands; ++failing) {
        SCOPED_TRACE(failing);
        const auto card = std::make_shared<RecordedCard>();
        card->fault(CardFault::Status, failing, kAnyIns, 0x6F00);
        module.insertCard(card);
        if (!hasToken())
            module.insertCard();
        EXPECT_EQ(CKS_RW_USER_FUNCTIONS, module.openAsUser().state());
    }
}

TEST(Finalize, LeavesNoPinVerifiedOnTheCard)
{
    TestModule module;
    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
    ASSERT_TRUE(module.card().isVerified(0x83));
    module.card().takeCommands();
    EXPECT_EQ(CKR_OK, C_Finalize(nullptr));
    EXPECT_TRUE(endsSignaturePin(module.card().takeCommands()));
}

TEST(Finalize, EndsWhatTheEndOfTheLastSessionCouldNot)
{
    TestModule module;
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
    for (int count = 1; count <= 20; ++count)
        module.card().fault(CardFault::Status, count, 0x20, 0x6F00);
    session.close();
    module.card().clearFaults();
    ASSERT_TRUE(module.card().isVerified(0x83));
    module.card().takeCommands();
    EXPECT_EQ(CKR_OK, C_Finalize(nullptr));
    EXPECT_TRUE(endsSignaturePin(module.card().takeCommands())); // which the end of its power would hide
}
