// Keys get onto the card, are changed and leave it again.

#include "pkcs11/objects/key_object.h"
#include "tests/token_ias/store/store_helpers.h"

namespace {

const Attributes kSignsOnly = {{CKA_DECRYPT, false}};

Bytes flipLastBit(Bytes value)
{
    value.back() ^= 1;
    return value;
}

Attributes withChanged(const Attributes& attributes, CK_ATTRIBUTE_TYPE type)
{
    return with(attributes, {{type, flipLastBit(valueIn(attributes, type))}});
}

} // namespace

TEST(StoredKeys, ArriveInEveryOrderAndKeepTheirFirstHandles)
{
    for (const TestKey& key : {TestKey::rsa(1), TestKey::newEc("secp224r1"), TestKey::newEc(),
                               TestKey::newEc("secp384r1"), TestKey::newEc("brainpoolP512r1")})
        for (const bool isPrivateFirst : {true, false}) {
            SCOPED_TRACE(isPrivateFirst ? "private key first" : "public key first");
            TestModule module;
            Session session = module.openAsUser();
            const CK_OBJECT_HANDLE first = session.add(isPrivateFirst ? key.privateKey("k") : key.publicKey("k"));
            const CK_OBJECT_HANDLE second = session.add(isPrivateFirst ? key.publicKey("k") : key.privateKey("k"));
            const CK_OBJECT_HANDLE privateKey = session.findOne(CKO_PRIVATE_KEY, "k");
            const CK_OBJECT_HANDLE publicKey = session.findOne(CKO_PUBLIC_KEY, "k");
            EXPECT_EQ(isPrivateFirst ? first : second, privateKey);
            EXPECT_EQ(isPrivateFirst ? second : first, publicKey);
            EXPECT_EQ(CKR_OK, key.checkSigning(session, privateKey));

            const Bytes id = session.get(session.add(key.certificate("k")), CKA_ID);
            EXPECT_EQ(20u, id.size());
            EXPECT_EQ(3u, session.find({{CKA_ID, id}}).size());

            session = expectSameAfterRestart(module, session);
            EXPECT_EQ((Names{"certificate k", "private k", "public k"}), namesOf(session));
            EXPECT_EQ(CKR_OK, signWith(session, "k", key));
        }
}

TEST(StoredKeys, APublicKeyWithoutAnIdentifierTakesItsPrivateKeys)
{
    for (const TestKey& key : {TestKey::rsa(1), TestKey::newEc()})
        for (const bool isPrivateFirst : {true, false})
            for (const char* own : {"", "own"}) {
                SCOPED_TRACE(testing::Message() << (isPrivateFirst ? "private" : "public") << " key first, " << own);
                TestModule module;
                const Session session = module.openAsUser();
                const Attributes privateKey = with(key.privateKey("private"), {{CKA_ID, "chosen"}});
                const Attributes publicKey = with(key.publicKey("public"), {{CKA_ID, own}});
                session.add(isPrivateFirst ? privateKey : publicKey);
                session.add(isPrivateFirst ? publicKey : privateKey);
                EXPECT_EQ(bytesOf("chosen"), session.get(session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).at(0), CKA_ID));
                EXPECT_EQ(bytesOf(*own ? own : "chosen"),
                          session.get(session.find({{CKA_CLASS, CKO_PUBLIC_KEY}}).at(0), CKA_ID));
                expectSameAfterRestart(module, session);
            }
}

TEST(StoredKeys, HalvesFindTheirOwnPartners)
{
    const TestKey keys[] = {TestKey::newEc(), TestKey::newEc(), TestKey::newEc("secp384r1")};
    TestModule module;
    const Session session = module.openAsUser();
    session.add(keys[2].privateKey("c"));
    session.add(keys[0].privateKey("a"));
    session.add(keys[1].publicKey("b"));
    EXPECT_EQ(2u, CardFiles(module).countKeys()) << "the private keys are on the card already";

    session.add(keys[0].publicKey("a"));
    session.add(keys[1].privateKey("b"));
    session.add(keys[2].publicKey("c"));
    EXPECT_EQ(3u, CardFiles(module).countKeys());
    EXPECT_EQ(CKR_OK, signWith(session, "a", keys[0]));
    EXPECT_EQ(CKR_OK, signWith(session, "b", keys[1]));
    EXPECT_EQ(CKR_OK, signWith(session, "c", keys[2]));
    expectSameAfterRestart(module, session);
}

TEST(StoredKeys, AWaitingHalfNeverReachesTheCard)
{
    const TestKey key = TestKey::rsa(1);
    TestModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE waiting = session.add(key.publicKey("k"));
    const CK_OBJECT_HANDLE other = session.add(TestKey::newEc().publicKey("other"));

    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(key.certificate("k"))) << "it would be lost with the waiting key";
    EXPECT_EQ(CKR_OK, session.set(waiting, {{CKA_ID, "changed"}}));
    EXPECT_EQ(CKR_OK, session.destroy(other));
    EXPECT_EQ((std::set<std::string>{"cmapfile"}), CardFiles(module).list(kMscpDirectory));
    EXPECT_TRUE(CardFiles(module).list(kP11Directory).empty());

    session.add(key.privateKey("k"));
    EXPECT_EQ(bytesOf("changed"), session.get(waiting, CKA_ID));
    EXPECT_EQ((Names{"private k", "public k"}), namesOf(session));
}

TEST(StoredKeys, APrivateKeyAloneSignsAndShowsNoPublicKey)
{
    for (const TestKey& key : {TestKey::rsa(1), TestKey::newEc()}) {
        TestModule module;
        Session session = module.openAsUser();
        const CK_OBJECT_HANDLE privateKey = session.add(with(key.privateKey(""), kSignsOnly));
        EXPECT_EQ(39u, session.get(privateKey, CKA_LABEL).size()) << "the container's name";
        EXPECT_EQ(CKR_OK, session.set(privateKey, {{CKA_LABEL, "k"}}));

        session = expectSameAfterRestart(module, session);
        EXPECT_EQ(Names{"private k"}, namesOf(session));
        EXPECT_EQ(CKR_OK, signWith(session, "k", key));
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, "k")));
        EXPECT_EQ(0u, CardFiles(module).countKeys());
    }
}

TEST(StoredKeys, AnEcPrivateKeyAloneIsOnTheCardAtOnce)
{
    // One key in 256 begins with a zero byte, which some programs leave out. These do, and so do their points. Between
    // that byte and these two there are only ones.
    const std::pair<const char*, Bytes> rows[] = {{"secp224r1", {0x01, 0xAF}},
                                                  {"prime256v1", {0x01, 0x4D}},
                                                  {"secp384r1", {0x03, 0x3F}},
                                                  {"brainpoolP512r1", {0x01, 0x76}},
                                                  {"secp521r1", {0x01, 0x5F}}};
    for (const auto& [curve, end] : rows)
        for (const size_t leftOut : {0, 1}) {
            SCOPED_TRACE(testing::Message() << curve << ", zeros left out: " << leftOut);
            const size_t length = valueIn(TestKey::newEc(curve).privateKey("k"), CKA_VALUE).size();
            const Bytes value = Bytes{0} + Bytes(length - 3, 1) + end;
            const TestKey key = TestKey::ec(curve, value);
            TestModule module;
            Session session = module.openAsUser();
            session.add(with(key.privateKey("k"), {{CKA_VALUE, tail(value, leftOut)}}));
            EXPECT_EQ(CKR_OK, signWith(session, "k", key));

            session = expectSameAfterRestart(module, session);
            EXPECT_EQ(Names{"private k"}, namesOf(session));
            EXPECT_EQ(CKR_OK, signWith(session, "k", key));

            const CK_OBJECT_HANDLE privateKey = session.findOne(CKO_PRIVATE_KEY, "k");
            EXPECT_EQ(valueIn(key.publicKey("k"), CKA_EC_POINT), session.get(privateKey, CKA_EC_POINT));
            const Bytes id = session.get(privateKey, CKA_ID);
            EXPECT_EQ(id, session.get(session.add(key.publicKey("k")), CKA_ID));
            EXPECT_EQ(id, session.get(session.add(key.certificate("k")), CKA_ID));
            session = expectSameAfterRestart(module, session);
            EXPECT_EQ((Names{"certificate k", "private k", "public k"}), namesOf(session));
            EXPECT_EQ(1u, CardFiles(module).countKeys());
        }
}

TEST(StoredKeys, AnEcKeyMaySpellItsCurveOut)
{
    const TestKey key = TestKey::newEc();
    const Attributes curve = {{CKA_EC_PARAMS, explicitEcParamsOf("prime256v1")}};
    TestModule module;
    const Session session = module.openAsUser();
    session.add(with(key.privateKey("k"), curve));
    session.add(with(key.publicKey("k"), curve));
    module.restart();
    EXPECT_EQ(CKR_OK, signWith(module.openAsUser(), "k"));
}

TEST(StoredKeys, AnEcPublicKeyWithoutALabelHasItsContainersName)
{
    const TestKey key = TestKey::newEc();
    TestModule module;
    const Session session = module.openAsUser();
    session.add(key.privateKey("k"));
    EXPECT_EQ(39u, session.get(session.add(key.publicKey("")), CKA_LABEL).size());
    expectSameAfterRestart(module, session);
}

TEST(StoredKeys, GeneratedPairsAreCompleteAndLast)
{
    TestModule module;
    Session session = module.openAsUser();
    const KeyPair rsa = session.generateRsa(1024, {{CKA_LABEL, "rsa"}, {CKA_ID, "chosen"}});
    const KeyPair ec = session.generateEc("secp521r1", {{CKA_LABEL, "ec"}});
    const KeyPair qualified = session.generateEc("prime256v1", {}, KeyUse::SignatureOnly);

    for (const KeyPair& pair : {rsa, ec, qualified}) {
        ASSERT_EQ(CKR_OK, pair.code);
        EXPECT_EQ(pair.publicKey + 1, pair.privateKey);
        EXPECT_EQ(Bytes{pair.privateKey == qualified.privateKey},
                  session.get(pair.privateKey, CKA_ALWAYS_AUTHENTICATE));
        for (const CK_ATTRIBUTE_TYPE type : {CKA_ID, CKA_LABEL, CKA_LOCAL, CKA_KEY_GEN_MECHANISM}) {
            EXPECT_FALSE(session.get(pair.privateKey, type).empty());
            EXPECT_EQ(session.get(pair.publicKey, type), session.get(pair.privateKey, type));
        }
        EXPECT_EQ(Bytes{1}, session.get(pair.privateKey, CKA_LOCAL));
    }
    EXPECT_EQ(bytesOf("chosen"), session.get(rsa.privateKey, CKA_ID));
    EXPECT_EQ((Bytes{1, 0, 1}), session.get(rsa.privateKey, CKA_PUBLIC_EXPONENT));
    EXPECT_EQ(memoryOf(CKM_EC_KEY_PAIR_GEN), session.get(ec.publicKey, CKA_KEY_GEN_MECHANISM));
    EXPECT_FALSE(session.get(qualified.privateKey, CKA_PRIVATE_KEY_ORIGIN_VERIFY_DATA).empty());

    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(CKR_OK, signWith(session, "rsa"));
    EXPECT_EQ(CKR_OK, signWith(session, "ec"));
}

TEST(StoredKeys, GeneratedHalvesKeepOrShareTheirIdentifiers)
{
    TestModule module;
    const Session session = module.openAsUser();
    expectGeneratedKeysKeepOrShareIdentifiers(session, CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_MODULUS_BITS, 2048}});
    expectGeneratedKeysKeepOrShareIdentifiers(session, CKM_EC_KEY_PAIR_GEN,
                                              {{CKA_EC_PARAMS, ecParamsOf("prime256v1")}});
    expectSameAfterRestart(module, session);
}

TEST(StoredKeys, RefusedImportsLeaveNothingBehind)
{
    const TestKey rsa = TestKey::rsa(1);
    const TestKey ec = TestKey::newEc();
    const Bytes point = valueIn(ec.publicKey("k"), CKA_EC_POINT);
    const struct
    {
        const char* what;
        Attributes key;
        CK_RV expected;
    } rows[] = {
        {"wrong coefficient", withChanged(rsa.privateKey("k"), CKA_COEFFICIENT), CKR_TEMPLATE_INCONSISTENT},
        {"RSA key below the card's sizes", TestKey::newRsa(512).privateKey("k"), CKR_KEY_SIZE_RANGE},
        {"short key for signatures", with(TestKey::newRsa(1024).privateKey("k"), kSignsOnly), CKR_KEY_SIZE_RANGE},
        {"point off the curve", withChanged(ec.publicKey("k"), CKA_EC_POINT), CKR_TEMPLATE_INCONSISTENT},
        {"point that is no OCTET STRING", with(ec.publicKey("k"), {{CKA_EC_POINT, Bytes{0x03} + tail(point, 1)}}),
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"private value above the order", with(ec.privateKey("k"), {{CKA_VALUE, Bytes(32, 0xFF)}}),
         CKR_TEMPLATE_INCONSISTENT},
        {"unknown curve", with(ec.privateKey("k"), {{CKA_EC_PARAMS, ecParamsOf("sect283k1")}}),
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"curve that the card does not have",
         with(ec.privateKey("k"), {{CKA_EC_PARAMS, explicitEcParamsOf("secp256k1")}}), CKR_DOMAIN_PARAMS_INVALID},
    };
    TestModule module;
    const Session session = module.openAsUser();
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, session.create(row.key)) << row.what;
    EXPECT_EQ(Names{}, namesOf(session));
    EXPECT_EQ(Bytes{0}, CardFiles(module).containerFlags()) << "the record of the last row is free again";
}

TEST(StoredKeys, RefusedGenerationsLeaveNothingBehind)
{
    const Attributes publicKey = {{CKA_TOKEN, true}, {CKA_MODULUS_BITS, 1024}};
    const Attributes privateKey = {{CKA_TOKEN, true}, {CKA_PRIVATE, true}};
    const struct
    {
        const char* what;
        Attributes publicKey;
        Attributes privateKey;
        CK_RV expected;
    } rows[] = {
        {"exponent 3", {{CKA_PUBLIC_EXPONENT, Bytes{3}}}, {}, CKR_ATTRIBUTE_VALUE_INVALID},
        {"exponent of 9 bytes",
         {{CKA_PUBLIC_EXPONENT, Bytes{1, 0, 0, 0, 0, 0, 1, 0, 1}}},
         {},
         CKR_ATTRIBUTE_VALUE_INVALID},
        {"too short", {{CKA_MODULUS_BITS, 512}}, {}, CKR_KEY_SIZE_RANGE},
        {"too long", {{CKA_MODULUS_BITS, 8192}}, {}, CKR_KEY_SIZE_RANGE},
        {"too short for signatures", {}, kSignsOnly, CKR_KEY_SIZE_RANGE},
        {"no usage", {}, {{CKA_SIGN, false}, {CKA_DECRYPT, false}}, CKR_DATA_INVALID},
        {"the card generates no key so long", {{CKA_MODULUS_BITS, 3072}}, {}, CKR_KEY_SIZE_RANGE},
    };
    TestModule module;
    const Session session = module.openAsUser();
    const auto generate = [&](const Attributes& publicChanges, const Attributes& privateChanges) {
        return session
            .generate(CKM_RSA_PKCS_KEY_PAIR_GEN, with(publicKey, publicChanges), with(privateKey, privateChanges))
            .code;
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, generate(row.publicKey, row.privateKey)) << row.what;
    EXPECT_EQ(Names{}, namesOf(session));
    EXPECT_EQ(Bytes{0}, CardFiles(module).containerFlags()) << "the record of the last row is free again";

    EXPECT_EQ(CKR_OK, generate({{CKA_PUBLIC_EXPONENT, Bytes{0, 1, 0, 1}}}, {}));
}

TEST(StoredKeys, ACardWithoutAFreeSlotIsFull)
{
    TestModule module;
    const Session session = module.openAsUser();
    const KeyPair only = session.generateEc("secp521r1");
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.generateEc("secp521r1").code);
    EXPECT_EQ(CKR_OK, session.destroy(only.privateKey));
    EXPECT_EQ(CKR_OK, session.generateEc("secp521r1").code);
}

TEST(StoredKeys, AFailedImportKeepsTheWaitingHalf)
{
    constexpr uint8_t kPutData = 0xDB;
    for (const TestKey& key : {TestKey::rsa(1), TestKey::newEc()}) {
        TestModule module;
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE waiting = session.add(key.publicKey("k"));
        refuseAfter(module.card(), kPutData, kCreateFile);
        EXPECT_EQ(CKR_DEVICE_ERROR, session.create(key.privateKey("k")));
        EXPECT_EQ(Names{"public k"}, namesOf(session));
        EXPECT_EQ(0u, CardFiles(module).countKeys());

        EXPECT_EQ(CKR_OK, key.checkSigning(session, session.add(key.privateKey("k"))));
        EXPECT_EQ(waiting, session.findOne(CKO_PUBLIC_KEY, "k"));
    }
}

TEST(StoredKeys, TheCardContainerGoesWhenNothingVisibleIsLeft)
{
    std::vector<CK_OBJECT_CLASS> order = {CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY};
    do {
        SCOPED_TRACE(testing::PrintToString(order));
        TestModule module(withKeys());
        const Session session = module.openAsUser();
        std::set<CK_OBJECT_CLASS> left(order.begin(), order.end());
        for (const CK_OBJECT_CLASS objectClass : order) {
            EXPECT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
            left.erase(objectClass);
            EXPECT_EQ(left.size(), session.find({{CKA_LABEL, kRsaKey}}).size());
            // A public key does not hold the container once its private key is gone.
            const bool isKept = left.count(CKO_CERTIFICATE) > 0 || left.count(CKO_PRIVATE_KEY) > 0;
            EXPECT_EQ(isKept ? 3u : 2u, CardFiles(module).countKeys());
        }
        CardFiles files(module);
        EXPECT_EQ((Bytes{0, 1, 1}), files.containerFlags());
        EXPECT_EQ((std::set<std::string>{"cont01", "cont02"}), files.list(kP11Directory));
        EXPECT_EQ((std::set<std::string>{"cmapfile", "kxc01", "ksc02"}), files.list(kMscpDirectory));
        EXPECT_EQ(CKR_OK, signWith(expectSameAfterRestart(module, session), kEcKey));
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST(StoredKeys, ADestroyedKeyStaysHiddenInAContainerThatLasts)
{
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        TestModule module(withKeys());
        Session session = module.openAsUser();
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
        session = expectSameAfterRestart(module, session);
        EXPECT_TRUE(session.find({{CKA_CLASS, objectClass}, {CKA_LABEL, kRsaKey}}).empty());
    }
}

TEST(StoredKeys, APublicKeyKeepsItsAttributesWhenItsPrivateKeyIsDestroyed)
{
    TestModule module;
    expectPublicKeyOutlivesItsPrivateKey(module);
}

TEST(StoredKeys, APublicKeyThatIsDestroyedAfterItsPrivateKeyStaysAway)
{
    for (const char* label : {kRsaKey, kEcKey}) {
        TestModule module(withKeys());
        Session session = module.openAsUser();
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, label)));
        const CK_OBJECT_HANDLE publicKey = session.findOne(CKO_PUBLIC_KEY, label);
        module.card().fault(CardFault::Status, 1, kReadBinary, kMemoryFailure);
        EXPECT_EQ(CKR_DEVICE_ERROR, session.destroy(publicKey));
        EXPECT_EQ(CKR_OK, session.destroy(publicKey));

        session = expectSameAfterRestart(module, session);
        EXPECT_EQ(1u, session.find({{CKA_LABEL, label}}).size());
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, label)));
        EXPECT_EQ(2u, CardFiles(module).countKeys());
    }
}

TEST(StoredKeys, APublicKeyThatIsDestroyedFirstStaysAwayWhenItsFileIsWrittenAgain)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
    ASSERT_EQ(CKR_OK, session.set(session.findOne(CKO_CERTIFICATE, kRsaKey), {{CKA_LABEL, "new"}}));
    expectSameAfterRestart(module, session);
}

TEST(StoredKeys, ThePublicKeyTakesAlongAContainerThatAFailureHasLeft)
{
    TestModule module(withKeys());
    const Session first = module.openAsUser();
    ASSERT_EQ(CKR_OK, first.destroy(first.findOne(CKO_CERTIFICATE, kRsaKey)));
    const auto destroyAll = [](const Session& session) {
        for (const CK_OBJECT_HANDLE key : session.find({{CKA_LABEL, kRsaKey}}))
            (void)session.destroy(key);
    };
    const auto destroyPrivateKey = [](const Session& s) { return s.destroy(s.findOne(CKO_PRIVATE_KEY, kRsaKey)); };
    sweep(module, CardFault::Status, kAnyIns, destroyPrivateKey, [&](const Session& session, CK_RV) {
        destroyAll(session);
        reinsert(module);
        const Session next = module.openAsUser();
        // Besides the two other keys: one that is still on the card must be shown, so that it can be destroyed.
        EXPECT_EQ(CardFiles(module).countKeys() > 2, next.find({{CKA_CLASS, CKO_PUBLIC_KEY}}).size() > 2);
    });
}

TEST(StoredKeys, ACertificateTakesItsHiddenKeyAlongAtTheSecondAttemptToo)
{
    TestModule module(withKeys());
    const Session first = module.openAsUser();
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, first.destroy(first.findOne(objectClass, kRsaKey)));
    const auto destroy = [](const Session& s) { return s.destroy(s.findOne(CKO_CERTIFICATE, kRsaKey)); };
    sweep(module, CardFault::Status, kAnyIns, destroy, [&](const Session& session, CK_RV) {
        if (!session.find({{CKA_LABEL, kRsaKey}}).empty()) {
            EXPECT_EQ(CKR_OK, destroy(session));
        }
        EXPECT_EQ(2u, CardFiles(module).countKeys());
    });
}

TEST(StoredKeys, AKeyThatComesAgainCostsNoCertificate)
{
    for (const TestKey& key : {TestKey::rsa(1), TestKey::newEc()}) {
        TestModule module;
        Session session = module.openAsUser();
        session.add(key.publicKey("old"));
        session.add(key.privateKey("old"));
        session.add(key.certificate("old"));
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, "old")));

        session.add(key.publicKey("again"));
        EXPECT_EQ((Names{"certificate old", "public again"}), namesOf(session));
        EXPECT_EQ(1u, CardFiles(module).countKeys());

        session.add(key.privateKey("new"));
        EXPECT_EQ(CKR_OK, signWith(session, "new", key));
        module.restart();
        session = module.openAsUser();
        EXPECT_EQ((Names{"certificate old", "private new", "public again"}), namesOf(session));
        EXPECT_EQ(CKR_OK, signWith(session, "new", key));
    }
}

TEST(StoredKeys, AStaleObjectLeavesAnotherProgramsKeyAlone)
{
    const struct
    {
        const char* what;
        std::function<void(const Session&)> replace;
    } rows[] = {
        {"no new key", [](const Session&) {}},
        {"a key in the same slot", [](const Session& other) { other.add(TestKey::rsa(2).privateKey("theirs")); }},
        {"an EC key",
         [](const Session& other) {
             other.generateEc("secp384r1", {{CKA_LABEL, "theirs"}});
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(withKeys());
        const Session session = module.openAsUser();
        const Session other = module.openAsUser(module.plugOtherProgram());
        const CK_OBJECT_CLASS members[] = {CKO_CERTIFICATE, CKO_PUBLIC_KEY, CKO_PRIVATE_KEY};
        for (const CK_OBJECT_CLASS objectClass : members)
            EXPECT_EQ(CKR_OK, other.destroy(other.findOne(objectClass, kRsaKey)));
        row.replace(other);

        for (const CK_OBJECT_CLASS objectClass : members) {
            const CK_OBJECT_HANDLE stale = session.findOne(objectClass, kRsaKey);
            EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.set(stale, {{CKA_ID, "mine"}}));
            EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.destroy(stale));
        }
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.create(TestKey::rsa(1).certificate("renewed")));
        expectSameAfterRestart(module, other);
    }
}

TEST(StoredKeys, ANewKeyIsNotHeldByAStaleContainerOfTheSameNumber)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const Session other = module.openAsUser(module.plugOtherProgram());
    for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_PRIVATE_KEY})
        EXPECT_EQ(CKR_OK, other.destroy(other.findOne(objectClass, kQualifiedKey)));

    const KeyPair pair = session.generateEc("prime256v1");
    EXPECT_EQ(CKR_OK, session.destroy(pair.privateKey));
    EXPECT_EQ(2u, CardFiles(module).countKeys());
}
