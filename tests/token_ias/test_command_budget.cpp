/// How many commands the everyday operations send to the IAS card.
#include "common/bytes/hex_text.h"
#include "tests/token/fixture/command_budget.h"
#include "tests/token/fixture/hashes.h"
#include "tests/token_ias/fixture/test_module.h"

namespace {

/// Two RSA keys of 2048 bits, with certificates of about 820 bytes.
ModuleSetup withTwoRsaKeys()
{
    TestModule module;
    const Session session = module.openAsUser();
    for (const auto& [number, label] : {std::pair{1, "first"}, {2, "second"}}) {
        const TestKey key = TestKey::rsa(number);
        for (const Attributes& object : {key.privateKey(label), key.publicKey(label), key.certificate(label)})
            session.add(object);
    }
    return {editionProfile(), module.card().save(), ""};
}

} // namespace

TEST(CardCommands, StayWithinTheirBudgets)
{
    TestModule module(withTwoRsaKeys());
    expectAtMost(19, "insertion", module);
    const Session session = module.open();
    expectAtMost(31, "first_session", module);
    ASSERT_EQ(CKR_OK, session.login());
    expectAtMost(15, "login", module);

    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, "first");
    module.tokenInfo();
    session.state();
    session.get(key, CKA_MODULUS);
    CK_MECHANISM mechanism = {CKM_SHA256_RSA_PKCS, nullptr, 0};
    Bytes text = bytesOf("text");
    CK_ULONG length = 0;
    ASSERT_EQ(CKR_OK, C_SignInit(session, &mechanism, key));
    ASSERT_EQ(CKR_OK, C_Sign(session, text.data(), text.size(), nullptr, &length));
    expectAtMost(0, "questions", module);

    Bytes signature(length);
    ASSERT_EQ(CKR_OK, C_Sign(session, text.data(), text.size(), signature.data(), &length));
    expectAtMost(17, "rsa_signature", module);
    EXPECT_EQ(text, session.decrypt(key, CKM_RSA_PKCS, TestKey::rsa(1).encrypt(text)).bytes);
    expectAtMost(16, "decryption", module);

    const Session further = module.open();
    expectAtMost(1, "further_session", module);
    ASSERT_EQ(CKR_OK, further.close());
    expectAtMost(3, "closing_it", module);
    ASSERT_EQ(CKR_OK, session.close());
    expectAtMost(9, "closing_the_last", module);
    const Session next = module.open();
    expectAtMost(7, "reopening", module);
    ASSERT_EQ(CKR_OK, next.close());
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, C_Finalize(nullptr));
    expectAtMost(0, "end", module);
}

TEST(CardCommands, AreAsManyInALaterSessionWhereTheSettingsForbidToKeepAnything)
{
    ModuleSetup setup = withTwoRsaKeys();
    setup.settings = "ExceptionP11=0x10000000";
    TestModule module(setup);
    const auto countReadings = [&] {
        module.card().takeCommands();
        const Session session = module.open();
        const size_t count = countOf(module.card().takeCommands(), 0xB0);
        EXPECT_EQ(CKR_OK, session.close());
        return count;
    };
    EXPECT_EQ(countReadings(), countReadings());
}

TEST(CardCommands, AreOneLessForAnEcSignature)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kEcKey);
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, session.sign(key, CKM_ECDSA_SHA256, bytesOf("text")).code);
    expectAtMost(16, "ec_signature", module);
}

TEST(CardCommands, AreAsFewWithEveryMechanismAndCurve)
{
    TestModule module;
    const Session session = module.openAsUser();
    const Bytes text = bytesOf("text");
    const auto expectFew = [&](CK_OBJECT_HANDLE key, const Mechanism& mechanism, const Bytes& data) {
        module.card().takeCommands();
        ASSERT_EQ(CKR_OK, session.sign(key, mechanism, data).code);
        expectAtMost(17, "any_signature", module);
    };
    const CK_OBJECT_HANDLE rsaKey = session.add(TestKey::rsa(1).privateKey("rsa"));
    for (const Hash& hash : kHashes) {
        const Bytes digest = hashOf(hash.name, text);
        const Bytes pss = memoryOf(CK_RSA_PKCS_PSS_PARAMS{hash.digest, hash.mgf, digest.size()});
        expectFew(rsaKey, hash.pkcs1, text);
        expectFew(rsaKey, CKM_RSA_PKCS, FromHexText(hash.digestInfoStart) + digest);
        expectFew(rsaKey, CKM_RSA_PKCS, digest);
        expectFew(rsaKey, {hash.pss, pss}, text);
        expectFew(rsaKey, {CKM_RSA_PKCS_PSS, pss}, digest);
    }
    for (const char* curve : {"secp224r1", "prime256v1", "secp384r1", "brainpoolP512r1", "secp521r1"}) {
        const CK_OBJECT_HANDLE key = session.generateEc(curve).privateKey;
        for (const Hash& hash : kHashes) {
            expectFew(key, hash.ecdsa, text);
            expectFew(key, CKM_ECDSA, hashOf(hash.name, text));
        }
    }
}

TEST(CardCommands, DoNotTellABadPaddingByTheirNumber)
{
    TestModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.add(TestKey::rsa(1).privateKey("rsa"));
    const Bytes good = TestKey::rsa(1).encrypt(bytesOf("text"));
    const Bytes bad(good.size(), 1);
    module.card().takeCommands();
    ASSERT_EQ(CKR_OK, session.decrypt(key, CKM_RSA_PKCS, good).code);
    const size_t count = module.card().takeCommands().size();
    EXPECT_EQ(CKR_DEVICE_ERROR, session.decrypt(key, CKM_RSA_PKCS, bad).code);
    EXPECT_EQ(count, module.card().takeCommands().size());
}
