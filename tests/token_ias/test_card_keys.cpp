/// Signing and deciphering with the card's keys; OpenSSL checks every result.
#include "common/bytes/hex_text.h"
#include "tests/token/fixture/hashes.h"
#include "tests/token/fixture/object_checks.h"
#include "tests/token_ias/fixture/test_module.h"

namespace {

const Bytes kText = bytesOf("A contract, at some length.");
constexpr char kWithoutWindows[] = "ExceptionP11=0x80000000";

/// The user, logged in to the card with keys, and one of those keys.
struct KeyHolder : TestModule
{
    explicit KeyHolder(const char* label, const ModuleSetup& setup = {})
        : TestModule(withKeys(setup)), session(openAsUser()), key(session.findOne(CKO_PRIVATE_KEY, label)),
          publicKey(TestKey::of(session, session.findOne(CKO_PUBLIC_KEY, label)))
    {}

    CK_RV signText() const { return publicKey.checkSigning(session, key); }

    const Session session;
    const CK_OBJECT_HANDLE key;
    const TestKey publicKey;
};

/// C_Sign with CKM_ECDSA_SHA512, into all of the buffer but its last eight bytes.
CK_RV signBeforeGuard(const Session& session, CK_OBJECT_HANDLE key, Bytes& buffer)
{
    CK_MECHANISM mechanism = {CKM_ECDSA_SHA512, nullptr, 0};
    Bytes text = kText;
    CK_ULONG length = buffer.size() - 8;
    EXPECT_EQ(CKR_OK, C_SignInit(session, &mechanism, key));
    return C_Sign(session, text.data(), text.size(), buffer.data(), &length);
}

} // namespace

TEST(CardKeys, SignWithEveryRsaMechanism)
{
    for (const bool t0 : {false, true}) {
        ModuleSetup setup;
        setup.profile.t0 = t0;
        KeyHolder user(kRsaKey, setup);
        for (const Hash& hash : kHashes) {
            SCOPED_TRACE(hash.name);
            const Bytes digest = hashOf(hash.name, kText);
            const Bytes pss = memoryOf(CK_RSA_PKCS_PSS_PARAMS{hash.digest, hash.mgf, digest.size()});
            const auto signs = [&](const Mechanism& mechanism, const Bytes& data, Padding padding) {
                const Output signature = user.session.sign(user.key, mechanism, data);
                EXPECT_EQ(CKR_OK, signature.code);
                return user.publicKey.verifies(kText, signature.bytes, hash.name, padding);
            };
            EXPECT_TRUE(signs(hash.pkcs1, kText, Padding::Pkcs1));
            EXPECT_TRUE(signs(CKM_RSA_PKCS, FromHexText(hash.digestInfoStart) + digest, Padding::Pkcs1));
            EXPECT_TRUE(signs({hash.pss, pss}, kText, Padding::Pss));
            EXPECT_TRUE(signs({CKM_RSA_PKCS_PSS, pss}, digest, Padding::Pss));
        }
    }
}

TEST(CardKeys, SignWhatIsNoDigestInfoOfTheirHashesAsItIs)
{
    KeyHolder user(kRsaKey);
    const Bytes md5Info = FromHexText("3020300C06082A864886F70D020505000410") + hashOf("MD5", kText);
    for (const Bytes& data : {Bytes(32, 0x11), Bytes(36, 0x22), md5Info}) {
        const Output signature = user.session.sign(user.key, CKM_RSA_PKCS, data);
        EXPECT_EQ(CKR_OK, signature.code);
        EXPECT_TRUE(user.publicKey.verifies(data, signature.bytes, nullptr)) << data.size();
    }
}

TEST(CardKeys, SendOnlyTheHashOfADigestInfo)
{
    KeyHolder user(kRsaKey);
    const auto lengthsOfCommands = [&](CK_MECHANISM_TYPE mechanism, const Bytes& data) {
        user.card().takeCommands();
        EXPECT_EQ(CKR_OK, user.session.sign(user.key, mechanism, data).code);
        std::vector<size_t> lengths;
        for (const Bytes& command : user.card().takeCommands())
            if (command[1] == 0x2A)
                lengths.push_back(command.size());
        return lengths;
    };
    const Bytes digestInfo = FromHexText(kHashes[2].digestInfoStart) + hashOf("SHA256", kText);
    EXPECT_EQ(lengthsOfCommands(CKM_SHA256_RSA_PKCS, kText), lengthsOfCommands(CKM_RSA_PKCS, digestInfo));
}

TEST(CardKeys, SignADigestInfoWithoutParametersAsTheUsualOne)
{
    KeyHolder user(kRsaKey);
    const Bytes digestInfo =
        FromHexText("302F300B0609608648016503040201") + Bytes{0x04, 0x20} + hashOf("SHA256", kText);
    const Output signature = user.session.sign(user.key, CKM_RSA_PKCS, digestInfo);
    EXPECT_EQ(CKR_OK, signature.code);
    EXPECT_TRUE(user.publicKey.verifies(kText, signature.bytes));
}

TEST(CardKeys, NeverHandOutAWrongSignature)
{
    const Bytes pss = memoryOf(CK_RSA_PKCS_PSS_PARAMS{CKM_SHA256, CKG_MGF1_SHA256, 32});
    const std::pair<const char*, Mechanism> rows[] = {
        {kRsaKey, CKM_SHA256_RSA_PKCS},
        {kRsaKey, CKM_RSA_PKCS},
        {kRsaKey, {CKM_SHA256_RSA_PKCS_PSS, pss}},
        {kEcKey, CKM_ECDSA_SHA256},
    };
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    for (const auto& [label, mechanism] : rows) {
        SCOPED_TRACE(testing::Message() << "mechanism " << std::hex << mechanism.type);
        module.card().fault(CardFault::Result, 2, 0x2A);
        expectNoWrongSignature(session, session.findOne(CKO_PRIVATE_KEY, label), mechanism);
    }
}

TEST(CardKeys, SignWithEveryEcMechanismOnEverySize)
{
    TestModule module;
    const Session session = module.openAsUser();
    const std::pair<const char*, size_t> curves[] = {
        {"secp224r1", 56}, {"prime256v1", 64}, {"secp384r1", 96}, {"brainpoolP512r1", 128}, {"secp521r1", 132}};
    for (const auto& [curve, length] : curves) {
        const KeyPair pair = session.generateEc(curve);
        ASSERT_EQ(CKR_OK, pair.code) << curve;
        const TestKey publicKey = TestKey::of(session, pair.publicKey);
        for (const Hash& hash : kHashes)
            for (const Output& signature : {session.sign(pair.privateKey, hash.ecdsa, kText),
                                            session.sign(pair.privateKey, CKM_ECDSA, hashOf(hash.name, kText))}) {
                ASSERT_EQ(length, signature.bytes.size()) << curve << " " << hash.name << " " << signature.code;
                EXPECT_TRUE(publicKey.verifies(kText, signature.bytes, hash.name)) << curve << " " << hash.name;
            }
        EXPECT_EQ(CKR_MECHANISM_INVALID, session.sign(pair.privateKey, CKM_ECDSA, Bytes(33, 1)).code);
    }
}

TEST(CardKeys, WriteNothingButTheSignatureWhenTheHashIsLonger)
{
    TestModule module;
    const Session session = module.openAsUser();
    const KeyPair pair = session.generateEc("secp224r1");
    const Bytes untouched(56 + 8, 0xAA);

    Bytes buffer = untouched;
    module.card().fault(CardFault::Status, 2, 0x2A, 0x6985);
    EXPECT_EQ(CKR_DEVICE_ERROR, signBeforeGuard(session, pair.privateKey, buffer));
    EXPECT_EQ(untouched, buffer);

    EXPECT_EQ(CKR_OK, signBeforeGuard(session, pair.privateKey, buffer));
    EXPECT_TRUE(TestKey::of(session, pair.publicKey).verifies(kText, slice(buffer, 0, 56), "SHA512"));
    EXPECT_EQ(Bytes(8, 0xAA), slice(buffer, 56, 8));
}

TEST(CardKeys, DecipherWithEveryPadding)
{
    KeyHolder user(kRsaKey);
    EXPECT_EQ(kText, user.session.decrypt(user.key, CKM_RSA_PKCS, user.publicKey.encrypt(kText)).bytes);
    for (const Hash& hash : kHashes) {
        const Bytes oaep = memoryOf(CK_RSA_PKCS_OAEP_PARAMS{hash.digest, hash.mgf, CKZ_DATA_SPECIFIED, nullptr, 0});
        const Bytes cryptogram = user.publicKey.encrypt(kText, Padding::Oaep, hash.name);
        EXPECT_EQ(kText, user.session.decrypt(user.key, {CKM_RSA_PKCS_OAEP, oaep}, cryptogram).bytes) << hash.name;
    }
    EXPECT_EQ(CKR_DEVICE_ERROR, user.session.decrypt(user.key, CKM_RSA_PKCS, Bytes(256, 0x01)).code);
    EXPECT_FALSE(user.card().isVerified(0x81));
}

TEST(CardKeys, LeaveTheUsersPinUnverifiedAndTheSignaturePinAsItWas)
{
    KeyHolder user(kQualifiedKey);
    ASSERT_EQ(CKR_OK, user.session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    for (const CK_RV expected : {CKR_OK, CKR_DEVICE_ERROR, CKR_OK}) {
        if (expected != CKR_OK)
            user.card().fault(CardFault::Status, 1, 0x22, 0x6985);
        EXPECT_EQ(expected, user.signText());
        EXPECT_FALSE(user.card().isVerified(0x81));
        EXPECT_TRUE(user.card().isVerified(0x83));
    }
}

TEST(CardKeys, AskForTheSignaturePin)
{
    KeyHolder user(kQualifiedKey, {editionProfile(), "", kWithoutWindows, PinPadMode::Direct});
    user.pinPad().press("X");
    EXPECT_EQ(CKR_FUNCTION_CANCELED, user.signText());
    user.pinPad().press("123456E");
    EXPECT_EQ(CKR_OK, user.signText());
    EXPECT_FALSE(user.card().isVerified(0x81));
}

TEST(CardKeys, SignUnderAnEmulatedLoginWithWhatTheCardHasVerified)
{
    TestModule module(withKeys());
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kRsaKey);
    const TestKey publicKey = TestKey::rsa(1);
    module.card().takeCommands();
    EXPECT_EQ(CKR_DEVICE_ERROR, publicKey.checkSigning(session, key));
    EXPECT_EQ(0u, countPinAttempts(module.card().takeCommands(), 0x81));

    Bytes block = bytesOf(kUserPin);
    block.resize(16, 0xFF);
    ASSERT_EQ(Bytes({0x90, 0x00}), module.card().transmitUnseen(Bytes{0x00, 0x20, 0x00, 0x81, 16} + block));
    EXPECT_EQ(CKR_OK, publicKey.checkSigning(session, key));
    EXPECT_TRUE(module.card().isVerified(0x81));
    EXPECT_NE(CKR_OK, session.decrypt(key, CKM_RSA_PKCS, publicKey.encrypt(kText)).code); // that needs a held PIN
}

TEST(CardKeys, TellThatTheCardWasPulled)
{
    KeyHolder user(kRsaKey);
    user.card().fault(CardFault::Remove, 1, 0x2A);
    EXPECT_EQ(CKR_DEVICE_REMOVED, user.signText());
}
