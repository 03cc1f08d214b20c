/// What applications learn of the card through vendor attributes, and what they switch with them.
#include "pkcs11/objects/key_object.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/fixture/test_module.h"
#include "token/vendor/hw_feature_object.h"

#include <gmock/gmock.h>

namespace {

using Numbers = std::vector<CK_ULONG>;

constexpr CK_OBJECT_HANDLE kToken = 0;
constexpr CK_ULONG kNone = ~0ul;

Numbers part(const Numbers& numbers, size_t first, size_t count)
{
    return {&numbers.at(first), &numbers.at(first + count - 1) + 1};
}

/// Into a buffer of the caller's, as records with addresses need it. Returns the length that the token reports.
CK_ULONG readInto(const Session& session, CK_ATTRIBUTE_TYPE type, void* buffer, CK_ULONG size, CK_RV expected = CKR_OK)
{
    CK_ATTRIBUTE attribute = {type, buffer, size};
    EXPECT_EQ(expected, C_GetAttributeValue(session, kToken, &attribute, 1));
    return attribute.ulValueLen;
}

const char* textAt(CK_ULONG address) { return reinterpret_cast<const char*>(address); }
Bytes bytesAt(CK_ULONG address, CK_ULONG length) { return Bytes(textAt(address), textAt(address) + length); }

} // namespace

TEST(VendorAttributes, TellOfTheCardAndItsApplet)
{
    ModuleSetup setup;
    setup.profile.appletVersion = "4.4.0";
    setup.profile.layout = 2;
    setup.profile.pins.erase(0x84);
    TestModule module(setup);
    const Session session = module.open();
    const std::pair<CK_ATTRIBUTE_TYPE, Bytes> rows[] = {
        {CKA_CUSTOM_TOKEN_ATR, module.card().atr()},
        {CKA_CUSTOM_TOKEN_AID, {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x42, 0x02, 0x00}},
        {CKA_CUSTOM_TOKEN_APPLET_VERSION, bytesOf("4.4.0")},
        {CKA_CUSTOM_TOKEN_APPLET_FLAG, {0}},
        {CKA_CUSTOM_TOKEN_DLG_FORCE_PUK_CHANGE, {1}},
        {CKA_CUSTOM_TOKEN_DLG_FORCE_PIN_UNBLOCK, {1}},
        {CKA_CUSTOM_TOKEN_DLG_FORCE_QPIN_CHANGE, {1}},
        {CKA_CUSTOM_TOKEN_DLG_FORCE_QPIN_UNBLOCK, {1}},
        {CKA_CUSTOM_TOKEN_DLG_FORCE_QPUK_CHANGE, {0}},
        {CKA_CUSTOM_EMULATE_SESSION_USER, {0}},
        {CKA_CUSTOM_TOKEN_CONTAINERS, {}},
        {CKA_CUSTOM_TOKEN_PINPAD_RESULT, {}},
    };
    for (const auto& [type, value] : rows)
        EXPECT_EQ(value, session.get(kToken, type)) << std::hex << type;

    const std::pair<CK_ATTRIBUTE_TYPE, CK_RV> refusals[] = {
        {CKA_CUSTOM_TOKEN_QPUK_INFO, CKR_ATTRIBUTE_TYPE_INVALID}, // this card has no such PIN
        {CKA_CUSTOM_TOKEN_PINPAD_VERIFY_USER, CKR_ATTRIBUTE_TYPE_INVALID},
        {CKA_CUSTOM_TOKEN_LANGUAGE, CKR_ATTRIBUTE_TYPE_INVALID},
        {CKA_CUSTOM_TOKEN_NO_GUI, CKR_ATTRIBUTE_TYPE_INVALID},
        {CKA_CUSTOM_TOKEN_CONTAINER_NAME, CKR_OBJECT_HANDLE_INVALID},
        {CKA_CUSTOM_KEY_SIGNATURE_ROLE, CKR_OBJECT_HANDLE_INVALID},
        {CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA, CKR_OBJECT_HANDLE_INVALID},
        {CKA_CP11_KEYMEMINFO_RSA2048, CKR_OBJECT_HANDLE_INVALID},
    };
    for (const auto& [type, code] : refusals)
        EXPECT_EQ(code, session.read(kToken, type).code) << std::hex << type;

    module.card().forge = [](const Bytes&, Bytes& answer) { answer = {0x6F, 0x00}; };
    for (const auto type : {CKA_CUSTOM_TOKEN_PIN_INFO, CKA_CUSTOM_TOKEN_CPLC, CKA_CUSTOM_TOKEN_APPLET_INFO})
        EXPECT_EQ(CKR_DEVICE_ERROR, session.read(kToken, type).code) << std::hex << type;
}

TEST(VendorAttributes, TellOfThePins)
{
    ModuleSetup setup;
    setup.profile.pins.at(0x81).tries = 2;
    setup.profile.pins.at(0x82).value = "";
    setup.profile.pins.at(0x83).minLength = 6;
    setup.profile.pins.at(0x84).changed = 0;
    setup.profile.pins.at(0x84).maxTries = 5;
    TestModule module(setup);
    const Session session = module.open();
    module.channel().between([&](SimulatedCard&) { module.card().selectOtherApplet(); });

    const struct
    {
        CK_ATTRIBUTE_TYPE brief, extended;
        Numbers words;
    } rows[] = {
        {CKA_CUSTOM_TOKEN_PIN_INFO, CKA_CUSTOM_TOKEN_PIN_INFO_EX, {3, 2, 3, CKU_USER, 4, 16, 1, CKU_SO, 1}},
        {CKA_CUSTOM_TOKEN_PUK_INFO, CKA_CUSTOM_TOKEN_PUK_INFO_EX, {3, 3, 3, CKU_SO, 4, 16, 0, kNone, 1}},
        {CKA_CUSTOM_TOKEN_PUK_INFO, CKA_CUSTOM_TOKEN_ADMIN_KEY_INFO, {3, 3, 3, CKU_SO, 4, 16, 0, kNone, 1}},
        {CKA_CUSTOM_TOKEN_QPIN_INFO, CKA_CUSTOM_TOKEN_QPIN_INFO_EX, {3, 3, 3, CKU_CUSTOM_SIG_PIN, 6, 16, 1, kNone, 1}},
        {CKA_CUSTOM_TOKEN_QPUK_INFO, CKA_CUSTOM_TOKEN_QPUK_INFO_EX, {5, 3, 5, kNone, 4, 16, 1, kNone, 0}},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(part(row.words, 0, 4), session.getNumbers(kToken, row.brief));
        EXPECT_EQ(row.words, session.getNumbers(kToken, row.extended));
    }
}

TEST(VendorAttributes, TellOfTheSignaturePinAndItsCache)
{
    const std::pair<const char*, Numbers> rows[] = {
        {"", {0, 0, 0}},
        {"P11PCUN=3", {2, 2, 2}},
        {"P11PCUN=-1", {2, kNone, kNone}},
        {"P11PCUT=-1", {1, kNone, 0}},
    };
    for (const auto& [settings, cache] : rows) {
        SCOPED_TRACE(settings);
        TestModule module({editionProfile(), "", settings});
        const Session session = module.openAsUser();
        EXPECT_EQ(Bytes{0}, session.get(kToken, CKA_CUSTOM_TOKEN_QPIN_STATUS));
        ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
        EXPECT_EQ(Bytes{1}, session.get(kToken, CKA_CUSTOM_TOKEN_QPIN_STATUS));
        EXPECT_EQ(Numbers({CKU_CUSTOM_SIG_PIN, cache[0], cache[1], cache[2]}),
                  session.getNumbers(kToken, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO));
    }

    TestModule module({editionProfile(), "", "P11PCUT=3600"});
    const Session session = module.openAsUser();
    EXPECT_EQ(0u, session.getNumbers(kToken, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).at(3));
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
    EXPECT_NEAR(3540, session.getNumbers(kToken, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).at(3), 60);
}

TEST(VendorAttributes, CountTheKeySlots)
{
    TestModule module(withKeys());
    const Session session = module.open();
    const Numbers brief = session.getNumbers(kToken, CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO);
    const Numbers extended = session.getNumbers(kToken, CKA_CUSTOM_TOKEN_CONTAINERS_KEY_INFO_EX);
    ASSERT_EQ(10u * 3, brief.size());
    ASSERT_EQ(10u * 6, extended.size());
    EXPECT_EQ(Numbers({1024, 1, 1, 1536, 0, 0, 2048, 6, 5}), part(brief, 0, 9));
    EXPECT_EQ(Numbers({2048, 6, 5, 2, 2, 1}), part(extended, 2 * 6, 6));
    EXPECT_EQ(Numbers({256, 3, 1, 1, 0, 1}), part(extended, 6 * 6, 6));

    const CK_OBJECT_HANDLE feature = session.find({{CKA_CLASS, CKO_HW_FEATURE}}).at(0);
    EXPECT_EQ(Numbers({6, 5}), session.getNumbers(feature, CKA_CP11_KEYMEMINFO_RSA2048));
    EXPECT_EQ(Numbers({3, 1}), session.getNumbers(feature, CKA_CP11_KEYMEMINFO_ECC256));
    EXPECT_EQ(Numbers({1, 1}), session.getNumbers(feature, CKA_CP11_KEYMEMINFO_ECC521));
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.read(feature + 1, CKA_CP11_KEYMEMINFO_ECC521).code);
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.read(feature, CKA_CUSTOM_TOKEN_CONTAINER_NAME).code);
}

TEST(VendorAttributes, TellOfEachContainer)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const Bytes bytes = session.get(kToken, CKA_CUSTOM_TOKEN_CONTAINERS);
    const Numbers words = session.getNumbers(kToken, CKA_CUSTOM_TOKEN_CONTAINERS);
    ASSERT_EQ(3u * 80, bytes.size());

    const struct
    {
        const char* label;
        CK_ULONG kind, keyBytes;
        CK_USER_TYPE guard;
    } rows[] = {{kRsaKey, 0x80004002, 256, CKU_USER},
                {kEcKey, 0x80004021, 64, CKU_USER},
                {kQualifiedKey, 0x80004011, 64, CKU_CUSTOM_SIG_PIN}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.label);
        const auto find = [&](CK_OBJECT_CLASS objectClass) { return session.findOne(objectClass, row.label); };
        const CK_OBJECT_HANDLE key = find(CKO_PRIVATE_KEY);
        const Bytes name = session.get(key, CKA_CUSTOM_TOKEN_CONTAINER_NAME);
        ASSERT_EQ(39u, name.size());
        size_t index = 0;
        while (words.at(index * 10 + 8) != key)
            ++index;
        EXPECT_EQ(name + bytesOf(" "), slice(bytes, index * 80, 40));
        EXPECT_EQ(Numbers({row.kind, row.keyBytes, find(CKO_PUBLIC_KEY), key, find(CKO_CERTIFICATE)}),
                  part(words, index * 10 + 5, 5));
        EXPECT_EQ(Numbers{row.guard}, session.getNumbers(key, CKA_CUSTOM_KEY_SIGNATURE_ROLE));
    }
    EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID,
              session.read(session.findOne(CKO_CERTIFICATE, kEcKey), CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA).code);

    Bytes tooShort(bytes.size() - 1, 0xAA);
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION,
              readInto(session, CKA_CUSTOM_TOKEN_CONTAINERS, tooShort.data(), tooShort.size(), CKR_BUFFER_TOO_SMALL));
    EXPECT_EQ(Bytes(tooShort.size(), 0xAA), tooShort);
}

TEST(VendorAttributes, PointIntoTheCallersBuffer)
{
    TestModule module;
    const Session session = module.open();
    CK_ULONG words[32];
    const auto start = reinterpret_cast<CK_ULONG>(words);

    const CK_ULONG cplcSize = 45 + strlen("MAV4.0.1") + 57;
    EXPECT_EQ(cplcSize, readInto(session, CKA_CUSTOM_TOKEN_CPLC, nullptr, 0));
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION,
              readInto(session, CKA_CUSTOM_TOKEN_CPLC, words, cplcSize - 1, CKR_BUFFER_TOO_SMALL));
    memset(words, 0xAA, sizeof words);
    EXPECT_EQ(sizeof words, readInto(session, CKA_CUSTOM_TOKEN_CPLC, words, sizeof words));
    ASSERT_EQ(Numbers({start + 56, 45, start + 101, start + 59, 2, start + 61, 2}), Numbers(words, words + 7));
    EXPECT_EQ(Bytes({0x9F, 0x7F, 0x2A, 0x00, 0x01, 0x00, 0x02}), bytesAt(words[0], 7));
    EXPECT_STREQ("MAV4.0.1", textAt(words[2]));
    EXPECT_EQ(Bytes{0xAA}, bytesAt(start + cplcSize, 1));

    EXPECT_EQ(7u + 5 + 18, readInto(session, CKA_CUSTOM_TOKEN_APPLET_INFO, nullptr, 0));
    readInto(session, CKA_CUSTOM_TOKEN_APPLET_INFO, words, 7 + 5 + 18);
    ASSERT_EQ(Numbers({start + 16, start + 24}), Numbers(words, words + 2));
    EXPECT_STREQ("SimCard", textAt(words[0]));
    EXPECT_STREQ("4.4.1", textAt(words[1]));
}

TEST(VendorAttributes, DescribeAnEntryOnThePinPad)
{
    ModuleSetup setup = {editionProfile(), "", "DlgTout=45000", PinPadMode::Direct};
    setup.profile.pins.at(0x83).minLength = 6;
    setup.profile.pins.at(0x83).maxLength = 12;
    TestModule module(setup);
    const Session session = module.open();
    const struct
    {
        CK_ATTRIBUTE_TYPE type;
        Bytes header;
        CK_ULONG shortest, longest;
        uint8_t givesSessionPin;
    } rows[] = {
        {CKA_CUSTOM_TOKEN_PINPAD_VERIFY_USER, {0x00, 0x20, 0xFC, 0x81, 0x10}, 4, 16, 1},
        {CKA_CUSTOM_TOKEN_PINPAD_VERIFY_SO, {0x00, 0x20, 0x00, 0x82, 0x10}, 4, 16, 0},
        {CKA_CUSTOM_TOKEN_PINPAD_VERIFY_QPIN, {0x00, 0x20, 0x00, 0x83, 0x10}, 6, 12, 0},
    };
    for (const auto& row : rows) {
        const Bytes record = session.get(kToken, row.type);
        ASSERT_EQ(312u, record.size());
        EXPECT_EQ(row.header + Bytes(16, 0xFF) + Bytes(243), slice(record, 0, 264));
        EXPECT_EQ(memoryOf(21ul) + memoryOf(45ul), slice(record, 264, 16));
        EXPECT_EQ(memoryOf(row.shortest) + memoryOf(row.longest), slice(record, 288, 16));
        EXPECT_EQ(Bytes{row.givesSessionPin} + Bytes(6), slice(record, 305, 7));
    }
    EXPECT_EQ(Bytes(), session.get(kToken, CKA_CUSTOM_TOKEN_PINPAD_RESULT)); // only the user's entry is kept
}

TEST(VendorAttributes, HandOutTheSessionPinOfSuchAnEntryOnce)
{
    CRecordingLog log;
    TestModule module(withKeys({editionProfile(), "", "", PinPadMode::Direct}));
    const Session session = module.open();
    Bytes command = slice(session.get(kToken, CKA_CUSTOM_TOKEN_PINPAD_VERIFY_USER), 0, 21);
    std::copy_n(kUserPin, strlen(kUserPin), command.begin() + 5); // as the reader would
    ASSERT_EQ(Bytes({0x90, 0x00}), module.card().transmitUnseen(command));

    uint8_t tooShort[7];
    readInto(session, CKA_CUSTOM_TOKEN_PINPAD_RESULT, tooShort, sizeof tooShort, CKR_BUFFER_TOO_SMALL);
    Bytes sessionPin = session.get(kToken, CKA_CUSTOM_TOKEN_PINPAD_RESULT);
    ASSERT_EQ(8u, sessionPin.size());
    EXPECT_EQ(Bytes(), session.get(kToken, CKA_CUSTOM_TOKEN_PINPAD_RESULT));

    EXPECT_EQ(CKR_OK, C_Login(session, CKU_CUSTOM_USER_SESSION_PIN, sessionPin.data(), sessionPin.size()));
    EXPECT_EQ(CKR_OK, TestKey::rsa(1).checkSigning(session, session.findOne(CKO_PRIVATE_KEY, kRsaKey)));
    EXPECT_THAT(log.GetText(), testing::Not(testing::HasSubstr(ToHexText(sessionPin.data(), sessionPin.size()))));
}

TEST(TokenSettings, TakeOnlyTheirValues)
{
    TestModule module;
    const Session session = module.open(kReadOnly);
    const std::pair<Attribute, CK_RV> rows[] = {
        {{CKA_CUSTOM_TOKEN_NO_GUI, 2}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{CKA_CUSTOM_TOKEN_NO_GUI, Bytes{1, 0, 0, 0}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{CKA_CUSTOM_TOKEN_KOV, 1}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{CKA_CUSTOM_TOKEN_KOV, Bytes()}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE, Bytes(24)}, CKR_ATTRIBUTE_TYPE_INVALID},
    };
    for (const auto& [attribute, code] : rows)
        EXPECT_EQ(code, session.set(kToken, {attribute})) << std::hex << attribute.type;

    for (const uint8_t value : {1, 2, 1, 0}) {
        EXPECT_EQ(CKR_OK, session.set(4711, {{CKA_CUSTOM_TOKEN_KOV, Bytes{value}}}));
        EXPECT_EQ(Bytes{value == 1}, session.get(kToken, CKA_CUSTOM_TOKEN_KOV));
    }
}

TEST(TokenSettings, SwitchDialogWindowsOffAndOn)
{
    TestModule module;
    const Session session = module.open();
    EXPECT_EQ(CKR_OK, session.set(kToken, {{CKA_CUSTOM_TOKEN_NO_GUI, 1}}));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, session.login(CKU_USER, nullptr));
    EXPECT_EQ(CKR_OK, session.set(kToken, {{CKA_CUSTOM_TOKEN_NO_GUI, 0}}));
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.login(CKU_USER, nullptr)); // the dialog is tried, but has no program
}
