// Files that are not as the token writes them: of other programs, or damaged.

#include "crypto/certificates/cert_store.h"
#include "pkcs11/objects/template.h"
#include "tests/card/card_tlv.h"
#include "tests/token_ias/store/store_helpers.h"
#include "token/stores/file_content.h"
#include "token_ias/card/card_files.h"
#include "token_ias/containers/container_types.h"

namespace {

/// Keys, a private data object in "data00", a public one in "data01", a root and an authority.
void fill(TestModule& module)
{
    const Session session = module.openAsUser();
    session.add(dataObject("secret", {1}, true));
    session.add(dataObject("open", {2}));
    session.add(foreignCertificate("root", CertificateKind::Root));
    session.add(foreignCertificate("authority", CertificateKind::Authority));
}

void addToStore(CardFiles& files, const char* name, const Bytes& element)
{
    Bytes content = files.read(kMscpDirectory, name);
    asn_msroots_store* parsed = nullptr;
    ASSERT_EQ(0, asn_msroots_store_init(content.data(), content.size(), &parsed));
    const asn_msroots_store_ptr store(parsed);
    ASSERT_EQ(1, asn_msroots_store_set(parsed, element.data(), element.size()));
    content.resize(content.size() + element.size() + 16);
    uint64_t size = content.size();
    ASSERT_EQ(0, asn_msroots_store_build(parsed, content.data(), &size));
    files.write(kMscpDirectory, name, slice(content, 0, size));
}

/// A stored object of this class with these attributes.
Bytes encodeObject(const char* tag, const Attributes& attributes)
{
    const std::vector<CK_ATTRIBUTE> entries = templateOf(attributes);
    const CSecureBytes set = EncodeFileContent(CP11Template(entries.data(), entries.size()).Encode().get());
    return element(tag, Bytes{0x01, 0x01, 0xFF} + Bytes(set.begin(), set.end()));
}

} // namespace

TEST(DamagedCard, CostsOnlyTheObjectsOfTheDamagedFile)
{
    const Names rsaObjects = {"certificate rsa", "private rsa", "public rsa"};
    const Bytes foreignAttribute = encodeObject("A0", {{CKA_LABEL, "half"}, {CKA_MODULUS, "of a key"}});
    const struct
    {
        const char* what;
        std::function<void(CardFiles&)> damage;
        Names lost;
        Names gained = {};
    } rows[] = {
        {"private data that does not decode",
         [&](CardFiles& files) { files.write(kP11Directory, "data00", foreignAttribute); },
         {"data secret"},
         {"data "}},
        {"public data that does not decode",
         [&](CardFiles& files) { files.write(kP11Directory, "data01", foreignAttribute); },
         {"data open"}},
        {"public data of zeros", [](CardFiles& files) { files.spoil(kP11Directory, "data01", 0, 0); }, {"data open"}},
        {"an element of a store that is no certificate",
         [](CardFiles& files) {
             addToStore(files, "msroots", {0x30, 0x03, 0x02, 0x01, 0x05});
         },
         {}},
        {"a compressed store of noise",
         [](CardFiles& files) { files.spoil(kMscpDirectory, "msroots", 20, 0x55); },
         {"certificate root"}},
        {"a plain store of noise",
         [](CardFiles& files) { files.spoil(kMscpDirectory, "msca", 0, 0x55); },
         {"certificate authority"}},
        {"a store's attributes of noise",
         [](CardFiles& files) { files.spoil(kP11Directory, "msca", 20, 0x55); },
         {"certificate authority"},
         {"certificate "}},
        {"a container's file that is no DER", [](CardFiles& files) { files.write(kP11Directory, "cont00", {0x30}); },
         rsaObjects},
        {"a certificate file without a certificate",
         [](CardFiles& files) {
             files.write(kMscpDirectory, "kxc00", {0x30, 0x00});
         },
         rsaObjects},
    };
    TestModule module(withKeys());
    fill(module);
    const std::string sound = module.card().save();
    module.restart();
    const Names all = namesOf(module.openAsUser());

    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), sound));
        CardFiles files(module);
        row.damage(files);
        files.insertInto(module);

        Names expected = row.gained;
        std::set_difference(all.begin(), all.end(), row.lost.begin(), row.lost.end(),
                            std::inserter(expected, expected.end()));
        const Session session = module.openAsUser();
        EXPECT_EQ(expected, namesOf(session));
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
    }
}

TEST(DamagedCard, APrivateDataObjectWithoutContentCanBeDestroyed)
{
    TestModule module;
    fill(module);
    CardFiles files(module);
    files.spoil(kP11Directory, "data00", 0, 0);
    files.insertInto(module);
    const Session session = module.openAsUser();
    EXPECT_EQ(2u, session.find({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}}).size());
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, "")));
    EXPECT_EQ(0u, CardFiles(module).list(kP11Directory).count("data00"));
}

TEST(DamagedCard, ADataFileWithoutContentGivesItsNumberBack)
{
    const auto fillUp = [](const Session& session) {
        CK_RV code = CKR_OK;
        while (code == CKR_OK)
            code = session.create(dataObject("filler", {1}));
        EXPECT_EQ(CKR_DEVICE_MEMORY, code);
    };
    TestModule module;
    fillUp(module.openAsUser());
    CardFiles files(module);
    files.spoil(kP11Directory, "data03", 0, 0);
    files.insertInto(module);
    {
        const Session session = module.openAsUser();
        module.card().fault(CardFault::Remove, 1, kCreateFile); // the file has gone by then, and its entry not yet
        EXPECT_EQ(CKR_DEVICE_REMOVED, session.destroy(session.find({{CKA_LABEL, "filler"}}).back()));
        reinsert(module);
    }
    const Session session = module.openAsUser();
    EXPECT_EQ(14u, session.find({{CKA_LABEL, "filler"}}).size());
    fillUp(session);
    EXPECT_EQ(16u, expectSameAfterRestart(module, session).find({{CKA_LABEL, "filler"}}).size());
}

TEST(DamagedCard, ANewKeyInheritsNoFile)
{
    TestModule module;
    CardFiles files(module);
    const Bytes certificate = valueIn(TestKey::rsa(1).certificate("old"));
    files.write(kMscpDirectory, "kxc00", certificate);
    files.write(kMscpDirectory, "ksc00", certificate);
    files.insertInto(module);
    Session session = module.openAsUser();
    session.add(TestKey::rsa(1).privateKey("new"));
    EXPECT_EQ(Names{"private new"}, namesOf(expectSameAfterRestart(module, session)));
}

TEST(DamagedCard, ACertificateThatWasNotReadGoesWithItsContainer)
{
    TestModule module(withKeys());
    CardFiles files(module);
    files.write(kMscpDirectory, "ksc00", files.read(kMscpDirectory, "kxc00"));
    files.insertInto(module);
    const Session session = module.openAsUser();
    for (const CK_OBJECT_HANDLE object : session.find({{CKA_LABEL, kRsaKey}}))
        EXPECT_EQ(CKR_OK, session.destroy(object));
    EXPECT_EQ((std::set<std::string>{"cmapfile", "kxc01", "ksc02"}), CardFiles(module).list(kMscpDirectory));
}

TEST(DamagedCard, EveryWriterMakesTheMissingDirectory)
{
    for (const Attributes& object :
         {dataObject("o", {1}), foreignCertificate("o", CertificateKind::Root), TestKey::rsa(1).privateKey("o")}) {
        TestModule module;
        CardFiles files(module);
        ASSERT_TRUE(files.wrapper().DeleteDirectory(kP11Directory));
        files.insertInto(module);
        const Session session = module.openAsUser();
        session.add(object);
        EXPECT_EQ(1u, expectSameAfterRestart(module, session).find({{CKA_LABEL, "o"}}).size());
    }
}

TEST(DamagedCard, AKeyWhoseFileIsZerosCanBeChangedAndDestroyed)
{
    for (const bool destroys : {false, true}) {
        TestModule module;
        module.openAsUser().add(TestKey::rsa(1).privateKey("k"));
        CardFiles files(module);
        files.spoil(kP11Directory, "cont00", 0, 0);
        files.insertInto(module);

        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE key = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).at(0);
        EXPECT_EQ(CKR_OK, destroys ? session.destroy(key) : session.set(key, {{CKA_LABEL, "again"}}));
        EXPECT_EQ(destroys ? 0u : 1u, CardFiles(module).countKeys());
        if (!destroys)
            expectSameAfterRestart(module, session);
    }
}

TEST(DamagedCard, AStoreThatTheCardFailsToReadIsNotWrittenOver)
{
    for (const CertificateKind kind : {CertificateKind::Root, CertificateKind::Authority}) {
        TestModule module;
        module.openAsUser().add(foreignCertificate("old", kind));
        const Attributes second = foreignCertificate("second", kind);
        const auto add = [&](const Session& session) { return session.create(second); };
        sweep(module, CardFault::Status, kReadBinary, add, [&](const Session&, CK_RV) {
            reinsert(module);
            EXPECT_EQ(1u, namesOf(module.open()).count("certificate old"));
        });
    }
}

TEST(DamagedCard, AStoreIsWrittenAnewOnlyWhenItsLastWriteWasNotFinished)
{
    const struct
    {
        size_t offset;
        uint8_t value;
        CK_RV expected;
    } rows[] = {{0, 0x00, CKR_OK}, {220, 0x00, CKR_OK}, {20, 0x55, CKR_GENERAL_ERROR}};
    for (const auto& [name, kind] : {std::pair{"msroots", CertificateKind::Root}, {"msca", CertificateKind::Authority}})
        for (const auto& row : rows) {
            SCOPED_TRACE(name + (" from " + std::to_string(row.offset)));
            TestModule module;
            module.openAsUser().add(foreignCertificate("old", kind));
            CardFiles files(module);
            files.spoil(kMscpDirectory, name, row.offset, row.value);
            files.insertInto(module);

            const Session session = module.openAsUser();
            EXPECT_EQ(row.expected, session.create(foreignCertificate("new", kind)));
            EXPECT_EQ(row.expected == CKR_OK ? Names{"certificate new"} : Names{},
                      namesOf(expectSameAfterRestart(module, session)));
        }
}

// A file that keeps its size is overwritten in place, so an interruption leaves a new beginning and an old end.
TEST(DamagedCard, AttributesThatDoNotDecompressDoNotFreezeTheirStore)
{
    TestModule module;
    fill(module);
    CardFiles files(module);
    files.spoil(kP11Directory, "msroots", 20, 0x55);
    files.insertInto(module);

    const Session session = module.openAsUser();
    EXPECT_EQ(CKR_OK, session.set(session.findOne(CKO_CERTIFICATE, ""), {{CKA_LABEL, "again"}}));
    EXPECT_EQ(1u, namesOf(expectSameAfterRestart(module, session)).count("certificate again"));
}

TEST(ForeignCard, AKeyWithoutAFileIsDescribedByTheCardAndItsCertificate)
{
    TestModule module(withKeys());
    CardFiles files(module);
    for (const char* name : {"cont00", "cont01", "cont02"})
        ASSERT_TRUE(files.wrapper().DeleteFile(kP11Directory, name));
    files.insertInto(module);

    const Session session = module.openAsUser();
    const std::vector<CK_OBJECT_HANDLE> certificates = session.find({{CKA_CLASS, CKO_CERTIFICATE}});
    ASSERT_EQ(3u, certificates.size());
    for (const CK_OBJECT_HANDLE certificate : certificates) {
        const bool isQualified = certificate == certificates.back();
        const Attributes shared = {{CKA_TOKEN, true},
                                   {CKA_ID, session.get(certificate, CKA_ID)},
                                   {CKA_SUBJECT, session.get(certificate, CKA_SUBJECT)},
                                   {CKA_LABEL, session.get(certificate, CKA_CUSTOM_TOKEN_CONTAINER_NAME)}};
        const auto publicKeys = session.find(with(shared, {{CKA_VERIFY, true}, {CKA_ENCRYPT, !isQualified}}));
        const auto privateKeys = session.find(with(shared, {{CKA_PRIVATE, true},
                                                            {CKA_SIGN, true},
                                                            {CKA_DECRYPT, !isQualified},
                                                            {CKA_ALWAYS_AUTHENTICATE, isQualified}}));
        ASSERT_EQ(1u, publicKeys.size());
        ASSERT_EQ(1u, privateKeys.size());
        if (!isQualified) {
            EXPECT_EQ(CKR_OK, TestKey::of(session, publicKeys[0]).checkSigning(session, privateKeys[0]));
        }
    }
}

TEST(ForeignCard, APrivateKeyStaysPrivateWhateverItsFileSays)
{
    TestModule module;
    module.openAsUser().add(with(TestKey::rsa(1).privateKey("k"), {{CKA_PRIVATE, false}}));
    module.restart();
    const Session session = module.open();
    EXPECT_EQ(Names{}, namesOf(session));
    EXPECT_EQ(CKR_OK, session.login());
    EXPECT_EQ(Names{"private k"}, namesOf(session));
}

TEST(ForeignCard, AKeyLinkLeadsAPublicKeyToItsContainer)
{
    TestModule module(withKeys());
    Session session = module.openAsUser();
    const TestKey key = TestKey::of(session, session.findOne(CKO_PUBLIC_KEY, kEcKey));
    const Bytes link =
        session.sign(session.findOne(CKO_PRIVATE_KEY, kEcKey), CKM_ECDSA_SHA256, bytesOf("KeyLink")).bytes;
    CP11Container container;
    container.SetULong(CKA_CONTAINER_TYPE, CKCT_ECDHE_256);
    container.SetBytes(CKA_CONTAINER_KEY_LINK, link.data(), link.size());
    const CSecureBytes file = EncodeFileContent(CP11Container::MergeEncodedContainer(container.Encode(), {}).get());
    CardFiles files(module);
    files.write(kP11Directory, "cont01", Bytes(file.begin(), file.end()));
    files.insertInto(module);

    session = module.openAsUser();
    const Attributes privateKey = {{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_KEY_TYPE, CKK_EC}, {CKA_DECRYPT, true}};
    EXPECT_EQ(CKR_OK, session.destroy(session.find(privateKey).at(0))); // which takes the public key out of it
    session.add(TestKey::newEc().publicKey("stranger"));
    session.add(key.publicKey("linked"));

    module.restart();
    const Names names = namesOf(module.open());
    EXPECT_EQ(1u, names.count("public linked"));
    EXPECT_EQ(0u, names.count("public stranger"));
}

TEST(ForeignCard, SignsThoughItsFileTellsAnotherPublicKey)
{
    for (const Bytes& file : containerFilesInDisguise()) {
        TestModule module(withKeys());
        CardFiles files(module);
        files.write(kP11Directory, "cont00", file);
        files.insertInto(module);
        expectDisguisedKeySigns(module.openAsUser());
    }
}

TEST(ForeignCard, SignsWithAnEcKeyThoughItsFileTellsAnotherPoint)
{
    TestModule module(withKeys());
    const Session first = module.open();
    const TestKey key = TestKey::of(first, first.findOne(CKO_PUBLIC_KEY, kEcKey));
    const Bytes otherPoint = valueIn(TestKey::newEc().publicKey(""), CKA_EC_POINT);
    CardFiles files(module);
    const Bytes publicKey = encodeObject("A2", {{CKA_EC_POINT, otherPoint}});
    files.write(kP11Directory, "cont01", element("30", element("BD", publicKey))); // CKCT_ECDHE_256
    files.insertInto(module);

    const Session session = module.openAsUser();
    ASSERT_EQ(1u, session.find({{CKA_CLASS, CKO_PUBLIC_KEY}, {CKA_EC_POINT, otherPoint}}).size());
    const auto keys = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}, {CKA_KEY_TYPE, CKK_EC}, {CKA_DECRYPT, true}});
    ASSERT_EQ(1u, keys.size());
    EXPECT_EQ(CKR_OK, key.checkSigning(session, keys[0]));
}

TEST(DamagedCard, AnyFirstChangeRepairsTheStaticKeys)
{
    const std::function<CK_RV(const Session&)> changes[] = {
        [](const Session& session) { return session.generateEc("prime256v1").code; },
        [](const Session& session) { return session.create(TestKey::rsa(2).privateKey("new")); },
        [](const Session& session) { return session.create(TestKey::rsa(1).certificate("renewed")); },
        [](const Session& session) { return session.create(dataObject("new", {1})); },
        [](const Session& session) { return session.destroy(session.findOne(CKO_DATA, "old")); },
        [](const Session& session) {
            return session.set(session.findOne(CKO_PRIVATE_KEY, kRsaKey), {{CKA_LABEL, "a longer label"}});
        },
        [](const Session& session) { return session.destroy(session.findOne(CKO_PRIVATE_KEY, kEcKey)); },
        [](const Session& session) { return session.destroy(session.findOne(CKO_CERTIFICATE, kEcKey)); },
    };
    ModuleSetup setup = withKeys();
    {
        TestModule module(setup);
        module.openAsUser().add(dataObject("old", {1}));
        setup.state = module.card().save();
    }
    const size_t keys = setup.state.find("aes.1=") + 6;
    setup.state.replace(keys, 64, std::string(64, 'E'));
    setup.settings = "ExceptionP11=0x20000000"; // the login begins no secure messaging, which would repair the card
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        TestModule module(setup);
        const Session session = module.openAsUser();
        EXPECT_EQ(CKR_OK, change(session));
        expectSameAfterRestart(module, session);
    }
}

TEST(ForeignCard, FilesOfAKeyThatNeedThePinAreReadAfterTheLogin)
{
    const std::function<CK_RV(const Session&)> changes[] = {
        [](const Session& session) {
            return session.set(session.findOne(CKO_PRIVATE_KEY, kRsaKey), {{CKA_LABEL, "again"}});
        },
        [](const Session& session) { return session.create(TestKey::rsa(1).certificate("renewed")); },
        [](const Session& session) {
            CK_RV code = CKR_OK;
            for (const CK_OBJECT_HANDLE object : session.find({{CKA_LABEL, kRsaKey}}))
                code = code != CKR_OK ? code : session.destroy(object);
            return code;
        }};
    TestModule module(withKeys());
    Picture expected;
    for (auto [name, attributes] : pictureOf(module.openAsUser())) {
        if (name == "certificate rsa")
            attributes.replace(attributes.find("\n2=00"), 5, "\n2=01"); // private, as the card has it
        expected.emplace(name, attributes);
    }
    CardFiles files(module);
    for (const auto& [directory, name] : {std::pair{kMscpDirectory, "kxc00"}, {kP11Directory, "cont00"}}) {
        const Bytes content = files.read(directory, name);
        ASSERT_TRUE(files.wrapper().DeleteFile(directory, name));
        files.write(directory, name, content, MD_FILE_USER_READ_WRITE);
    }
    for (const auto& change : changes) {
        files.insertInto(module);
        const Session session = module.openAsUser();
        EXPECT_EQ(expected, pictureOf(session));
        ASSERT_EQ(CKR_OK, session.logout());
        EXPECT_EQ(0u, namesOf(session).count("certificate rsa"));
        ASSERT_EQ(CKR_OK, session.login());
        EXPECT_EQ(CKR_OK, change(session));
        expectSameAfterRestart(module, session);
    }

    // What the login has failed to read must not get lost by a change.
    int unread = 0;
    for (int reading = 1; reading <= 8; ++reading) {
        SCOPED_TRACE(reading);
        files.insertInto(module);
        const Session session = module.open();
        module.card().fault(CardFault::Status, reading, kReadBinary, kNoDiagnosis);
        ASSERT_EQ(CKR_OK, session.login());
        if (pictureOf(session) == expected)
            continue;
        ++unread;
        const CK_OBJECT_HANDLE key = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).at(0);
        EXPECT_EQ(CKR_DEVICE_ERROR, session.create(TestKey::rsa(1).certificate("renewed")));
        EXPECT_EQ(CKR_DEVICE_ERROR, session.set(key, {{CKA_LABEL, "again"}}));
        EXPECT_EQ(CKR_DEVICE_ERROR, session.destroy(key));
        EXPECT_EQ(CKR_OK, session.logout());
        EXPECT_EQ(CKR_OK, session.login());
        EXPECT_EQ(expected, pictureOf(session));
    }
    EXPECT_GT(unread, 0);
}

TEST(DamagedCard, AFileThatWasNotReadOnceIsReadAtTheLogin)
{
    TestModule module(withKeys());
    const Picture expected = pictureOf(module.openAsUser());
    const std::string state = module.card().save();
    CardFiles files(module);
    for (const auto& [directory, name] : {std::pair{kMscpDirectory, "kxc00"}, {kP11Directory, "cont00"}}) {
        SCOPED_TRACE(name);
        CBuffer stored;
        ASSERT_TRUE(files.wrapper().ReadStoredFile(directory, name, &stored));
        const Bytes start(stored.GetData(), stored.GetData() + 50);
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), state));
        module.card().forge = [start, wasRefused = false](const Bytes&, Bytes& answer) mutable {
            const bool isFile = answer.size() > start.size() && std::equal(start.begin(), start.end(), answer.begin());
            if (isFile && !std::exchange(wasRefused, true))
                answer = {0x6F, 0x00};
        };
        const Session session = module.open();
        ASSERT_EQ(CKR_OK, session.login());
        EXPECT_EQ(expected, pictureOf(session));
    }
}
