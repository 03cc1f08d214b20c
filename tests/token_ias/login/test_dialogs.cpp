/// PINs that the holder types into the dialog of the PIN program.
#include "tests/token_ias/login/scripted_holder.h"

#include <thread>

namespace {

constexpr uint64_t kPin = UI_PIN_PP_TYPE_PIN;
constexpr uint64_t kAdminPin = UI_PIN_PP_TYPE_PUK;
constexpr uint64_t kQualifiedPin = UI_PIN_PP_TYPE_PIN | UI_PIN_PP_FLAG_SIGNATURE_PIN;

/// For the settings APCUP and APCUPL.
constexpr char kThisProgram[] = "test_token_login";

class PinDialogs : public testing::Test
{
protected:
    // Made anew for each test and before its modules, whose settings from at() name the program
    // that it provides.
    ScriptedHolder holder;
};

/// The login survives the closing of another session only while no PIN change looks like another program's.
void expectLoginToLast(TestModule& module, const Session& session)
{
    const CK_STATE state = session.state();
    // A public session would stay public whatever happened, and the comparison below would then
    // prove nothing.
    ASSERT_NE(CKS_RW_PUBLIC_SESSION, state);
    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(state, session.state());
}

} // namespace

TEST_F(PinDialogs, LogInWithThePinThatTheCardAccepts)
{
    // The maximum of 12 differs from the usual 16, so the size shown further down must come from
    // this card's profile.
    TestModule module(holder.at(withKeys(withPin(kUser, &IasPinProfile::maxLength, 12))));
    const Session session = module.open();
    // Both entries belong to one dialog: it stays open after the refused 9999 and takes 1234 next.
    holder.will("pin=9999 pin=1234");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    // The card holds no verified PIN after the login, yet the signature succeeds, so the token has
    // to present the PIN again by itself when the key needs it.
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_EQ(CKR_OK, signWith(session, kEcKey));

    ShownDialog dialog = holder.takeDialog();
    EXPECT_EQ("9999 refused;1234 accepted;", dialog.entries);
    EXPECT_EQ(UI_PIN_PP_OP_VERIFY | kPin, dialog.operation());
    EXPECT_EQ(4u, dialog.number(UI_PIN_PP_VALUE_CURRENT_MIN_SIZE));
    EXPECT_EQ(12u, dialog.number(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE));
    // The number of tries as the dialog opened, before 9999 was refused.
    EXPECT_EQ(3u, dialog.number(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
    EXPECT_EQ(TestModule::kReader, dialog.parameters[UI_PIN_PP_SLOT]);
    EXPECT_EQ(0u, dialog.parameters[UI_PIN_PP_TOKEN_LABEL].find("Talvo+K "));
}

TEST_F(PinDialogs, FollowTheSettingsOfTheProgram)
{
    TestModule module(holder.at(withSettings("Language=EN\nDlgTout=5000\nExceptionP11=0x04000000")));
    const Session session = module.open();
    // The rows build on each other, since a setting lasts until the next one replaces it. "abc"
    // leaves the 5000 ms of the settings file, 10 s is raised to 30000 ms and 45 s becomes 45000
    // ms. 4294968 s would be 4294968000 ms, more than 32 bits hold, and ends at UINT32_MAX. The
    // language "CS" reaches the dialog as "cz".
    const struct
    {
        CK_USER_TYPE setting;
        const char* text;
        const char* language;
        uint64_t timeout;
    } rows[] = {
        {CKU_CUSTOM_DLG_TIMEOUT, "abc", "en", 5000},           {CKU_CUSTOM_LANGUAGE, "CS", "cz", 5000},
        {CKU_CUSTOM_DLG_TIMEOUT, "10", "cz", 30000},           {CKU_CUSTOM_DLG_TIMEOUT, "45", "cz", 45000},
        {CKU_CUSTOM_DLG_TIMEOUT, "4294968", "cz", UINT32_MAX},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        // These user types carry a setting in place of a PIN and log nobody in; what counts is the
        // dialog that follows.
        session.login(row.setting, row.text);
        // No script is queued, which the fake program treats as a cancelled dialog. That is enough
        // to record its parameters.
        EXPECT_EQ(CKR_FUNCTION_CANCELED, session.login(CKU_SO, nullptr));
        ShownDialog dialog = holder.takeDialog();
        EXPECT_EQ(row.language, dialog.parameters[UI_PIN_PP_LANGUAGE]);
        EXPECT_EQ(row.timeout, dialog.number(UI_PIN_PP_TIMEOUT));
        EXPECT_EQ(UI_PIN_PP_OP_VERIFY | kAdminPin | UI_PIN_PP_FLAG_NO_RETRY, dialog.operation());
    }
}

TEST_F(PinDialogs, ThatEndOtherwiseThanWithOkSendNothingToTheCard)
{
    TestModule module(holder.at());
    const Session session = module.open();
    // The return code follows from how the dialog ended, not from the card: result=3 gives
    // CKR_PIN_LOCKED although both PINs still have their three tries. Other results such as 7 and
    // -1 give CKR_FUNCTION_FAILED, while a program that dies gives CKR_GENERAL_ERROR.
    const struct
    {
        const char* script;
        CK_RV code;
        CK_USER_TYPE userType = CKU_USER;
    } rows[] = {
        {"cancel", CKR_FUNCTION_CANCELED}, {"result=2", CKR_FUNCTION_CANCELED},
        {"result=3", CKR_PIN_LOCKED},      {"result=3", CKR_PIN_LOCKED, CKU_CUSTOM_DLG_PIN_UNBLOCK},
        {"result=4", CKR_PIN_INCORRECT},   {"result=5", CKR_PIN_INCORRECT},
        {"result=7", CKR_FUNCTION_FAILED}, {"result=-1", CKR_FUNCTION_FAILED},
        {"die", CKR_GENERAL_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.script);
        holder.will(row.script);
        EXPECT_EQ(row.code, session.login(row.userType, nullptr));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
        // All rows share one card, so a try spent by an earlier row would show here as well.
        // Asking for the tries costs none, as the VERIFY carries no PIN.
        EXPECT_EQ(3, triesOf(module.card(), kUser));
        EXPECT_EQ(3, triesOf(module.card(), kAdmin));
    }
}

TEST_F(PinDialogs, CloseWhenTheCardIsPulled)
{
    for (const bool isForSignature : {false, true}) {
        SCOPED_TRACE(isForSignature);
        TestModule module(holder.at(withKeys()));
        // The signature dialog belongs to signing with the qualified key, which needs the user
        // logged in first; the other round watches the login dialog itself.
        const Session session = isForSignature ? module.openAsUser() : module.open();
        holder.will("wait-stop pin=1234");
        // The call below blocks while its dialog is open, so the card has to be pulled from a
        // second thread. It waits for the dialog to be shown; pulled earlier, the card would be
        // missed before there was a dialog to close.
        std::thread hand([&] {
            while (!holder.isShown())
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            module.channel().remove(TestModule::kReader);
        });
        EXPECT_EQ(CKR_DEVICE_REMOVED,
                  isForSignature ? signWith(session, kQualifiedKey) : session.login(CKU_USER, nullptr));
        // The thread refers to this round's module and has to end before that is destroyed.
        // Destroying a thread that was not joined would also end the whole test program.
        hand.join();
        EXPECT_EQ("1234 refused;", holder.takeDialog().entries); // it was told to stop
    }
}

TEST_F(PinDialogs, AreNotShownByAProgramThatWasChanged)
{
    TestModule module(holder.at());
    // One more newline is enough to make the program a changed one. The temporary stream closes at
    // the end of the statement, so the byte is in the file before the login looks at it.
    std::ofstream(holder.program(), std::ios::app) << "\n";
    holder.will("pin=1234");
    EXPECT_EQ(CKR_FUNCTION_FAILED, module.open().login(CKU_USER, nullptr));
    EXPECT_TRUE(holder.takeDialogs().empty());
}

TEST_F(PinDialogs, ChangeAndUnblockThePinThatTheUserTypeNames)
{
    // `checked` is the PIN that the holder must prove and `changed` the one that gets the new
    // value. They differ only for unblocking: the administrator's PIN unblocks the user's, and the
    // PUK the signature PIN. The changes of the signature PIN and of its PUK show the same
    // operation, so only the references tell them apart.
    const struct
    {
        CK_USER_TYPE userType;
        uint64_t operation;
        uint8_t checked;
        const char* checkedPin;
        uint8_t changed;
    } rows[] = {
        {CKU_CUSTOM_DLG_PUK_CHANGE, UI_PIN_PP_OP_CHANGE | kAdminPin, kAdmin, kSoPin, kAdmin},
        {CKU_CUSTOM_DLG_PIN_UNBLOCK, UI_PIN_PP_OP_UNBLOCK | kPin, kAdmin, kSoPin, kUser},
        {CKU_CUSTOM_DLG_QPIN_CHANGE, UI_PIN_PP_OP_CHANGE | kQualifiedPin, kSignature, kSignaturePin, kSignature},
        {CKU_CUSTOM_DLG_QPIN_UNBLOCK, UI_PIN_PP_OP_UNBLOCK | kQualifiedPin, kPuk, kSignaturePuk, kSignature},
        {CKU_CUSTOM_DLG_QPUK_CHANGE, UI_PIN_PP_OP_CHANGE | kQualifiedPin, kPuk, kSignaturePuk, kPuk},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.userType);
        // Five digits at least and two tries are not the usual values, so the numbers in the
        // dialog show which PIN each was read from: the tries from the checked one, the new length
        // from the changed one.
        TestModule module(holder.at(
            withPin(row.changed, &IasPinProfile::minLength, 5, withPin(row.checked, &IasPinProfile::tries, 2))));
        const Session session = module.open();
        // With two tries, the wrong 999999 leaves exactly one for the right value.
        holder.will(std::string("new=24682468 pin=999999 pin=") + row.checkedPin);
        EXPECT_EQ(CKR_OK, session.login(row.userType, nullptr));

        const Commands commands = module.card().takeCommands();
        // Holds in both directions: the checked PIN must have been presented, and none of the
        // other three may have been, even where one of them is the PIN that changes.
        for (const uint8_t reference : {kUser, kAdmin, kSignature, kPuk})
            EXPECT_EQ(reference == row.checked, countPinAttempts(commands, reference) > 0);
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_TRUE(hasValue(module.card(), row.changed, "24682468"));
        const ShownDialog dialog = holder.takeDialog();
        EXPECT_EQ(row.operation, dialog.operation());
        EXPECT_EQ(2u, dialog.number(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
        EXPECT_EQ(5u, dialog.number(UI_PIN_PP_VALUE_NEW_MIN_SIZE));
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    }
}

TEST_F(PinDialogs, ChangeThePukOfTheSignaturePinAlsoAfterASignatureLogin)
{
    TestModule module(holder.at());
    const Session session = module.open();
    // The login and logout make the signature PIN the one used last, which must not redirect the
    // PUK change that follows.
    ASSERT_EQ(CKR_OK, session.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
    ASSERT_EQ(CKR_OK, session.logout());
    holder.will("new=24682468 pin=87654321");
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_DLG_QPUK_CHANGE, nullptr));
    // Had 87654321 been checked against the signature PIN, one of its three tries would be gone.
    EXPECT_EQ(3, triesOf(module.card(), kSignature));
    EXPECT_TRUE(hasValue(module.card(), kPuk, "24682468"));
}

TEST_F(PinDialogs, ThatGiveNoValueDoNotPassForTheAdministratorsPin)
{
    // On the first card the administrator's PIN is due for its first change, on the second it has
    // no value yet.
    for (const ModuleSetup& setup : {withFirstValue(kAdmin), withPin(kAdmin, &IasPinProfile::value, "")}) {
        TestModule module(holder.at(setup));
        // The dialog ends with OK but hands over nothing, and that must count as a failure, not as
        // a proven PIN.
        holder.will("new= pin=");
        EXPECT_EQ(CKR_FUNCTION_FAILED, initToken(nullptr));
    }
}

TEST_F(PinDialogs, ThatAreCancelledLeaveNoRoleChosenAndNoOfficerEmulated)
{
    TestModule module(holder.at());
    const Session session = module.open();
    for (const CK_USER_TYPE userType :
         {CKU_CUSTOM_DLG_PUK_CHANGE, CKU_CUSTOM_DLG_QPIN_UNBLOCK, CKU_CUSTOM_DLG_QPUK_CHANGE}) {
        EXPECT_EQ(CKR_FUNCTION_CANCELED, session.login(userType, nullptr));
        // Succeeds only if setPin() still means the user's PIN. Had the cancelled dialog left the
        // administrator's PIN or the PUK chosen, kUserPin would be the wrong old value. Old and
        // new are equal, so the next round starts from the same card.
        EXPECT_EQ(CKR_OK, session.setPin(kUserPin, kUserPin));
    }
}

TEST_F(PinDialogs, ServeSetPinInitPinAndInitToken)
{
    TestModule module(holder.at());
    holder.will("pin=1234 pin=12345678");
    // Comes before a session is opened, because C_InitToken is refused while one exists. The
    // user's PIN is refused in the dialog and the security officer's accepted.
    EXPECT_EQ(CKR_OK, initToken(nullptr));
    EXPECT_EQ("1234 refused;12345678 accepted;", holder.takeDialog().entries);

    const Session session = module.open();
    holder.will("new=2468 pin=1234");
    EXPECT_EQ(CKR_OK, session.setPin(nullptr, nullptr));
    EXPECT_TRUE(hasValue(module.card(), kUser, "2468"));
    // The present PIN is right here, 2468 since the change above, so the failure is due to the
    // missing new value alone.
    holder.will("new= pin=2468");
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.setPin(nullptr, nullptr));

    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    holder.will("new=1357 pin=12345678");
    EXPECT_EQ(CKR_OK, session.initPin(nullptr));
    EXPECT_TRUE(hasValue(module.card(), kUser, "1357"));
    holder.will("new= pin=12345678");
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.initPin(nullptr));
}

TEST_F(PinDialogs, WriteAFirstPinWithTheSecurityOfficersPin)
{
    TestModule module(holder.at(withPin(kUser, &IasPinProfile::value, "")));
    const Session session = module.open();
    holder.will("new=2468 pin=");
    // The dialog is shown and ends with OK, but with no user PIN to prove and no officer logged
    // in, nothing authorises the writing.
    EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.initPin(nullptr));
    const ShownDialog dialog = holder.takeDialog();
    EXPECT_EQ(UI_PIN_PP_OP_INITIALIZE | kPin, dialog.operation());
    EXPECT_EQ(16u, dialog.number(UI_PIN_PP_VALUE_NEW_MAX_SIZE));
    // With no present PIN to type, the dialog is told neither its length nor its tries.
    EXPECT_EQ(std::nullopt, dialog.number(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE));
    EXPECT_EQ(std::nullopt, dialog.number(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));

    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    // The same answers as before now succeed, because the officer's PIN is known from the login
    // and the dialog need not ask for it.
    holder.will("new=2468 pin=");
    EXPECT_EQ(CKR_OK, session.initPin(nullptr));
    EXPECT_TRUE(hasValue(module.card(), kUser, "2468"));
}

// `given` is the PIN passed to the login. Without one, the user's login asks for the first change
// in a dialog; with one, the rows for the user's PIN list this program under APCUPL. Cancelling
// then gives CKR_PIN_EXPIRED instead of CKR_FUNCTION_CANCELED. The signature PIN opens the dialog
// even when it is given and the program is not listed.
TEST_F(PinDialogs, HaveAPinChangedBeforeItsFirstLogin)
{
    const std::string listed = std::string("APCUPL=") + kThisProgram;
    const struct
    {
        const char* what;
        ModuleSetup setup;
        CK_USER_TYPE userType;
        const char* given;
        const char* script;
        CK_RV code;
    } rows[] = {
        {"no PIN given", withFirstValue(kUser), CKU_USER, nullptr, "new=24682468 pin=1234", CKR_OK},
        {"wrong PIN typed", withFirstValue(kUser), CKU_USER, nullptr, "new=24682468 pin=9999", CKR_PIN_INCORRECT},
        {"short new PIN", withFirstValue(kUser), CKU_USER, nullptr, "new=24 pin=1234", CKR_PIN_LEN_RANGE},
        {"cancelled", withFirstValue(kUser), CKU_USER, nullptr, "cancel", CKR_FUNCTION_CANCELED},
        {"listed program", withFirstValue(kUser, withSettings(listed)), CKU_USER, kUserPin, "new=24682468 pin=1234",
         CKR_OK},
        {"listed program, cancelled", withFirstValue(kUser, withSettings(listed)), CKU_USER, kUserPin, "cancel",
         CKR_PIN_EXPIRED},
        {"signature PIN given", withFirstValue(kSignature), CKU_CUSTOM_SIG_PIN, kSignaturePin,
         "new=24682468 pin=123456", CKR_OK},
        {"signature PIN given, cancelled", withFirstValue(kSignature), CKU_CUSTOM_SIG_PIN, kSignaturePin, "cancel",
         CKR_FUNCTION_CANCELED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module(holder.at(withKeys(row.setup)));
        const Session session = module.open();
        holder.will(row.script);
        EXPECT_EQ(row.code, session.login(row.userType, row.given));
        const bool isUser = row.userType == CKU_USER;
        EXPECT_EQ(UI_PIN_PP_OP_FIRST_CHANGE | (isUser ? kPin : kQualifiedPin), holder.takeDialog().operation());
        // A row that fails has only its code and its dialog to show.
        if (row.code != CKR_OK)
            continue;
        EXPECT_FALSE(module.tokenInfo().flags & CKF_USER_PIN_TO_BE_CHANGED);
        // The token has just changed the PIN itself, and must not take that for another program's
        // change when it next compares.
        expectLoginToLast(module, session);
        // Leaves the PIN unverified, so the signature below cannot lean on an earlier
        // verification.
        EXPECT_TRUE(hasValue(module.card(), isUser ? kUser : kSignature, "24682468"));
        EXPECT_TRUE(!isUser || signWith(session, kEcKey) == CKR_OK); // the new PIN is the one that is held
    }
}

TEST_F(PinDialogs, HaveTheAdministratorsPinChangedByInitTokenAndSetPin)
{
    for (const bool byInitToken : {true, false}) {
        TestModule module(holder.at(withFirstValue(kAdmin)));
        holder.will("new=86428642 pin=12345678");
        // initToken() gets the right PIN and still has to open the dialog. The login asks for an
        // ordinary change, but as the first one is due, the dialog shows that operation instead.
        EXPECT_EQ(CKR_OK, byInitToken ? initToken(kSoPin) : module.open().login(CKU_CUSTOM_DLG_PUK_CHANGE, nullptr));
        EXPECT_EQ(UI_PIN_PP_OP_FIRST_CHANGE | kAdminPin, holder.takeDialog().operation());
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_FALSE(module.tokenInfo().flags & CKF_SO_PIN_TO_BE_CHANGED);
        EXPECT_TRUE(hasValue(module.card(), kAdmin, "86428642"));
    }
}

TEST_F(PinDialogs, HaveAnUnblockingPinChangedAfterTheDialogThatAsksForIt)
{
    ModuleSetup setup = withFirstValue(kAdmin);
    setup.profile.pinPolicy = 2; // forbids the second of these values
    TestModule module(holder.at(setup));
    const Session session = module.open();
    // Each round has two dialogs: the first takes the administrator's PIN for the unblocking, the
    // second asks for that PIN's first change. Whatever ends the second decides the code of the
    // whole login.
    for (const auto& [script, code] : {std::pair{"cancel", CKR_FUNCTION_CANCELED},
                                       {"new=11111111 pin=12345678", CKR_PIN_INVALID},
                                       {"new=86428642 pin=99999999", CKR_PIN_INCORRECT}}) {
        holder.will("new=2468 pin=12345678");
        holder.will(script);
        EXPECT_EQ(code, session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr));
    }
    // Drops the dialogs of the failed rounds, so that the count below covers the last login only.
    holder.takeDialogs();

    holder.will("new=2468 pin=12345678");
    holder.will("new=86428642 pin=12345678");
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr));
    const std::vector<ShownDialog> dialogs = holder.takeDialogs();
    ASSERT_EQ(2u, dialogs.size());
    EXPECT_EQ("12345678 accepted;", dialogs[0].entries);
    EXPECT_EQ(UI_PIN_PP_OP_FIRST_CHANGE | kAdminPin, dialogs[1].operation());
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_TRUE(hasValue(module.card(), kAdmin, "86428642"));
    // The 2468 from the first dialog was held over the second one and reached the user's PIN.
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, "2468"));
    expectLoginToLast(module, session);
}

TEST_F(PinDialogs, DoNotOpenInsideEachOther)
{
    TestModule module(holder.at(withFirstValue(kSignature)));
    const Session session = module.open();
    holder.will("new= pin=");         // the first change ends without values, as if a PIN pad had made it
    holder.will("pin=123456 cancel"); // checking this entry would need another first change
    EXPECT_EQ(CKR_FUNCTION_CANCELED, session.login(CKU_CUSTOM_SIG_PIN, nullptr));
    const std::vector<ShownDialog> dialogs = holder.takeDialogs();
    ASSERT_EQ(2u, dialogs.size());
    // The value is right, as the rows for the signature PIN above show, and is refused all the
    // same, since no further dialog may open while this one is waiting.
    EXPECT_EQ("123456 refused;", dialogs[1].entries);
    EXPECT_EQ(3, triesOf(module.card(), kSignature));
}

// Three PINs are due, but only the administrator's and the signature PIN get a dialog; the PUK
// gets none. Cancelling the first dialog does not keep the second from opening.
TEST_F(PinDialogs, AskAListedProgramsUserForEveryFirstChangeWhenItsFirstSessionOpens)
{
    const ModuleSetup due = withFirstValue(kAdmin, withFirstValue(kSignature, withFirstValue(kPuk)));
    {
        // This program is not the one listed, so opening a session asks nothing. The inner scope
        // ends this module before the next one is made.
        TestModule module(holder.at(withSettings("APCUP=another", due)));
        module.open();
        EXPECT_TRUE(holder.takeDialogs().empty());
    }
    TestModule module(holder.at(withSettings(std::string("APCUP=") + kThisProgram, due)));
    holder.will("cancel");
    holder.will("new=135790 pin=123456");
    module.open();
    // The administrator's PIN is still due after the cancelled dialog, yet a second session does
    // not ask again: the count below stays at two.
    module.open();
    const std::vector<ShownDialog> dialogs = holder.takeDialogs();
    ASSERT_EQ(2u, dialogs.size());
    EXPECT_EQ(UI_PIN_PP_OP_FIRST_CHANGE | kAdminPin, dialogs[0].operation());
    EXPECT_EQ(UI_PIN_PP_OP_FIRST_CHANGE | kQualifiedPin, dialogs[1].operation());
    EXPECT_FALSE(isAnyVerified(module.card()));
    EXPECT_TRUE(hasValue(module.card(), kSignature, "135790"));
}
