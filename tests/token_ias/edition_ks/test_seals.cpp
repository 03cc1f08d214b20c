/// Seals with the signature PIN of one login, and the limits of that.
#include "tests/token_ias/login/scripted_holder.h"

#include <atomic>

namespace {

/// Since the machine's start; 0 lets the clock run.
std::atomic<time_t> g_frozenTime{0};

// All bits set, which is how a limit of -1 is reported.
constexpr CK_ULONG kUnlimited = ~CK_ULONG{0};

class Seals : public testing::Test
{
protected:
    // The frozen time is global to the program and would otherwise go on into the next test.
    ~Seals() override { g_frozenTime = 0; }

    /// The key that the signature PIN guards gets a certificate of this kind.
    void start(const std::string& settings, CertificateKind kind = CertificateKind::Seal, const ModuleSetup& setup = {})
    {
        // emplace would evaluate its argument while the old module still exists, so that one is
        // ended first.
        module.reset();
        module.emplace(withKeys(withSettings(settings, setup)));
        session.emplace(module->openAsUser());
        // The new certificate is made for the same public key, so only its kind changes.
        ASSERT_EQ(CKR_OK, session->destroy(session->findOne(CKO_CERTIFICATE, kQualifiedKey)));
        const TestKey key = TestKey::of(*session, session->findOne(CKO_PUBLIC_KEY, kQualifiedKey));
        session->add(key.certificate(kQualifiedKey, kind));
    }

    /// Sessions of other programs, each of which has sealed once.
    std::vector<Session> startWorkers()
    {
        std::vector<Session> workers;
        for (int i = 0; i < 4; ++i) {
            // Each session belongs to another program and logs in for itself, so each one comes to
            // hold the PIN on its own.
            workers.push_back(module->openAsUser(module->plugOtherProgram()));
            EXPECT_EQ(CKR_OK, workers.back().login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
            EXPECT_EQ(CKR_OK, signWith(workers.back(), kQualifiedKey));
        }
        return workers;
    }

    CK_RV login(const char* pin = kSignaturePin) const { return session->login(CKU_CONTEXT_SPECIFIC, pin); }
    CK_RV seal() const { return signWith(*session, kQualifiedKey); }
    // What remains of the limit is the last number of the attribute: seals for a count, seconds
    // for a time.
    CK_ULONG left() const { return session->getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).back(); }

    std::optional<TestModule> module;
    std::optional<Session> session;
};

} // namespace

extern "C" int __real_clock_gettime(clockid_t clock, timespec* out);
// The linker's wrap option sends calls of clock_gettime here and keeps the real function under the
// other name. Only CLOCK_BOOTTIME can be frozen; other clocks run on.
extern "C" int __wrap_clock_gettime(clockid_t clock, timespec* out)
{
    if (clock != CLOCK_BOOTTIME || g_frozenTime == 0)
        return __real_clock_gettime(clock, out);
    *out = {g_frozenTime, 0};
    return 0;
}

TEST_F(Seals, TakeTheirLimitFromTheSettings)
{
    // The first number tells the kind of limit, 1 for time and 2 for a count, and the count wins
    // when both are set. Counts end at 1000, which -5 also gives, and times at 604800 seconds, or
    // seven days. Only -1 means unlimited.
    const std::pair<const char*, std::vector<CK_ULONG>> rows[] = {
        {"P11PCUN=1", {2, 1}},
        {"P11PCUN=5\nP11PCUT=60", {2, 5}},
        {"P11PCUN=1001", {2, 1000}},
        {"P11PCUN=-5", {2, 1000}},
        {"P11PCUN=-1", {2, kUnlimited}},
        {"P11PCUT=100000", {1, 100000}},
        {"P11PCUN=0\nP11PCUT=700000", {1, 604800}},
        {"P11PCUT=-1", {1, kUnlimited}},
    };
    for (const auto& [settings, typeAndLimit] : rows) {
        module.emplace(withSettings(settings));
        const std::vector<CK_ULONG> info = module->open().getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO);
        EXPECT_EQ(typeAndLimit, (std::vector{info.at(1), info.at(2)})) << settings;
    }
}

TEST_F(Seals, AreAsManyAsTheCountAllowsAndNotOneMore)
{
    start("P11PCUN=2");
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(CKR_OK, login());
        EXPECT_EQ(CKR_OK, seal());
        // The card no longer holds the PIN as verified after a seal, so the next one depends on
        // the PIN kept from the login.
        EXPECT_FALSE(isAnyVerified(module->card()));
        EXPECT_EQ(CKR_OK, signWith(*session, kEcKey)); // the user's own signatures are not counted
        EXPECT_EQ(CKR_PIN_INCORRECT, login("999999")); // and a failed login changes nothing
        EXPECT_EQ(CKR_OK, seal());
        EXPECT_EQ(CKR_PIN_EXPIRED, seal());
        // Two seals have used up the limit of 2 and the third was refused. What is left then reads
        // 2 again, though a new login is needed.
        EXPECT_EQ(2u, left());
        EXPECT_EQ(CKR_PIN_EXPIRED, seal()); // the count has begun anew, but the PIN is gone
    }
}

TEST_F(Seals, AreNotCountedWhenOnlyTheLengthIsAsked)
{
    start("P11PCUN=1");
    CK_MECHANISM mechanism = {CKM_ECDSA, nullptr, 0};
    CK_BYTE hash[32] = {1}, signature[64];
    CK_ULONG length = 0;
    ASSERT_EQ(CKR_OK, C_SignInit(*session, &mechanism, session->findOne(CKO_PRIVATE_KEY, kQualifiedKey)));
    ASSERT_EQ(CKR_OK, login());
    // With a length of 0 the buffer is too small. The next call only asks for the length and sets
    // it, which gives the third call its room. Neither may use up the single seal allowed or end
    // the operation.
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, C_Sign(*session, hash, sizeof hash, signature, &length));
    EXPECT_EQ(CKR_OK, C_Sign(*session, hash, sizeof hash, nullptr, &length));
    EXPECT_EQ(CKR_OK, C_Sign(*session, hash, sizeof hash, signature, &length));
    EXPECT_EQ(0u, left());
}

TEST_F(Seals, EndWithTheirTime)
{
    start("P11PCUT=60");
    // Less than the limit of 60, so taking the limit from the present time would go below zero. It
    // must not be 0, which lets the clock run.
    g_frozenTime = 10; // the machine has just started
    ASSERT_EQ(CKR_OK, login());
    g_frozenTime += 59;
    EXPECT_EQ(CKR_OK, seal());
    // The login was at 10 and the time is now 70. After 59 seconds a seal still works, after 60 it
    // does not.
    g_frozenTime += 1;
    EXPECT_EQ(CKR_PIN_EXPIRED, seal());
    EXPECT_EQ(0u, left());
    EXPECT_EQ(CKR_PIN_EXPIRED, seal());
    ASSERT_EQ(CKR_OK, login());
    EXPECT_EQ(CKR_OK, seal());
}

TEST_F(Seals, OutlastTheSessionsOnlyWithoutALimitToCount)
{
    // An unlimited time outlasts the session, as does having no setting. An unlimited count does
    // not, and neither does a time of 600 seconds that has not run out.
    const std::pair<const char*, CK_RV> rows[] = {
        {"", CKR_OK}, {"P11PCUT=-1", CKR_OK}, {"P11PCUT=600", CKR_PIN_EXPIRED}, {"P11PCUN=-1", CKR_PIN_EXPIRED}};
    for (const auto& [settings, inNextSession] : rows) {
        SCOPED_TRACE(settings);
        start(settings);
        ASSERT_EQ(CKR_OK, login());
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(CKR_OK, seal());
        ASSERT_EQ(CKR_OK, session->close());
        session.emplace(module->openAsUser());
        EXPECT_EQ(inNextSession, seal());
    }
}

TEST_F(Seals, WithoutSettingsEndWhenTheCardForgetsThePinWithASignature)
{
    for (const auto& [settings, second] : {std::pair{"", CKR_PIN_EXPIRED}, {"P11PCUN=5", CKR_OK}}) {
        SCOPED_TRACE(settings);
        start(settings);
        RecordedCard& card = module->card();
        // When the card gets the command to compute a signature, a VERIFY is made to answer 63C3,
        // which in ISO 7816 means not verified with three tries left. Only with P11PCUN=5 does the
        // second seal still succeed.
        card.forge = [&](const Bytes& command, Bytes&) {
            if (slice(command, 1, 3) == Bytes{0x2A, 0x9E, 0x9A})
                card.fault(CardFault::Status, 1, kVerify, 0x63C3);
        };
        ASSERT_EQ(CKR_OK, login());
        EXPECT_EQ(CKR_OK, seal());
        EXPECT_EQ(second, seal());
    }
}

TEST_F(Seals, CostOneTryWhenThePinWasChangedElsewhere)
{
    start("P11PCUN=-1");
    ASSERT_EQ(CKR_OK, login());
    changeElsewhere(module->card(), kSignature, kSignaturePin, "135790");
    // The first seal presents the old PIN and takes the tries from 3 to 2. The others must fail
    // without presenting it again.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(CKR_PIN_INCORRECT, seal());
    EXPECT_EQ(2, triesOf(module->card(), kSignature));
}

TEST_F(Seals, OfSeveralProgramsCostOneTryWhenThePinWasChanged)
{
    start("P11PCUN=-1");
    const std::vector<Session> workers = startWorkers();
    ASSERT_EQ(CKR_OK, login());
    ASSERT_EQ(CKR_OK, session->setPin(kSignaturePin, "135790"));

    // The first worker's first seal costs the one try. The count stays at 2 through all later
    // ones, though each worker still held the old PIN, and the user's own login survives.
    for (const Session& worker : workers) {
        EXPECT_EQ(CKR_PIN_INCORRECT, signWith(worker, kQualifiedKey));
        EXPECT_EQ(CKR_PIN_INCORRECT, signWith(worker, kQualifiedKey));
        EXPECT_EQ(CKS_RW_USER_FUNCTIONS, worker.state());
        EXPECT_EQ(2, triesOf(module->card(), kSignature));
    }
    for (const Session& worker : workers) {
        ASSERT_EQ(CKR_OK, worker.login(CKU_CONTEXT_SPECIFIC, "135790"));
        // With a try missing, the new PIN must still be used for the seal that follows.
        EXPECT_FALSE(hasValue(module->card(), kSignature, "999999")); // a try is lost, but not for an old PIN
        EXPECT_EQ(CKR_OK, signWith(worker, kQualifiedKey));
        EXPECT_EQ(CKR_OK, signWith(worker, kEcKey));
    }
}

TEST_F(Seals, NeverSpendTheLastTryOfAPinThatWasChanged)
{
    // Finds the field with the maximum of 3 tries in an answer and sets its value to 0, as if the
    // card did not tell it.
    const auto hideMaxTries = [](const Bytes&, Bytes& answer) {
        const Bytes field = {0xC0, 1, 3};
        const auto found = std::search(answer.begin(), answer.end(), field.begin(), field.end());
        if (found != answer.end())
            found[2] = 0;
    };
    for (const bool isMaximumTold : {true, false}) {
        SCOPED_TRACE(isMaximumTold);
        start("P11PCUN=-1");
        // Set before the workers start, so that their programs also get the changed answers.
        if (!isMaximumTold)
            module->card().forge = hideMaxTries;
        const std::vector<Session> workers = startWorkers();
        changeElsewhere(module->card(), kSignature, kSignaturePin, "135790");
        for (const Session& worker : workers)
            EXPECT_EQ(CKR_PIN_INCORRECT, signWith(worker, kQualifiedKey));
        // Four programs hold the old PIN and the card had three tries. Two are spent, so the
        // remaining programs must fail without touching the last one.
        EXPECT_EQ(1, triesOf(module->card(), kSignature));
        for (const Session& worker : workers) {
            EXPECT_EQ(CKR_OK, worker.login(CKU_CONTEXT_SPECIFIC, "135790"));
            EXPECT_EQ(CKR_OK, signWith(worker, kQualifiedKey));
        }
    }
}

TEST_F(Seals, NeedACertificateForSeals)
{
    const ScriptedHolder holder;
    start("P11PCUN=5\nP11PinProvider=" + holder.program(), CertificateKind::User);
    ASSERT_EQ(CKR_OK, login());
    // The card forgets the PIN, so the seal needs it anew. With a User certificate the kept PIN is
    // not used and the holder is asked. The cancelled dialog leaves the count at 5.
    unverifyElsewhere(module->card(), kSignature);
    holder.will("cancel");
    EXPECT_EQ(CKR_FUNCTION_CANCELED, seal());
    EXPECT_EQ(5u, left());

    start("P11PCUN=5", CertificateKind::User); // nobody can be asked
    EXPECT_EQ(CKR_PIN_EXPIRED, seal());
}

TEST_F(Seals, TakeThePinOfALoginDialogWhoseBoxWasNotTicked)
{
    const ScriptedHolder holder;
    start("P11PCUT=-1\nP11PinProvider=" + holder.program());
    holder.will("pin=123456");
    // A null PIN makes the login ask through the dialog.
    ASSERT_EQ(CKR_OK, login(nullptr));
    unverifyElsewhere(module->card(), kSignature);
    EXPECT_EQ(CKR_OK, seal());
    // Only the login has asked. The seal succeeded after the card had forgotten the PIN, so it
    // used the one typed there.
    EXPECT_EQ(1u, holder.takeDialogs().size());
}

TEST_F(Seals, AreNotTriedWithTheFirstValueThatTheLoginHasReplaced)
{
    const ScriptedHolder holder;
    start("", CertificateKind::Seal, holder.at(withFirstValue(kSignature)));
    // The dialog replaces the first value by 135790 during the login. The seal must go by the new
    // value, not by the one that was passed to login.
    holder.will("new=135790 pin=123456");
    ASSERT_EQ(CKR_OK, login());
    EXPECT_EQ(CKR_OK, seal());
}
