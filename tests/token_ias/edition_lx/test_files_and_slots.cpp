/// The card wrapper of edition LX: who may touch files and containers, and which slot a new key takes.
#include "tests/md/filled_card.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/fixture/administrator.h"
#include "tests/token_ias/fixture/test_module.h"
#include "token/vendor/vendor_records.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// Leaves only the administrator's key authenticated.
void becomeAdministrator(FilledCard& on)
{
    const Bytes key = test_keys::administrator();
    // The user's PIN is given up first; otherwise something a test sees allowed could rest on it
    // instead of on the key. A failed ASSERT leaves only this function, and the calling test goes
    // on.
    ASSERT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    ASSERT_TRUE(on.wrapper().MS3DesKeyAuthenticate(key.data(), key.size()));
}

// Replaces the whole list of slots and keeps the rest of the edition's profile, so a test decides
// alone where a key can go.
IasProfile withSlots(std::vector<IasKeySlot> slots)
{
    IasProfile profile = editionProfile();
    profile.keySlots = std::move(slots);
    return profile;
}

} // namespace

TEST(LxFiles, LetTheKeyDoWhatTheAdministratorsPinDoes)
{
    // The rules name delete, update and read. Environment 8 is that of the administrator's PIN and key.
    const struct
    {
        const char* name;
        unsigned long access;
        // The three rules follow the first byte in that order. In "43383800" delete and update
        // have 38, which ends in the environment's number, and read has 00; access 6 has 38 for
        // read as well.
        const char* rules;
    } rows[] = {
        {"one", 1, "43141400"},  {"two", 2, "43141414"}, {"three", 3, "43383800"},
        {"five", 5, "43141414"}, {"six", 6, "43383838"},
    };
    FilledCard on(editionProfile());
    // The files are created under the PIN, without the key. Their rules must name environment 8
    // all the same, so that the key can be used on them later.
    ASSERT_EQ(0u, on.verify(ROLE_ADMIN, "12345678"));
    for (const auto& row : rows) {
        ASSERT_TRUE(on.wrapper().CreateFile("mscp", row.name, 4, row.access));
        EXPECT_EQ(row.rules, on.fcpValue("mscp", row.name, kFcpAccessRules)) << row.name;
    }
    ASSERT_TRUE(on.wrapper().CreateDirectory("user", MD_DIRECTORY_USER));
    ASSERT_TRUE(on.wrapper().CreateDirectory("admin", MD_DIRECTORY_ADMIN));
    // A directory has two rules after the first byte instead of three. Only the administrator's
    // directory names environment 8.
    EXPECT_EQ("423333", on.fcpValue("user", nullptr, kFcpAccessRules));
    EXPECT_EQ("423838", on.fcpValue("admin", nullptr, kFcpAccessRules));
}

TEST(LxFiles, OfTheAdministratorNeedTheEnvironmentOfPinAndKey)
{
    FilledCard on(editionProfile());
    // Only the query for this one environment is answered with an error. Other commands, and other
    // queries with 0xCB, keep the card's own answer.
    on.forge = [](const Bytes& command, Bytes& answer) {
        const std::string text = ToHexText(command.data(), command.size());
        if (command[1] == 0xCB && text.find("FF22") != std::string::npos && text.find("830108") != std::string::npos)
            answer = {0x6A, 0x88}; // the card has no environment 8
    };
    // The card is inserted once the forged answer is in place, so that the wrapper meets a card
    // that lacks the environment from the start.
    on.insert();
    const Bytes pin = bytesOf(kSoPin);
    ASSERT_TRUE(on.wrapper().AuthenticateRolePin(ROLE_ADMIN, pin.data(), pin.size(), nullptr, false));
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CreateDirectory("admin", MD_DIRECTORY_ADMIN)));
    // These are the two accesses whose rules contain 38 in the table above, so they cannot be
    // expressed without environment 8.
    for (const unsigned long access : {3, 6})
        EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CreateFile("mscp", "admin", 4, access)));
    // The refusal has to come before the create command, in plain or under secure messaging. A
    // file must not come into being with rules that point to a missing environment.
    EXPECT_EQ(0u, on.countFrames("00E0") + on.countFrames("0CE0"));
    // Access 1 gets "43141400", which does not need environment 8, so the lack of it must not get
    // in the way here.
    EXPECT_TRUE(on.wrapper().CreateFile("mscp", "user", 4, 1));
}

TEST(LxFiles, AreCreatedWithTheKeyUnlessTheyAreTheUsersAlone)
{
    FilledCard on(editionProfile());
    becomeAdministrator(on);
    for (const unsigned long access : {1, 2, 3, 5, 6}) {
        const std::string name = "file" + std::to_string(access);
        // Accesses 2 and 5 share the rules "43141414" and give the administrator nothing, so the
        // key alone may not create such files.
        const bool isUsers = access == 2 || access == 5;
        // Empties the record for each file, since the frames are counted per access below.
        on.takeCommands();
        EXPECT_EQ(isUsers ? kScardSecurityViolation : 0,
                  on.errorOf(on.wrapper().CreateFile("mscp", name.c_str(), 4, access)));
        // Access 1 sends this frame exactly once. The other accesses send it not at all, whether
        // the file is created or refused.
        EXPECT_EQ(access == 1 ? 1u : 0u, on.countFrames("00200082")) << name;
    }
    on.watched->fault(CardFault::Status, 1, 0x82, 0x6F00); // a key whose state the card does not tell does not count
    // Access 6 was accepted with the same key in the loop, so the refusal here is due to the fault
    // alone.
    EXPECT_EQ(kScardSecurityViolation, on.errorOf(on.wrapper().CreateFile("mscp", "last", 4, 6)));
}

TEST(LxContainers, AreDestroyedWithTheKey)
{
    FilledCard on(editionProfile());
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    // The import comes before this, as it needs a right of its own; from here on nobody is
    // authenticated.
    ASSERT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    // Recording starts just before the refused call. The log then has to name all three ways that
    // would have allowed it: the key, the administrator's PIN and the user's PIN.
    const CRecordingLog log;
    EXPECT_EQ(kScardSecurityViolation, on.errorOf(on.wrapper().DestroyContainer(0)));
    for (const std::string who : {"ROLE_ADMIN(KEY)", "ROLE_ADMIN(PIN)", "ROLE_USER(PIN)"})
        EXPECT_THAT(log.GetText(), HasSubstr("### " + who + " NOT authenticated!\n"));
    becomeAdministrator(on);
    EXPECT_EQ(0u, on.destroy(0));
}

TEST(LxKeySlots, NeedNoNonRepudiationAndAmongTheLargestMustTakeImports)
{
    constexpr uint8_t kRsa2048 = 0x13, kRsa4096 = 0x15, kImportedSignatureKey = kUsageSign | kUsageImport;
    // Each request is for RSA of 2048 bits. A slot with usage 0x23 is refused when it is of 2048
    // bits but taken when it is of 4096, and a 4096 slot with 0x29 takes a generated key but not
    // an imported one.
    const struct
    {
        uint8_t algorithm;
        uint8_t slotUsage;
        uint8_t request;
        bool isTaken;
    } rows[] = {
        {kRsa2048, 0x11, kGeneratedSignatureKey, true},  {kRsa2048, 0x23, kGeneratedSignatureKey, false},
        {kRsa4096, 0x23, kGeneratedSignatureKey, true},  {kRsa4096, 0x29, kGeneratedSignatureKey, true},
        {kRsa4096, 0x13, kGeneratedSignatureKey, false}, {kRsa4096, 0x29, kImportedSignatureKey, false},
    };
    for (const auto& row : rows) {
        // The card has this slot and no other, so kScardNoKeyContainer means that the slot itself
        // was turned down.
        FilledCard on(withSlots({{0x41, row.algorithm, row.slotUsage, 1, kNoEnvironment}}));
        EXPECT_EQ(row.isTaken ? 0 : kScardNoKeyContainer, on.reserve(kKeyKindRsa, 2048, row.request)) << &row - rows;
    }
    // The third row reserves this very slot for 2048 bits. Generating a key of that size in it
    // must fail nevertheless, and with the same code as if there were no slot.
    FilledCard on(withSlots({{0x41, kRsa4096, 0x23, 1, kNoEnvironment}}));
    EXPECT_EQ(kScardNoKeyContainer, on.generateRsa(2048, kGeneratedSignatureKey));
}

TEST(LxKeys, KeepTheUseThatWasAskedForInASlotForAnyUse)
{
    const struct
    {
        const char* curve; // null for RSA of 1024 bits, which the other editions refuse for signatures
        KeyUse use;
        // The kinds go up by one per curve size: from the constant for 224 bits, 1 leads to
        // prime256v1 and 2 to secp384r1.
        CK_ULONG kind;
        // On prime256v1 the wish for signatures only shows as "81" against "82". On secp384r1 both
        // uses end with "82" and the same kind.
        const char* keyMapFlags;
    } rows[] = {
        {nullptr, KeyUse::SignatureOnly, kCustomKeySignature, "81"},
        {"prime256v1", KeyUse::SignatureOnly, kCustomKeyEcdsa224 + 1, "81"},
        {"prime256v1", KeyUse::Any, kCustomKeyEcdhe224 + 1, "82"},
        {"secp384r1", KeyUse::SignatureOnly, kCustomKeyEcdhe224 + 2, "82"},
        {"secp384r1", KeyUse::Any, kCustomKeyEcdhe224 + 2, "82"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        TestModule module;
        const Session session = module.openAsUser();
        const Attributes label = {{CKA_LABEL, "key"}};
        const KeyPair pair =
            row.curve ? session.generateEc(row.curve, label, row.use) : session.generateRsa(1024, label, row.use);
        ASSERT_EQ(CKR_OK, pair.code);
        const TestKey key = TestKey::of(session, pair.publicKey);
        session.add(key.certificate("key"));
        const std::string state = module.card().save();
        // The file's entry ends with its content in hexadecimal, so 64 digits before the line
        // break begin its last 32 bytes. The flags are looked for in the first two of these.
        const size_t keyMap = state.find('\n', state.find("file.3F00.0008")) - 64;
        EXPECT_THAT(state.substr(keyMap, 4), HasSubstr(row.keyMapFlags));

        // The first pass asks the session that made the key. The second asks a restarted module,
        // which knows no more than the card tells it.
        for (const bool isRestarted : {false, true}) {
            if (isRestarted)
                module.restart();
            const Session now = isRestarted ? module.openAsUser() : session;
            const Bytes record = now.get(0, CKA_CUSTOM_TOKEN_CONTAINERS);
            // The size of one structure also proves that the card reports exactly one container.
            ASSERT_EQ(sizeof(CUSTOM_CONTAINER_INFO), record.size());
            EXPECT_EQ(bytesOf("Talvo+LX"), slice(record, 0, 8));
            EXPECT_EQ(memoryOf(row.kind), slice(record, offsetof(CUSTOM_CONTAINER_INFO, keyKind), sizeof row.kind));
            // The handle is not needed; the search itself checks that the certificate is still
            // there under its label.
            now.findOne(CKO_CERTIFICATE, "key");
            EXPECT_EQ(CKR_OK, key.checkSigning(now, now.findOne(CKO_PRIVATE_KEY, "key")));
        }
    }
}

TEST(LxKeys, ImportedForSignaturesKeepTheirAttributesInTheNextSession)
{
    TestModule module;
    const TestKey key = TestKey::rsa(1);
    const Attributes onlySigns = {{CKA_SIGN, true}, {CKA_DECRYPT, false}, {CKA_UNWRAP, false}, {CKA_ID, "id"}};
    // The attributes in onlySigns are laid over those of the test key, so the import asks for a
    // key that signs and neither decrypts nor unwraps.
    module.openAsUser().add(with(key.privateKey("key"), onlySigns));
    // The restart makes the attributes checked below come from the card rather than from the
    // session that imported the key.
    module.restart();
    const Session session = module.openAsUser();
    const CK_OBJECT_HANDLE found = session.findOne(CKO_PRIVATE_KEY, "key");
    EXPECT_EQ(bytesOf("id"), session.get(found, CKA_ID));
    EXPECT_EQ(Bytes{CK_FALSE}, session.get(found, CKA_DECRYPT));
    EXPECT_EQ(CKR_OK, key.checkSigning(session, found));
}
