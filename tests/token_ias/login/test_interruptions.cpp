/// The card is pulled at each command of each operation on its PINs.
#include "tests/token_ias/login/scripted_holder.h"

#include <set>

namespace {

constexpr char kNewPin[] = "24682468";

const std::map<uint8_t, const char*> kPins = {
    {kUser, kUserPin}, {kAdmin, kSoPin}, {kSignature, kSignaturePin}, {kPuk, kSignaturePuk}};

/// What an operation works with. `pin` is the present value of the PIN that it changes.
struct Desk
{
    // Both references are borrowed from the fixture, so a Desk is made for one run and not kept.
    TestModule& module;
    const ScriptedHolder& holder;
    std::string pin;
};

struct Operation
{
    const char* name;
    uint8_t changed; // The reference of the PIN that gets kNewPin; 0 for none.
    std::function<CK_RV(const Desk&, const Session&)> run;
    ModuleSetup setup = {};
    // Who is logged in before the operation starts; without a value it starts from a public
    // session.
    std::optional<CK_USER_TYPE> loggedIn = std::nullopt;
};

void PrintTo(const Operation& operation, std::ostream* out) { *out << operation.name; }

CK_RV setPin(const Desk& desk, const Session& session) { return session.setPin(desk.pin.c_str(), kNewPin); }

CK_RV initPin(const Desk&, const Session& session) { return session.initPin(kNewPin); }

/// A login in whose dialog the holder gives the new PIN, after the unblocking PIN or else the present one.
auto inDialog(CK_USER_TYPE userType, const char* unblockingPin = nullptr)
{
    return [=](const Desk& desk, const Session& session) {
        // A run that was cut off before its dialog leaves its script in the queue, and the next
        // run would answer with that old line.
        desk.holder.forgetScripts();
        desk.holder.will(std::string("new=") + kNewPin + " pin=" + (unblockingPin ? unblockingPin : desk.pin));
        return session.login(userType, nullptr);
    };
}

/// The same on the reader's keypad.
auto onKeypad(CK_USER_TYPE userType, const char* unblockingPin = nullptr)
{
    return [=](const Desk& desk, const Session& session) {
        // Keys left over from an interrupted run would be read ahead of the new ones. For the
        // unblocking, the keys are then 12345678E24682468E24682468E.
        desk.module.pinPad().forgetKeys();
        desk.module.pinPad().press((unblockingPin ? unblockingPin : desk.pin) + "E" + kNewPin + "E" + kNewPin + "E");
        return session.login(userType, nullptr);
    };
}

std::vector<Operation> operations()
{
    // The one setup with a pad. The fixture adds the PIN program only where there is none, so this
    // operation cannot fall back on a dialog.
    const ModuleSetup keypad = {editionProfile(), "", "ExceptionP11=0x80000000\n", PinPadMode::Direct};
    return {
        {"Login", 0, [](const Desk&, const Session& session) { return session.login(); }},
        {"SignatureLogin", 0,
         [](const Desk&, const Session& session) { return session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin); }},
        {"InitToken", 0, [](const Desk&, const Session&) { return initToken(kSoPin); }, withSettings("ExceptionP11=1")},
        {"ChangeUsersPin", kUser, setPin, {}, CKU_USER},
        {"ChangeOfficersPin", kAdmin, setPin, {}, CKU_SO},
        {"ChangeSignaturePin", kSignature, inDialog(CKU_CUSTOM_DLG_QPIN_CHANGE)},
        {"FirstChange", kUser, inDialog(CKU_USER), withFirstValue(kUser)},
        {"UnblockUsersPin", kUser, initPin, withPin(kUser, &IasPinProfile::tries, 0), CKU_SO},
        {"UnblockSignaturePin", kSignature, inDialog(CKU_CUSTOM_DLG_QPIN_UNBLOCK, kSignaturePuk),
         withPin(kSignature, &IasPinProfile::tries, 0)},
        {"UnblockOnKeypad", kUser, onKeypad(CKU_CUSTOM_DLG_PIN_UNBLOCK, kSoPin),
         withPin(kUser, &IasPinProfile::tries, 0, keypad)},
    };
}

class InterruptedPinOperation : public testing::TestWithParam<Operation>
{
protected:
    /// Inserts a card in this state, and does what comes before the operation.
    Session start(const std::string& state, const std::string& pin)
    {
        // A fresh card made from the saved state takes the place of the last one, so nothing of an
        // earlier round carries over on the card.
        m_module.insertCard(std::make_shared<RecordedCard>(m_setup.profile, state));
        const Session session = m_module.open();
        if (const auto userType = m_operation.loggedIn) {
            const uint8_t reference = *userType == CKU_SO ? kAdmin : kUser;
            // After an interruption the PIN to be changed may already have its new value, so the
            // caller says which one holds; the other PINs keep theirs.
            const char* value = reference == m_operation.changed ? pin.c_str() : kPins.at(reference);
            EXPECT_EQ(CKR_OK, session.login(*userType, value));
        }
        // Forgets the commands of the login, so that those counted later belong to the operation
        // alone.
        m_module.card().takeCommands();
        return session;
    }

    CK_RV run(const Session& session, const std::string& pin)
    {
        return m_operation.run({m_module, m_holder, pin}, session);
    }

    /// Tries the new value on a copy of the card.
    bool hasNewPin(const std::string& state)
    {
        m_module.insertCard(std::make_shared<RecordedCard>(m_setup.profile, state));
        return m_operation.changed != 0 && hasValue(m_module.card(), m_operation.changed, kNewPin);
    }

    void expectToRecoverFrom(const std::string& state)
    {
        const bool isChanged = hasNewPin(state);
        // hasNewPin() costs a try when the new value is not there yet. The state is therefore
        // inserted again before the tries are counted.
        m_module.insertCard(std::make_shared<RecordedCard>(m_setup.profile, state));
        // Compares with the tries that the profile started with: at least 2 of 3 must be left. For
        // a PIN that starts blocked the bound is -1, which always holds.
        for (const auto& [reference, profile] : m_setup.profile.pins)
            EXPECT_GE(triesOf(m_module.card(), reference), profile.tries - 1) << std::hex << +reference;

        const std::string pin = isChanged ? kNewPin : m_oldPin;
        // If the interrupted run had already changed the PIN, the operation is repeated with the
        // new value as the present one. A first change cannot be repeated, so in that case it
        // counts as done.
        const Session session = start(state, pin);
        // A PIN has only one first change.
        const bool isDone = isChanged && m_setup.profile.pins.at(m_operation.changed).changed == 0;
        EXPECT_EQ(CKR_OK, isDone ? CKR_OK : run(session, pin));
        // Closing the session ends its login, which the session opened further down would
        // otherwise share.
        ASSERT_EQ(CKR_OK, session.close());

        // The changed PIN must have the new value and each of the others its old one. For an
        // operation that changes none, the reference 0 matches no entry.
        for (const auto& [reference, value] : kPins)
            EXPECT_TRUE(hasValue(m_module.card(), reference, reference == m_operation.changed ? kNewPin : value));
        const Session user = m_module.open();
        ASSERT_EQ(CKR_OK, user.login(CKU_USER, m_operation.changed == kUser ? kNewPin : kUserPin));
        EXPECT_EQ(3u, user.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).size());
        EXPECT_EQ(CKR_OK, signWith(user, kEcKey));
    }

    const Operation& m_operation = GetParam();
    // Members are initialised in the order in which they are declared: the setup needs the
    // operation and the holder, and the module needs the setup. Moving one of them up would use
    // another before it exists.
    const std::string m_oldPin = m_operation.changed != 0 ? kPins.at(m_operation.changed) : "";
    const ScriptedHolder m_holder{};
    const ModuleSetup m_setup =
        withKeys(m_operation.setup.pinPad == PinPadMode::None ? m_holder.at(m_operation.setup) : m_operation.setup);
    TestModule m_module{m_setup};
};

} // namespace

TEST_P(InterruptedPinOperation, CostsOneTryAtMostAndCanBeDoneAgain)
{
    // An undisturbed run gives the number of commands, which is the number of places where the
    // card can be pulled.
    ASSERT_EQ(CKR_OK, run(start(m_setup.state, m_oldPin), m_oldPin));
    const int commands = static_cast<int>(m_module.card().takeCommands().size());
    ASSERT_GT(commands, 0);

    std::set<std::string> checked; // Most commands change nothing that lasts.
    for (int count = 1; count <= commands && !HasFailure(); ++count) {
        SCOPED_TRACE(testing::Message() << "at command " << count << " of " << commands);
        const Session session = start(m_setup.state, m_oldPin);
        // Set after start(), so that command 1 is the first of the operation and not one of the
        // login.
        m_module.card().fault(CardFault::Remove, count);
        // The code need not be an error, since the card may be pulled after the lasting work is
        // done. But if the operation reports success, the new PIN has to be on the card.
        const CK_RV code = run(session, m_oldPin);
        // Saved at once, because hasNewPin() and expectToRecoverFrom() put other cards into the
        // reader.
        const std::string state = m_module.card().save();
        if (code == CKR_OK && m_operation.changed != 0) {
            EXPECT_TRUE(hasNewPin(state));
        }
        if (checked.insert(state).second)
            expectToRecoverFrom(state);
    }
}

INSTANTIATE_TEST_SUITE_P(, InterruptedPinOperation, testing::ValuesIn(operations()),
                         [](const auto& row) { return std::string(row.param.name); });
