/// Mechanism information, random numbers, and the functions that the IAS token refuses.
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/fixture/test_module.h"

#include <gmock/gmock.h>

TEST(MechanismInfo, TakesTheSizesOfNewKeysFromTheCard)
{
    const struct
    {
        const char* applet;
        CK_MECHANISM_TYPE type;
        CK_ULONG smallest, largest;
    } rows[] = {
        {"4.4.1", CKM_RSA_PKCS_KEY_PAIR_GEN, 1024, 4096},
        {"4.4.0", CKM_RSA_PKCS_KEY_PAIR_GEN, 1024, 2048},
        {"4.4.0", CKM_EC_KEY_PAIR_GEN, 224, 521},
        {"4.4.0", CKM_RSA_PKCS, 512, 4096},
        {"4.4.1", CKM_SHA256, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.type);
        ModuleSetup setup;
        setup.profile.appletVersion = row.applet;
        TestModule module(setup);
        CK_MECHANISM_INFO info{};
        EXPECT_EQ(CKR_OK, C_GetMechanismInfo(TestModule::kSlot, row.type, &info));
        EXPECT_EQ(row.smallest, info.ulMinKeySize);
        EXPECT_EQ(row.largest, info.ulMaxKeySize);
        EXPECT_EQ(CKR_MECHANISM_INVALID, C_GetMechanismInfo(TestModule::kSlot, CKM_RSA_X_509, &info));
        EXPECT_EQ(CKR_ARGUMENTS_BAD, C_GetMechanismInfo(TestModule::kSlot, row.type, nullptr));
    }
}

TEST(MechanismInfo, TellsASmallestSizeThatSessionKeysCanHaveToo)
{
    TestModule module;
    CK_MECHANISM_INFO info{};
    ASSERT_EQ(CKR_OK, C_GetMechanismInfo(TestModule::kSlot, CKM_RSA_PKCS_KEY_PAIR_GEN, &info));
    const Attributes publicKey = {{CKA_MODULUS_BITS, info.ulMinKeySize}};
    EXPECT_EQ(CKR_OK, module.open().generate(CKM_RSA_PKCS_KEY_PAIR_GEN, publicKey, {{CKA_TOKEN, false}}).code);
}

TEST(GenerateRandom, FillsExactlyWhatIsAskedFor)
{
    TestModule module;
    const Session session = module.open();
    constexpr size_t kLength = 10000;
    constexpr size_t kSample = 16;
    const Bytes untouched(kSample, 0xAA);
    Bytes bytes(kLength + kSample, 0xAA);

    EXPECT_EQ(CKR_OK, C_GenerateRandom(session, bytes.data(), 0));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_GenerateRandom(session, nullptr, 0));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, C_GenerateRandom(session + 1, bytes.data(), kLength));
    EXPECT_EQ(untouched, slice(bytes, 0, kSample));

    EXPECT_EQ(CKR_OK, C_GenerateRandom(session, bytes.data(), kLength));
    EXPECT_EQ(untouched, slice(bytes, kLength, kSample));
    std::set<Bytes> samples = {untouched};
    for (size_t offset = 0; offset < kLength; offset += kSample)
        EXPECT_TRUE(samples.insert(slice(bytes, offset, kSample)).second) << offset;
}

TEST(RefusedFunctions, AnswerTheirCodeAndEndTheSignaturePin)
{
    constexpr CK_RV kUnsupported = CKR_FUNCTION_NOT_SUPPORTED;
    constexpr CK_SESSION_HANDLE kSession = 1;
    const struct
    {
        CK_RV (*call)();
        CK_RV code;
        const char* entry;
        const char* failure;
    } rows[] = {
        {[] { return C_SeedRandom(kSession, nullptr, 3); }, kUnsupported, "SeedRandom(0x00000001,(nil),0x00000003)",
         "SeedRandom( 0x00000054"},
        {[] { return C_UnwrapKey(kSession, nullptr, 2, nullptr, 3, nullptr, 4, nullptr); }, kUnsupported,
         "UnwrapKey(0x00000001,(nil),0x00000002,(nil),0x00000003,(nil),0x00000004,(nil))", "WrapKey( 0x00000054"},
        {[] { return C_SignRecoverInit(kSession, nullptr, 2); }, kUnsupported,
         "SignRecoverInit(0x00000001,(nil),0x00000002)", "SignRecoverInit( 0x00000054"},
        {[] { return C_GetOperationState(kSession, nullptr, nullptr); }, kUnsupported,
         "GetOperationState(0x00000001,(nil),(nil))", "GetOperationState( 0x00000054"},
        {[] { return C_GetFunctionStatus(kSession); }, CKR_FUNCTION_NOT_PARALLEL, "GetFunctionStatus(0x00000001)",
         "GetFunctionStatus( 0x00000051"},
        {[] { return C_CancelFunction(kSession); }, CKR_FUNCTION_NOT_PARALLEL, "CancelFunction(0x00000001)",
         "CancelFunction( 0x00000051"},
    };
    CRecordingLog log;
    TestModule module;
    const Session session = module.openAsUser();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.entry);
        ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
        EXPECT_EQ(row.code, row.call());
        EXPECT_FALSE(module.card().isVerified(0x83));
        EXPECT_THAT(log.GetText(), testing::HasSubstr(std::string("CP11TokenIAS::") + row.entry));
        EXPECT_THAT(log.GetText(), testing::HasSubstr(std::string("CP11TokenIAS::") + row.failure));
    }
}
