#include "base/cardlib/applet/device_object.h"
#include "tests/base/cardlib/test_cards.h"

namespace {

BKMD_RESULT Ask(CScriptedCard& card, uint32_t type, const std::string& data)
{
    card.Expect({data + "9000", "6986"});
    return BKMD_GetInfo(card, &card.info, type);
}

std::string StaticHeader(const std::string& extraRoles = "00") { return "0001 0102 0000 0C08 00" + extraRoles; }

} // namespace

TEST(AppletSelection, TriesTheSecondIdentifier)
{
    const Lines both = Tidy({"00A404000A A0000000288010 3001FF", "00A404000A A0000000288010 300101"});
    CScriptedCard card({"6F00 9000"});
    EXPECT_EQ(kOk, BKMD_CheckAppletSelection(card));
    EXPECT_EQ(Lines{both[0]}, card.TakeSent());
    for (const auto& [second, result] :
         {std::pair<const char*, BKMD_RESULT>{"9000", 0}, {"6A82", SCARD_E_CARD_UNSUPPORTED}, {"", kReaderFailure}}) {
        card.Expect({"6A82", second});
        EXPECT_EQ(result, BKMD_CheckAppletSelection(card));
        EXPECT_EQ(both, card.TakeSent());
    }
}

TEST(CardInfo, TakesOnlyAnswersOfTheRightLength)
{
    // The card has three PINs.
    const std::pair<uint32_t, std::set<size_t>> rows[] = {
        {1, {2, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23}},
        {2, {4}},
        {4, {16}},
        {5, {10, 14, 18, 22}},
        {6, {4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24}},
        {7, {2}},
        {8, {23}},
        {9, {8}},
        {10, {0, 1, 2, 5, 8, 11, 14, 17, 20, 23}},
        {11, {0, 3, 6, 9, 12, 15, 18, 21}},
        {12, {6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24}},
        {13, {6}},
        {14, {6}},
        {257, {2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24}},
    };
    for (const auto& [type, lengths] : rows) {
        for (size_t length = 0; length <= 24; ++length) {
            CScriptedCard card;
            card.LoadStaticInfo();
            card.info.appletFeatures[1] = 0;
            EXPECT_EQ(lengths.count(length) ? 0 : SCARD_E_UNEXPECTED, Ask(card, type, Repeat("01", length)))
                << type << " " << length;
            EXPECT_EQ(Lines{Text({0xB0, 0x10, uint8_t(type), type == 257, 0})}, card.TakeSent());
        }
    }
    CScriptedCard card;
    for (uint32_t type : {0, 15, 256, 258})
        EXPECT_EQ(SCARD_E_INVALID_VALUE, Ask(card, type, ""));
    EXPECT_EQ(SCARD_E_UNEXPECTED, Ask(card, BK_MD_INFO_TYPE_DEVICE_DATA, "0000"));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_GetInfo(card, nullptr, BK_MD_INFO_TYPE_CLN));
    EXPECT_EQ(Lines{}, card.TakeSent());
}

TEST(CardInfo, ReadsWhatTheSimulatedCardTells)
{
    EidProfile profile;
    profile.userTries = 2;
    CConnectedCard card(profile);
    const BKMD_CARD_INFO& info = card.info;
    for (uint32_t type : {8, 1, 2, 4, 6, 9, 10, 13, 5})
        ASSERT_EQ(kOk, BKMD_GetInfo(card, &card.info, type)) << type;
    EXPECT_EQ(Tidy({"B010050000", "B0100E0000", "B010080000"}), [&] {
        Lines sent = card.TakeSent();
        sent.resize(3);
        return sent;
    }());

    EXPECT_EQ(16u, info.containerCount);
    ASSERT_EQ(2u, info.keySizes.count);
    EXPECT_EQ(2048u, info.keySizes.entries[1].bits);
    EXPECT_EQ(8u, info.keySizes.entries[1].count);
    EXPECT_EQ(65536u, info.totalMemory);
    EXPECT_NEAR(65536, info.freeSpace, 200);
    EXPECT_EQ(Bytes(8) + profile.serial, Bytes(info.cln, info.cln + 16));
    EXPECT_EQ(BK_MD_ROLE_NONE, info.authenticatedRoles);
    EXPECT_EQ(15u, info.maximumOwnerPinLength);
    EXPECT_TRUE(info.HasFeature(BK_MD_FEATURE_SESSION_PIN));
    ASSERT_EQ(3u, info.pinCount);

    const BKMD_PIN_INFO& user = info.pins[0];
    EXPECT_EQ(std::make_tuple(BK_MD_PIN_TYPE_OWNER_PIN, 2u, 6, 3, true, false),
              std::tie(user.kind, user.roleMask, user.administeringPins, user.tryLimit, user.sessionPinCapable,
                       user.notInitialised));
    // The second reading of the static information has not wiped them.
    EXPECT_EQ(std::make_tuple(2u, 3u, 4u, 15u, true), std::tie(user.triesLeft, user.triesMaximum, user.minimumLength,
                                                               user.maximumLength, user.sessionPinInfoValid));
    const BKMD_PIN_INFO& key = info.pins[2];
    EXPECT_EQ(std::make_tuple(BK_MD_PIN_CLASS_DESKEY, true, 8u, false),
              std::tie(key.pinClass, key.isAlias, key.aliasRoleBit, key.lengthLimitsValid));

    bool available = true;
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_GetInfoAvailable(card, &card.info, BK_MD_INFO_TYPE_EXTENDED_DATA, &available));
    EXPECT_FALSE(available);
}

TEST(CardInfo, CountsPinsAndExtraRoles)
{
    const struct
    {
        const char* what;
        std::string answer;
        std::vector<uint32_t> roles; // none: refused
    } rows[] = {
        {"all extra roles are taken", StaticHeader("06") + "03030200 03030400", {}},
        {"one extra role is new", StaticHeader("06") + "03030200 03031000", {2, 0x10, 2, 4}},
        {"bit 0 is no role", StaticHeader("81") + "03030200", {2, 0x80}},
        {"eight PINs", StaticHeader() + Repeat("03030200", 8), {2, 2, 2, 2, 2, 2, 2, 2}},
        {"nine PINs", StaticHeader() + Repeat("03030200", 9), {}},
        {"eight PINs and a role", StaticHeader("04") + Repeat("03030200", 8), {}},
        {"an unknown kind", StaticHeader() + "03040200", {}},
        {"owner PINs of 16 bytes", "0001 0102 0000 1008 0000 03030200", {}},
        {"session PINs of 129 bytes", "0001 0102 0000 0F81 0000 03030200", {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CScriptedCard card;
        EXPECT_EQ(row.roles.empty() ? SCARD_E_UNEXPECTED : 0, Ask(card, BK_MD_INFO_TYPE_STATIC_INFO, row.answer));
        std::vector<uint32_t> roles;
        for (size_t i = 0; card.info.staticValid && i < card.info.pinCount; ++i)
            roles.push_back(card.info.pins[i].roleMask);
        EXPECT_EQ(row.roles, roles);
    }
}

TEST(CardInfo, ExtraRolesHaveLengthLimitsButNoCounters)
{
    CScriptedCard card;
    for (int again = 0; again < 2; ++again)
        ASSERT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_STATIC_INFO, StaticHeader("08") + "03230200"));
    EXPECT_TRUE(card.info.pins[0].notInitialised);
    EXPECT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_VARIABLE_PIN_INFO, "0000 00020304 0A0B0C"));
    EXPECT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_SESSION_PIN_INFO, "0100"));
    EXPECT_EQ(SCARD_E_UNEXPECTED, Ask(card, BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS, "0008"));
    EXPECT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS, "0008 0000"));
    EXPECT_EQ(4u, card.info.pins[0].minimumLength);
    EXPECT_EQ(4, card.info.pins[0].administeringPins);
    EXPECT_EQ("0A0B0C", ToHexText(card.info.pins[0].policy, 3));
}

TEST(CardInfo, AddsUpMemoryWithoutOverflow)
{
    CScriptedCard card;
    EXPECT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_FILES, "0000 030205 080101"));
    EXPECT_EQ(336u, card.info.totalMemory);
    EXPECT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_FILES, "0000 2FFFFF"));
    EXPECT_EQ(uint64_t{255 * 255} << 47, card.info.totalMemory);
    for (const char* entries : {"300101", "FF0101", "2FFFFF 2FFFFF 2FFFFF"})
        EXPECT_EQ(SCARD_E_UNEXPECTED, Ask(card, BK_MD_INFO_TYPE_FILES, std::string("0000") + entries));
}

TEST(CardInfo, ListsAreEmptyWhenMemoryRunsOut)
{
    CScriptedCard card;
    ASSERT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_DEVICE_CERTIFICATE_INDEX, "001000 0208 03"));
    ASSERT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_FILES, "0000 030205"));
    ASSERT_EQ(kOk, Ask(card, BK_MD_INFO_TYPE_CONTAINERS, "0020"));
    EXPECT_EQ(3, card.info.deviceCertificateIndex);
    EXPECT_EQ(1u, card.info.keySizes.count);

    CTestMemory::allocationsLeft = 0;
    EXPECT_EQ(SCARD_E_NO_MEMORY, Ask(card, BK_MD_INFO_TYPE_CONTAINERS, "001000 0208"));
    EXPECT_EQ(SCARD_E_NO_MEMORY, Ask(card, BK_MD_INFO_TYPE_FILES, "0000 030205"));
    EXPECT_TRUE(card.info.keySizes.entries == nullptr && card.info.keySizes.count == 0);
    EXPECT_TRUE(card.info.memory.entries == nullptr && card.info.memory.count == 0);
}

TEST(DeviceObject, ComesInPartsThatMustAddUp)
{
    const Bytes whole = MakeNoise(600, 1);
    const auto part = [&](const char* remaining, size_t offset, size_t length) {
        return remaining + Text(slice(whole, offset, length)) + "9000";
    };
    const Lines parts = {part("015E", 0, 250), part("0064", 250, 250), part("0000", 500, 100)};
    CScriptedCard card(parts);
    CCardBuffer object;
    EXPECT_EQ(kOk, BKMD_ReadDeviceObject(card, 0, Hex("0011223344").data(), 5, object));
    EXPECT_EQ(Tidy({"B010030004 0000 0000", "B010030004 00FA 015E", "B010030004 01F4 0064"}), card.TakeSent());
    EXPECT_EQ(whole, ToBytes(object));

    card.Expect(parts);
    EXPECT_EQ(kOk, BKMD_ReadDeviceObject(card, 0, Hex("07").data(), 1, object));
    EXPECT_EQ(Tidy({"B010030700", "B01003FF00", "B01003FF00"}), card.TakeSent());

    for (const std::string& second : {part("0065", 250, 250), part("FFFF", 0, 351), std::string("009000")}) {
        card.Expect({parts[0], second, parts[2]});
        EXPECT_EQ(SCARD_E_UNEXPECTED, cardlib::ReadDeviceObject(card, object));
        EXPECT_TRUE(object.IsEmpty());
    }

    card.TakeSent();
    card.answer = [](const Bytes&) { return Hex("0001 9000"); };
    EXPECT_EQ(SCARD_E_UNEXPECTED, cardlib::ReadDeviceObject(card, object));
    EXPECT_EQ(256u, card.TakeSent().size());
}

TEST(DeviceObject, FindsTheFirstRecordOfATag)
{
    const struct
    {
        std::string records;
        BKMD_RESULT result;
        const char* value; // of tag 1
    } rows[] = {
        {"01 0002 AABB", 0, "AABB"},
        {"09 0000 01 0001 CC 01 0001 DD", 0, "CC"},
        {"09 0002 AABB", 0, nullptr},
        {"01 0000", 0, ""},
        {"09 0000", SCARD_E_UNEXPECTED, nullptr},
        {"01 0003 AABB", SCARD_E_UNEXPECTED, nullptr},
        {"09 0001 AA 01 00", SCARD_E_UNEXPECTED, nullptr},
        {Repeat("090000", 255) + "01 0001 EE", 0, "EE"},
        {Repeat("090000", 256) + "01 0001 EE", SCARD_E_UNEXPECTED, nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.records);
        const Bytes records = Hex(row.records);
        const uint8_t* value = records.data();
        size_t length = 9;
        EXPECT_EQ(row.result, BKMD_TLV_Find(records.data(), records.size(), 1, value, length));
        EXPECT_STREQ(row.value, value != nullptr ? ToHexText(value, length).c_str() : nullptr);
    }
}
