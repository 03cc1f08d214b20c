/// C_InitPIN on cards with default PINs and an administrator's key.
#include "tests/token_ias/edition_lx/managed_card.h"
#include "tests/token_ias/login/scripted_holder.h"

namespace {

// Four digits are long enough for the user's PIN, while the tests use "24" as one that is too
// short.
constexpr char kNewPin[] = "2468";

ModuleSetup withoutUserPin() { return withPin(kUser, &IasPinProfile::value, ""); }

} // namespace

TEST(LxInitPin, ChangesADefaultPinAndLeavesNothingVerified)
{
    // The PIN is given by the caller first and by the dialog second, which is what a null PIN asks
    // for. The cast gives both elements of the list the same type; a bare nullptr would not
    // compile here.
    for (const char* given : {kNewPin, static_cast<const char*>(nullptr)}) {
        const ScriptedHolder holder;
        TestModule module(holder.at(withDefaultPins()));
        const Session session = module.open();
        // The default PIN does not log the user in. It has to be replaced first, and initPin()
        // does that below without any login.
        EXPECT_EQ(CKR_USER_PIN_NOT_INITIALIZED, session.login(CKU_USER, kDefaultUserPin));
        EXPECT_EQ(CKR_PIN_LEN_RANGE, session.initPin("24"));
        holder.will("new=2468 pin=");
        EXPECT_EQ(CKR_OK, session.initPin(given));
        // The default PIN is known, so it is changed and not unblocked.
        EXPECT_EQ(0u, countOf(module.card().takeCommands(), kResetRetryCounter));
        // Both PINs start with their default value, "0101". Only the user's mark may go, which
        // leaves "0001".
        EXPECT_EQ("0001", defaultPinNotes(module.card()));
        EXPECT_FALSE(isAnyVerified(module.card()));
        EXPECT_EQ(CKR_OK, session.login(CKU_USER, kNewPin));
    }
}

TEST(LxInitPin, NeedsNoUnblockingPinWithTheKey)
{
    // One card has no value for the user's PIN, the other has a PIN without tries. With the key
    // both are served by the same command.
    for (const ModuleSetup& setup : {withoutUserPin(), withPin(kUser, &IasPinProfile::tries, 0)}) {
        TestModule module(setup);
        const Session session = module.open();
        ASSERT_EQ(CKR_OK, loginWithResponse(session));
        EXPECT_EQ(CKR_PIN_LEN_RANGE, session.initPin("24"));
        module.card().fault(CardFault::Status, 1, kResetRetryCounter, 0x6985);
        // The same refusal by the card is reported in two ways: as CKR_PIN_LOCKED where no tries
        // are left, and as CKR_DEVICE_ERROR otherwise.
        EXPECT_EQ(triesOf(module.card(), kUser) == 0 ? CKR_PIN_LOCKED : CKR_DEVICE_ERROR, session.initPin(kNewPin));

        module.card().takeCommands();
        EXPECT_EQ(CKR_OK, session.initPin(kNewPin));
        const Commands commands = module.card().takeCommands();
        // The data are just the 16 bytes of the new PIN's block. An unblocking PIN ahead of it
        // would make the command longer and the comparison fail.
        const Bytes underKey = Bytes{0x00, kResetRetryCounter, 0x10, kUser, 16} + pinBlockOf(kNewPin);
        EXPECT_EQ(1, std::count(commands.begin(), commands.end(), underKey));
        EXPECT_EQ(1u, countOf(commands, kResetRetryCounter));
        EXPECT_EQ(3, triesOf(module.card(), kAdmin));
        EXPECT_TRUE(hasValue(module.card(), kUser, kNewPin));
    }
}

TEST(LxInitPin, CallsAPinLockedOnlyWhenItIs)
{
    ModuleSetup setup = withPin(kUser, &IasPinProfile::maxAdjacentChars, 1);
    setup.profile.pins.at(kUser).tries = 0;
    setup.profile.pinPolicy = 2;
    TestModule module(setup);
    const Session session = module.open();
    ASSERT_EQ(CKR_OK, loginWithResponse(session));
    // "7757" has two sevens side by side where the profile allows one. "2345" has no equal
    // neighbours, so the card's rule cannot be what refuses it. Neither may be called locked,
    // although the PIN has no tries left.
    EXPECT_EQ(CKR_PIN_INVALID, session.initPin("7757")); // the card's rules
    EXPECT_EQ(CKR_PIN_INVALID, session.initPin("2345")); // the module's
    // A card that is pulled out in the middle of the command is reported as removed, again in
    // spite of the missing tries.
    module.card().fault(CardFault::Remove, 1, kResetRetryCounter);
    EXPECT_EQ(CKR_DEVICE_REMOVED, session.initPin(kNewPin));
}

TEST(LxInitPin, IsNoticedByProgramsThatHoldTheOldPin)
{
    TestModule module;
    const CK_SLOT_ID otherSlot = module.plugOtherProgram();
    const Session theirs = module.openAsUser(otherSlot), ours = module.open();
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close()); // their token learns where the card's counter stands
    ASSERT_EQ(CKR_OK, loginWithResponse(ours));
    ASSERT_EQ(CKR_OK, ours.initPin(kNewPin));
    // Opening a session makes our own token look at the counter too. It must not take its own
    // change for that of another program, or the officer would be logged out.
    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_SO_FUNCTIONS, ours.state());
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close());
    // Their session loses its login only now, after their side has opened a session and seen the
    // counter move.
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, theirs.state());
}

TEST(LxInitPin, NeverTakesTheResponseForTheOfficersPin)
{
    for (const ModuleSetup& setup : {withoutUserPin(), ModuleSetup()}) {
        TestModule module(setup);
        const Session session = module.open();
        ASSERT_EQ(CKR_OK, loginWithResponse(session));
        // The module is not told of this and still believes that it has the administrator's right.
        module.card().transmitUnseen({0x00, kExternalAuthenticate, 0xFF, 0x31}); // another program's last session ends
        EXPECT_NE(CKR_OK, session.initPin(kNewPin));
        // The value from the login was a response to a challenge. Had it been sent as the
        // administrator's PIN, one of the three tries would be gone.
        EXPECT_EQ(3, triesOf(module.card(), kAdmin));
    }
}

TEST(LxInitPin, TakesTheOfficersPinWithoutTheKey)
{
    TestModule module(withoutUserPin());
    const Session session = module.open();
    // Nobody is logged in and there is no default PIN to start from, so the call has nothing to
    // rest on.
    EXPECT_EQ(CKR_GENERAL_ERROR, session.initPin(kNewPin));
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    for (const char* pin : {kNewPin, "1357"}) { // the first value, then another
        EXPECT_EQ(CKR_OK, session.initPin(pin));
        EXPECT_TRUE(hasValue(module.card(), kUser, pin));
    }
    // In an officer's session that was opened with the PIN, C_SetPIN changes the administrator's
    // PIN and not the key.
    EXPECT_EQ(CKR_OK, session.setPin(kSoPin, "86428642"));
    EXPECT_TRUE(hasValue(module.card(), kAdmin, "86428642"));
}

TEST(LxInitPin, KnowsNoDefaultForTheSignaturePin)
{
    TestModule module(withPin(kSignature, &IasPinProfile::value, "", withDefaultPins()));
    EXPECT_EQ(CKR_FUNCTION_FAILED, module.open().login(CKU_CUSTOM_QPIN_UNBLOCK, kSignaturePin));
}
