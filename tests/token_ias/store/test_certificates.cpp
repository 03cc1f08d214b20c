// Certificates in containers and in the three stores.

#include "tests/crypto/test_certificate.h"
#include "tests/token_ias/store/store_helpers.h"
#include "token/containers/key_container.h"
#include "token_ias/containers/certificate_rules.h"

namespace {

// Has neither label nor subject nor issuer, so whatever else the object shows must come from the
// value or from its key.
Attributes bareCertificate(const Bytes& value)
{
    return {{CKA_CLASS, CKO_CERTIFICATE}, {CKA_TOKEN, true}, {CKA_CERTIFICATE_TYPE, CKC_X_509}, {CKA_VALUE, value}};
}

} // namespace

// Certificates without a key on the card are sorted into one file for each kind. The user's
// certificate gets in only because it says category 3, that of other entities;
// OneOfAUserNeedsItsKey shows the refusal without it.
TEST(StoredCertificates, GoToTheStoreOfTheirKindAndLeaveItAgain)
{
    const struct
    {
        const char* file;
        Attributes certificate;
        CK_ULONG category;
    } rows[] = {
        {"msroots", foreignCertificate("c", CertificateKind::Root), 2},
        {"msca", foreignCertificate("c", CertificateKind::Authority), 2},
        {"mscli", with(foreignCertificate("c", CertificateKind::User), {{CKA_CERTIFICATE_CATEGORY, 3}}), 3},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.file);
        TestModule module;
        Session session = module.openAsUser();
        const CK_OBJECT_HANDLE certificate = session.add(row.certificate);
        EXPECT_EQ(memoryOf(row.category), session.get(certificate, CKA_CERTIFICATE_CATEGORY));
        EXPECT_EQ(CKR_OK, session.set(certificate, {{CKA_LABEL, "changed"}}));
        // The attributes lie in a file of their own, named like the store but in the other
        // directory. It must go with the last certificate, as the check after the destruction
        // shows.
        EXPECT_EQ(std::set<std::string>{row.file}, CardFiles(module).list(kP11Directory));

        session = expectSameAfterRestart(module, session);
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, "changed")));
        EXPECT_EQ(Names{}, namesOf(expectSameAfterRestart(module, session)));
        EXPECT_TRUE(CardFiles(module).list(kP11Directory).empty());
        EXPECT_FALSE(CardFiles(module).read(kMscpDirectory, row.file).empty()) << "an empty store stays";
    }
}

// None of the four attempts may leave a trace. The second value is an empty DER sequence and no
// certificate, hence the different code. The last one does have its key on the card, but names a
// container that doesn't exist, and the module must not fall back on the matching one.
TEST(StoredCertificates, OneOfAUserNeedsItsKey)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const Picture before = pictureOf(session);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(foreignCertificate("c", CertificateKind::User)));
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, session.create(bareCertificate({0x30, 0x00})));
    EXPECT_EQ(CKR_DEVICE_ERROR, session.copy(session.findOne(CKO_CERTIFICATE, kRsaKey), {{CKA_LABEL, "copy"}}));
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(with(TestKey::rsa(1).certificate("c"),
                                                    {{CKA_CUSTOM_TOKEN_CONTAINER_NAME, "no such container"}})));
    EXPECT_EQ(before, pictureOf(session));
}

TEST(StoredCertificates, OneThatIsStoredTwiceStaysOneWithItsAttributes)
{
    const Attributes root = bareCertificate(valueIn(foreignCertificate("root", CertificateKind::Root)));
    TestModule module;
    const Session session = module.openAsUser();
    // With another certificate in the same store, the module has to find the right one by its
    // content.
    session.add(foreignCertificate("other", CertificateKind::Root));
    const CK_OBJECT_HANDLE first = session.add(root);
    const Picture before = pictureOf(session);
    EXPECT_FALSE(session.get(first, CKA_ISSUER).empty());

    EXPECT_EQ(first, session.add(root));
    EXPECT_EQ(before, pictureOf(session));
    // Storing the same value with a label renames the existing object: the handle stays, and the
    // store still holds two certificates after a restart.
    EXPECT_EQ(first, session.add(with(root, {{CKA_LABEL, "named"}})));
    EXPECT_EQ((Names{"certificate named", "certificate other"}), namesOf(expectSameAfterRestart(module, session)));
}

TEST(StoredCertificates, OneThatAnotherProgramHasStoredGetsAHandle)
{
    const Attributes root = foreignCertificate("root", CertificateKind::Root);
    TestModule module;
    const Session session = module.openAsUser();
    // The other program writes after this session was opened, so the session has no object yet for
    // the certificate that it is about to add.
    module.openAsUser(module.plugOtherProgram()).add(root);
    EXPECT_EQ(valueIn(root), session.get(session.add(root), CKA_VALUE));
    expectSameAfterRestart(module, session);
}

TEST(StoredCertificates, ANewOneReplacesThatOfItsKeyAndTakesTheKeysLabel)
{
    const Bytes renewed = valueIn(TestKey::rsa(1).certificate("renewed"));
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE old = session.findOne(CKO_CERTIFICATE, kRsaKey);
    // The value comes without a label, yet the new object is found under the key's label below. It
    // has a new handle, since the old certificate's object is gone.
    const CK_OBJECT_HANDLE certificate = session.add(bareCertificate(renewed));
    EXPECT_NE(old, certificate);
    EXPECT_EQ(certificate, session.findOne(CKO_CERTIFICATE, kRsaKey));
    // The digits in the file's name are the container's index, so the new certificate lies in the
    // place of the old one, in container 0.
    EXPECT_EQ(renewed, CardFiles(module).read(kMscpDirectory, "kxc00"));
    expectSameAfterRestart(module, session);
}

// With the private key's object destroyed, removing the old certificate could look like the end of
// the container. If the module then freed it, two keys would be counted instead of three.
TEST(StoredCertificates, ReplacingTheLastVisibleMemberKeepsTheContainer)
{
    TestModule module(withKeys());
    const Session session = module.openAsUser();
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, kRsaKey)));
    session.add(TestKey::rsa(1).certificate("renewed"));
    EXPECT_TRUE(session.find({{CKA_CLASS, CKO_CERTIFICATE}, {CKA_LABEL, kRsaKey}}).empty());
    EXPECT_EQ(3u, CardFiles(module).countKeys());
}

// Runs the replacement with refusals of each of the four kinds of command. A refused command need
// not fail the replacement, so success is accepted too; then the only demand is that a restart
// shows the same objects. After a failure the old certificate must have kept its handle and
// everything else its look.
TEST(StoredCertificates, AReplacementThatTheCardRefusesAnywhereKeepsTheOldOne)
{
    const Attributes renewed = TestKey::rsa(1).certificate("a longer name than the old one");
    int failures = 0;
    for (const uint8_t instruction : {kCreateFile, kUpdateBinary, kDeleteFile, kGetData}) {
        SCOPED_TRACE(static_cast<int>(instruction));
        TestModule module(withKeys());
        const Picture before = pictureOf(module.openAsUser());
        CK_OBJECT_HANDLE old = CK_INVALID_HANDLE;
        const auto replace = [&](const Session& session) {
            // Looked up within the operation, so that the handle belongs to the very run that the
            // check below judges.
            old = session.findOne(CKO_CERTIFICATE, kRsaKey);
            return session.create(renewed);
        };
        sweep(module, CardFault::Status, instruction, replace, [&](const Session& session, CK_RV code) {
            if (code != CKR_OK) {
                ++failures;
                EXPECT_EQ(CKR_DEVICE_ERROR, code);
                EXPECT_EQ(old, session.findOne(CKO_CERTIFICATE, kRsaKey));
                EXPECT_EQ(before, pictureOf(session));
            }
            expectSameAfterRestart(module, session);
        });
    }
    // Guards against a test that passes because no fault ever hit the replacement.
    EXPECT_GT(failures, 0);
}

TEST(StoredCertificates, AReplacementThatTheCardRefusesAgainAndAgainKeepsTheOldOne)
{
    int failures = 0;
    for (const uint8_t instruction : {kCreateFile, kUpdateBinary, kDeleteFile}) {
        SCOPED_TRACE(static_cast<int>(instruction));
        TestModule module(withKeys());
        // Here the refusals go on, so the old certificate has to survive even when a command meant
        // to restore it is refused as well. The helper returns how often the replacement failed.
        failures += expectOldCertificateOutlivesRefusals(module, editionProfile(), kRsaKey, instruction);
    }
    EXPECT_GT(failures, 0);
}

// Each row withdraws the user's right to change one thing that a replacement has to write. The
// module must then refuse without having changed anything, for what it had written by then it
// might not be able to take back.
TEST(StoredCertificates, AReplacementThatNeedsThePukKeepsTheOldOne)
{
    const auto removeAttributes = [](CardFiles& files) {
        for (const std::string& name : files.list(kP11Directory))
            EXPECT_TRUE(files.wrapper().DeleteFile(kP11Directory, name.c_str()));
    };
    const struct
    {
        const char* what;
        std::function<void(CardFiles&)> prepare;
    } rows[] = {
        {"the attributes", [](CardFiles& files) { files.leaveToPuk(kP11Directory, "cont00"); }},
        {"attributes that are missing",
         [&](CardFiles& files) {
             // The attributes go first, while the user's PIN still suffices to delete them. The
             // replacement then has to create their file in a directory that no longer permits it.
             removeAttributes(files);
             files.leaveToPuk(kP11Directory);
         }},
        {"the directory of the attributes",
         [&](CardFiles& files) {
             // Files first, then their directory, and only then the rules of the master file,
             // which would stop the deletion. The replacement needs the directory again and can't
             // create it.
             removeAttributes(files);
             EXPECT_TRUE(files.wrapper().DeleteDirectory(kP11Directory));
             files.leaveToPuk("");
         }},
        {"the certificate", [](CardFiles& files) { files.leaveToPuk(kMscpDirectory, "kxc00"); }},
        {"the directory of the certificate", [](CardFiles& files) { files.leaveToPuk(kMscpDirectory); }},
        {"the directory of a certificate that has the name for the other kind of key",
         [](CardFiles& files) {
             // Moves the certificate to the other name; the copy is written before its source is
             // deleted. The rules of the directory change last, as they would refuse both steps.
             files.write(kMscpDirectory, "ksc00", files.read(kMscpDirectory, "kxc00"));
             EXPECT_TRUE(files.wrapper().DeleteFile(kMscpDirectory, "kxc00"));
             files.leaveToPuk(kMscpDirectory);
         }},
        {"the container map", [](CardFiles& files) { files.leaveToPuk(kMscpDirectory, kContainerMapFile); }},
        {"the change counters", [](CardFiles& files) { files.leaveToPuk("", "cardcf"); }},
    };
    // A certificate for logon also makes its container the default, so the replacement touches the
    // container map besides the certificate and its attributes.
    const Attributes renewed = TestKey::rsa(1).certificate("renewed", CertificateKind::Logon);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(withKeys());
        CardFiles files(module);
        row.prepare(files);
        files.insertInto(module);
        const Session session = module.openAsUser();
        const Picture before = pictureOf(session);
        const std::vector<CK_OBJECT_HANDLE> handles = session.find();
        // Read from the copy, which the module's attempts don't reach, so these are the flags from
        // before them.
        const Bytes flags = files.containerFlags();
        // The second attempt shows that the first left nothing behind, on the card or in the
        // module's memory, that would let it pass or change the objects.
        for (int attempt = 0; attempt < 2; ++attempt) {
            EXPECT_EQ(CKR_DEVICE_ERROR, session.create(renewed));
            EXPECT_EQ(before, pictureOf(session));
            EXPECT_EQ(handles, session.find());
        }
        EXPECT_EQ(flags, CardFiles(module).containerFlags());
        expectSameAfterRestart(module, session);
    }
}

// Builds what an interruption between the two writes leaves: the attributes of the new certificate
// beside the value of the old one. The module must notice that they don't belong together and show
// the old certificate with its own fields.
TEST(StoredCertificates, OneWhoseReplacementWasInterruptedIsNotTakenForTheNewOne)
{
    TestModule module(withKeys());
    const Session first = module.openAsUser();
    const CK_OBJECT_HANDLE old = first.findOne(CKO_CERTIFICATE, kRsaKey);
    const Attributes fields = ownFieldsOf(first, old);
    const CK_OBJECT_HANDLE renewed = first.add(TestKey::rsa(1).certificate("renewed"));
    // Dates that the old certificate doesn't have, so that attributes wrongly applied to it would
    // make the search for its fields fail.
    ASSERT_EQ(CKR_OK, first.set(renewed, {{CKA_START_DATE, "20300101"}, {CKA_END_DATE, "20330101"}}));
    CardFiles files(module); // its attributes are written before the certificate
    files.write(kMscpDirectory, "kxc00", valueIn(fields));
    files.insertInto(module);
    EXPECT_EQ(1u, module.open().find(fields).size());
}

TEST(StoredCertificates, AReplacementWithoutRoomLeavesTheOldOne)
{
    const Attributes renewed = TestKey::rsa(1).certificate("renewed");
    int refusals = 0;
    // Steps of 40 bytes let the memory run out at different points of the replacement. Each time
    // it must either succeed or be refused with nothing changed.
    for (const uint64_t left : {0, 40, 80, 120, 160, 200, 240, 280, 320, 360, 400}) {
        SCOPED_TRACE(left);
        TestModule module(withKeys());
        CardFiles files(module);
        uint64_t free = 0;
        // The file exists before the free memory is measured, so its own entry is already paid
        // for. With 5000 bytes free and 120 to be left, it then gets a content of 4880 bytes.
        ASSERT_TRUE(files.wrapper().CreateFile(kMscpDirectory, "ballast", 1, MD_FILE_EVERYONE_READ_USER_WRITE));
        ASSERT_TRUE(files.wrapper().GetFreeMemory(&free));
        files.write(kMscpDirectory, "ballast", Bytes(free - left));
        files.insertInto(module);

        const Session session = module.openAsUser();
        const Picture before = pictureOf(session);
        if (const CK_RV code = session.create(renewed); code != CKR_OK) {
            ++refusals;
            EXPECT_EQ(CKR_DEVICE_MEMORY, code);
            EXPECT_EQ(before, pictureOf(session));
        }
        expectSameAfterRestart(module, session);
    }
    EXPECT_GT(refusals, 0);
}

TEST(StoredCertificates, OfTwoContainersWithItsKeyTheFreeOneOrTheNamedOneTakesIt)
{
    const TestKey key = TestKey::rsa(1);
    TestModule module(withKeys());
    {
        CardFiles files(module); // containers that are made within one second have the same name
        Bytes map = files.read(kMscpDirectory, kContainerMapFile);
        // The map begins with the name of container 0, so this changes its first character and
        // makes the name differ from that of the container created next.
        map[0] = 'X';
        files.write(kMscpDirectory, kContainerMapFile, map);
        files.insertInto(module);
    }
    const Session session = module.openAsUser();
    session.add(key.privateKey("second"));
    session.add(key.certificate("second"));
    // Containers 0 and 3 hold the same key. The first already has a certificate, so the new one
    // goes to container 3 without being told.
    EXPECT_EQ(valueIn(key.certificate("second")), CardFiles(module).read(kMscpDirectory, "kxc03"));

    const Bytes name = session.get(session.findOne(CKO_PRIVATE_KEY, "second"), CKA_CUSTOM_TOKEN_CONTAINER_NAME);
    // Now both containers are taken and only the name decides: container 3 gets the new
    // certificate, and container 0 keeps its own.
    session.add(with(key.certificate("named"), {{CKA_CUSTOM_TOKEN_CONTAINER_NAME, name}}));
    EXPECT_EQ(valueIn(key.certificate("named")), CardFiles(module).read(kMscpDirectory, "kxc03"));
    EXPECT_EQ(valueIn(key.certificate(kRsaKey)), CardFiles(module).read(kMscpDirectory, "kxc00"));
}

TEST(StoredCertificates, OneForLogonMakesItsContainerTheFirst)
{
    const TestKey key = TestKey::rsa(2);
    TestModule module(withKeys());
    Session session = module.openAsUser();
    session.add(key.privateKey("logon"));
    session.add(key.certificate("logon", CertificateKind::Logon));
    // One byte for each container: 1 marks it as valid and 2 as the default, so 3 is both. Only
    // the new container, the fourth, may have the 2.
    EXPECT_EQ((Bytes{1, 1, 1, 3}), CardFiles(module).containerFlags());

    session = expectSameAfterRestart(module, session);
    // After a restart the default container comes first, so the first certificate found is the one
    // for logon.
    EXPECT_EQ(bytesOf("logon"), session.get(session.find({{CKA_CLASS, CKO_CERTIFICATE}}).at(0), CKA_LABEL));
}

TEST(StoredCertificates, HaveTheirKeysIdentifierAtOnceUnlessTheyBringOne)
{
    const TestKey key = TestKey::rsa(1);
    TestModule module;
    Session session = module.openAsUser();
    session.add(with(key.privateKey("k"), {{CKA_ID, "key's"}}));
    EXPECT_EQ(bytesOf("key's"), session.get(session.add(key.certificate("k")), CKA_ID));
    session = expectSameAfterRestart(module, session);
    // The same certificate again, now with an identifier: it replaces the one taken from the key,
    // and a restart must not bring the key's back.
    EXPECT_EQ(bytesOf("own"), session.get(session.add(with(key.certificate("k"), {{CKA_ID, "own"}})), CKA_ID));
    expectSameAfterRestart(module, session);
}

// Here the certificates are on the card before their keys get an identifier, so the module has to
// pass on a later change too.
TEST(StoredCertificates, TakeTheirKeysIdentifierUnlessTheyHaveOneOfTheirOwn)
{
    TestModule module(withKeys());
    Session session = module.openAsUser();
    for (const char* label : {kRsaKey, kEcKey, kQualifiedKey})
        EXPECT_EQ(CKR_OK, session.set(session.findOne(CKO_PRIVATE_KEY, label), {{CKA_ID, label}}));
    EXPECT_EQ(CKR_OK, session.set(session.findOne(CKO_CERTIFICATE, kQualifiedKey), {{CKA_ID, "own"}}));

    module.restart();
    // Opened without login, so the certificates must show the right identifiers before the user's
    // PIN is given.
    session = module.open();
    for (const auto& [label, id] : {std::pair{kRsaKey, kRsaKey}, {kEcKey, kEcKey}})
        EXPECT_EQ(bytesOf(id), session.get(session.findOne(CKO_CERTIFICATE, label), CKA_ID));
    EXPECT_EQ(bytesOf("own"), session.get(session.findOne(CKO_CERTIFICATE, kQualifiedKey), CKA_ID));
}

TEST(StoredCertificates, OneUnderTheNameForTheOtherKindOfKeyIsShownAndDestroyed)
{
    TestModule module(withKeys());
    CardFiles files(module);
    // Both names belong to container 0 and differ in the kind of key. The certificate is copied to
    // the second name before the first is deleted.
    files.write(kMscpDirectory, "ksc00", files.read(kMscpDirectory, "kxc00"));
    ASSERT_TRUE(files.wrapper().DeleteFile(kMscpDirectory, "kxc00"));
    files.insertInto(module);

    const Session session = module.openAsUser();
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, kRsaKey)));
    // Destroying the object must delete the file under the name it really has, not under the usual
    // one.
    EXPECT_EQ(0u, CardFiles(module).list(kMscpDirectory).count("ksc00"));
}

// Both certificates belong in the same store, which has to grow for the second one while only
// about 400 bytes are free. The failure must not cost the certificate that is already there.
TEST(StoredCertificates, OnAFullCardTheOldStoreSurvives)
{
    TestModule module;
    const Session session = module.openAsUser();
    session.add(foreignCertificate("first", CertificateKind::Authority));
    CardFiles files(module);
    uint64_t freeBytes = 0;
    ASSERT_TRUE(files.wrapper().GetFreeMemory(&freeBytes));
    ASSERT_TRUE(
        files.wrapper().CreateFile(kMscpDirectory, "filler", freeBytes - 400, MD_FILE_EVERYONE_READ_USER_WRITE));
    files.insertInto(module);

    const Session later = module.openAsUser();
    EXPECT_EQ(CKR_GENERAL_ERROR, later.create(foreignCertificate("second", CertificateKind::Authority)));
    EXPECT_EQ(Names{"certificate first"}, namesOf(expectSameAfterRestart(module, later)));
}

TEST(SealCertificate, NeedsComplianceAndTheTypeOfASeal)
{
    const std::string statements = "1.3.6.1.5.5.7.1.3=DER:";
    // The lengths before the statements have to fit what follows: compliance takes 10 bytes and
    // type 21 with its last byte, so both need 31, or 1F, and type alone needs 21, or 15.
    const std::string compliance = "30080606"
                                   "04008E460101";
    // Lacks its last byte, which each row adds: 02 for a seal, 01 for another type. A seal without
    // the compliance statement doesn't count, nor does a value that holds no certificate.
    const std::string type = "30130606"
                             "04008E460106"
                             "30090607"
                             "04008E460106";
    const COpenssl openssl;
    const struct
    {
        Bytes value;
        bool isSeal;
    } rows[] = {
        {MakeCertificate(openssl, statements + "301F" + compliance + type + "02"), true},
        {MakeCertificate(openssl, statements + "301F" + compliance + type + "01"), false},
        {MakeCertificate(openssl, statements + "3015" + type + "02"), false},
        {{0x30, 0x00}, false},
        {{}, false},
    };
    for (const auto& row : rows) {
        CP11X509Certificate certificate;
        certificate.SetBytes(CKA_VALUE, row.value.data(), row.value.size());
        // The row is a reference into the array, so the difference is its index and tells which
        // case failed.
        EXPECT_EQ(row.isSeal, isSealCertificate(certificate)) << &row - rows;
    }
}
