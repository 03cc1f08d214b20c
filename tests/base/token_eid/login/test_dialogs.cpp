/// PINs that the holder types into the dialog of the PIN program.
#include "tests/base/token_eid/login/eid_pins.h"
#include "tests/token/fixture/scripted_dialogs.h"

#include <fstream>

namespace {

// The member `holder` plays the person at the dialog: will() says what to type or how to end, and
// takeDialog() gives back what the program was asked to show. Without a script the dialog is
// cancelled.
class Dialogs : public testing::Test
{
protected:
    // Adds the setting that leads the token to the scripted program. A module made without it
    // would not find these dialogs.
    EidSetup at(EidSetup setup = {}) const { return withSettings(holder.setting(), std::move(setup)); }

    const ScriptedDialogs holder;
};

/// "4-15/3 4-15": the lengths and tries of the PIN that is checked, and the lengths of the new one.
std::string limitsOf(const ShownDialog& dialog)
{
    // A parameter that is absent leaves out its separator too, so a dialog that checks no PIN
    // gives " 4-8" with the space in front.
    const auto text = [&](const char* before, uint64_t id) {
        return dialog.number(id) ? before + std::to_string(*dialog.number(id)) : "";
    };
    return text("", UI_PIN_PP_VALUE_CURRENT_MIN_SIZE) + text("-", UI_PIN_PP_VALUE_CURRENT_MAX_SIZE) +
           text("/", UI_PIN_PP_VALUE_CURRENT_ATTAMPTS) + text(" ", UI_PIN_PP_VALUE_NEW_MIN_SIZE) +
           text("-", UI_PIN_PP_VALUE_NEW_MAX_SIZE);
}

} // namespace

TEST_F(Dialogs, CheckEachEntryOfALogin)
{
    EidModule module(withKey(at(withSettings("ExceptionP11=0x04000000"))));
    const Session session = module.open();
    // These user types set options for later dialogs and log nobody in, so the real login below
    // still starts from a public session.
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_LANGUAGE, "CS"));
    ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_DLG_TIMEOUT, "45"));
    module.card().raiseCounters(kPinCounter); // that must not make the right PIN look wrong
    holder.will("pin=1234");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    // The login leaves no role open on the card, so the signature that follows has to get its
    // authentication by itself.
    EXPECT_FALSE(isAuthenticated(module.card()));
    EXPECT_EQ(CKR_OK, signInLogin(session));

    ShownDialog dialog = holder.takeDialog();
    EXPECT_EQ("1234 accepted;", dialog.entries);
    EXPECT_EQ(UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN | UI_PIN_PP_FLAG_NO_RETRY, dialog.operation());
    EXPECT_EQ("MD", dialog.parameters[UI_PIN_PP_CUSTOMER]);
    EXPECT_EQ(EidModule::kReader, dialog.parameters[UI_PIN_PP_SLOT]);
    // The "CS" given above reaches the program as "cz", and the 45 seconds as 45000 milliseconds.
    EXPECT_EQ("cz", dialog.parameters[UI_PIN_PP_LANGUAGE]);
    EXPECT_EQ(45000u, dialog.number(UI_PIN_PP_TIMEOUT));

    ASSERT_EQ(CKR_OK, session.logout());
    // With the user's role already open on the card, a wrong entry could seem to pass. 0000 must
    // still be refused.
    verifyElsewhere(module.card(), kUser, kUserPin);
    holder.will("pin=0000 pin=1234");
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    dialog = holder.takeDialog();
    EXPECT_EQ("0000 refused;1234 accepted;", dialog.entries);
    // One wrong entry has taken the card from 3 tries to 2, and the dialog is told so before the
    // next entry.
    EXPECT_EQ("2;", dialog.tries);
}

TEST_F(Dialogs, KnowCzechInTheSettingsOnlyAsCz)
{
    for (const std::string language : {"cz", "cs"}) {
        EidModule module(at(withSettings("Language=" + language)));
        // No script is set, so the login is cancelled. Only the language that the dialog was given
        // matters here.
        EXPECT_EQ(CKR_FUNCTION_CANCELED, module.open().login(CKU_USER, nullptr));
        // In the settings "cs" is not understood and leaves the language empty, unlike "CS" given
        // through CKU_CUSTOM_LANGUAGE.
        EXPECT_EQ(language == "cz" ? "cz" : "", holder.takeDialog().parameters[UI_PIN_PP_LANGUAGE]);
    }
}

TEST_F(Dialogs, AskForWhatEachOperationNeeds)
{
    // Only the officer's PIN comes from a dialog. The new user PIN is passed by the caller, so a
    // single dialog must appear.
    const Call loginAndUnblock = [](EidModule& module) {
        const Session session = module.open();
        EXPECT_EQ(CKR_OK, session.login(CKU_SO, nullptr));
        return session.initPin("2468");
    };
    constexpr uint64_t kPin = UI_PIN_PP_TYPE_PIN, kPuk = UI_PIN_PP_TYPE_PUK;
    // The 2 tries of the administrator tell its counter from the user's 3 in the limits.
    const EidSetup usual = with(&EidProfile::adminTries, 2), noPin = with(&EidProfile::userPin, "");
    const struct
    {
        EidSetup setup;
        Call call;
        const char* script;
        uint64_t operation;
        // The checked PIN may belong to another role than the new one. Unblocking gives "6-12/2
        // 4-8": the administrator's lengths and tries, then the user's lengths. Where nothing is
        // checked, only the new lengths are left.
        const char* limits;
        const char* pins; // the user's and the administrator's afterwards
    } rows[] = {
        {usual, askingLogin(CKU_CUSTOM_EMULATE_USER), "pin=1234", UI_PIN_PP_OP_VERIFY | kPin, "4-8/3", "1234 12345678"},
        {usual, loginAndUnblock, "pin=12345678", UI_PIN_PP_OP_VERIFY | kPuk, "6-12/2", "2468 12345678"},
        {usual, askingInitToken, "pin=12345678", UI_PIN_PP_OP_VERIFY | kPuk, "6-12/2", "1234 12345678"},
        {usual, askingSetPin, "new=2468 pin=1234", UI_PIN_PP_OP_CHANGE | kPin, "4-8/3 4-8", "2468 12345678"},
        {usual, askingLogin(CKU_CUSTOM_DLG_PUK_CHANGE), "new=864286 pin=12345678", UI_PIN_PP_OP_CHANGE | kPuk,
         "6-12/2 6-12", "1234 864286"},
        {usual, askingLogin(CKU_CUSTOM_DLG_PIN_UNBLOCK), "new=2468 pin=12345678", UI_PIN_PP_OP_UNBLOCK | kPin,
         "6-12/2 4-8", "2468 12345678"},
        {noPin, askingInitPin, "new=2468 pin=", UI_PIN_PP_OP_INITIALIZE | kPin, " 4-8", "2468 12345678"},
        {noPin, askingSetPin, "new=2468 pin=", UI_PIN_PP_OP_INITIALIZE | kPin, " 4-8", "2468 12345678"},
        {with(&EidProfile::recyclable, true), askingInitToken, "new=864286 pin=", UI_PIN_PP_OP_INITIALIZE | kPuk,
         " 6-12", " 864286"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        EidModule module(at(row.setup));
        // Lengths of 4 to 8 for the user and 6 to 12 for the administrator, so that a mix-up shows
        // in the limits. The card is inserted again to make the token read them.
        module.card().forgeInformation(kPinLengths, {4, 8, 6, 12, 0, 0});
        module.insertCard();
        holder.will(row.script);
        EXPECT_EQ(CKR_OK, row.call(module));
        const ShownDialog dialog = holder.takeDialog();
        EXPECT_EQ(row.operation, dialog.operation());
        EXPECT_EQ(row.limits, limitsOf(dialog));
        // A recycled card has lost its user PIN, which leaves nothing before the space in "
        // 864286".
        EXPECT_EQ(row.pins, valueOf(module.card(), kUser) + " " + valueOf(module.card(), kAdmin));
        EXPECT_FALSE(isAuthenticated(module.card()));
    }
}

TEST_F(Dialogs, TellHowTheyEnded)
{
    const struct
    {
        const char* script;
        // The result of the program is taken at its word: 3 is reported as a locked PIN although
        // the card still has tries.
        CK_RV code;
    } rows[] = {
        {"pin=0000 cancel", CKR_FUNCTION_CANCELED},
        {"result=2", CKR_FUNCTION_CANCELED},
        {"result=3", CKR_PIN_LOCKED},
        {"result=5", CKR_PIN_INCORRECT},
        {"result=1", CKR_FUNCTION_FAILED}, // without a value
        {"result=77", CKR_FUNCTION_FAILED},
        {"die", CKR_GENERAL_ERROR},
    };
    // One module serves all rows, so the tries that the first row costs stay lost in the later
    // ones.
    EidModule module(at());
    const Session session = module.open();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.script);
        holder.will(row.script);
        EXPECT_EQ(row.code, session.login(CKU_USER, nullptr));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
        // The wrong entry of the first row has left 2 of 3 tries, and no later row brings the
        // third back.
        EXPECT_TRUE(module.tokenInfo().flags & CKF_USER_PIN_COUNT_LOW);
    }
    // Only the entry of 0000 was checked by the card. The other endings cost nothing.
    EXPECT_EQ(2, triesOf(module.card(), kUser));
}

TEST_F(Dialogs, WithoutANewValueChangeNothing)
{
    // A recyclable card would accept a new officer PIN and lose its contents, so an early step
    // towards that would show.
    EidModule module(withKey(at(with(&EidProfile::recyclable, true))));
    const std::string before = module.card().save();
    verifyElsewhere(module.card(), kUser, kUserPin);
    holder.will("cancel");
    EXPECT_EQ(CKR_FUNCTION_CANCELED, initToken(nullptr));
    EXPECT_TRUE(isAuthenticated(module.card())); // as another program has left it
    holder.will("result=1");
    EXPECT_EQ(CKR_FUNCTION_FAILED, initToken(nullptr));
    const Session session = module.open();
    // The PIN is right, but no new one is given, so the operation must fail after a successful
    // check.
    holder.will("pin=1234");
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.setPin(nullptr, nullptr));
    holder.will("pin=12345678");
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr));
    // Compares the whole saved card, so a lost try would show as well as a changed PIN.
    EXPECT_EQ(before, module.card().save());

    // Neither the officer's rights nor a recycled card are left over from these calls.
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin("2468"));
    // The officer's old PIN still works, which it would not on a card that had been recycled.
    EXPECT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
}

TEST_F(Dialogs, OfTheOfficerNeedAPublicReadWriteSession)
{
    EidModule module(at());
    const Session readOnly = module.open(kReadOnly);
    EXPECT_EQ(CKR_SESSION_READ_ONLY, readOnly.login(CKU_CUSTOM_DLG_PUK_CHANGE, nullptr));
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, readOnly.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr));
    EXPECT_EQ(CKR_USER_ALREADY_LOGGED_IN, module.openAsUser().login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr));
    // All three calls are refused by the state of the session, before anybody is asked for a PIN.
    EXPECT_TRUE(holder.takeDialogs().empty());
}

TEST_F(Dialogs, ComeOnlyFromAProgramWithItsSignature)
{
    // The signature of "pin_program.bin" is "pin_program.sig", and covers the name without the extension.
    const std::string program = holder.program() + ".bin";
    // The program gets an extension so that the name of its signature can't come from simply
    // appending to its own. The setting must then name the new path, which at() would not do.
    std::filesystem::rename(holder.program(), program);
    EidModule module(withSettings("P11PinProvider=" + program));
    const Session session = module.open();
    // A cancelled dialog proves that the program was accepted and has run.
    EXPECT_EQ(CKR_FUNCTION_CANCELED, session.login(CKU_USER, nullptr));
    // One more byte makes the signature wrong. The stream is a temporary, so the byte is written
    // and the file closed before the next login.
    std::ofstream(program, std::ios::app) << "#";
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.login(CKU_USER, nullptr));
    // The only dialog is that of the first login: the changed program was refused before it could
    // show one.
    EXPECT_EQ(1u, holder.takeDialogs().size());
}
