// Each command of each operation that changes objects fails once: by a status word, and by pulling the card.

#include "tests/base/token_eid/store/store_helpers.h"

namespace {

constexpr char kNew[] = "new";
constexpr char kOld[] = "old";
// The bystander has to survive whatever happens, the old key is what the operations work on, and
// the new key is the one that gets imported.
constexpr int kBystanderKey = 1, kOldKey = 2, kNewKey = 3;

struct Operation
{
    const char* name;
    /// It can be run again on what a failed attempt has left.
    std::function<CK_RV(const Session&)> run;
    /// The objects whose attributes it changes.
    Names changed = {};
    /// Those that it destroys.
    Names destroyed = {};
    // False where the operation removes the private key, so that signing with it is not asked for
    // afterwards.
    bool keepsOldKey = true;
    /// A call that fails has changed nothing.
    bool isAtomic = false;
};

// Made once, at the first call, because operations and fixture must use the same certificates.
// Numbers 0 and 1 are on the card from the start; number 2 is the one that AddRoot brings.
const Attributes& root(int number)
{
    static const Attributes roots[] = {foreignCertificate("root", CertificateKind::Root),
                                       foreignCertificate("other root", CertificateKind::Root),
                                       foreignCertificate(kNew, CertificateKind::Root)};
    return roots[number];
}

/// They have this identifier even without their file.
std::vector<CK_OBJECT_HANDLE> findOfOldKey(const Session& session, const Attributes& attributes = {})
{
    return session.find(
        with(attributes, {{CKA_ID, hashOf("SHA1", valueIn(smallKey(kOldKey).publicKey(""), CKA_MODULUS))}}));
}

// Stops at the first failure and returns its code. An empty list gives CKR_OK, so an operation can
// be repeated when an earlier attempt has already destroyed its objects.
template <typename Action>
CK_RV forEach(const std::vector<CK_OBJECT_HANDLE>& objects, const Action& action)
{
    CK_RV code = CKR_OK;
    for (auto object = objects.begin(); code == CKR_OK && object != objects.end(); ++object)
        code = action(*object);
    return code;
}

using Finder = std::function<std::vector<CK_OBJECT_HANDLE>(const Session&)>;

// Returns a search rather than handles, because each attempt may run in another session, where the
// handles can differ.
Finder ofOldKey(CK_OBJECT_CLASS objectClass)
{
    return [=](const Session& session) { return findOfOldKey(session, {{CKA_CLASS, objectClass}}); };
}

Finder matching(const Attributes& attributes)
{
    return [=](const Session& session) { return session.find(attributes); };
}

// The lambda holds its own copy of the attributes, since it runs long after the table that made it
// is gone.
auto creating(const Attributes& object)
{
    return [=](const Session& session) { return session.create(object); };
}

auto changing(const Finder& find, const Attributes& change)
{
    return [=](const Session& s) { return forEach(find(s), [&](auto object) { return s.set(object, change); }); };
}

auto destroying(const Finder& find)
{
    return [=](const Session& s) { return forEach(find(s), [&](auto object) { return s.destroy(object); }); };
}

CK_RV generateKey(const Session& session) { return session.generateRsa(1024, {{CKA_LABEL, kNew}}).code; }

CK_RV showPublicKey(const Session& session)
{
    // A failed attempt may already have left the public key in place, and creating it a second
    // time is refused. A key that is shown therefore counts as done.
    const bool isShown = !ofOldKey(CKO_PUBLIC_KEY)(session).empty();
    return isShown ? CKR_OK : session.create(smallKey(kOldKey).publicKey(kOld));
}

/// Made when a test asks for it, because its keys take time.
Operation operationOf(const std::string& name)
{
    const Names ofKey = {"certificate old", "private old"};
    // Goes by the label, which ChangeData leaves alone. A search by value would no longer find the
    // note after a change that took effect before the error.
    const Finder note = matching({{CKA_LABEL, "note"}});
    const Finder firstRoot = matching({{CKA_VALUE, valueIn(root(0))}});
    // Destroys the private key before the certificate. A plain search gives the certificate first,
    // so the two container operations reach the last object by different ways.
    const Finder ofOldKeyFirst = [](const Session& s) {
        auto objects = ofOldKey(CKO_PRIVATE_KEY)(s);
        for (const CK_OBJECT_CLASS other : {CKO_CERTIFICATE, CKO_PUBLIC_KEY})
            for (const CK_OBJECT_HANDLE object : ofOldKey(other)(s))
                objects.push_back(object);
        return objects;
    };
    // After the name and the action come the changed names, the destroyed names, keepsOldKey and
    // isAtomic. Each name in kOperationNames needs its row here, because the search below expects
    // to find one.
    const Operation operations[] = {
        {"GenerateKey", generateKey, {}, {}, true, true},
        {"ImportKey", creating(smallKey(kNewKey).privateKey(kNew)), {}, {}, true, true},
        {"ShowPublicKey", showPublicKey},
        {"ChangeKey", changing(ofOldKey(CKO_PRIVATE_KEY), {{CKA_SUBJECT, noise(40)}}), {"private old"}},
        {"ReplaceCertificate",
         creating(smallKey(kOldKey).certificate(kOld, CertificateKind::Logon)),
         {"certificate old"},
         {},
         true,
         true},
        {"HideKey", destroying(ofOldKey(CKO_PRIVATE_KEY)), {}, {"private old"}, false},
        {"DestroyContainer", destroying([](const Session& s) { return findOfOldKey(s); }), {}, ofKey, false},
        {"DestroyContainerKeyFirst", destroying(ofOldKeyFirst), {}, ofKey, false},
        {"CreateData", creating(dataObject(kNew, noise(300), true)), {}, {}, true, true},
        {"ChangeData", changing(note, {{CKA_VALUE, noise(500)}}), {"data note"}},
        {"DestroyData", destroying(note), {}, {"data note"}},
        {"AddRoot", creating(root(2))},
        {"ChangeRoot", changing(firstRoot, {{CKA_ID, noise(40)}}), {"certificate root"}},
        {"DestroyRoot", destroying(firstRoot), {}, {"certificate root"}},
    };
    return *std::find_if(std::begin(operations), std::end(operations), [&](auto& row) { return row.name == name; });
}

constexpr const char* kOperationNames[] = {
    "GenerateKey",        "ImportKey",   "ShowPublicKey",    "ChangeKey",
    "ReplaceCertificate", "HideKey",     "DestroyContainer", "DestroyContainerKeyFirst",
    "CreateData",         "ChangeData",  "DestroyData",      "AddRoot",
    "ChangeRoot",         "DestroyRoot",
};

class EidInterruption : public testing::TestWithParam<std::tuple<const char*, CardFault>>
{
protected:
    // The members are already set up when this body runs. The old key gets no public key object,
    // which leaves ShowPublicKey something to do.
    EidInterruption()
    {
        const Session session = module.openAsUser();
        addAll(session, smallKey(kBystanderKey), "bystander");
        session.add(smallKey(kOldKey).privateKey(kOld));
        session.add(smallKey(kOldKey).certificate(kOld));
        for (const Attributes& object :
             {dataObject("note", noise(300)), dataObject("secret", {1}, true), root(0), root(1)})
            session.add(object);
        // Taken when the objects are complete; the later checks compare with this state.
        before = pictureOf(session);
    }

    void expectOthersIntact(const Session& session) const
    {
        const Picture now = pictureOf(session);
        const Names names = namesOf(session);
        for (const auto& object : before) {
            // An object that the operation changes is looked up by its name alone, since its
            // attributes may be old or new. Any other must be there exactly once with the same
            // attributes; a destroyed one may be there or not.
            const size_t count = operation.changed.count(object.first) ? names.count(object.first) : now.count(object);
            EXPECT_TRUE(operation.destroyed.count(object.first) || count == 1) << object.first;
        }
        EXPECT_EQ(CKR_OK, signWith(session, "bystander"));
        if (operation.keepsOldKey) {
            EXPECT_EQ(CKR_OK, signByModulus(session, smallKey(kOldKey)));
        }
    }

    /// Each key and each data file belongs to an object, by which its place can be had again.
    void expectNoPlaceLost(const Session& session) const
    {
        // The names are sorted, so the range from "data" to "data99" holds the data files and
        // leaves out cont00 and its like.
        const Names files = filesIn(module, kVendor);
        EXPECT_EQ(session.find({{CKA_CLASS, CKO_DATA}}).size(),
                  std::distance(files.lower_bound("data"), files.upper_bound("data99")));
        // HideKey removes the private key object while the certificate keeps the container, so the
        // card holds one key more than the session shows.
        const bool hidesKey = operation.name == std::string("HideKey");
        EXPECT_EQ(session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).size() + hidesKey, keysOn(module).size());
    }

    /// Only what the token stores: the counters of the cache file and of secure messaging differ all the time.
    std::string contents() const
    {
        std::string text = testing::PrintToString(keysOn(module));
        for (const char* directory : {kMscp, kVendor})
            for (const std::string& name : filesIn(module, directory)) {
                const Bytes& stored = fileOf(module, directory, name.c_str()).stored;
                text += name + std::string(stored.begin(), stored.end());
            }
        // Just the size of each key goes in, so two states that differ in nothing but key values
        // count as the same.
        for (const auto& [id, key] : module.card().inside().keys().save())
            text += std::to_string(key.size());
        return text;
    }

    const Operation operation = operationOf(std::get<0>(GetParam()));
    const CardFault fault = std::get<1>(GetParam());
    const bool isPulled = fault == CardFault::Remove;
    EidModule module;
    Picture before;
};

} // namespace

TEST_P(EidInterruption, KeepsTheOtherObjectsAndAllowsAnotherAttempt)
{
    std::set<std::string> checked; // most commands change nothing that lasts
    // The operation runs with the fault at one command after another, and the function below
    // judges what each run has left.
    sweepCard(module, EidProfile(), fault, kAnyIns, operation.run, [&](const Session& session, CK_RV code) {
        const std::string left = contents();
        // With the card pulled there is nothing to read through the old session; the state is then
        // judged after the card is back.
        const Picture shown = isPulled ? Picture() : pictureOf(session);
        reinsert(module);
        // The interrupted commands must not use up the attempts for the PIN.
        EXPECT_EQ(0u, module.tokenInfo().flags & (CKF_USER_PIN_FINAL_TRY | CKF_USER_PIN_LOCKED));
        // After a pulled card, or after a failure in an operation of several steps, the result may
        // lie between old and new, so the strict comparison is left out.
        if (!isPulled && (code == CKR_OK || operation.isAtomic)) {
            const Session next = module.openAsUser();
            EXPECT_EQ(shown, pictureOf(next));
            // Both ways count: success must have changed the objects, and failure must have left
            // them as they were.
            EXPECT_EQ(code == CKR_OK, shown != before) << "the program was told otherwise";
            next.close();
        }
        // The costly second attempt runs once for each distinct state of the card, however many
        // commands lead to it.
        if (!checked.insert(left).second)
            return;
        const Session next = module.openAsUser();
        expectOthersIntact(next);
        // The same operation has to finish from whatever the interruption left, without any repair
        // beforehand.
        EXPECT_EQ(CKR_OK, operation.run(next));
        const Session last = expectSameAfterRestart(module, next);
        expectOthersIntact(last);
        expectNoPlaceLost(last);
    });
}

INSTANTIATE_TEST_SUITE_P(, EidInterruption,
                         testing::Combine(testing::ValuesIn(kOperationNames),
                                          testing::Values(CardFault::Status, CardFault::Remove)),
                         [](const auto& row) {
                             // Gives names such as "HideKeyPulled" and "HideKeyRefused".
                             return std::get<0>(row.param) +
                                    std::string(std::get<1>(row.param) == CardFault::Remove ? "Pulled" : "Refused");
                         });
