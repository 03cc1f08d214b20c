// Data objects, and the handles and visibility of all stored objects.

#include "pkcs11/objects/object.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/store/store_helpers.h"

namespace {

const Bytes kSecret = bytesOf("what only the holder may know");

bool hasFile(const TestModule& module, const char* name)
{
    return CardFiles(module).list(kP11Directory).count(name) > 0;
}

} // namespace

TEST(StoredData, IsMadeCopiedChangedAndDestroyed)
{
    TestModule module;
    Session session = module.openAsUser();
    const CK_OBJECT_HANDLE open = session.add(dataObject("open", noise(1000)));
    const CK_OBJECT_HANDLE secret = session.add(dataObject("secret", kSecret, true));
    EXPECT_EQ(CKR_OK, session.copy(secret, {{CKA_LABEL, "copy"}}));
    EXPECT_EQ(CKR_OK, session.set(open, {{CKA_VALUE, "shorter"}}));
    EXPECT_EQ(CKR_OK, session.set(secret, {{CKA_VALUE, noise(500)}}));

    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(kSecret, session.get(session.findOne(CKO_DATA, "copy"), CKA_VALUE));
    EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, "secret")));
    EXPECT_EQ((Names{"data copy", "data open"}), namesOf(expectSameAfterRestart(module, session)));

    WrappedCard stranger(editionProfile(), module.card().save());
    CBuffer content;
    EXPECT_TRUE(stranger.wrapper().ReadFile(kP11Directory, "data00", &content));
    EXPECT_EQ(kScardSecurityViolation,
              stranger.errorOf(stranger.wrapper().ReadFile(kP11Directory, "data02", &content)));
}

TEST(StoredData, SixteenFitAndTheLowestFreeNumberIsTaken)
{
    TestModule module;
    Session session = module.openAsUser();
    for (int number = 0; number < 16; ++number)
        session.add(dataObject(std::to_string(number), {1}, number % 2));
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(dataObject("next", {1})));

    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(dataObject("next", {1})));
    for (const char* label : {"12", "3"})
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, label)));
    session.add(dataObject("next", {1}));
    EXPECT_TRUE(hasFile(module, "data03"));
    EXPECT_FALSE(hasFile(module, "data12"));
}

TEST(StoredData, OnlyFilesNamedDataAndTwoDigitsCount)
{
    TestModule module;
    module.openAsUser().add(dataObject("d", {1}));
    CardFiles files(module);
    for (const char* name : {"data99", "data0c", "data1", "data011", "datax1"})
        files.write(kP11Directory, name, files.read(kP11Directory, "data00"));
    files.insertInto(module);

    const Session session = module.openAsUser();
    const std::vector<CK_OBJECT_HANDLE> found = session.find({{CKA_CLASS, CKO_DATA}});
    ASSERT_EQ(2u, found.size());
    EXPECT_EQ(CKR_OK, session.destroy(found[1]));
    EXPECT_FALSE(hasFile(module, "data99"));
    session.add(dataObject("next", {1}));
    EXPECT_TRUE(hasFile(module, "data01"));
}

TEST(StoredData, OneTooLargeForTheCardChangesNothing)
{
    TestModule module;
    const Session session = module.openAsUser();
    const std::string before = module.card().save();
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(dataObject("large", Bytes(module.tokenInfo().ulFreePublicMemory))));
    EXPECT_EQ(before, module.card().save());
}

TEST(StoredData, AFailedWriteDoesNotBlockTheNext)
{
    TestModule module;
    const Session session = module.openAsUser();
    session.add(dataObject("first", {1}));
    refuseAfter(module.card(), kCreateFile, kUpdateBinary, 6); // past the list of files, within the content
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(dataObject("second", noise(2000))));
    session.add(dataObject("second", noise(2000)));
    EXPECT_FALSE(hasFile(module, "data02"));

    // The file is deleted for its new size, and the card refuses to make it again.
    const CK_OBJECT_HANDLE first = session.findOne(CKO_DATA, "first");
    module.card().fault(CardFault::Status, 1, kCreateFile, kMemoryFailure);
    EXPECT_EQ(CKR_DEVICE_ERROR, session.set(first, {{CKA_VALUE, noise(100)}}));
    EXPECT_EQ(CKR_OK, session.set(first, {{CKA_VALUE, noise(100)}}));
    expectSameAfterRestart(module, session);
}

TEST(StoredData, AnApplicationCannotChooseItsFile)
{
    TestModule module(withKeys());
    const Bytes before = CardFiles(module).read(kP11Directory, "cont00");
    const Session session = module.openAsUser();
    const Attributes file = {{CKA_USER_ID, "cont00"}};
    const CK_OBJECT_HANDLE object = session.add(with(dataObject("d", {1}), file));
    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, session.set(object, file));
    EXPECT_EQ(CKR_OK, session.set(object, {{CKA_VALUE, "changed"}}));
    EXPECT_EQ(CKR_OK, session.destroy(object));
    EXPECT_EQ(before, CardFiles(module).read(kP11Directory, "cont00"));
}

TEST(StoredData, AFileStandsOnlyForItself)
{
    TestModule module(withKeys());
    module.openAsUser().add(dataObject("honest", {1}));
    CardFiles files(module);
    const std::set<std::string> before = files.list(kP11Directory);
    files.write(kP11Directory, "data01", dataFileInDisguise("public", "data00"));
    files.write(kP11Directory, "data02", dataFileInDisguise("secret", "cont00"), MD_FILE_USER_READ_WRITE);
    files.insertInto(module);

    const Session session = module.openAsUser();
    EXPECT_EQ(3u, session.find({{CKA_CLASS, CKO_DATA}}).size());
    EXPECT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(2u, session.find({{CKA_CLASS, CKO_DATA}}).size()) << "the card tells the secret only after a login";
    EXPECT_EQ(CKR_OK, session.login());
    for (const char* label : {"public", "secret"})
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, label)));
    EXPECT_EQ(before, CardFiles(module).list(kP11Directory));
}

TEST(StoredData, ALoginWithoutAPinSeesNoPrivateContent)
{
    TestModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE secret = session.add(dataObject("secret", kSecret, true));
    EXPECT_EQ(CKR_OK, session.logout());

    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
    for (const CK_ATTRIBUTE_TYPE type : {CKA_VALUE, CKA_LABEL, CKA_APPLICATION})
        EXPECT_EQ(Bytes{}, session.get(secret, type));
    EXPECT_EQ(CKR_OK, session.logout());

    EXPECT_EQ(CKR_OK, session.login());
    EXPECT_EQ(kSecret, session.get(secret, CKA_VALUE));
}

TEST(StoredData, AnObjectThatCouldNotBeReadIsNotWrittenOverItsFile)
{
    TestModule module;
    module.openAsUser().add(dataObject("secret", kSecret, true));
    const auto logInAgain = [](const Session& session) {
        session.logout();
        return session.login();
    };
    int unread = 0;
    sweep(module, CardFault::Status, kReadBinary, logInAgain, [&](const Session& session, CK_RV code) {
        EXPECT_EQ(CKR_OK, code);
        const CK_OBJECT_HANDLE secret = session.find({{CKA_CLASS, CKO_DATA}}).at(0);
        if (session.get(secret, CKA_VALUE).empty()) {
            ++unread;
            EXPECT_EQ(CKR_DEVICE_ERROR, session.set(secret, {{CKA_LABEL, "renamed"}}));
        }
        EXPECT_EQ(CKR_OK, logInAgain(session));
        EXPECT_EQ(kSecret, session.get(secret, CKA_VALUE));
    });
    EXPECT_GT(unread, 0);
}

TEST(StoredData, TheLogHoldsNoContentAndNoImportedKey)
{
    const Attributes rsa = TestKey::rsa(1).privateKey("rsa");
    const TestKey ec = TestKey::newEc();
    const CRecordingLog log;
    TestModule module;
    const Session session = module.openAsUser();
    for (const Attributes& object : {dataObject("d", kSecret, true), rsa, ec.privateKey("ec"), ec.publicKey("ec")})
        session.add(object);
    EXPECT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(CKR_OK, session.login());

    const std::string text = log.GetText();
    EXPECT_NE(std::string::npos, text.find("CP11TokenIAS::writeTokenDataObject( )"));
    for (const Bytes& secret :
         {kSecret, valueIn(rsa, CKA_PRIME_1), valueIn(rsa, CKA_PRIVATE_EXPONENT), valueIn(ec.privateKey("ec"))})
        EXPECT_EQ(std::string::npos, text.find(ToHexText(secret.data() + 1, 16)));
}

TEST(StoredObjects, GetTheirHandlesInTheOrderOfTheCardAndKeepThem)
{
    using Handles = std::vector<CK_OBJECT_HANDLE>;
    TestModule module(withKeys());
    Session session = module.openAsUser();
    session.add(foreignCertificate("authority", CertificateKind::Authority));
    session.add(foreignCertificate("root", CertificateKind::Root));
    session.add(dataObject("secret", kSecret, true));
    session.add(dataObject("open", {1}));
    session.add(with(dataObject("hidden", {1}), {{CKA_HIDDEN, true}}));
    EXPECT_EQ(CKR_OK, session.close());

    // Three times certificate, private key and public key; the data; the stores.
    const Handles all = {2, 4, 3, 5, 7, 6, 8, 10, 9, 11, 12, 14, 15};
    const Handles shownToAll = {2, 3, 5, 6, 8, 9, 12, 14, 15};
    session = module.open();
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(shownToAll, session.find());
        EXPECT_EQ(CKR_OK, session.login());
        EXPECT_EQ(all, session.find());
        EXPECT_EQ(kSecret, session.get(11, CKA_VALUE));
        EXPECT_EQ(CKR_OK, session.logout());
    }
    EXPECT_EQ(Handles{1}, session.find({{CKA_CLASS, CKO_HW_FEATURE}}));
    EXPECT_EQ(14u, session.findOne(CKO_CERTIFICATE, "root"));
}

TEST(StoredObjects, CanBeDestroyedAgainWhenAnAnswerOfTheCardWasLost)
{
    TestModule module(withKeys());
    {
        const Session session = module.openAsUser();
        session.add(dataObject("note", {1}));
        session.add(foreignCertificate("root", CertificateKind::Root));
    }
    const std::string state = module.card().save();
    const std::pair<CK_OBJECT_CLASS, const char*> objects[] = {{CKO_DATA, "note"},
                                                               {CKO_CERTIFICATE, "root"},
                                                               {CKO_CERTIFICATE, kRsaKey},
                                                               {CKO_PRIVATE_KEY, kRsaKey},
                                                               {CKO_PUBLIC_KEY, kRsaKey}};
    for (const auto& [objectClass, label] : objects) {
        SCOPED_TRACE(testing::Message() << label << ", class " << objectClass);
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), state));
        const Attributes wanted = {{CKA_CLASS, objectClass}, {CKA_LABEL, label}};
        const auto destroy = [&](const Session& session) {
            CK_RV code = CKR_OK;
            for (const CK_OBJECT_HANDLE object : session.find(wanted))
                code = session.destroy(object);
            return code;
        };
        sweep(module, CardFault::Lost, kUpdateBinary, destroy, [&](const Session& session, CK_RV) {
            EXPECT_EQ(CKR_OK, destroy(session));
            EXPECT_EQ(0u, session.find(wanted).size());
        });
    }
}
