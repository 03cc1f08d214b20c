// Reading and changing attributes, and the hardware-feature object.

#include "pkcs11/objects/key_object.h"
#include "tests/token/cardless_token.h"
#include "token/vendor/hw_feature_object.h"

namespace {

constexpr CK_ULONG kNone = CK_UNAVAILABLE_INFORMATION;

/// The code of a call for these types without buffers, then the lengths that it has told.
std::vector<CK_ULONG> AskLengths(CCardlessToken& token, CK_OBJECT_HANDLE object, std::vector<CK_ATTRIBUTE_TYPE> types)
{
    std::vector<CK_ATTRIBUTE> entries;
    for (CK_ATTRIBUTE_TYPE type : types)
        entries.push_back({type, nullptr, 0});
    std::vector<CK_ULONG> answer = {token.Call(&Token::GetAttributeValue, object, entries.data(), entries.size())};
    for (const CK_ATTRIBUTE& entry : entries)
        answer.push_back(entry.ulValueLen);
    return answer;
}

} // namespace

TEST(TokenAttributes, EveryEntryIsAnsweredAndTheFirstFailureReported)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE key = token.Add(EcPrivate());
    Bytes tooShort(9), enough(10);
    CK_ATTRIBUTE entries[] = {{CKA_CLASS, nullptr, 0},
                              {CKA_VALUE, enough.data(), enough.size()},
                              {CKA_EC_PARAMS, tooShort.data(), tooShort.size()},
                              {CKA_MODULUS, nullptr, 0},
                              {CKA_EC_PARAMS, enough.data(), enough.size()}};
    EXPECT_EQ(CKR_ATTRIBUTE_SENSITIVE, token.Call(&Token::GetAttributeValue, key, entries, std::size(entries)));
    const CK_ULONG lengths[] = {8, kNone, kNone, kNone, 10};
    for (size_t i = 0; i < std::size(entries); ++i)
        EXPECT_EQ(lengths[i], entries[i].ulValueLen) << i;
    EXPECT_EQ(P256(), enough);
}

TEST(TokenAttributes, VendorTypesGoToTheTokenWithOrWithoutAnObject)
{
    using Answer = std::vector<CK_ULONG>;
    CCardlessToken token;
    const CK_OBJECT_HANDLE data = token.Add(Data());
    EXPECT_EQ((Answer{CKR_OK, 1, 4}), AskLengths(token, data, {kAnswered, CKA_LABEL}));
    EXPECT_EQ((Answer{CKR_OK, 2, kNone}), AskLengths(token, 0, {kAnswered, kUnanswered}));
    EXPECT_EQ((Answer{CKR_OBJECT_HANDLE_INVALID, 0, 0}), AskLengths(token, 0, {kAnswered, CKA_LABEL}));
    EXPECT_EQ((Answer{CKR_OBJECT_HANDLE_INVALID, 0}), AskLengths(token, 99, {kAnswered}));
    token.isCardGone = true;
    EXPECT_EQ((Answer{CKR_DEVICE_REMOVED, kNone, kNone, 2}),
              AskLengths(token, 0, {kUnanswered, kCardError, kAnswered}));
}

TEST(TokenAttributes, TheEncodingOfAMemberStaysInsideTheBuffer)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE key = token.Add(EcPublic() + kOnToken + Attrs{{CKA_LABEL, "label"}});
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, AskLengths(token, key, {CKA_CUSTOM_OBJECT_ENCODING})[0]);
    token.container.SetPublicKey(static_cast<CP11PublicKey*>(token.GetObject(key)));
    const CK_ULONG length = AskLengths(token, key, {CKA_CUSTOM_OBJECT_ENCODING})[1];

    Bytes buffer(length, 0xEE);
    CK_ATTRIBUTE entry = {CKA_CUSTOM_OBJECT_ENCODING, buffer.data(), length - 1};
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, token.Call(&Token::GetAttributeValue, key, &entry, 1));
    EXPECT_EQ(kNone, entry.ulValueLen);
    EXPECT_EQ(Bytes(length, 0xEE), buffer);

    entry.ulValueLen = length;
    ASSERT_EQ(CKR_OK, token.Call(&Token::GetAttributeValue, key, &entry, 1));
    CP11Object& decoded = *token.GetObject(token.Add(EcPublic()));
    decoded.Decode(CP11Object::ParseEncoded(buffer.data(), entry.ulValueLen).get());
    EXPECT_STREQ("label", decoded.GetString(CKA_LABEL));
}

TEST(TokenAttributes, ARefusedChangeLeavesTheObjectAndTheCardAlone)
{
    const Attrs label = {{CKA_LABEL, "new"}};
    const struct
    {
        const char* what;
        Attrs object;
        Attrs second;
        CK_RV code;
    } rows[] = {
        {"a fixed attribute", {}, kPrivate, CKR_ATTRIBUTE_READ_ONLY},
        {"an attribute of another class", {}, {{CKA_ID, Bytes(1)}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"a setting beside other entries", {}, {{kSetting, true}}, CKR_ATTRIBUTE_TYPE_INVALID},
        {"not modifiable", {{CKA_MODIFIABLE, false}}, {}, CKR_ATTRIBUTE_READ_ONLY},
        {"the name of its file", {}, {{CKA_USER_ID, "cont00"}}, CKR_ATTRIBUTE_READ_ONLY},
        {"the state of its file", {}, {{CKA_USER_FLAGS, CK_ULONG{1}}}, CKR_ATTRIBUTE_READ_ONLY},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CCardlessToken token;
        const CK_OBJECT_HANDLE data = token.Add(Data() + kOnToken + row.object);
        EXPECT_EQ(row.code, token.Change(data, label + row.second));
        EXPECT_STREQ("note", token.GetObject(data)->GetString(CKA_LABEL));
        EXPECT_EQ("", token.cardCalls);
    }
}

TEST(TokenAttributes, AChangeStaysInMemoryWhenTheCardFails)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE data = token.Add(Data() + kOnToken);
    token.cardFailure = CKR_DEVICE_MEMORY;
    EXPECT_EQ(CKR_DEVICE_MEMORY, token.Change(data, {{CKA_LABEL, "new"}}));
    EXPECT_STREQ("new", token.GetObject(data)->GetString(CKA_LABEL));
}

TEST(TokenAttributes, ASettingNeedsNeitherLoginNorObject)
{
    CCardlessToken token;
    token.SetState(CKS_RO_PUBLIC_SESSION);
    const Attrs setting = {{kSetting, true}};
    EXPECT_NO_THROW(token.SetAttributeValue(token.session, 99, ToEntries(setting).data(), 1));
    EXPECT_EQ("setting;", token.cardCalls);
    token.cardFailure = CKR_ATTRIBUTE_VALUE_INVALID;
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, token.Change(99, setting));
}

TEST(HardwareFeature, HasAsManyKindsOfKeysAsItsToken)
{
    const CK_ULONG base = CP11Object().GetSize();
    EXPECT_EQ(base + 192, CHWFeatureObject(kAllKeyKinds).GetSize());
    const CHWFeatureObject three(3);
    EXPECT_EQ(base + 80, three.GetSize());
    EXPECT_EQ(std::string(32, '0'), Read(three, 0xCD2B7203));
    EXPECT_EQ(nullptr, three.FindAttribute(0xCD2B7204));
    EXPECT_EQ(0xCD2B0000, three.GetULong(CKA_HW_FEATURE_TYPE));
}

TEST(HardwareFeature, OnlyTheTokenChangesItsFigures)
{
    CCardlessToken token;
    const CK_OBJECT_HANDLE handle = token.AddHardwareFeature();
    auto& feature = static_cast<CHWFeatureObject&>(*token.GetObject(handle));
    feature.SetKeyMemoryInfo(CKA_CP11_KEYMEMINFO_RSA2048, {4, 3});

    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, token.Change(handle, {{CKA_CP11_KEYMEMINFO_RSA2048, Bytes(16)}}));
    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, token.Change(handle, {{CKA_CP11_MEMINFO_USERCERT, Bytes(32)}}));
    EXPECT_EQ(Number(4) + Number(3), Read(feature, CKA_CP11_KEYMEMINFO_RSA2048));

    EXPECT_EQ(CKR_OK, token.Change(handle, {{CKA_CP11_DEFRAG_USERCERT, true}}));
    EXPECT_EQ("00", Read(feature, CKA_CP11_DEFRAG_USERCERT));
    EXPECT_EQ("rewrite;", token.cardCalls);

    CK_ULONG size = 0;
    EXPECT_EQ(CKR_OK, token.Call(&Token::GetObjectSize, handle, &size));
    EXPECT_EQ(200U, size);
}
