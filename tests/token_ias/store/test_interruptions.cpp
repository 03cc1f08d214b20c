// The card is pulled at each command of each operation that changes its objects.

#include "tests/token_ias/store/store_helpers.h"

namespace {

constexpr char kNew[] = "new";

struct Operation
{
    const char* name;
    std::function<CK_RV(const Session&)> run;
    /// The objects that it changes or destroys, as namesOf tells them.
    Names named = {};
    bool mayLoseThem = false;
};

void PrintTo(const Operation& operation, std::ostream* out) { *out << operation.name; }

const TestKey& ecKey()
{
    static const TestKey key = TestKey::newEc("secp384r1");
    return key;
}

CK_RV importEcKey(const Session& session)
{
    const CK_RV code = session.create(ecKey().privateKey(kNew));
    return code != CKR_OK ? code : session.create(ecKey().publicKey(kNew));
}

std::vector<CK_OBJECT_HANDLE> findOfRsaKey(const Session& session) { return session.find({{CKA_LABEL, kRsaKey}}); }

CK_RV destroyAll(const Session& session, const std::vector<CK_OBJECT_HANDLE>& objects)
{
    for (const CK_OBJECT_HANDLE object : objects)
        if (const CK_RV code = session.destroy(object))
            return code;
    return CKR_OK;
}

Attributes root() { return TestKey::rsa(2).certificate("root", CertificateKind::Root); }
Attributes note() { return dataObject("note", noise(300)); }

std::vector<Operation> operations()
{
    using S = const Session&;
    return {
        {"GenerateKey",
         [](S s) {
             return s.generateEc("secp224r1", {{CKA_LABEL, kNew}}).code;
         }},
        {"ImportRsaKey", [](S s) { return s.create(TestKey::rsa(2).privateKey(kNew)); }},
        {"ImportEcKey", importEcKey},
        {"ChangeKey",
         [](S s) {
             return s.set(s.findOne(CKO_PRIVATE_KEY, kRsaKey), {{CKA_SUBJECT, noise(40)}});
         },
         {"private rsa"}},
        {"ReplaceCertificate",
         [](S s) { return s.create(TestKey::rsa(1).certificate(kRsaKey, CertificateKind::Logon)); },
         {"certificate rsa"}},
        {"DestroyContainer",
         [](S s) { return destroyAll(s, findOfRsaKey(s)); },
         {"certificate rsa", "private rsa", "public rsa"},
         true},
        {"CreateData", [](S s) { return s.create(dataObject(kNew, noise(300), true)); }},
        {"ChangeData",
         [](S s) {
             return s.set(s.findOne(CKO_DATA, "note"), {{CKA_VALUE, noise(500)}});
         },
         {"data note"}},
        {"DestroyData",
         [](S s) {
             return destroyAll(s, s.find({{CKA_LABEL, "note"}}));
         },
         {"data note"},
         true},
        {"CreateStore", [](S s) { return s.create(ecKey().certificate(kNew, CertificateKind::Authority)); }},
        {"AddToStore", [](S s) { return s.create(TestKey::rsa(2).certificate(kNew, CertificateKind::Root)); }},
        {"ChangeInStore",
         [](S s) {
             return s.set(s.findOne(CKO_CERTIFICATE, "root"), {{CKA_ID, noise(40)}});
         },
         {"certificate root"}},
        {"DestroyInStore",
         [](S s) {
             return destroyAll(s, s.find({{CKA_VALUE, valueIn(root())}}));
         },
         {"certificate root"},
         true},
    };
}

class PulledCard : public testing::TestWithParam<Operation>
{};

} // namespace

TEST_P(PulledCard, KeepsTheOtherObjectsAndAllowsAnotherAttempt)
{
    const Operation& operation = GetParam();
    TestModule module(withKeys());
    const Session first = module.openAsUser();
    for (const Attributes& object : {note(), dataObject("secret", {1}, true), root()})
        first.add(object);
    const Picture before = pictureOf(first);

    const auto expectOthersIntact = [&](const Session& session) {
        const Picture now = pictureOf(session);
        const Names names = namesOf(session);
        for (const auto& object : before) {
            const bool isNamed = operation.named.count(object.first) > 0;
            EXPECT_TRUE(isNamed ? operation.mayLoseThem || names.count(object.first) == 1 : now.count(object) == 1)
                << object.first;
        }
    };
    std::set<std::string> checked; // most commands change nothing that lasts
    sweep(module, CardFault::Remove, kAnyIns, operation.run, [&](const Session&, CK_RV) {
        if (!checked.insert(module.card().save()).second)
            return;
        reinsert(module);
        EXPECT_EQ(0u, module.tokenInfo().flags & (CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED));
        const Session session = module.openAsUser();
        expectOthersIntact(session);
        if (operation.named.count("public rsa") == 0) {
            EXPECT_EQ(CKR_OK, signWith(session, kRsaKey));
        }
        EXPECT_EQ(CKR_OK, operation.run(session));
        EXPECT_EQ(CKR_OK, signWith(session, kEcKey));
        expectOthersIntact(expectSameAfterRestart(module, session));
    });
}

INSTANTIATE_TEST_SUITE_P(, PulledCard, testing::ValuesIn(operations()),
                         [](const auto& row) { return std::string(row.param.name); });

TEST(PulledCardWithoutDirectory, AllowsAnotherAttempt)
{
    TestModule module;
    CardFiles files(module);
    ASSERT_TRUE(files.wrapper().DeleteDirectory(kP11Directory));
    files.insertInto(module);
    const auto create = [](const Session& session) { return session.create(note()); };
    sweep(module, CardFault::Remove, kAnyIns, create, [&](const Session&, CK_RV) {
        reinsert(module);
        const Session session = module.openAsUser();
        EXPECT_EQ(CKR_OK, create(session));
        expectSameAfterRestart(module, session);
    });
}

TEST(PulledCardWithALoneMember, LeavesNoKeyThatNobodyCanDestroy)
{
    for (const bool isCertificate : {false, true}) {
        SCOPED_TRACE(isCertificate ? "of a hidden key" : "a private key");
        TestModule module;
        const Session first = module.openAsUser();
        const CK_OBJECT_HANDLE key = first.add(TestKey::rsa(1).privateKey(kRsaKey));
        if (isCertificate) {
            first.add(TestKey::rsa(1).certificate(kRsaKey));
            ASSERT_EQ(CKR_OK, first.destroy(key));
        }
        const auto destroy = [](const Session& session) { return destroyAll(session, findOfRsaKey(session)); };
        std::set<std::string> checked;
        sweep(module, CardFault::Remove, kAnyIns, destroy, [&](const Session&, CK_RV) {
            if (!checked.insert(module.card().save()).second)
                return;
            reinsert(module);
            EXPECT_EQ(CKR_OK, destroy(module.openAsUser()));
            EXPECT_EQ(0u, CardFiles(module).countKeys());
        });
    }
}

TEST(PulledCardWhileTheContainerMapGrows, StillTakesALogonCertificate)
{
    TestModule module(withKeys());
    const auto generate = [](const Session& session) { return session.generateEc("secp224r1").code; };
    const Attributes certificate = TestKey::rsa(1).certificate(kRsaKey, CertificateKind::Logon);
    for (const uint8_t instruction : {kCreateFile, kUpdateBinary}) {
        const std::string sound = module.card().save();
        sweep(module, CardFault::Remove, instruction, generate, [&](const Session&, CK_RV) {
            reinsert(module);
            EXPECT_EQ(CKR_OK, module.openAsUser().create(certificate));
            EXPECT_EQ(kContainerValid | kContainerDefault, CardFiles(module).containerFlags().at(0));
        });
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), sound));
    }
}
