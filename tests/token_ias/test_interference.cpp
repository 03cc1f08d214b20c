/// Signatures while other programs use the card, and other threads the module.
#include "tests/token_ias/fixture/test_module.h"

#include <atomic>
#include <functional>
#include <thread>

TEST(OtherPrograms, DoNotSpoilTheNextSignatureOrDecryption)
{
    const std::pair<const char*, void (*)(RecordedCard&)> rows[] = {
        {"reset", [](RecordedCard& card) { card.reset(); }},
        {"another applet", [](RecordedCard& card) { card.selectOtherApplet(); }},
        {"another file",
         [](RecordedCard& card) {
             card.transmit({0x00, 0xA4, 0x00, 0x0C, 0x02, 0x02, 0x02});
         }},
    };
    const TestKey publicKey = TestKey::rsa(1);
    const Bytes secret = bytesOf("secret");
    for (const auto& [what, program] : rows) {
        SCOPED_TRACE(what);
        TestModule module(withKeys());
        module.channel().between([&, run = program](SimulatedCard&) { run(module.card()); }); // before each transaction
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, kRsaKey);
        EXPECT_EQ(CKR_OK, publicKey.checkSigning(session, key));
        EXPECT_EQ(secret, session.decrypt(key, CKM_RSA_PKCS, publicKey.encrypt(secret)).bytes);
        EXPECT_EQ(CKR_OK, module.open().close());
        EXPECT_EQ(CKR_OK, publicKey.checkSigning(session, key));
    }
}

TEST(OtherPrograms, NeverHaveTheirNewKeyUsedInThePlaceOfTheOldOne)
{
    const TestKey small = TestKey::newRsa(1024);
    const TestKey ec = TestKey::newEc(); // a key that the simulated card generates would be the old one again
    const struct
    {
        const char* what;
        const char* label;
        Mechanism mechanism;
        std::function<void(const Session&)> replace;
    } rows[] = {
        {"RSA", kRsaKey, CKM_SHA256_RSA_PKCS,
         [](const Session& other) {
             other.add(with(TestKey::rsa(2).privateKey("new"), {{CKA_SIGN, false}}));
         }},
        {"RSA with PSS",
         kRsaKey,
         {CKM_SHA256_RSA_PKCS_PSS, memoryOf(CK_RSA_PKCS_PSS_PARAMS{CKM_SHA256, CKG_MGF1_SHA256, 32})},
         [](const Session& other) { other.add(TestKey::rsa(2).privateKey("new")); }},
        {"a shorter key", kRsaKey, CKM_SHA256_RSA_PKCS,
         [&](const Session& other) { other.add(small.privateKey("new")); }},
        {"no new key", kRsaKey, CKM_SHA256_RSA_PKCS, [](const Session&) {}},
        {"EC", kEcKey, CKM_ECDSA_SHA256,
         [&](const Session& other) {
             other.add(ec.publicKey("new"));
             other.add(ec.privateKey("new"));
         }},
    };
    Bytes text = bytesOf("text");
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(withKeys());
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE key = session.findOne(CKO_PRIVATE_KEY, row.label);
        const Session begun = module.open();
        Bytes parameter = row.mechanism.parameter;
        CK_MECHANISM mechanism = {row.mechanism.type, parameter.data(), parameter.size()};
        ASSERT_EQ(CKR_OK, C_SignInit(begun, &mechanism, key));
        ASSERT_EQ(CKR_OK, C_SignUpdate(begun, text.data(), text.size()));

        const Session other = module.openAsUser(module.plugOtherProgram());
        for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_PRIVATE_KEY})
            ASSERT_EQ(CKR_OK, other.destroy(other.findOne(objectClass, row.label)));
        row.replace(other);

        Bytes signature(256);
        CK_ULONG length = signature.size();
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, C_SignFinal(begun, signature.data(), &length));
        EXPECT_EQ(Bytes(256), signature);
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.sign(key, row.mechanism, text).code);
    }
}

TEST(OtherThreads, SignAndSearchWhileASecondCardComesAndGoes)
{
    constexpr int kSigners = 8;
    TestModule module(withKeys());
    const Session searching = module.openAsUser();
    const CK_OBJECT_HANDLE key = searching.findOne(CKO_PRIVATE_KEY, kEcKey);
    const TestKey publicKey = TestKey::of(searching, searching.findOne(CKO_PUBLIC_KEY, kEcKey));
    const std::vector<CK_OBJECT_HANDLE> objects = searching.find();

    std::atomic<int> signing{kSigners};
    std::vector<std::thread> threads;
    for (int i = 0; i < kSigners; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 3; ++round) {
                const Session session = module.open(kReadOnly);
                EXPECT_EQ(CKR_OK, publicKey.checkSigning(session, key));
                EXPECT_EQ(CKR_OK, session.close());
            }
            --signing;
        });
    threads.emplace_back([&] {
        for (; signing > 0; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            EXPECT_EQ(objects, searching.find());
    });

    const auto second = std::make_shared<RecordedCard>();
    module.channel().plug("Second");
    do {
        module.channel().insert("Second", second);
        module.channel().waitForEvents();
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open(kReadWrite, TestModule::kSlot + 1).state());
        module.channel().remove("Second");
    } while (signing > 0);
    for (std::thread& thread : threads)
        thread.join();
}
