// Data objects, and the order in which sessions find all objects.

#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/store/store_helpers.h"
#include "token/vendor/hw_feature_object.h"

TEST(EidData, IsMadeChangedAndDestroyed)
{
    EidModule module;
    Session session = module.openAsUser();
    session.add(dataObject("open", noise(700)));
    // The third argument makes the object private, and the access of its file follows: data00
    // stays public while data01 becomes private.
    session.add(dataObject("secret", {1, 2, 3}, true));
    EXPECT_EQ(BK_MD_ACCESS_PUBLIC, fileOf(module, kVendor, "data00").access);
    EXPECT_EQ(BK_MD_ACCESS_PRIVATE, fileOf(module, kVendor, "data01").access);
    session = expectSameAfterRestart(module, session);

    ASSERT_EQ(CKR_OK, session.set(session.findOne(CKO_DATA, "secret"), {{CKA_VALUE, noise(300)}}));
    // The copy is made after the change, so it must carry the 300 new bytes and not {1, 2, 3}.
    // With data00 and data01 still in use, it goes to data02.
    ASSERT_EQ(CKR_OK, session.copy(session.findOne(CKO_DATA, "secret"), {{CKA_LABEL, "copy"}}));
    ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, "open")));
    EXPECT_EQ((Names{"data01", "data02"}), filesIn(module, kVendor));
    // Destroying "open" has freed the number 0, and a new object takes a freed number before a
    // higher one, so data00 is back beside data01 and data02.
    session.add(dataObject("next", {4}));
    EXPECT_EQ((Names{"data00", "data01", "data02"}), filesIn(module, kVendor));
    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(noise(300), session.get(session.findOne(CKO_DATA, "copy"), CKA_VALUE));
}

TEST(EidData, CanBeDestroyedAgainWhenTheCardsAnswerWasLost)
{
    EidModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE object = session.add(dataObject("d", {1}));
    module.card().fault(CardFault::Lost, 2, kInsDeleteFile); // after the one for a copy
    // The card has carried out the command and just its answer is lost: the caller gets an error
    // although the file is already gone.
    EXPECT_EQ(CKR_DEVICE_ERROR, session.destroy(object));
    EXPECT_EQ(Names{}, filesIn(module, kVendor));
    // The failed call has kept the object and its handle. A file that is no longer there must not
    // make the second attempt fail.
    EXPECT_EQ(CKR_OK, session.destroy(object));
}

TEST(EidData, IsDestroyedAlsoWhenTheCardTakesItsCopyForOneThatNobodyMayDelete)
{
    EidModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE object = session.add(dataObject("note", {1}));
    // The first delete command is the one for the copy. Its refusal must not end the operation:
    // the file itself still has to go, and no copy may stay in the directory.
    module.card().fault(CardFault::Status, 1, kInsDeleteFile, 0x6985);
    EXPECT_EQ(CKR_OK, session.destroy(object));
    EXPECT_EQ(Names{}, filesIn(module, kVendor));
}

TEST(EidData, ThatIsPrivateIsShownOnlyAfterTheCardHasSeenThePin)
{
    EidModule module;
    module.openAsUser().add(dataObject("secret", {1}, true));
    module.restart();
    const Session session = module.open();
    EXPECT_EQ(Names{}, namesOf(session));
    ASSERT_EQ(CKR_OK, session.login());
    const CK_OBJECT_HANDLE object = session.findOne(CKO_DATA, "secret");

    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(Names{}, namesOf(session));
    // This login succeeds and still shows nothing private, in contrast to the login with the
    // default user type.
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_EMULATE_USER, "1"));
    EXPECT_EQ(Names{}, namesOf(session));
    ASSERT_EQ(CKR_OK, session.logout());
    ASSERT_EQ(CKR_OK, session.login());
    // The handle was found before both logouts and must still stand for the same object once the
    // user is logged in again.
    EXPECT_EQ(Bytes{1}, session.get(object, CKA_VALUE));
}

TEST(EidData, HasSixtyFourNumbersAndKnowsFilesBeyondThem)
{
    EidModule module;
    module.openAsUser().add(dataObject("d", {1}));
    // The files put on the card below borrow the content of a real data file, so that their names
    // alone decide whether they count as objects.
    const Bytes content = contentOf(module, kVendor, "data00");
    EidFiles& files = module.card().inside().files();
    // The numbers 1 to 62 join data00, which makes 63 files and leaves 63 as the one free number
    // below 64.
    for (int number = 1; number < 63; ++number)
        files.put(kVendor, (number < 10 ? "data0" : "data") + std::to_string(number), content);
    // Of these four names data99 alone becomes an object, hence 63 + 1 = 64 below. The others have
    // one digit, three digits or another beginning.
    for (const char* name : {"data99", "data7", "datum1", "data100"})
        files.put(kVendor, name, content);
    module.restart();

    const Session session = module.openAsUser();
    const auto objects = session.find();
    ASSERT_EQ(64u, objects.size());
    session.add(dataObject("last", {1}));
    EXPECT_EQ(1u, filesIn(module, kVendor).count("data63"));
    // The object of data99 stands last in the search. It can be destroyed like the others,
    // although new objects get no number that high.
    EXPECT_EQ(CKR_OK, session.destroy(objects.back()));
    EXPECT_EQ(0u, filesIn(module, kVendor).count("data99"));
    // With data99 gone, data00 to data63 are all in use, so creation must fail rather than go on
    // to a higher number.
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(dataObject("one too many", {1})));
}

TEST(EidData, MustFitTheFreeMemoryBeforeItIsCompressed)
{
    EidSetup setup;
    setup.profile.memory = 2;
    EidModule module(setup);
    const Session session = module.openAsUser();
    // A value of zeros compresses well. If the compressed length were what counts, the value that
    // is one byte too long would pass below.
    const CK_OBJECT_HANDLE probe = session.add(dataObject("d", Bytes(1000)));
    // What the file holds besides the value. The later objects have the same label, so that this
    // figure holds for them too.
    const size_t overhead = fileOf(module, kVendor, "data00").plainLength - 1000;
    ASSERT_EQ(CKR_OK, session.destroy(probe));
    // Read after the probe is destroyed, because its file would otherwise reduce the free memory.
    const size_t largest = module.tokenInfo().ulFreePublicMemory - overhead;
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(dataObject("d", Bytes(largest + 1))));
    EXPECT_EQ(Names{}, filesIn(module, kVendor));
    EXPECT_EQ(CKR_OK, session.create(dataObject("d", Bytes(largest))));
}

TEST(EidData, CannotBePointedAtAnotherFile)
{
    constexpr CK_ATTRIBUTE_TYPE kFileName = CKA_USER_ID;
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const Bytes before = fileOf(module, kVendor, "cont00").stored;
    // Creation accepts the attribute without an error, but the object must still get a file of its
    // own. The destruction below shows it: cont00 stays, byte for byte.
    const CK_OBJECT_HANDLE object = session.add(with(dataObject("d", {1}), {{kFileName, "cont00"}}));
    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, session.set(object, {{kFileName, "cont00"}}));
    EXPECT_EQ(CKR_OK, session.destroy(object));
    EXPECT_EQ(Names{"cont00"}, filesIn(module, kVendor));
    EXPECT_EQ(before, fileOf(module, kVendor, "cont00").stored);
}

TEST(EidData, StandsOnlyForItsOwnFile)
{
    EidModule module(withKey());
    module.openAsUser().add(dataObject("honest", {1}));
    const Names before = filesIn(module, kVendor);
    EidFiles& files = module.card().inside().files();
    // Both files are made with the name of another one, data00 and cont00. Destroying their
    // objects must remove data01 and data02 themselves, which the last comparison with the earlier
    // names proves.
    files.put(kVendor, "data01", dataFileInDisguise("public", "data00"));
    files.put(kVendor, "data02", dataFileInDisguise("secret", "cont00"));
    fileOf(module, kVendor, "data02").access = BK_MD_ACCESS_PRIVATE;
    module.restart();

    const Session session = module.openAsUser();
    // The three are "honest", "public" and "secret". The private access set above takes "secret"
    // away after the logout and leaves two.
    EXPECT_EQ(3u, session.find({{CKA_CLASS, CKO_DATA}}).size());
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(2u, session.find({{CKA_CLASS, CKO_DATA}}).size()) << "the card tells the secret only after a login";
    ASSERT_EQ(CKR_OK, session.login());
    for (const char* label : {"public", "secret"})
        EXPECT_EQ(CKR_OK, session.destroy(session.findOne(CKO_DATA, label)));
    EXPECT_EQ(before, filesIn(module, kVendor));
}

TEST(EidData, WhoseFileInformationFailsIsReadWithTheRefresh)
{
    constexpr uint8_t kInsDescribe = 0xAA;
    EidModule module;
    module.openAsUser().add(dataObject("d", {1}));
    module.restart();
    module.card().fault(CardFault::Status, 2, kInsDescribe, kNoDiagnosis); // the first lists the directory
    const TraceLog log;
    EXPECT_EQ(Names{"data d"}, namesOf(module.open()));
    // Without this line the test would also pass if the fault had struck another command.
    EXPECT_NE(std::string::npos, log.text().find("BKMD_ReadFileInfo (data00) function call failed."));
}

TEST(EidObjects, LeaveNoPrivateValueInTheLog)
{
    const Bytes secret = noise(48);
    const Attributes key = smallKey(1).privateKey("k");
    EidModule module;
    const TraceLog log;
    const Session session = module.openAsUser();
    session.add(dataObject("secret", secret, true));
    session.add(key);
    ASSERT_EQ(CKR_OK, session.logout());
    // Logging in again makes the token show its private objects anew, and the search below passes
    // the secret in as a template. The log covers these paths as well as the writing.
    ASSERT_EQ(CKR_OK, session.login());
    ASSERT_EQ(1u, session.find({{CKA_VALUE, secret}}).size());

    std::string digits = log.text();
    // Proves that the log was being written at all; an empty one would pass the search for
    // secrets.
    EXPECT_NE(std::string::npos, digits.find("CP11Token_eiD::writeDataObject("));
    // A dump may put blanks between bytes and use small letters: "0a 1b" becomes "0A1B", the form
    // that is searched for.
    digits.erase(std::remove(digits.begin(), digits.end(), ' '), digits.end());
    std::transform(digits.begin(), digits.end(), digits.begin(), toupper);
    // The runs cover bytes 0 to 5, 6 to 11 and 12 to 17. In lines of 16 bytes, two breaks at most
    // fall among these 18 bytes, so at least one run stays whole.
    for (const Bytes& value : {secret, valueIn(key, CKA_PRIME_1), valueIn(key, CKA_PRIVATE_EXPONENT)})
        for (size_t offset : {0, 6, 12}) // one of these runs stands within a line of any dump
            EXPECT_EQ(std::string::npos, digits.find(ToHexText(value.data() + offset, 6)));
}

TEST(EidObjects, AreFoundInTheOrderOfTheStore)
{
    EidModule module;
    Session session = module.openAsUser();
    const CK_OBJECT_HANDLE own = session.add(with(dataObject("session", {1}), {{CKA_TOKEN, false}}));
    const CK_OBJECT_HANDLE root = session.add(foreignCertificate("root", CertificateKind::Root));
    const CK_OBJECT_HANDLE data = session.add(dataObject("d", {1}));
    const CK_OBJECT_HANDLE privateKey = session.add(smallKey(1).privateKey("k"));
    const CK_OBJECT_HANDLE publicKey = session.add(smallKey(1).publicKey("k"));
    const CK_OBJECT_HANDLE certificate = session.add(smallKey(1).certificate("k"));
    // The order follows the kind of object and not the time of creation: the session object was
    // made first and comes last.
    EXPECT_EQ((std::vector{certificate, privateKey, publicKey, data, root, own}), session.find());

    ASSERT_EQ(CKR_OK, session.close());
    session = module.openAsUser();
    // A new first session numbers the objects afresh in the order of the search. The session
    // object has gone with its session, which leaves five, and handle 1 belongs to the hardware
    // feature, which a search without a class leaves out.
    EXPECT_EQ((std::vector<CK_OBJECT_HANDLE>{2, 3, 4, 5, 6}), session.find());
    EXPECT_EQ(std::vector<CK_OBJECT_HANDLE>{1}, session.find({{CKA_CLASS, CKO_HW_FEATURE}}));
    // One of the eight places for keys of 1024 bits is taken by the key added above, hence 8 and
    // 7.
    EXPECT_EQ((std::vector<CK_ULONG>{8, 7}), session.getNumbers(1, CKA_CP11_KEYMEMINFO_RSA1024));
    EXPECT_EQ(CKR_OK, session.set(1, {{CKA_CP11_DEFRAG_USERCERT, true}}));
    EXPECT_EQ(CKR_ATTRIBUTE_READ_ONLY, session.set(1, {{CKA_CP11_KEYMEMINFO_RSA2048, Bytes(16)}}));
}

TEST(EidObjects, RaiseTheCardsCountersOnce)
{
    EidModule module;
    const Session session = module.openAsUser();
    Bytes before = contentOf(module, "", "cardcf");
    // Compares one byte of each counter with the last reading and then makes the new reading the
    // base, so each call sees just what happened since the call before.
    const auto expectRaised = [&](int containers, int files) {
        const Bytes now = contentOf(module, "", "cardcf");
        EXPECT_EQ(std::pair(containers, files), std::pair(now[2] - before[2], now[4] - before[4]));
        before = now;
    };
    const CK_OBJECT_HANDLE key = session.add(smallKey(1).privateKey("k"));
    expectRaised(2, 3);
    ASSERT_EQ(CKR_OK, session.set(key, {{CKA_LABEL, "new"}}));
    // A new label raises neither counter, so whoever relies on the counters has to look for
    // changed labels in another way.
    expectRaised(0, 0);
    const CK_OBJECT_HANDLE certificate = session.add(smallKey(1).certificate("k"));
    expectRaised(0, 1);
    ASSERT_EQ(CKR_OK, session.destroy(certificate));
    expectRaised(0, 1);
    ASSERT_EQ(CKR_OK, session.destroy(key));
    expectRaised(1, 1);
    // Creating and destroying raise the file counter once each, which makes 2 for the pair.
    for (const Attributes& object : {dataObject("d", {1}), foreignCertificate("root", CertificateKind::Root)}) {
        ASSERT_EQ(CKR_OK, session.destroy(session.add(object)));
        expectRaised(0, 2);
    }
}
