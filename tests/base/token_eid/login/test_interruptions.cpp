/// Each command of each operation on the card's PINs fails once.
#include "tests/base/token_eid/login/eid_pins.h"

namespace {

constexpr char kNewPin[] = "86428642";

// One row of the table: the card to start with, who is logged in beforehand, the call to interrupt
// and what it may change.
struct Operation
{
    const char* name;
    EidSetup setup;
    // With kNoUserType, prepare() leaves the session public.
    CK_USER_TYPE loggedIn;
    std::function<CK_RV(const Session&)> call;
    std::optional<EidPins::Index> changes = {}; // the PIN that gets the new value
    // The card is emptied on the way, so the user's PIN and the key are gone afterwards.
    bool erases = false;
};

const Operation& operationAt(size_t index)
{
    // Must stand before the table, whose rows are built from it on the first call.
    static const EidSetup besideSessions = withSettings("ExceptionP11=1");
    const auto login = [](const Session& session) { return session.login(); };
    const auto initPin = [](const Session& session) { return session.initPin(kNewPin); };
    static const Operation operations[] = {
        {"Login", {}, kNoUserType, login},
        {"LoginWithSessionPins", withSessionPins(), kNoUserType, login},
        {"Logout", {}, CKU_USER, [](const Session& session) { return session.logout(); }},
        {"Change", withoutSessionPins(), CKU_USER,
         [](const Session& session) { return session.setPin(kUserPin, kNewPin); }, kUser},
        {"OfficersChange", {}, CKU_SO, [](const Session& session) { return session.setPin(kSoPin, kNewPin); }, kAdmin},
        {"Unblock", {}, CKU_SO, initPin, kUser},
        {"FirstPin", with(&EidProfile::userPin, ""), kNoUserType, initPin, kUser},
        {"OfficersProof", besideSessions, kNoUserType, [](const Session&) { return initToken(kSoPin); }},
        {"Recycling", with(&EidProfile::recyclable, true, besideSessions), CKU_USER,
         [](const Session&) { return initToken(kNewPin); }, kAdmin, true},
    };
    // The index is not checked and must be below kOperationCount.
    return operations[index];
}
// Must equal the number of rows above, because the range of the test parameter comes from it. A
// smaller number would leave out the last operations, a larger one would read past the table.
constexpr size_t kOperationCount = 9;

Session prepare(EidModule& module, const Operation& operation)
{
    const Session session = module.open();
    if (operation.loggedIn != kNoUserType) {
        EXPECT_EQ(CKR_OK, session.login(operation.loggedIn, operation.loggedIn == CKU_SO ? kSoPin : kUserPin));
    }
    // Forgets the commands of the login, so that the first one recorded afterwards is the first of
    // the operation. Both the count in the dry run and the index in interrupt() rely on it.
    module.card().takeCommands();
    return session;
}

/// Whatever has happened, the holder gets to a signature with the PINs that the card has now.
void expectUsable(EidModule& module, const Operation& operation)
{
    RecordedEidCard& card = module.card();
    // A recycling cut short may have left the card half done. Repeating it with the same PIN must
    // finish it.
    if (operation.erases) {
        C_CloseAllSessions(EidModule::kSlot);
        ASSERT_EQ(CKR_OK, initToken(kNewPin));
    }
    const Session session = module.open();
    // The user can't log in beside the officer, so a login of the officer that has survived ends
    // first.
    if (session.state() == CKS_RW_SO_FUNCTIONS) {
        EXPECT_EQ(CKR_OK, session.logout());
    }
    // A card without a user PIN takes its first one in a public session, without the officer.
    if (valueOf(card, kUser).empty()) {
        ASSERT_EQ(CKR_OK, session.initPin(kNewPin));
    }
    // A login that survived the fault and still signs is enough. Otherwise the holder logs in
    // again.
    if (session.state() == CKS_RW_USER_FUNCTIONS && signInLogin(session) == CKR_OK)
        return;
    // Only a change whose answer was lost can have left the old PIN held.
    EXPECT_LE(2, triesOf(card, kUser));
    // Asks the card for its present PIN, so this works whether or not the interrupted change took
    // effect.
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, valueOf(card, kUser).c_str()));
    if (operation.erases) {
        EXPECT_TRUE(session.find({{CKA_LABEL, kRsaKey}}).empty());
    } else {
        EXPECT_EQ(CKR_OK, signInLogin(session));
    }
}

void interrupt(const Operation& operation, CardFault fault, size_t count)
{
    EidModule module(withKey(operation.setup));
    RecordedEidCard& card = module.card();
    const Session session = prepare(module, operation);
    const CK_STATE before = session.state();
    // Counted from here: `count` is the command of the operation that fails, starting with 1.
    card.fault(fault, static_cast<int>(count), kAnyIns, 0x6F00);
    const CK_RV code = operation.call(session);
    card.clearFaults();

    // Success is allowed, since an operation may get over the failure of some command.
    if (code != CKR_OK) {
        EXPECT_EQ(fault == CardFault::Remove ? CKR_DEVICE_REMOVED : CKR_DEVICE_ERROR, code);
    }
    if (operation.changes) {
        // Nobody can know of a change whose own answer is lost, and C_InitToken does more than to set a PIN.
        const bool isUncertain = fault == CardFault::Lost && card.takeCommands().at(count - 1)[1] == kInsChangePin;
        const bool isChanged = valueOf(card, *operation.changes) == kNewPin;
        // Success must mean the new PIN and failure the old one. Only an uncertain change or a
        // recycling may fail and still have set the new value.
        EXPECT_TRUE(code == CKR_OK ? isChanged : !isChanged || isUncertain || operation.erases);
    }
    EXPECT_FALSE(isAuthenticated(card));
    // No fault may cost a try, even when the token repeats a check or gives up midway.
    EXPECT_EQ(3, triesOf(card, kUser));
    EXPECT_EQ(3, triesOf(card, kAdmin));
    if (fault == CardFault::Remove) {
        module.insertCard();
    } else {
        const CK_STATE state = session.state();
        // The login belongs to all sessions of the token, so a new session must show the same
        // state as the old one.
        EXPECT_EQ(state, module.open().state());
        // A failure may keep the login or end it, but must not turn it into another one.
        if (code != CKR_OK && state != before) {
            EXPECT_EQ(CKS_RW_PUBLIC_SESSION, state);
        }
        if (state == CKS_RW_PUBLIC_SESSION) {
            EXPECT_FALSE(showsPrivateKey(session));
        }
    }
    expectUsable(module, operation);
}

class PinInterruptions : public testing::TestWithParam<std::tuple<size_t, bool>>
{};

} // namespace

TEST_P(PinInterruptions, CostNoTryAndLeaveTheCardUsable)
{
    const auto& [index, isStrict] = GetParam();
    // A copy, because the table is shared by all tests and the profile is changed next.
    Operation operation = operationAt(index);
    operation.setup.profile.strict = isStrict;
    size_t commandCount = 0;
    {
        // A run without faults tells how many commands there are to interrupt. Each fault then
        // gets a new module, so no damage carries over.
        EidModule module(withKey(operation.setup));
        ASSERT_EQ(CKR_OK, operation.call(prepare(module, operation)));
        commandCount = module.card().takeCommands().size();
    }
    for (const CardFault fault : {CardFault::Status, CardFault::Lost, CardFault::Remove}) {
        // With 4 commands, for example, this makes 12 runs: each of the 3 faults at each command.
        for (size_t count = 1; count <= commandCount; ++count) {
            SCOPED_TRACE("fault " + std::to_string(static_cast<int>(fault)) + " at command " + std::to_string(count));
            interrupt(operation, fault, count);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Eid, PinInterruptions,
                         testing::Combine(testing::Range<size_t>(0, kOperationCount), testing::Bool()),
                         [](const auto& parameter) {
                             // Names must be unique, and every operation runs on both kinds of
                             // card: "Login" and "LoginOnAStrictCard".
                             const bool isStrict = std::get<1>(parameter.param);
                             return operationAt(std::get<0>(parameter.param)).name +
                                    std::string(isStrict ? "OnAStrictCard" : "");
                         });
