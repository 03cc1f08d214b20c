/// The vendor attributes of the eiD token, and the bytes of their records.
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "token/vendor/hw_feature_object.h"
#include "token/vendor/vendor_records.h"

namespace {

using Numbers = std::vector<CK_ULONG>;

constexpr CK_ULONG kNone = ~0UL;
constexpr CK_ATTRIBUTE_TYPE kPendingAnswer = 0x80001030;
constexpr CK_ATTRIBUTE_TYPE kFeatures = 0x80001060;
constexpr uint8_t kAppletFeatures = 12;
constexpr uint8_t kInsGetResponse = 0xC0;

/// One call with a buffer of this size; without one when the size is 0.
std::pair<CK_RV, CK_ULONG> readInto(const Session& session, CK_ATTRIBUTE_TYPE type, Bytes& buffer)
{
    CK_ATTRIBUTE attribute = {type, buffer.empty() ? nullptr : buffer.data(), buffer.size()};
    const CK_RV code = C_GetAttributeValue(session, 0, &attribute, 1);
    return {code, attribute.ulValueLen};
}

} // namespace

TEST(EidVendorAttributes, DescribeTheCard)
{
    EidSetup setup;
    setup.profile.recyclable = true;
    EidModule module(setup);
    const Session session = module.open();
    const std::pair<CK_ATTRIBUTE_TYPE, Bytes> rows[] = {
        {0x80001000, module.card().atr()},
        {0x80001001, FromHexText("A0000000288010300101")},
        {0x8000100B, {1}},
        {0x8000100C, {1}},
        {0x80001013, {0}},
        {kFeatures, memoryOf(CK_ULONG{0x20000000})},
    };
    for (const auto& [type, value] : rows)
        EXPECT_EQ(value, session.get(0, type)) << std::hex << type;
    for (const CK_ATTRIBUTE_TYPE type : {0x80000FFFUL, 0x80001008UL, 0x80001010UL, 0x80008001UL, 0xCD2B7204UL})
        EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, session.read(0, type).code) << std::hex << type;

    Bytes buffer(9);
    EXPECT_EQ(std::pair(CKR_BUFFER_TOO_SMALL, kNone), readInto(session, 0x80001001, buffer));

    module.insertCard(std::make_shared<RecordedEidCard>());
    EXPECT_EQ(Numbers{0}, module.open().getNumbers(0, kFeatures));
}

TEST(EidVendorAttributes, DescribeEachPinAsTheCardHasItNow)
{
    EidSetup setup;
    setup.profile.adminTries = 1;
    EidModule module(setup);
    const Session session = module.open();
    ASSERT_EQ(CKR_PIN_INCORRECT, module.open(kReadWrite, module.plugOtherProgram()).login(CKU_USER, "9999"));
    const std::pair<CK_ATTRIBUTE_TYPE, Numbers> rows[] = {
        {CKA_CUSTOM_TOKEN_PIN_INFO, {3, 2, 3, 0}},
        {CKA_CUSTOM_TOKEN_PUK_INFO, {3, 1, 3, 1}},
        {CKA_CUSTOM_TOKEN_ADMIN_KEY_INFO, {1, 3, 3, 1}},
        {CKA_CUSTOM_TOKEN_PIN_INFO_EX, {3, 2, 3, CKU_USER, 4, 15, 1, CKU_SO, 1}},
        {CKA_CUSTOM_TOKEN_PUK_INFO_EX, {3, 1, 3, CKU_SO, 4, 15, 1, 0, 1}},
    };
    for (const auto& [type, numbers] : rows)
        EXPECT_EQ(numbers, session.getNumbers(0, type)) << std::hex << type;

    module.card().fault(CardFault::Status, 2, kInsInformation, 0x6F00);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.read(0, CKA_CUSTOM_TOKEN_PIN_INFO).code);
}

TEST(EidVendorAttributes, PutTheAdministratorFirstOnACardWithMorePins)
{
    // Role 8 unblocks role 4, which unblocks the holder; role 16 was never set.
    EidModule module;
    module.card().forgeInformation(5, FromHexText("0001010200000F080000"
                                                  "03130204"
                                                  "05030800"
                                                  "04030402"
                                                  "06231000"));
    module.card().forgeInformation(8, FromHexText("0000"
                                                  "00030304000000"
                                                  "00050500000000"
                                                  "00020402000000"
                                                  "00060600000000"));
    module.card().forgeInformation(14, FromHexText("040805090A0B0607"));
    module.insertCard();
    const Session session = module.open();
    EXPECT_EQ(Numbers({4, 2, 4, 2, 5, 5, 5, 1}), session.getNumbers(0, CKA_CUSTOM_TOKEN_PUK_INFO));
    EXPECT_EQ(Numbers({4, 2, 4, CKU_SO, 10, 11, 1, kNone, 1, 5, 5, 5, kNone, 5, 9, 1, 0, 1}),
              session.getNumbers(0, CKA_CUSTOM_TOKEN_PUK_INFO_EX));
    EXPECT_EQ(Numbers({3, 3, 3, CKU_USER, 4, 8, 1, CKU_SO, 1, 6, 6, 6, kNone, 6, 7, 0, 0, 1}),
              session.getNumbers(0, CKA_CUSTOM_TOKEN_PIN_INFO_EX));
    EXPECT_EQ(Numbers{}, session.getNumbers(0, CKA_CUSTOM_TOKEN_ADMIN_KEY_INFO));
}

TEST(EidVendorAttributes, DescribeContainersAndTheirMembers)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kRsaKey);
    const Bytes name = session.get(key, CKA_CUSTOM_TOKEN_CONTAINER_NAME);
    ASSERT_EQ(39u, name.size());
    EXPECT_EQ(bytesOf("Talvo+6031000000020001-"), slice(name, 0, 23));
    const CK_ULONG numbers[] = {kCustomKeyExchange, 256, session.findOne(CKO_PUBLIC_KEY, kRsaKey), key,
                                session.findOne(CKO_CERTIFICATE, kRsaKey)};
    EXPECT_EQ(name + bytesOf(" ") + memoryOf(numbers), session.get(0, CKA_CUSTOM_TOKEN_CONTAINERS));
    EXPECT_EQ(Numbers({1024, 8, 8, 2048, 8, 7}), session.getNumbers(0, CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO));
    EXPECT_EQ(Numbers{CKU_USER}, session.getNumbers(key, CKA_CUSTOM_KEY_SIGNATURE_ROLE));

    const CK_OBJECT_HANDLE data = session.add({{CKA_CLASS, CKO_DATA}});
    for (const CK_OBJECT_HANDLE object : {CK_OBJECT_HANDLE{0}, data})
        for (const CK_ATTRIBUTE_TYPE type : {0x80001005UL, 0x80001015UL, CKA_CP11_MEMINFO_USERCERT})
            EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.read(object, type).code) << std::hex << type;
}

TEST(EidVendorAttributes, LetAnApplicationDriveThePinPadItself)
{
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, EidModule().open().read(0, 0x80001025).code);

    EidModule module({{}, "", "DlgTout=25000", PinPadMode::Direct});
    module.card().forgeInformation(kAppletFeatures, FromHexText("002400000005")); // the session PIN is fetched
    module.insertCard();
    const Session session = module.open();
    const auto recordOf = [](uint8_t p1) {
        const Bytes command = Bytes{0xB0, 0x20, p1, 0x00, 0x0F} + Bytes(15, 0xFF);
        const CK_ULONG numbers[] = {command.size(), 25, 15, 4, 15};
        return command + Bytes(264 - command.size()) + memoryOf(numbers) + Bytes{0, 1} + Bytes(6);
    };
    EXPECT_EQ(recordOf(0xE0), session.get(0, 0x80001025));
    EXPECT_EQ(recordOf(0xE1), session.get(0, 0x80001026));

    // What the reader does with that record. The card has eight bytes then, not the 255 that the token first asks for.
    ASSERT_EQ(Bytes({0x90, 0x00}),
              module.card().transmitUnseen(slice(recordOf(0xE0), 0, 5) + bytesOf(kUserPin) + Bytes(11, 0xFF)));
    Bytes sessionPin(32);
    ASSERT_EQ(std::pair(CKR_OK, 8UL), readInto(session, kPendingAnswer, sessionPin));
    EXPECT_EQ(CKR_OK, C_Login(session, CKU_CUSTOM_USER_SESSION_PIN, sessionPin.data(), 8));
}

TEST(EidVendorAttributes, FetchThePendingAnswerWithOneRepeatAtMost)
{
    const struct
    {
        size_t room;
        Bytes answer; // to each GET RESPONSE; none when the exchange fails
        std::pair<CK_RV, CK_ULONG> expected;
        size_t commands;
    } rows[] = {
        {0, {0x01, 0x90, 0x00}, {CKR_OK, kNone}, 0},
        {1, {0x01, 0x90, 0x00}, {CKR_BUFFER_TOO_SMALL, kNone}, 0},
        {2, {0x01, 0x90, 0x00}, {CKR_OK, 1}, 1},
        {2, {0x90, 0x00}, {CKR_DEVICE_ERROR, kNone}, 1},
        {2, {0x6F, 0x00}, {CKR_DEVICE_ERROR, kNone}, 1},
        {2, {0x6C, 0x10}, {CKR_DEVICE_ERROR, kNone}, 2},
        {2, {}, {CKR_OK, 0}, 1},
        {600, Bytes(598) + Bytes{0x90, 0x00}, {CKR_OK, 0}, 1}, // longer than the card library's room
    };
    EidModule module;
    const Session session = module.open();
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        module.card().takeCommands();
        module.card().forge = [&](const Bytes&, Bytes& answer) { answer = row.answer; };
        Bytes buffer(row.room);
        EXPECT_EQ(row.expected, readInto(session, kPendingAnswer, buffer));
        const Commands commands = module.card().takeCommands();
        EXPECT_EQ(row.commands, commands.size());
        EXPECT_EQ(row.commands, countOf(commands, kInsGetResponse));
    }
    module.card().forge = nullptr;
}
