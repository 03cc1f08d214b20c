/// What the token makes of an inserted card, and what it tells of it.
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/recorded_card.h"
#include "token/vendor/hw_feature_object.h"

namespace {

// The types of the card's information.
constexpr uint8_t kKeySlots = 1;
constexpr uint8_t kCardNumber = 4;
constexpr uint8_t kPinLengths = 14;

constexpr CK_FLAGS kUsualFlags = CKF_RNG | CKF_LOGIN_REQUIRED | CKF_USER_PIN_INITIALIZED | CKF_TOKEN_INITIALIZED;

template <size_t Size>
std::string textOf(const CK_UTF8CHAR (&field)[Size])
{
    const std::string text(field, field + Size);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

bool hasToken()
{
    CK_TOKEN_INFO token;
    return C_GetTokenInfo(EidModule::kSlot, &token) == CKR_OK;
}

CK_TOKEN_INFO infoWithForged(uint8_t type, const char* hex)
{
    EidModule module;
    module.card().forgeInformation(type, FromHexText(hex));
    module.insertCard();
    return module.tokenInfo();
}

} // namespace

TEST(EidToken, DescribesANewCardUnderEitherAppletIdentifier)
{
    for (const bool oldAid : {false, true}) {
        EidSetup setup;
        setup.profile.oldAid = oldAid;
        const CK_TOKEN_INFO info = EidModule(setup).tokenInfo();
        EXPECT_EQ("Talvo+ 6031000000020001", textOf(info.label));
        EXPECT_EQ("6031000000020001", textOf(info.serialNumber));
        EXPECT_EQ("Gemalto TOP GX4", textOf(info.model));
        EXPECT_EQ("Brenk+,a.s.", textOf(info.manufacturerID));
        EXPECT_EQ(kUsualFlags, info.flags);
        EXPECT_EQ(Bytes({1, 0, 1, 2}), memoryOf(info.hardwareVersion) + memoryOf(info.firmwareVersion));
        EXPECT_EQ(64u * 1024, info.ulTotalPublicMemory);
        EXPECT_EQ(2 * 8 * (128u + 256) + 16 * 86, info.ulTotalPrivateMemory);
        EXPECT_EQ(info.ulTotalPrivateMemory, info.ulFreePrivateMemory);
    }
}

TEST(EidToken, TakesTheSerialNumberFromWhereTheCardSays)
{
    const std::pair<const char*, const char*> rows[] = {
        {"F0080000AABBCCDD0011223344556677", "Talvo+ AABBCCDD0011223344556677"},
        {"F1080000AABBCCDD0011223344556677", "Talvo+ 0011223344556677"},
        {"F01F0000AABBCCDD0011223344556677", "Talvo+ 7"},
        {"F0FF0000AABBCCDD0011223344556677", "Talvo+"},
    };
    for (const auto& [cardNumber, label] : rows)
        EXPECT_EQ(label, textOf(infoWithForged(kCardNumber, cardNumber).label));
}

TEST(EidToken, BoundsPinLengthsByAllPins)
{
    const std::tuple<const char*, CK_ULONG, CK_ULONG> rows[] = {
        {"0508060C0000", 5, 12},
        {"0F0F0F0F0000", 4, 15}, // a minimum at the card's maximum doesn't count
        {"060006000000", 6, 15},
    };
    for (const auto& [limits, shortest, longest] : rows) {
        const CK_TOKEN_INFO info = infoWithForged(kPinLengths, limits);
        EXPECT_EQ(shortest, info.ulMinPinLen) << limits;
        EXPECT_EQ(longest, info.ulMaxPinLen) << limits;
    }
}

TEST(EidToken, TellsTheStateOfBothPins)
{
    const struct
    {
        uint8_t userTries, adminTries;
        const char *userPin, *adminPin;
        CK_FLAGS flipped;
    } rows[] = {
        {2, 3, kUserPin, kSoPin, CKF_USER_PIN_COUNT_LOW},
        {1, 2, kUserPin, kSoPin, CKF_USER_PIN_COUNT_LOW | CKF_USER_PIN_FINAL_TRY | CKF_SO_PIN_COUNT_LOW},
        {0, 1, kUserPin, kSoPin, CKF_USER_PIN_LOCKED | CKF_SO_PIN_COUNT_LOW | CKF_SO_PIN_FINAL_TRY},
        {3, 0, kUserPin, kSoPin, CKF_SO_PIN_LOCKED},
        {1, 3, "", kSoPin, CKF_USER_PIN_INITIALIZED},
        {3, 1, kUserPin, "", CKF_TOKEN_INITIALIZED},
    };
    for (const auto& row : rows) {
        EidSetup setup;
        setup.profile.userTries = row.userTries;
        setup.profile.adminTries = row.adminTries;
        setup.profile.userPin = row.userPin;
        setup.profile.adminPin = row.adminPin;
        EXPECT_EQ(kUsualFlags ^ row.flipped, EidModule(setup).tokenInfo().flags);
    }
}

TEST(EidToken, NeedsNoLoginWhileItHoldsTheUsersPin)
{
    EidModule module;
    const Session session = module.openAsUser();
    EXPECT_EQ(kUsualFlags & ~CKF_LOGIN_REQUIRED, module.tokenInfo().flags);
    ASSERT_EQ(CKR_OK, session.close());
    EXPECT_EQ(kUsualFlags, module.tokenInfo().flags);
    ASSERT_EQ(CKR_OK, module.open().login(CKU_SO, kSoPin));
    EXPECT_EQ(kUsualFlags, module.tokenInfo().flags);
}

TEST(EidToken, UsesAPinPadOnlyTogetherWithSessionPins)
{
    const struct
    {
        PinPadMode reader;
        bool cardHasSessionPins;
        const char* settings;
        bool isUsed;
    } rows[] = {
        {PinPadMode::Direct, true, "", true},
        {PinPadMode::Direct, true, "SessionPinP11=1", true},
        {PinPadMode::None, true, "", false},
        {PinPadMode::Direct, false, "SessionPinP11=1", false},
        {PinPadMode::Direct, true, "SessionPinP11=0", false},
        {PinPadMode::Direct, true, "SessionPinP11=2", false},
        {PinPadMode::Direct, true, "ExceptionP11=0x40000000", false},
    };
    for (const auto& row : rows) {
        EidSetup setup{{}, "", row.settings, row.reader};
        setup.profile.sessionPins = row.cardHasSessionPins;
        EXPECT_EQ(row.isUsed, (EidModule(setup).tokenInfo().flags & CKF_PROTECTED_AUTHENTICATION_PATH) != 0)
            << row.settings << row.cardHasSessionPins;
    }
}

TEST(EidToken, CountsMemoryAndKeySlotsDownToZero)
{
    const struct
    {
        const char* slots; // of 1024 and of 2048 bits
        CK_ULONG total, free;
        std::vector<CK_ULONG> slotsOf2048;
    } rows[] = {
        {"00100002040402", 2564, 2564 - 256 - 86, {2, 1}},
        {"00100002000400", 0, 0, {0, 0}}, // the card holds more keys than it has slots
    };
    for (const auto& row : rows) {
        EidModule module(withKey());
        module.card().forgeInformation(kKeySlots, FromHexText(row.slots));
        module.insertCard();
        const Session session = module.open();
        const CK_TOKEN_INFO info = module.tokenInfo();
        EXPECT_EQ(row.total, info.ulTotalPrivateMemory);
        EXPECT_EQ(row.free, info.ulFreePrivateMemory);
        EXPECT_LT(info.ulFreePublicMemory, info.ulTotalPublicMemory);

        const CK_OBJECT_HANDLE feature = session.find({{CKA_CLASS, CKO_HW_FEATURE}}).at(0);
        EXPECT_EQ(row.slotsOf2048, session.getNumbers(feature, CKA_CP11_KEYMEMINFO_RSA2048));
        EXPECT_EQ(std::vector<CK_ULONG>({0, 0}), session.getNumbers(feature, CKA_CP11_KEYMEMINFO_RSA1536));
        EXPECT_EQ(std::vector<CK_ULONG>({64 * 1024, info.ulFreePublicMemory, info.ulFreePublicMemory, 0}),
                  session.getNumbers(feature, CKA_CP11_MEMINFO_USERCERT));
        EXPECT_EQ(row.slotsOf2048[1], session.getNumbers(0, CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO).back());
    }
}

TEST(EidToken, LeavesAnotherKindOfCardAlone)
{
    EidModule module;
    const auto other = std::make_shared<RecordedCard>();
    module.insertCard(other);
    EXPECT_FALSE(hasToken());
    const Commands commands = other->takeCommands();
    EXPECT_EQ(commands.size(), countOf(commands, kInsSelectOrRead));
}

TEST(EidToken, IsWholeOrAbsentWhicheverCommandOfTheInsertionFails)
{
    EidModule module(withKey());
    const int count = module.card().takeCommands().size();
    const Bytes expected = memoryOf(module.tokenInfo());
    int refused = 0;
    for (int command = 1; command <= count; ++command) {
        module.removeCard();
        module.card().fault(CardFault::Status, command, kAnyIns, 0x6F00);
        module.insertCard();
        if (hasToken())
            EXPECT_EQ(expected, memoryOf(module.tokenInfo())) << command;
        else
            ++refused;
    }
    EXPECT_GT(refused, count / 2);
}
