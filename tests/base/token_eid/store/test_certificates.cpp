// Certificates of containers, root certificates, and the device certificate.

#include "tests/base/token_eid/store/store_helpers.h"
#include "token/stores/store_codec.h"

namespace {

Attributes root(const char* label, int key = 1) { return smallKey(key).certificate(label, CertificateKind::Root); }

/// The file that has these certificates, of whatever kind.
Bytes storeOf(const std::vector<Bytes>& certificates)
{
    asn_msroots_store store;
    // The list is built from its end: for {A, B}, B becomes the head first, then A is put before
    // it, which gives A, B. The old head is released into the new node before the reset, or the
    // reset would free the rest of the list.
    for (auto value = certificates.rbegin(); value != certificates.rend(); ++value) {
        asn_node* first = asn_parse(value->data(), value->size());
        first->next = store.certificates.release();
        store.certificates.reset(first);
    }
    return kCertificatesCodec.Encode(store);
}

EidSetup withDeviceCertificate()
{
    EidSetup setup;
    setup.profile.deviceCertificate = true;
    return setup;
}

/// The device certificate is the card's first object, and its key signs for it.
void expectDeviceObjects(const Session& session)
{
    // The order matters: the certificate comes first, then the private key, then the public key,
    // from which the signature is checked.
    const auto objects = session.find({{CKA_LABEL, "Talvo+ certificate 6031000000020001"}});
    ASSERT_EQ(3u, objects.size());
    EXPECT_EQ(memoryOf(CK_ULONG{CKO_CERTIFICATE}), session.get(objects[0], CKA_CLASS));
    EXPECT_EQ(session.get(objects[0], CKA_ID), session.get(objects[1], CKA_ID));
    EXPECT_EQ(CKR_OK, TestKey::of(session, objects[2]).checkSigning(session, objects[1]));
}

} // namespace

TEST(EidCertificate, ReplacesThatOfItsKeyAndTakesTheKeysLabel)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE old = session.findOne(CKO_CERTIFICATE, kRsaKey);
    // The same key pair with an empty label: the certificate must then be found under the label of
    // its key.
    const Attributes certificate = with(TestKey::rsa(1).certificate("renewed"), {{CKA_LABEL, Bytes{}}});
    const CK_OBJECT_HANDLE renewed = session.add(certificate);
    // The replacement is a new object, so the old handle must not lead to it.
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, session.read(old, CKA_LABEL).code);
    EXPECT_EQ(renewed, session.findOne(CKO_CERTIFICATE, kRsaKey));
    EXPECT_EQ(valueIn(certificate), contentOf(module, kMscp, "kxc00"));
    EXPECT_EQ(Bytes{kContainerValid}, mapFlags(module));
    // Creating a certificate for the key replaces the old one, but copying is refused and leaves
    // the certificate alone.
    EXPECT_EQ(CKR_DEVICE_ERROR, session.copy(renewed, {{CKA_LABEL, "a second one"}}));
    expectSameAfterRestart(module, session);
}

TEST(EidCertificate, IsReplacedAlsoAsTheLastVisibleMember)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    // Destroying both key objects while the certificate remains does not take the key off the
    // card. If it did, the next certificate would have no key to belong to and would be refused.
    // The replacement must not drop the container either, although for a moment nothing in it is
    // visible.
    for (const CK_OBJECT_CLASS objectClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
    session.add(TestKey::rsa(1).certificate("renewed"));
    EXPECT_EQ(Names{"certificate renewed"}, namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidCertificate, OutlivesAReplacementThatTheCardRefusesAgainAndAgain)
{
    for (const uint8_t instruction : {kInsCreateOrResize, kInsWriteBlock, kInsDeleteFile}) {
        // The cast makes the trace show a number, since a uint8_t would be printed as a character.
        SCOPED_TRACE(static_cast<int>(instruction));
        EidModule module(withKey());
        EXPECT_GT(expectOldCertificateOutlivesRefusals(module, EidProfile(), kRsaKey, instruction), 0);
    }
}

TEST(EidCertificate, WhoseReplacementWasInterruptedIsNotTakenForTheNewOne)
{
    EidModule module(withKey());
    const Session first = module.openAsUser();
    const Attributes fields = ownFieldsOf(first, first.findOne(CKO_CERTIFICATE, kRsaKey));
    const CK_OBJECT_HANDLE renewed = first.add(TestKey::rsa(1).certificate("renewed"));
    // The dates give the new certificate attributes that the old one lacks, so a mix-up of the two
    // shows in the search below.
    ASSERT_EQ(CKR_OK, first.set(renewed, {{CKA_START_DATE, "20300101"}, {CKA_END_DATE, "20330101"}}));
    // Putting the old value back under the new attributes gives the state of a replacement that
    // was cut off between the two writes. After the restart the old certificate must be found with
    // all its own fields, and none of those stored for the new one.
    module.card().inside().files().put(kMscp, "kxc00", valueIn(fields)); // its attributes are written before it
    module.restart();
    EXPECT_EQ(1u, module.open().find(fields).size());
}

TEST(EidCertificate, StaysUntilTheCardHasRoomForTheNewOne)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    const Picture before = pictureOf(session);
    const Attributes renewed = TestKey::rsa(1).certificate("renewed, with a longer name", CertificateKind::Logon);
    const size_t allFree = module.tokenInfo().ulFreePublicMemory;
    const auto replaceWith = [&](size_t freeBytes) {
        // Each call overwrites the same ballast file with one that is a byte shorter per step, so
        // the room grows by one byte each time: freeBytes 0 leaves one byte of the original room,
        // 1 leaves two.
        module.card().inside().files().put("", "ballast", Bytes(allFree - freeBytes - 1));
        return session.create(renewed);
    };
    size_t freeBytes = 0;
    // Every attempt refused for lack of memory must leave the objects as they were. The loop also
    // ends on any other error, which the comparison of names below then catches.
    for (; replaceWith(freeBytes) == CKR_DEVICE_MEMORY; ++freeBytes)
        ASSERT_EQ(before, pictureOf(session)) << freeBytes;
    // At least one attempt must have been refused, or the loop would have shown nothing about the
    // old certificate.
    EXPECT_GT(freeBytes, 0u);
    EXPECT_EQ((Names{"certificate renewed, with a longer name", "private rsa", "public rsa"}),
              namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidCertificate, GoesToAContainerWithoutOneOrToTheOneNamed)
{
    EidModule module;
    Session session = module.openAsUser();
    // Adding the same key twice gives two containers, so its certificate has two places to go to.
    for (int copies = 0; copies < 2; ++copies)
        session.add(smallKey(1).privateKey("k"));
    auto map = mapOf(module);
    // Short names of one character, ended by a zero, let the test address each container. They are
    // written past the token, hence the restart.
    map[0].name[0] = 'A';
    map[1].name[0] = 'B';
    map[0].name[1] = map[1].name[1] = 0;
    putMap(module, map);
    module.restart();
    session = module.openAsUser();

    const auto named = [](const char* label, const char* container) {
        return with(smallKey(1).certificate(label), {{CKA_CUSTOM_TOKEN_CONTAINER_NAME, container}});
    };
    // The first certificate takes one container and the second the other, as both are free of one.
    // "C" names no container and is refused. "third" goes to B and replaces "second", so "first"
    // and "third" are left.
    session.add(smallKey(1).certificate("first"));
    session.add(smallKey(1).certificate("second"));
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(named("lost", "C")));
    session.add(named("third", "B"));
    EXPECT_EQ((Names{"certificate first", "certificate third", "private k", "private k"}), namesOf(session));
}

TEST(EidCertificate, ForLogonMakesItsContainerTheFirst)
{
    EidModule module(withKey());
    Session session = module.openAsUser();
    session.add(smallKey(1).privateKey("logon"));
    session.add(smallKey(1).certificate("logon", CertificateKind::Logon));
    // The new key is in container 1, which becomes the default one, while container 0 stays merely
    // valid.
    EXPECT_EQ((Bytes{kContainerValid, kContainerValid | kContainerDefault}), mapFlags(module));
    session = expectSameAfterRestart(module, session);
    // The objects of the default container are listed first, also after a restart, when the order
    // comes from the card alone.
    EXPECT_EQ(session.findOne(CKO_CERTIFICATE, "logon"), session.find().at(0));
}

TEST(EidCertificate, FollowsItsKeysIdentifierUnlessItHasOneOfItsOwn)
{
    for (const bool hasOwnId : {false, true}) {
        EidModule module;
        const Session first = module.openAsUser();
        first.add(with(smallKey(1).privateKey("k"), {{CKA_ID, "key"}}));
        first.add(with(smallKey(1).certificate("k"), hasOwnId ? Attributes{{CKA_ID, "own"}} : Attributes{}));
        module.restart();
        // This session is not logged in, so the identifier must come from what the card shows
        // without a PIN.
        const Session session = module.open();
        EXPECT_EQ(bytesOf(hasOwnId ? "own" : "key"), session.get(session.findOne(CKO_CERTIFICATE, "k"), CKA_ID));
    }
}

TEST(EidCertificate, WithoutAKeyOnTheCardMustBeARoot)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    // The card has a key, but not the one this certificate belongs to.
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(smallKey(1).certificate("user")));
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(foreignCertificate("user", CertificateKind::User)));
    EXPECT_EQ(CKR_DEVICE_ERROR, session.create(foreignCertificate("authority", CertificateKind::Authority)));
    // A value that is no certificate is rejected as a bad attribute, unlike the genuine
    // certificates above, which the device refuses.
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, session.create(with(root("noise"), {{CKA_VALUE, noise(100)}})));
    EXPECT_EQ(CKR_OK, session.create(foreignCertificate("root", CertificateKind::Root)));
    // Only the root left a file; the refused certificates left none.
    EXPECT_EQ((Names{"cmapfile", "kxc00", "msroots"}), filesIn(module, kMscp));
}

TEST(EidCertificate, ThatIsHiddenGoesWithItsContainer)
{
    constexpr CK_ATTRIBUTE_TYPE kHidden = CKA_VENDOR_DEFINED + 1;
    EidModule module(withKey());
    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.set(session.findOne(CKO_CERTIFICATE, kRsaKey), {{kHidden, true}}));
    // Destroying the private key is enough here: the hidden certificate's file goes too, although
    // neither it nor the public key was destroyed itself.
    ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, kRsaKey)));
    EXPECT_EQ(Names{"cmapfile"}, filesIn(module, kMscp));
}

TEST(EidRoots, AreAddedChangedAndRemoved)
{
    EidModule module;
    Session session = module.openAsUser();
    const Attributes first = root("first");
    const CK_OBJECT_HANDLE handle = session.add(first);
    const Bytes id = session.get(handle, CKA_ID);
    // Category 2 is an authority in PKCS #11, which is how a root is shown.
    EXPECT_EQ(std::vector<CK_ULONG>{2}, session.getNumbers(handle, CKA_CERTIFICATE_CATEGORY));
    session.add(with(root("second", 2), {{CKA_PRIVATE, true}}));

    const Bytes certificates = contentOf(module, kMscp, "msroots");
    // The same value again leads to the same object: handle and identifier stay and only the label
    // changes. Labels are kept in the vendor directory's file of the same name, so the file with
    // the certificates must stay byte for byte the same.
    EXPECT_EQ(handle, session.add(with(first, {{CKA_LABEL, "again"}})));
    EXPECT_EQ(id, session.get(handle, CKA_ID));
    ASSERT_EQ(CKR_OK, session.set(session.findOne(CKO_CERTIFICATE, "second"), {{CKA_LABEL, "changed"}}));
    EXPECT_EQ(certificates, contentOf(module, kMscp, "msroots"));
    session = expectSameAfterRestart(module, session);
    EXPECT_EQ((Names{"certificate again", "certificate changed"}), namesOf(session));
    // The second root was added as private, so it disappears with the logout and comes back with
    // the login.
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(Names{"certificate again"}, namesOf(session));

    ASSERT_EQ(CKR_OK, session.login());
    ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, "again")));
    session = expectSameAfterRestart(module, session);
    ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_CERTIFICATE, "changed")));
    // The attributes file is emptied and not deleted, since contentOf throws for a file that is
    // missing.
    EXPECT_EQ(Bytes{}, contentOf(module, kVendor, "msroots"));
    EXPECT_EQ(Names{}, namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidRoots, OneThatAnotherProgramHasAddedGetsAHandle)
{
    EidModule module(withoutSessionPins());
    const Session session = module.openAsUser();
    const Attributes certificate = root("root");
    // The other program adds the root after this session was opened. Adding it here too must find
    // the one on the card and give it a single handle, without storing it twice.
    module.openAsUser(module.plugOtherProgram()).add(certificate);
    const CK_OBJECT_HANDLE handle = session.add(certificate);
    EXPECT_EQ(std::vector<CK_OBJECT_HANDLE>{handle}, session.find());
    expectSameAfterRestart(module, session);
}

TEST(EidRoots, ComeAndGoBeforeTheAuthoritiesOfOtherPrograms)
{
    const Bytes authority = valueIn(TestKey::rsa(1).certificate("authority", CertificateKind::Authority));
    const Attributes old = TestKey::rsa(2).certificate("old", CertificateKind::Root);
    const Attributes added = root("new");
    EidModule module;
    // The authority stands before the root on purpose. It is not shown as an object, so the
    // session lists only the old root.
    module.card().inside().files().put(kMscp, "msroots", storeOf({authority, valueIn(old)}));
    module.restart();
    const Session session = module.openAsUser();
    const auto shown = session.find();
    ASSERT_EQ(1u, shown.size());

    const CK_OBJECT_HANDLE handle = session.add(added);
    // Adding a root moves the roots to the front in their own order and leaves the authority
    // behind them: {authority, old} becomes {old, new, authority}.
    EXPECT_EQ(storeOf({valueIn(old), valueIn(added), authority}), contentOf(module, kMscp, "msroots"));
    for (const CK_OBJECT_HANDLE object : {shown[0], handle})
        EXPECT_EQ(CKR_OK, session.destroy(object));
    // With both roots destroyed the foreign authority must still be there, so the store is not
    // simply cleared when the token shows nothing of it.
    EXPECT_EQ(storeOf({authority}), contentOf(module, kMscp, "msroots"));
}

TEST(EidRoots, OutliveOneThatDoesNotFit)
{
    EidSetup setup;
    setup.profile.memory = 2;
    EidModule module(setup);
    const Session session = module.openAsUser();
    session.add(root("first"));
    // At most 250 bytes stay free, while the modulus of the second root's 2048-bit key alone takes
    // 256, so the store with both roots cannot fit.
    session.add(dataObject("filling", noise(module.tokenInfo().ulFreePublicMemory - 250)));
    EXPECT_EQ(CKR_GENERAL_ERROR, session.create(TestKey::rsa(1).certificate("second", CertificateKind::Root)));
    EXPECT_EQ((Names{"certificate first", "data filling"}), namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidDeviceCertificate, AndItsKeysCannotBeDestroyedOrReplaced)
{
    EidModule module(withDeviceCertificate());
    const Session session = module.openAsUser();
    expectDeviceObjects(session);
    const auto objects = session.find();
    for (const CK_OBJECT_HANDLE object : objects)
        EXPECT_EQ(CKR_KEY_FUNCTION_NOT_PERMITTED, session.destroy(object));
    const Attributes again = {{CKA_VALUE, session.get(objects.at(0), CKA_VALUE)}};
    // The device certificate's own value, offered as a root, is refused with the same code and
    // does not become a second object.
    EXPECT_EQ(CKR_KEY_FUNCTION_NOT_PERMITTED, session.create(with(root("again"), again)));
    EXPECT_EQ(objects, session.find());
    expectDeviceObjects(expectSameAfterRestart(module, session));
}

TEST(EidDeviceCertificate, StaysWhileOtherObjectsComeAndGo)
{
    EidModule module(withDeviceCertificate());
    Session session = module.openAsUser();
    addAll(session, smallKey(1), "k");
    session.add(root("k", 2));
    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(CKR_OK, signWith(session, "k"));
    for (const CK_OBJECT_HANDLE object : session.find({{CKA_LABEL, "k"}}))
        EXPECT_EQ(CKR_OK, session.destroy(object));
    // Container 0 belongs to the device certificate and stays valid. The record of container 1 is
    // cleared but keeps its place in the map.
    EXPECT_EQ((Bytes{kContainerValid, 0}), mapFlags(module));
    expectDeviceObjects(expectSameAfterRestart(module, session));
}

TEST(EidDeviceCertificate, OutlivesADamagedMapOrCertificate)
{
    // Container 0 is the device's and container 1 holds the key "k", so the second case damages a
    // neighbour's certificate and the first the map they share.
    for (const char* file : {"cmapfile", "kxc01"}) {
        SCOPED_TRACE(file);
        EidModule module(withDeviceCertificate());
        addAll(module.openAsUser(), smallKey(1), "k");
        // The record is taken before the damage, to be compared with what the token writes
        // afterwards.
        const container_map_record record = mapOf(module).at(0);
        spoil(module, kMscp, file);
        module.restart();
        const Session session = module.openAsUser();
        expectDeviceObjects(session);
        // A new key makes the token store the map again. The device's record must come out byte
        // for byte as before, even when the whole map had been zeroed.
        session.add(smallKey(2).privateKey("new"));
        EXPECT_EQ(memoryOf(record), memoryOf(mapOf(module).at(0)));
        EXPECT_EQ(CKR_OK, signWith(session, "k"));
    }
}
