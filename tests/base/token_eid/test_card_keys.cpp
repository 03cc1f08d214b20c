/// Signing and deciphering with the eiD card's keys; OpenSSL checks every result.
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/hashes.h"
#include "tests/token/fixture/object_checks.h"

namespace {

constexpr uint8_t kInsBeginSession = 0x50;
constexpr uint8_t kInsEndSession = 0x54;
constexpr uint8_t kInsSign = 0x78;
constexpr uint8_t kInsDecipher = 0x7A;
constexpr size_t kKeyBytes = 256;

const Bytes kText = bytesOf("A contract, at some length.");

/// The user, logged in to the card with a key.
struct KeyHolder : EidModule
{
    explicit KeyHolder(const EidSetup& setup = {})
        : EidModule(withKey(setup)), session(openAsUser()), key(session.findOne(CKO_PRIVATE_KEY, kRsaKey))
    {}

    CK_RV signText() const { return publicKey.checkSigning(session, key); }
    bool isAuthenticated() const { return card().inside().pins().roles() != 0; }

    const Session session;
    const CK_OBJECT_HANDLE key;
    const TestKey publicKey = TestKey::rsa(1);
};

/// Has the token check a signature with its own copy of the public key.
CK_RV verify(const Session& session, Mechanism mechanism, Bytes data, Bytes signature)
{
    CK_MECHANISM raw = {mechanism.type, mechanism.parameter.data(), mechanism.parameter.size()};
    EXPECT_EQ(CKR_OK, C_VerifyInit(session, &raw, session.findOne(CKO_PUBLIC_KEY, kRsaKey)));
    return C_Verify(session, data.data(), data.size(), signature.data(), signature.size());
}

} // namespace

TEST(EidKeys, AreMadeOnANewCardAndSign)
{
    EidModule module;
    const Session session = module.openAsUser();
    const KeyPair pair = session.generateRsa(1024);
    ASSERT_EQ(CKR_OK, pair.code);
    EXPECT_EQ(CKR_OK, TestKey::of(session, pair.publicKey).checkSigning(session, pair.privateKey));
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.sign(pair.privateKey, CKM_SHA256_RSA_PKCS, kText).code);
}

TEST(EidKeys, SignWithEveryMechanism)
{
    KeyHolder user;
    for (const Hash& hash : kHashes) {
        const Bytes digest = hashOf(hash.name, kText);
        const Bytes digestInfo = FromHexText(hash.digestInfoStart) + digest;
        const Bytes padded = Bytes{0x01} + Bytes(kKeyBytes - digestInfo.size() - 3, 0xFF) + Bytes{0x00} + digestInfo;
        const Bytes pss = memoryOf(CK_RSA_PKCS_PSS_PARAMS{hash.digest, hash.mgf, digest.size()});
        const std::tuple<Mechanism, Bytes, Padding> rows[] = {
            {hash.pkcs1, kText, Padding::Pkcs1},     {CKM_RSA_PKCS, digestInfo, Padding::Pkcs1},
            {CKM_RSA_X_509, padded, Padding::Pkcs1}, // the token adds the leading zero
            {{hash.pss, pss}, kText, Padding::Pss},  {{CKM_RSA_PKCS_PSS, pss}, digest, Padding::Pss},
        };
        for (const auto& [mechanism, data, padding] : rows) {
            SCOPED_TRACE(testing::Message() << hash.name << ", mechanism " << std::hex << mechanism.type);
            Output signature = user.session.sign(user.key, mechanism, data);
            ASSERT_EQ(CKR_OK, signature.code);
            EXPECT_TRUE(user.publicKey.verifies(kText, signature.bytes, hash.name, padding));
            EXPECT_EQ(CKR_OK, verify(user.session, mechanism, data, signature.bytes));
            signature.bytes.back() ^= 1;
            EXPECT_EQ(CKR_SIGNATURE_INVALID, verify(user.session, mechanism, data, signature.bytes));
        }
    }
    EXPECT_FALSE(user.isAuthenticated());
}

TEST(EidKeys, SignPssWithAModulusThatDoesNotFillItsFirstByte)
{
    EidModule module;
    const Session session = module.openAsUser();
    const TestKey key = TestKey::newRsa(1020);
    const CK_OBJECT_HANDLE handle = session.add(key.privateKey("short"));
    const Bytes pss = memoryOf(CK_RSA_PKCS_PSS_PARAMS{CKM_SHA256, CKG_MGF1_SHA256, 32});
    for (int round = 0; round < 4; ++round) { // the salt is random
        const Output signature = session.sign(handle, {CKM_SHA256_RSA_PKCS_PSS, pss}, kText);
        ASSERT_EQ(CKR_OK, signature.code);
        EXPECT_TRUE(key.verifies(kText, signature.bytes, "SHA256", Padding::Pss));
    }
}

TEST(EidKeys, DecipherWithEveryMechanism)
{
    KeyHolder user;
    const Bytes cryptogram = user.publicKey.encrypt(kText);
    EXPECT_EQ(kText, user.session.decrypt(user.key, CKM_RSA_PKCS, cryptogram).bytes);

    const Bytes block = user.session.decrypt(user.key, CKM_RSA_X_509, cryptogram).bytes;
    ASSERT_EQ(kKeyBytes, block.size());
    EXPECT_EQ(Bytes({0x00, 0x02}), slice(block, 0, 2));
    EXPECT_EQ(Bytes{0x00} + kText, tail(block, kKeyBytes - kText.size() - 1));

    for (const Hash& hash : kHashes) {
        const Bytes oaep = memoryOf(CK_RSA_PKCS_OAEP_PARAMS{hash.digest, hash.mgf, CKZ_DATA_SPECIFIED, nullptr, 0});
        const Bytes sealed = user.publicKey.encrypt(kText, Padding::Oaep, hash.name);
        EXPECT_EQ(kText, user.session.decrypt(user.key, {CKM_RSA_PKCS_OAEP, oaep}, sealed).bytes) << hash.name;
    }
    EXPECT_EQ(CKR_FUNCTION_FAILED, user.session.decrypt(user.key, CKM_RSA_PKCS, Bytes(kKeyBytes, 0x01)).code);
    EXPECT_FALSE(user.isAuthenticated());
}

TEST(EidKeys, CleanUpAfterEveryFailureOfTheCard)
{
    const struct
    {
        CardFault fault;
        uint8_t instruction;
        CK_RV expected;
    } rows[] = {
        {CardFault::Status, kInsBeginSession, CKR_GENERAL_ERROR},
        {CardFault::Status, kInsSign, CKR_DEVICE_ERROR},
        {CardFault::Lost, kInsSign, CKR_DEVICE_ERROR},
    };
    KeyHolder user;
    for (const auto& row : rows) {
        SCOPED_TRACE(static_cast<int>(row.instruction));
        user.card().takeCommands();
        user.card().fault(row.fault, 1, row.instruction, 0x6F00);
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        Bytes text = kText;
        Bytes buffer(kKeyBytes, 0xAA);
        CK_ULONG length = buffer.size();
        ASSERT_EQ(CKR_OK, C_SignInit(user.session, &mechanism, user.key));
        EXPECT_EQ(row.expected, C_Sign(user.session, text.data(), text.size(), buffer.data(), &length));
        EXPECT_EQ(Bytes(kKeyBytes, 0xAA), buffer);
        EXPECT_EQ(1u, countOf(user.card().takeCommands(), kInsEndSession));
        EXPECT_FALSE(user.isAuthenticated());
        EXPECT_EQ(CKR_OK, user.signText());
    }
    user.card().fault(CardFault::Remove, 1, kInsSign);
    EXPECT_EQ(CKR_DEVICE_REMOVED, user.signText());
}

TEST(EidKeys, RefuseAResultThatSomebodyHasChangedOnTheWay)
{
    KeyHolder user;
    user.card().forge = [](const Bytes& command, Bytes& answer) {
        if ((command[1] == kInsSign || command[1] == kInsDecipher) && answer.size() > 100)
            answer[50] ^= 1;
    };
    EXPECT_EQ(CKR_DEVICE_ERROR, user.signText());
    EXPECT_EQ(CKR_DEVICE_ERROR, user.session.decrypt(user.key, CKM_RSA_X_509, Bytes(kKeyBytes, 1)).code);
}

TEST(EidKeys, NeverHandOutAWrongResult)
{
    KeyHolder user;
    user.card().fault(CardFault::Result, 2, kInsSign);
    expectNoWrongSignature(user.session, user.key, CKM_SHA256_RSA_PKCS);

    const Bytes cryptogram = user.publicKey.encrypt(kText);
    for (const CK_MECHANISM_TYPE padding : {CKM_RSA_PKCS, CKM_RSA_X_509}) {
        user.card().fault(CardFault::Result, 2, kInsDecipher);
        EXPECT_EQ(CKR_DEVICE_ERROR, user.session.decrypt(user.key, padding, cryptogram).code);
        EXPECT_EQ(CKR_OK, user.session.decrypt(user.key, padding, cryptogram).code);
    }
}

TEST(EidKeys, AreNeverReplacedByAnotherProgramsNewKeyUnnoticed)
{
    const TestKey small = TestKey::newRsa(1024);
    const std::pair<const char*, std::function<void(const Session&)>> rows[] = {
        {"a key for deciphering alone",
         [](const Session& other) {
             other.add(with(TestKey::rsa(2).privateKey("new"), {{CKA_SIGN, false}}));
         }},
        {"a shorter key", [&](const Session& other) { other.add(small.privateKey("new")); }},
        {"no new key", [](const Session&) {}},
    };
    Bytes text = kText;
    for (const auto& [what, replace] : rows) {
        SCOPED_TRACE(what);
        KeyHolder user;
        const Session begun = user.open();
        CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
        ASSERT_EQ(CKR_OK, C_SignInit(begun, &mechanism, user.key));
        ASSERT_EQ(CKR_OK, C_SignUpdate(begun, text.data(), text.size()));

        const Session other = user.openAsUser(user.plugOtherProgram());
        for (const CK_OBJECT_HANDLE object : other.find())
            ASSERT_EQ(CKR_OK, other.destroy(object));
        replace(other);

        Bytes signature(kKeyBytes);
        CK_ULONG length = signature.size();
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, C_SignFinal(begun, signature.data(), &length));
        EXPECT_EQ(Bytes(kKeyBytes), signature);
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, user.signText());
        for (const CK_MECHANISM_TYPE padding : {CKM_RSA_PKCS, CKM_RSA_X_509})
            EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID,
                      user.session.decrypt(user.key, padding, user.publicKey.encrypt(kText)).code);
    }
}

TEST(EidKeys, SignAfterAResetBetweenLoginAndSignature)
{
    KeyHolder user;
    user.card().reset();
    EXPECT_EQ(CKR_OK, user.signText());

    user.channel().between([](SimulatedCard& card) { card.reset(); });
    EXPECT_EQ(CKR_OK, user.signText());
    EXPECT_EQ(CKR_OK, user.session.read(0, CKA_CUSTOM_TOKEN_PIN_INFO).code);
    EXPECT_EQ(CKR_OK, user.session.close());
    EXPECT_EQ(CKR_OK, user.openAsUser().logout());
}

// The token has exchanged the PIN for a session PIN, which the card forgets at a reset.
TEST(EidKeys, AskForANewLoginWhenAResetHasEndedTheSessionPin)
{
    KeyHolder user({{}, "", "SessionPinP11=1"});
    user.card().reset();
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, user.signText());
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, user.session.state());
    EXPECT_EQ(EidPins::kMaxTries, user.card().inside().pins().triesLeft(EidPins::kUser));
    ASSERT_EQ(CKR_OK, user.session.login());
    EXPECT_EQ(CKR_OK, user.signText());
}

TEST(EidKeys, SendNoPinToAnAppletThatCannotBeSelected)
{
    KeyHolder user;
    user.card().reset();
    user.card().fault(CardFault::Status, 1, kInsSelectOrRead, 0x6A82);
    user.card().takeCommands();
    EXPECT_EQ(CKR_DEVICE_ERROR, user.signText());
    EXPECT_EQ(0u, countOf(user.card().takeCommands(), kInsVerifyPin));
    EXPECT_EQ(CKR_OK, user.signText());
}
