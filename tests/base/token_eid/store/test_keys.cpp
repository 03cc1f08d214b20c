// Keys are imported, generated, changed and destroyed.

#include "base/token_eid/containers/container_name.h"
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/store/store_helpers.h"

namespace {

const Bytes kTrue{CK_TRUE};

std::string textOf(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }

// Puts the given attributes into the public template and keeps the private one fixed. It returns
// the code unchecked, so that tests of refused requests can use it too.
KeyPair generateWith(const Session& session, const Attributes& publicKey)
{
    return session.generate(CKM_RSA_PKCS_KEY_PAIR_GEN, with({{CKA_TOKEN, true}}, publicKey),
                            {{CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_SIGN, true}});
}

} // namespace

TEST(EidImport, ShowsThePrivateKeyThenItsPublicKeyThenItsCertificate)
{
    EidModule module;
    Session session = module.openAsUser();
    const TestKey key = TestKey::rsa(1);
    const CK_OBJECT_HANDLE privateKey = session.add(key.privateKey("k"));
    EXPECT_EQ(Names{"private k"}, namesOf(session));
    // No identifier was given, so the SHA-1 hash of the modulus takes its place.
    EXPECT_EQ(hashOf("SHA1", session.get(privateKey, CKA_MODULUS)), session.get(privateKey, CKA_ID));
    EXPECT_EQ(privateKey + 1, session.add(key.publicKey("other name")));
    // One private key takes one public key object. A second one is refused, and so is a public key
    // whose private key is not on the card.
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, session.create(key.publicKey("again")));
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, session.create(smallKey(1).publicKey("no private key")));
    session = expectSameAfterRestart(module, session);

    session.add(key.certificate("c"));
    session = expectSameAfterRestart(module, session);
    EXPECT_EQ((Names{"certificate c", "private k", "public other name"}), namesOf(session));
    // Certificate, private key and public key are found by one identifier, although they came with
    // three calls and different labels.
    EXPECT_EQ(3u, session.find({{CKA_ID, session.get(session.findOne(CKO_PRIVATE_KEY, "k"), CKA_ID)}}).size());
    EXPECT_EQ(CKR_OK, signWith(session, "k", key));
}

TEST(EidImport, GivesAPublicKeyWithoutAnIdentifierItsPrivateKeys)
{
    EidModule module;
    const Session session = module.openAsUser();
    session.add(with(smallKey(1).privateKey("private"), {{CKA_ID, "chosen"}}));
    // The public key comes without an identifier and takes "chosen" from the private key with the
    // same modulus, not the hash of the modulus.
    EXPECT_EQ(bytesOf("chosen"), session.get(session.add(smallKey(1).publicKey("public")), CKA_ID));
    expectSameAfterRestart(module, session);
}

TEST(EidImport, TellsTheCardWhatTheKeyIsFor)
{
    // What the key may do decides its number and with it the certificate file. Signing without
    // decrypting gives number 0 and ksc00, even when unwrapping is allowed; the other rows give
    // number 1 and kxc00, also the one that allows nothing.
    const struct
    {
        bool signs, decrypts, unwraps;
        uint8_t keyNumber, flags;
        const char* certificateFile;
    } rows[] = {
        {true, true, false, 1, 7, "kxc00"},  {true, false, false, 0, 1, "ksc00"},  {true, false, true, 0, 7, "ksc00"},
        {false, false, true, 1, 6, "kxc00"}, {false, false, false, 1, 7, "kxc00"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EidModule module;
        addAll(module.openAsUser(), smallKey(1), "k",
               {{CKA_SIGN, row.signs}, {CKA_DECRYPT, row.decrypts}, {CKA_UNWRAP, row.unwraps}});
        // A key is looked up by the index of its container and its number, and its first byte
        // holds the flags expected in the row.
        const auto keys = module.card().inside().keys().save();
        EXPECT_EQ((Bytes{row.flags, 0x04, 0x00, 2, 6}), slice(keys.at({0, row.keyNumber}), 0, 5));
        const container_map_record record = mapOf(module).at(0);
        // The record gives the size under one of the two uses: with number 0 the signature field
        // says 1024 and the exchange field 0, with number 1 the other way round.
        EXPECT_EQ(row.keyNumber == 0 ? 1024 : 0, record.signatureKeyBits);
        EXPECT_EQ(row.keyNumber == 1 ? 1024 : 0, record.exchangeKeyBits);
        EXPECT_EQ((Names{"cmapfile", row.certificateFile}), filesIn(module, kMscp));
        EXPECT_EQ(row.keyNumber == 0 ? 0xB6 : 0xB5, contentOf(module, kVendor, "cont00").at(4));
    }
}

TEST(EidImport, RefusesABadKeyBeforeItChangesTheCard)
{
    const Attributes key = TestKey::rsa(1).privateKey("k");
    // The rows are a prime taken from another key, a modulus made one byte longer by a leading
    // zero, and a size that the card does not offer.
    const std::pair<Attributes, CK_RV> rows[] = {
        {with(key, {{CKA_PRIME_1, valueIn(TestKey::rsa(2).privateKey(""), CKA_PRIME_1)}}), CKR_TEMPLATE_INCONSISTENT},
        {with(key, {{CKA_MODULUS, Bytes{0} + valueIn(key, CKA_MODULUS)}}), CKR_KEY_SIZE_RANGE},
        {TestKey::newRsa(1280).privateKey("within the bounds, but not offered"), CKR_KEY_SIZE_RANGE},
    };
    EidModule module;
    const Session session = module.openAsUser();
    // Read after the login, so that an unchanged counter file speaks for the refused imports
    // alone.
    const Bytes counters = fileOf(module, "", "cardcf").stored;
    for (const auto& [attributes, code] : rows)
        EXPECT_EQ(code, session.create(attributes));
    EXPECT_EQ(counters, fileOf(module, "", "cardcf").stored);
    EXPECT_EQ(KeyIds{}, keysOn(module));
}

TEST(EidImport, FillsTheSlotsOfOneSizeAndTakesAFreedIndexAgain)
{
    EidModule module;
    const Session session = module.openAsUser();
    std::vector<CK_OBJECT_HANDLE> keys;
    while (keys.size() < 8)
        keys.push_back(session.add(smallKey(1).privateKey("k")));
    // Drops the commands of the eight imports, so that the count below shows whether the ninth
    // import sent a command to create a key.
    module.card().takeCommands();
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.create(smallKey(1).privateKey("ninth")));
    EXPECT_EQ(0u, countOf(module.card().takeCommands(), kInsCreateKey));

    ASSERT_EQ(CKR_OK, session.destroy(keys[2]));
    // The destroyed key had index 2. Its record stays in the map with a flag of 0, so the keys
    // behind it keep their places.
    EXPECT_EQ((Bytes{1, 1, 0, 1, 1, 1, 1, 1}), mapFlags(module));
    session.add(TestKey::rsa(1).privateKey("large"));
    // The map still has eight records: the large key took index 2 instead of adding a ninth.
    EXPECT_EQ(Bytes(8, kContainerValid), mapFlags(module));
    EXPECT_EQ(CKR_OK, signWith(expectSameAfterRestart(module, session), "large", TestKey::rsa(1)));
}

TEST(EidImport, KeepsAKeyPrivateWhateverItsFileSays)
{
    EidModule module;
    // The template asks for a key that is not private. After a restart and without a login it must
    // still be hidden.
    module.openAsUser().add(with(smallKey(1).privateKey("k"), {{CKA_PRIVATE, false}}));
    module.restart();
    EXPECT_EQ(Names{}, namesOf(module.open()));
}

TEST(EidGeneration, MakesAPairThatSignsAndOutlivesARestart)
{
    // The cases are no exponent, 3, and 65537 with a leading zero. The first and the last must
    // both be shown as {1, 0, 1}: one by default, the other with its zero removed.
    for (const Bytes& exponent : {Bytes{}, Bytes{3}, Bytes{0, 1, 0, 1}}) {
        SCOPED_TRACE(exponent.size());
        EidModule module;
        const Session session = module.openAsUser();
        Attributes wanted = {{CKA_MODULUS_BITS, 1024}};
        if (!exponent.empty())
            wanted.emplace_back(CKA_PUBLIC_EXPONENT, exponent);
        const KeyPair pair = generateWith(session, wanted);
        ASSERT_EQ(CKR_OK, pair.code);
        // Generation gives the public key the lower handle, unlike an import, where the private
        // key has to come first.
        EXPECT_EQ(pair.publicKey + 1, pair.privateKey);

        const Bytes name = session.get(pair.privateKey, CKA_CUSTOM_TOKEN_CONTAINER_NAME);
        const std::string label = eid::GetRecordName(mapOf(module).at(0));
        // Without a label in the request, both halves are labelled with the container's name. Its
        // 39 characters are 6 for "Talvo+", 16 for the serial number, 1 for the hyphen and 16 for
        // the hash.
        EXPECT_EQ(39u, label.size());
        EXPECT_EQ(label, textOf(name).substr(0, 39));
        for (const CK_OBJECT_HANDLE key : {pair.publicKey, pair.privateKey}) {
            EXPECT_EQ(label, textOf(session.get(key, CKA_LABEL)));
            EXPECT_EQ(kTrue, session.get(key, CKA_LOCAL));
            EXPECT_EQ(memoryOf(CK_ULONG{CKM_RSA_PKCS_KEY_PAIR_GEN}), session.get(key, CKA_KEY_GEN_MECHANISM));
            EXPECT_EQ(hashOf("SHA1", session.get(key, CKA_MODULUS)), session.get(key, CKA_ID));
            EXPECT_EQ(exponent == Bytes{3} ? exponent : (Bytes{1, 0, 1}), session.get(key, CKA_PUBLIC_EXPONENT));
        }
        EXPECT_EQ(CKR_OK, signWith(expectSameAfterRestart(module, session), label.c_str()));
    }
}

TEST(EidGeneration, LetsEachHalfKeepItsIdentifierOrTakeTheOthers)
{
    EidModule module;
    const Session session = module.openAsUser();
    expectGeneratedKeysKeepOrShareIdentifiers(session, CKM_RSA_PKCS_KEY_PAIR_GEN, {{CKA_MODULUS_BITS, 1024}});
    expectSameAfterRestart(module, session);
}

TEST(EidGeneration, GoesOnWhereNobodyMayDeleteTheContainerMap)
{
    for (const bool hasOldCopy : {false, true}) { // earlier versions left one that nobody may delete either
        EidSetup setup;
        setup.profile.strict = true;
        EidModule module(setup);
        if (hasOldCopy) {
            // The old copy gets the same access as the container map itself, so it cannot be
            // deleted either.
            module.card().inside().files().put(kVendor, "-cmapfil", Bytes(kMapRecordSize));
            fileOf(module, kVendor, "-cmapfil").access = fileOf(module, kMscp, "cmapfile").access;
        }
        const Session session = module.openAsUser();
        // Generating, destroying and generating again makes the token change the map repeatedly,
        // under a profile that does not let it be deleted.
        const KeyPair first = session.generateRsa(1024);
        ASSERT_EQ(CKR_OK, first.code);
        ASSERT_EQ(CKR_OK, session.destroy(first.privateKey));
        EXPECT_EQ(CKR_OK, session.generateRsa(1024).code);
        // An old copy stays where it is, and without one none may appear.
        EXPECT_EQ(hasOldCopy ? (Names{"-cmapfil", "cont00"}) : Names{"cont00"}, filesIn(module, kVendor));
    }
}

TEST(EidGeneration, RefusesWhatTheCardCannotMake)
{
    // Three sizes are not offered. Of the exponents, {1, 0, 0} is 65536 and even; the other has
    // the value 3 but is nine bytes long through its leading zeros.
    const std::pair<Attributes, CK_RV> rows[] = {
        {{{CKA_MODULUS_BITS, 512}}, CKR_KEY_SIZE_RANGE},
        {{{CKA_MODULUS_BITS, 1536}}, CKR_KEY_SIZE_RANGE},
        {{{CKA_MODULUS_BITS, 4096}}, CKR_KEY_SIZE_RANGE},
        {{{CKA_MODULUS_BITS, 1024}, {CKA_PUBLIC_EXPONENT, Bytes{1, 0, 0}}}, CKR_ATTRIBUTE_VALUE_INVALID},
        {{{CKA_MODULUS_BITS, 1024}, {CKA_PUBLIC_EXPONENT, Bytes(8) + Bytes{3}}}, CKR_ATTRIBUTE_VALUE_INVALID},
    };
    EidModule module;
    const Session session = module.openAsUser();
    for (const auto& [attributes, code] : rows)
        EXPECT_EQ(code, generateWith(session, attributes).code);
    EXPECT_EQ(KeyIds{}, keysOn(module));
}

TEST(EidGeneration, LeavesNoRecordWhenTheCardMakesNoKey)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    // The map before the attempt. Whatever is written on the way, the map must end up the same, or
    // a record would stand for a key that does not exist.
    const Bytes map = contentOf(module, kMscp, "cmapfile");
    module.card().fault(CardFault::Status, 1, kInsCreateKey, kNoDiagnosis);
    EXPECT_EQ(CKR_DEVICE_MEMORY, session.generateRsa(1024).code);
    EXPECT_EQ(1u, keysOn(module).size());
    EXPECT_EQ(map, contentOf(module, kMscp, "cmapfile"));
}

TEST(EidGeneration, FailsWhenTheCardDoesNotTellTheNewKey)
{
    for (const int part : {2, 3}) { // the exponent, the modulus
        EidModule module;
        const Session session = module.openAsUser();
        // The card has made the key by then and refuses to tell a part of it, so the new key has
        // to be removed again.
        refuseAfter(module.card(), kInsCreateKey, kInsReadKey, part);
        EXPECT_EQ(CKR_DEVICE_ERROR, session.generateRsa(1024).code);
        EXPECT_EQ(Names{}, namesOf(session));
        EXPECT_EQ(KeyIds{}, keysOn(module));
        // The map keeps one record, but its flag is 0, so the index is free for the next key.
        EXPECT_EQ(Bytes{0}, mapFlags(module));
    }
}

TEST(EidContainerName, IsTheSerialNumberAndAHashOfTheTime)
{
    // The text is the time 1000000000 written as date and time in UTC: 2001-09-09, 01:46:40.
    const Bytes hash = hashOf("SHA1", bytesOf("20010909014640"));
    std::string expected = "Talvo+6031000000020001-" + ToHexText(hash.data(), 8);
    // The hash begins at position 23, after 6 + 16 + 1 characters, and is written in small
    // letters.
    std::transform(expected.begin() + 23, expected.end(), expected.begin() + 23, tolower);
    // The hyphens replace two digits of the hash and are not put between them, so the length stays
    // at 39.
    expected[25] = expected[30] = '-';
    EXPECT_EQ(expected, eid::generateContainerName("6031000000020001", 1000000000));

    container_map_record record;
    // One letter of two bytes and 38 of one byte make 39 characters in 40 bytes. The name fits, so
    // the limit counts characters and not UTF-8 bytes; one more character is too many.
    const std::string longest = "\xC3\xA4" + std::string(38, 'x');
    EXPECT_TRUE(eid::SetRecordName(record, longest));
    EXPECT_FALSE(eid::SetRecordName(record, longest + "x"));
    EXPECT_EQ(longest, eid::GetRecordName(record));
}

TEST(EidDestruction, LeavesNothingInAnyOrder)
{
    // The classes stand in rising order, which next_permutation needs to go through all six orders
    // before it ends the loop.
    std::vector<std::pair<CK_OBJECT_CLASS, std::string>> order = {
        {CKO_CERTIFICATE, "certificate rsa"}, {CKO_PUBLIC_KEY, "public rsa"}, {CKO_PRIVATE_KEY, "private rsa"}};
    do {
        for (const bool restarts : {false, true}) {
            SCOPED_TRACE(order[0].second + ", " + order[1].second + (restarts ? ", with restarts" : ""));
            EidModule module(withKey());
            Session session = module.openAsUser();
            Names left = namesOf(session);
            for (const auto& [objectClass, name] : order) {
                // The object may have gone already, together with its container, after a restart.
                if (left.count(name) == 0)
                    continue;
                ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, kRsaKey)));
                left.erase(name);
                // The container goes with the last of private key and certificate, unless a public key was read anew
                // after the private key had gone.
                const bool isOnlyPublicLeft = left == Names{"public rsa"};
                const bool isGone = keysOn(module).empty();
                // Take private key, then certificate. Without restarts the container goes with the
                // certificate, although the public key is still listed. With restarts the public
                // key was read anew in between and keeps the container until it is destroyed
                // itself.
                EXPECT_EQ(left.empty() || (isOnlyPublicLeft && (!restarts || objectClass == CKO_PRIVATE_KEY)), isGone);
                if (restarts) {
                    module.restart();
                    session = module.openAsUser();
                    // A restart reads the card again, so a public key whose container is gone
                    // disappears. Without a restart the session goes on listing it.
                    left = isGone ? Names{} : left;
                }
                EXPECT_EQ(left, namesOf(session));
            }
            EXPECT_EQ(Names{"cmapfile"}, filesIn(module, kMscp));
            EXPECT_EQ(Names{}, filesIn(module, kVendor));
            // One record of zeros stays behind; the map is cleared and not shortened.
            EXPECT_EQ(Bytes(kMapRecordSize), contentOf(module, kMscp, "cmapfile"));
        }
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST(EidDestruction, CanBeRepeatedWhenOnlyTheKeysAreGone)
{
    for (const int keptFile : {1, 2, 3}) { // the copy of the container's file, that file, the certificate
        SCOPED_TRACE(keptFile);
        EidModule module(withKey());
        const Session session = module.openAsUser();
        const CK_OBJECT_HANDLE certificate = session.findOne(CKO_CERTIFICATE, kRsaKey);
        // With the private key gone, the certificate is what still holds the container, so
        // destroying it removes the keys and then the files.
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, kRsaKey)));
        module.card().fault(CardFault::Status, keptFile, kInsDeleteFile, kNoDiagnosis);
        EXPECT_EQ(CKR_DEVICE_ERROR, session.destroy(certificate));
        // The keys are gone although the call failed. The second attempt must therefore get by
        // without them and still remove the files that are left.
        EXPECT_EQ(KeyIds{}, keysOn(module));
        EXPECT_EQ(CKR_OK, session.destroy(certificate));
        EXPECT_EQ(Names{"cmapfile"}, filesIn(module, kMscp));
        EXPECT_EQ(Names{}, filesIn(module, kVendor));
    }
}

TEST(EidDestruction, OfThePrivateKeyCostsThePublicKeyNothing)
{
    EidModule module;
    expectPublicKeyOutlivesItsPrivateKey(module);
}

TEST(EidDestruction, KeepsAHiddenPublicKeyHiddenWhenTheFileIsWrittenAgain)
{
    EidModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE key = session.add(smallKey(1).privateKey("k"));
    const CK_OBJECT_HANDLE certificate = session.add(smallKey(1).certificate("old"));
    ASSERT_EQ(CKR_OK, session.destroy(key));
    // The new label makes the token write the container's file again. The public key was not shown
    // before, and this must not bring it to light after the restart.
    ASSERT_EQ(CKR_OK, session.set(certificate, {{CKA_LABEL, "new"}}));
    EXPECT_EQ(Names{"certificate new"}, namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidDestruction, OfThePublicKeyRemovesAContainerThatAFailureHasLeft)
{
    EidModule module;
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE privateKey = session.add(smallKey(1).privateKey("k"));
    const CK_OBJECT_HANDLE publicKey = session.add(smallKey(1).publicKey("k"));
    // The card refuses to delete the keys, so the container outlives the attempt. Destroying the
    // public key then has to finish the work.
    module.card().fault(CardFault::Status, 1, kInsDeleteKeys, kNoDiagnosis);
    ASSERT_EQ(CKR_DEVICE_ERROR, session.destroy(privateKey));
    EXPECT_EQ(CKR_OK, session.destroy(publicKey));
    EXPECT_EQ(KeyIds{}, keysOn(module));
    EXPECT_EQ(Names{}, namesOf(expectSameAfterRestart(module, session)));
}

TEST(EidDestruction, ClearsTheRecordOfItsOwnIndexAmongEqualNames)
{
    EidModule module;
    const Session writer = module.openAsUser();
    writer.add(smallKey(1).privateKey("first"));
    writer.add(smallKey(2).privateKey("second"));
    const container_map_record first = mapOf(module).at(0);
    // Both records now carry the same name. A search by name would stop at index 0 and clear the
    // record of "first".
    putMap(module, {first, first});
    module.restart();

    const Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.destroy(session.findOne(CKO_PRIVATE_KEY, "second")));
    // The first record is unchanged and the second is all zeros, so the token went by the index.
    EXPECT_EQ(memoryOf(first) + Bytes(kMapRecordSize), contentOf(module, kMscp, "cmapfile"));
    EXPECT_EQ(CKR_OK, signWith(expectSameAfterRestart(module, session), "first", smallKey(1)));
}

TEST(EidSiblings, ShareAFileAndGoTogether)
{
    EidModule module;
    insertCardWithSiblings(module);
    Session session = module.openAsUser();
    const auto keys = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}});
    ASSERT_EQ(2u, keys.size());
    EXPECT_EQ(kTrue, session.get(keys[0], CKA_DECRYPT)) << "the exchange key comes first";
    EXPECT_EQ(Bytes{CK_FALSE}, session.get(keys[1], CKA_DECRYPT));
    ASSERT_EQ(CKR_OK, session.set(keys[0], {{CKA_LABEL, "exchange"}}));
    ASSERT_EQ(CKR_OK, session.set(keys[1], {{CKA_LABEL, "signature"}}));
    // Small key 1 is the signature key and small key 2 the exchange key. Their certificates go to
    // ksc00 and kxc00, while both keys share cont00.
    session.add(smallKey(1).certificate("signature"));
    session.add(smallKey(2).certificate("exchange"));
    EXPECT_EQ((Names{"cmapfile", "ksc00", "kxc00"}), filesIn(module, kMscp));
    EXPECT_EQ(Names{"cont00"}, filesIn(module, kVendor));
    session = expectSameAfterRestart(module, session);
    EXPECT_EQ(CKR_OK, signWith(session, "exchange", smallKey(2)));

    for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, "exchange")));
    // Nothing of the exchange key is shown any more, yet both keys stay on the card as long as the
    // signature key needs the container.
    EXPECT_EQ(2u, keysOn(module).size());
    EXPECT_EQ(CKR_OK, signWith(session, "signature", smallKey(1)));
    for (const CK_OBJECT_CLASS objectClass : {CKO_CERTIFICATE, CKO_PRIVATE_KEY})
        ASSERT_EQ(CKR_OK, session.destroy(session.findOne(objectClass, "signature")));
    EXPECT_EQ(KeyIds{}, keysOn(module));
    EXPECT_EQ(Names{}, filesIn(module, kVendor));
}

TEST(EidSiblings, KeepThePublicKeyOfADestroyedOne)
{
    EidModule module;
    insertCardWithSiblings(module);
    Session session = module.openAsUser();
    ASSERT_EQ(CKR_OK, session.set(session.find({{CKA_CLASS, CKO_PUBLIC_KEY}}).at(0), {{CKA_LABEL, "public"}}));
    const auto keys = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}});
    ASSERT_EQ(CKR_OK, session.destroy(keys.at(0)));
    // Writes the shared file again after one key was destroyed. The label "public" must survive
    // this, which the comparison after the restart shows.
    ASSERT_EQ(CKR_OK, session.set(keys.at(1), {{CKA_LABEL, "sibling"}}));
    expectSameAfterRestart(module, session);
}

TEST(EidSiblings, StandFirstInTheOtherOrderWhenTheyAreTheDefault)
{
    EidModule module;
    insertCardWithSiblings(module);
    module.openAsUser().add(smallKey(1).certificate("logon", CertificateKind::Logon));
    module.restart();
    const Session session = module.openAsUser();
    // A logon certificate for the signature key has turned the order round: the key that may not
    // decrypt now comes first.
    EXPECT_EQ(Bytes{CK_FALSE}, session.get(session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).at(0), CKA_DECRYPT));
}

TEST(EidSiblings, AKeyThatCouldNotBeReadKeepsTheContainer)
{
    EidModule module;
    insertCardWithSiblings(module);
    module.card().fault(CardFault::Status, 3, kInsReadKey, kNoDiagnosis); // the modulus of the signature key
    const Session session = module.openAsUser();
    const auto keys = session.find({{CKA_CLASS, CKO_PRIVATE_KEY}});
    ASSERT_EQ(1u, keys.size());
    // The session knows of just this one key. Removing the container with it would also destroy
    // the signature key, which the card holds but the session could not read.
    ASSERT_EQ(CKR_OK, session.destroy(keys[0]));
    module.restart();
    EXPECT_EQ(CKR_OK, signByModulus(module.openAsUser(), smallKey(1)));
}

TEST(EidStaleObjects, ChangeNothingOfAnotherProgramsKey)
{
    EidModule module(withKey(withoutSessionPins()));
    const Session stale = module.openAsUser();
    const Session other = module.openAsUser(module.plugOtherProgram());
    for (const CK_OBJECT_HANDLE object : other.find())
        ASSERT_EQ(CKR_OK, other.destroy(object));
    // The card now holds a new key in place of the one that the stale session still lists.
    addAll(other, smallKey(1), "theirs");
    const Picture theirs = pictureOf(other);

    ASSERT_EQ(3u, stale.find().size());
    // This certificate belongs to the key that is gone. It must be refused and not stored with the
    // other program's key.
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, stale.create(TestKey::rsa(1).certificate("new")));
    for (const CK_OBJECT_HANDLE object : stale.find()) {
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, stale.set(object, {{CKA_LABEL, "mine"}}));
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, stale.destroy(object));
    }
    module.restart();
    const Session session = module.openAsUser();
    EXPECT_EQ(theirs, pictureOf(session));
    EXPECT_EQ(CKR_OK, signWith(session, "theirs"));
}

TEST(EidStaleObjects, AreNoSiblingsOfANewKeyWithTheirIndex)
{
    EidModule module(withKey(withoutSessionPins()));
    const Session session = module.openAsUser();
    const Session other = module.openAsUser(module.plugOtherProgram());
    for (const CK_OBJECT_HANDLE object : other.find())
        ASSERT_EQ(CKR_OK, other.destroy(object));
    // The new key takes index 0 again, where this session still lists the objects that the other
    // program destroyed. Counted as siblings, they would keep the container on the card when the
    // new key is destroyed.
    const CK_OBJECT_HANDLE key = session.add(with(smallKey(1).privateKey("k"), {{CKA_DECRYPT, false}}));
    ASSERT_EQ((KeyIds{{0, 0}}), keysOn(module));
    EXPECT_EQ(CKR_OK, session.destroy(key));
    EXPECT_EQ(KeyIds{}, keysOn(module));
}
