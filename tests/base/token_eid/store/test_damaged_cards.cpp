// A file that the card delivers with bad content costs only what it holds.

#include "tests/base/token_eid/store/store_helpers.h"

namespace {

// Unfinished keeps the file's length but zeroes its stored bytes, Empty leaves a file without
// content, and Nonsense is whole but cannot be understood. Some tests expect a different outcome
// for the last, as the token does not overwrite or delete what it merely fails to understand.
enum class Damage
{
    Unfinished,
    Empty,
    Nonsense, // with the right checksum
};
// The names are picked by the position of the test's parameter, so this list and the values given
// to the suite must keep the same order.
constexpr const char* kDamageNames[] = {"Unfinished", "Empty", "Nonsense"};

class EidDamagedFile : public testing::TestWithParam<Damage>
{
protected:
    // Besides the key and certificate that the module starts with, the card gets one object for
    // each further file: the public note goes to data00, the secret to data01 and the root to
    // msroots.
    EidDamagedFile()
    {
        const Session session = module.openAsUser();
        session.add(dataObject("note", {1}));
        session.add(dataObject("secret", {2}, true));
        session.add(smallKey(2).certificate("root", CertificateKind::Root));
    }

    Session openWithDamaged(const char* directory, const char* name)
    {
        const uint8_t access = fileOf(module, directory, name).access;
        if (GetParam() == Damage::Unfinished)
            spoil(module, directory, name);
        else
            module.card().inside().files().put(directory, name, GetParam() == Damage::Empty ? Bytes() : noise(60));
        // The access condition is put back after the content was replaced, so that only the
        // damage, and no changed right to read, decides what the token shows.
        fileOf(module, directory, name).access = access;
        module.restart();
        return module.openAsUser();
    }

    static Names allBut(const char* name)
    {
        // The names of all six objects on the undamaged card. Erasing a name that is not among
        // them would change nothing, so the spelling must match.
        Names names = {"certificate rsa", "private rsa", "public rsa", "data note", "data secret", "certificate root"};
        names.erase(name);
        return names;
    }

    EidModule module{withKey()};
};

} // namespace

INSTANTIATE_TEST_SUITE_P(, EidDamagedFile, testing::Values(Damage::Unfinished, Damage::Empty, Damage::Nonsense),
                         [](const auto& row) { return std::string(kDamageNames[row.index]); });

TEST_P(EidDamagedFile, OfAContainerLeavesItsKeysAndIsWrittenAnew)
{
    const Session session = openWithDamaged(kVendor, "cont00");
    // All objects are still there, but the container's file can no longer be relied on for their
    // labels, so the key is looked up by its modulus.
    EXPECT_EQ(6u, session.find().size());
    EXPECT_EQ(CKR_OK, signByModulus(session, TestKey::rsa(1)));
    // Setting a label makes the token write the damaged file anew, and the restart shows that the
    // new one can be read.
    EXPECT_EQ(CKR_OK, session.set(session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).at(0), {{CKA_LABEL, "named"}}));
    expectSameAfterRestart(module, session);
}

TEST_P(EidDamagedFile, OfACertificateCanBeReplaced)
{
    const Session session = openWithDamaged(kMscp, "kxc00");
    EXPECT_EQ(allBut("certificate rsa"), namesOf(session));
    // The new certificate takes the place of the unreadable one. Once it and both key objects are
    // destroyed nothing holds the container any more, so the key leaves the card, whatever the
    // damage was.
    session.add(TestKey::rsa(1).certificate(kRsaKey));
    for (const CK_OBJECT_HANDLE object : session.find({{CKA_LABEL, kRsaKey}}))
        EXPECT_EQ(CKR_OK, session.destroy(object));
    EXPECT_EQ(KeyIds{}, keysOn(module));
}

TEST_P(EidDamagedFile, OfACertificateKeepsItsContainerOnlyWhenItIsWhole)
{
    const Session session = openWithDamaged(kMscp, "kxc00");
    for (const CK_OBJECT_HANDLE object : session.find({{CKA_LABEL, kRsaKey}}))
        EXPECT_EQ(CKR_OK, session.destroy(object));
    // Here the damaged certificate was not replaced first. Nonsense could still be a certificate
    // of some kind, so the container and its key stay; with the other two kinds of damage nothing
    // is lost and the key goes.
    EXPECT_EQ(GetParam() != Damage::Nonsense, keysOn(module).empty());
    expectSameAfterRestart(module, session);
}

TEST_P(EidDamagedFile, OfPublicDataIsLeftOut)
{
    const Session session = openWithDamaged(kVendor, "data00");
    EXPECT_EQ(allBut("data note"), namesOf(session));
    EXPECT_EQ(CKR_OK, session.create(dataObject("new", {3})));
}

TEST_P(EidDamagedFile, OfPrivateDataIsLeftOut)
{
    EXPECT_EQ(allBut("data secret"), namesOf(openWithDamaged(kVendor, "data01")));
}

TEST_P(EidDamagedFile, OfTheRootsIsShownEmptyAndReplacedUnlessItIsWhole)
{
    const Session session = openWithDamaged(kMscp, "msroots");
    EXPECT_EQ(allBut("certificate root"), namesOf(session));
    // A whole file that is not understood is not overwritten, so the new root is refused. An
    // unfinished or empty one counts as a store without roots and is replaced.
    EXPECT_EQ(GetParam() == Damage::Nonsense ? CKR_GENERAL_ERROR : CKR_OK,
              session.create(foreignCertificate("new", CertificateKind::Root)));
    expectSameAfterRestart(module, session);
}

TEST_P(EidDamagedFile, OfTheRootsAttributesCostsOnlyThose)
{
    Names expected = allBut("certificate root");
    // The certificate itself is in the other directory's file and survives, but its label is lost,
    // which leaves the name with nothing after the blank.
    expected.insert("certificate ");
    EXPECT_EQ(expected, namesOf(openWithDamaged(kVendor, "msroots")));
}

TEST(EidDamagedMap, IsMadeFromTheKeysAndStoredWithTheNextChange)
{
    EidModule module;
    Session session = module.openAsUser();
    const CK_OBJECT_HANDLE gone = session.add(smallKey(1).privateKey("gone"));
    addAll(session, smallKey(2), "signature", {{CKA_DECRYPT, false}});
    addAll(session, TestKey::rsa(1), "exchange");
    // Destroying the first key leaves container 0 free and the others in 1 and 2, so a map made
    // from the keys must keep a gap and not simply count them.
    ASSERT_EQ(CKR_OK, session.destroy(gone));
    spoil(module, kMscp, "cmapfile");

    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(CKR_OK, signWith(session, "signature"));
    session.add(smallKey(1).privateKey("new"));
    const auto map = mapOf(module);
    // The new key fills the gap at 0, which gives three valid records. The key that may not
    // decrypt is entered as a signature key of 1024 bits, the other as an exchange key of 2048.
    EXPECT_EQ(Bytes(3, kContainerValid), mapFlags(module));
    EXPECT_EQ(1024, map.at(1).signatureKeyBits);
    EXPECT_EQ(2048, map.at(2).exchangeKeyBits);
    // The original names were lost with the map, and the ones made up in their place must differ
    // from each other.
    EXPECT_NE(memoryOf(map[1].name), memoryOf(map[2].name));
    expectSameAfterRestart(module, session);
}

TEST(EidDamagedCacheFile, IsWrittenAnewWithCountersThatNobodyRemembers)
{
    EidModule module(withKey());
    spoil(module, "", "cardcf");
    module.restart();
    const Session session = module.openAsUser();
    // Reading and signing must work while the file is still damaged; only the data object added
    // next makes the token write it.
    EXPECT_EQ(CKR_OK, signWith(session, kRsaKey));
    session.add(dataObject("note", {1}));
    EXPECT_NE((Bytes{0, 0, 0, 0, 1, 0}), contentOf(module, "", "cardcf"));
}

TEST(EidKeyWithoutRecord, IsNeitherInTheWayNorDeleted)
{
    EidModule module(withKey());
    putMap(module, {});
    module.openAsUser().add(smallKey(1).privateKey("k"));
    // Container 0 has a key but no record. The new key must go to container 1, and the old one
    // must not be deleted to make room.
    EXPECT_EQ((KeyIds{{0, 1}, {1, 1}}), keysOn(module));
}

TEST(EidRecordWithoutKey, IsTakenAgain)
{
    EidModule module;
    container_map_record record;
    record.flags = kContainerValid;
    record.signatureKeyBits = 1024;
    // All eight records claim a signature key that the card does not have.
    putMap(module, std::vector(8, record));
    module.openAsUser().add(smallKey(1).privateKey("k"));
    EXPECT_EQ((KeyIds{{0, 1}}), keysOn(module));
    // The new key is an exchange key, so the length of the missing signature key must be cleared
    // when record 0 is used again.
    EXPECT_EQ(0, mapOf(module).at(0).signatureKeyBits);
}

TEST(EidFailedRead, IsNoDamage)
{
    EidModule module(withKey());
    module.openAsUser().add(dataObject("note", {1}));
    module.restart();
    for (const auto& [name, code] : {std::pair<std::string, CK_RV>{"cmapfile", CKR_DEVICE_ERROR},
                                     {"kxc00", CKR_DEVICE_ERROR},
                                     {"data00", CKR_GENERAL_ERROR}}) {
        module.card().forge = [file = bytesOf(name)](const Bytes& command, Bytes& answer) {
            // Only commands that carry the file's name get the error status, so everything else on
            // the card can still be read. A read that fails must make the opening of the session
            // fail, and not pass for a damaged file whose objects are left out.
            if (command[1] == kInsSelectOrRead &&
                std::search(command.begin(), command.end(), file.begin(), file.end()) != command.end())
                answer = {0x6F, 0x00};
        };
        module.card().raiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES); // or the token would know what is in the file
        CK_SESSION_HANDLE session = CK_INVALID_HANDLE;
        EXPECT_EQ(code, C_OpenSession(EidModule::kSlot, kReadOnly, nullptr, nullptr, &session)) << name;
    }
    module.card().forge = nullptr;
    // Once the card answers normally the certificate, both key objects and the note are back, so
    // the failures have cost nothing.
    EXPECT_EQ(4u, module.openAsUser().find().size());
}

TEST(EidForeignCard, SignsThoughItsFileTellsAnotherPublicKey)
{
    for (const Bytes& file : containerFilesInDisguise()) {
        EidModule module{withKey()};
        // The container's file now tells a public key other than that of the key on the card, and
        // signing must not depend on it.
        module.card().inside().files().put(kVendor, "cont00", file);
        module.restart();
        expectDisguisedKeySigns(module.openAsUser());
    }
}
