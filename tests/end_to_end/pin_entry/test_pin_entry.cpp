/// The holder of an IAS card at the PIN program.
#include "tests/card/ias_card.h"
#include "tests/end_to_end/pin_entry/pin_entry.h"

namespace {

// It begins with the digits of kNewPin, so the search of the log at the end of each test would
// find this PIN too.
constexpr char kNewSignaturePin[] = "975318642011";

class PinEntry : public PinEntryWith<IasCard, IasProfile>
{
protected:
    // The name has to match the token class that writes "::createPinProvider(" to the log, or each
    // test fails at its end.
    PinEntry() : PinEntryWith(CARD_MODULE, PIN_PROGRAM, "CP11TokenIAS") {}
};

/// Makes a key and gives a call that signs with it, and checks the signature.
std::function<CK_RV()> makeSigner(const Session& session, KeyUse use)
{
    const KeyPair pair = session.generateEc("prime256v1", {}, use);
    EXPECT_EQ(CKR_OK, pair.code);
    // Everything is captured by value, so the call can be kept and repeated after this function
    // has returned. The key is made once, before the first signature.
    return [=] { return TestKey::of(session, pair.publicKey).checkSigning(session, pair.privateKey); };
}

} // namespace

TEST_F(PinEntry, ChangesThePinAndLogsInWithIt)
{
    const Session session = start();
    ASSERT_EQ(CKR_OK, type("PIN change", {kUserPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.setPin(nullptr, nullptr); }));
    const auto login = [&] { return session.login(CKU_USER, nullptr); };
    // Escape has to end the call with its own result. The login after it shows that a cancelled
    // window leaves the session usable.
    EXPECT_EQ(CKR_FUNCTION_CANCELED, type("PIN verification", {"Escape"}, login));
    ASSERT_EQ(CKR_OK, type("PIN verification", {kNewPin, "Return"}, login));
    // No window is answered here, so a key for any use has to sign after the user's login alone.
    EXPECT_EQ(CKR_OK, makeSigner(session, KeyUse::Any)());
}

TEST_F(PinEntry, UnblocksBothPins)
{
    const Session session = start();
    for (const char* wrongPin : {"0000", "0001", "0002"}) { // a repeated signature PIN would spend no try
        session.login(CKU_USER, wrongPin);
        session.login(CKU_CUSTOM_SIG_PIN, wrongPin);
    }
    // Even the right PINs are refused now, which shows that both are blocked before the windows
    // are tried.
    ASSERT_EQ(CKR_PIN_LOCKED, session.login());
    ASSERT_EQ(CKR_PIN_LOCKED, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));

    EXPECT_EQ(CKR_OK, type("PIN unblock", {kSoPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr); }));
    // The title becomes part of a pattern between ^ and $, so each dot stands for any one
    // character.
    EXPECT_EQ(CKR_OK, type("Signature PIN .QPIN. unblock",
                           {kSignaturePuk, "Tab", kNewSignaturePin, "Tab", kNewSignaturePin, "Return"},
                           [&] { return session.login(CKU_CUSTOM_DLG_QPIN_UNBLOCK, nullptr); }));
    // Both new PINs are passed in the call, without a window, so this tests what the card holds
    // and not what the PIN program remembers.
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, kNewPin));
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kNewSignaturePin));
}

TEST_F(PinEntry, RemembersTheSignaturePinWhenTheHolderTicksTheBox)
{
    constexpr char kTitle[] = "Verification of signature PIN .QPIN.";
    const Session session = start("P11PCUN=3");
    ASSERT_EQ(CKR_OK, session.login());
    const auto sign = makeSigner(session, KeyUse::SignatureOnly);
    // Draws one random byte from the module. The signature after it is expected to bring up the
    // window again, unlike the one that directly follows the context-specific login below.
    const auto endVerification = [&] {
        CK_BYTE random = 0;
        EXPECT_EQ(CKR_OK, (*m_module)->C_GenerateRandom(session, &random, 1));
    };

    // Tab moves from the PIN to the box, space ticks it, shift+Tab goes back and Return confirms.
    const auto typeAndTick = [] {
        CTestDisplay::Type({kSignaturePin, "Tab"});
        ReadCommand("xdotool key space shift+Tab Return");
    };
    ASSERT_EQ(CKR_OK, answer(kTitle, typeAndTick, sign));
    endVerification();
    // The holder confirms with Return and types no PIN, so the right one has to come from what was
    // remembered at the first signature.
    EXPECT_EQ(CKR_OK, type(kTitle, {"Return"}, sign));
    endVerification();
    EXPECT_EQ(CKR_OK, type(kTitle, {"Return"}, [&] { return session.login(CKU_CONTEXT_SPECIFIC, nullptr); }));
    // The login just before has already verified the signature PIN, so this call has to sign
    // without a window.
    EXPECT_EQ(CKR_OK, sign());
    // The window has come three times by now, as often as the 3 in the settings, and the last of
    // these numbers has reached 0.
    EXPECT_EQ(0u, session.getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).back());
}

TEST_F(PinEntry, FollowsTheReadersKeypadInItsWindow)
{
    const Session session = start("", PinPadMode::StartFinish);
    const auto press = [&](const char* keys) { return [this, keys] { m_service.press(kReader, keys); }; };
    // The old PIN comes first, then the new one twice, each ended by E. The login below uses the
    // new one.
    ASSERT_EQ(CKR_OK, answer("PIN change", press("1234E9753186420E9753186420E"),
                             [&] { return session.setPin(nullptr, nullptr); }));
    ASSERT_EQ(CKR_OK,
              answer("PIN verification", press("9753186420E"), [&] { return session.login(CKU_USER, nullptr); }));
    EXPECT_EQ(CKR_OK, makeSigner(session, KeyUse::Any)());
}

TEST_F(PinEntry, NeedsOnlyTheReadersKeypadWhereThereIsNoScreen)
{
    // This comes before the module is loaded, so nothing that it starts inherits a screen.
    unsetenv("DISPLAY");
    const Session session = start("ExceptionP11=0x80000000", PinPadMode::Direct);
    m_service.press(kReader, "1234E");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    // The key is made here, after the login, but nothing is signed until the signature PIN has
    // been pressed below.
    const auto sign = makeSigner(session, KeyUse::SignatureOnly);
    m_service.press(kReader, "123456E");
    EXPECT_EQ(CKR_OK, sign());
}

TEST_F(PinEntry, EndsWhenTheCardIsPulled)
{
    const Session session = start();
    EXPECT_EQ(CKR_DEVICE_REMOVED,
              answer(
                  "PIN verification", [&] { m_plug.remove(); }, [&] { return session.login(CKU_USER, nullptr); }));
}

TEST_F(PinEntry, EndsWithALaptopsSleepAndCanBeRepeated)
{
    const Session session = start();
    // The card and its plug are declared before the call, because the holder's thread uses them
    // while the login is still running.
    IasCard card{IasProfile()};
    CardPlug plug(card);
    const auto sleep = [&] {
        m_service.plug("Other"); // The monitor reports it only after the dialog, and sees nothing else until then.
        m_service.sleep(std::chrono::milliseconds(0), {{kReader, &plug}});
    };
    EXPECT_EQ(CKR_DEVICE_REMOVED, answer("PIN verification", sleep, [&] { return session.login(CKU_USER, nullptr); }));

    // The module learns of the new card some time after the dialog has ended. Until then the old
    // session reports a removed device, so the login is repeated every 50 ms for at most ten
    // seconds. Its last result is not checked, as the old session need not outlive its card.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (session.login() == CKR_DEVICE_REMOVED && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // With flags of 0 the call blocks until something happens. An event may concern the other
    // reader, so the loop goes on until some slot holds a card.
    for (CK_SLOT_ID slot = 0; m_module->GetSlots(CK_TRUE).empty();)
        EXPECT_EQ(CKR_OK, (*m_module)->C_WaitForSlotEvent(0, &slot, nullptr));
    // The old session belonged to the card before the sleep, so the new card gets a session of its
    // own.
    EXPECT_EQ(CKR_OK, Session(m_module->GetFunctions(), m_module->GetSlots(CK_TRUE).at(0)).login());
}

TEST_F(PinEntry, RefusesAProgramWithAChangedByte)
{
    const Session session = start();
    std::string program = m_folder.Read("talvotest");
    // The program is changed after the module has been initialised, so the signature has to be
    // checked when the program is needed and not just at the start.
    program.back() ^= 1; // it would still run
    m_folder.Write("talvotest", program);
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.login(CKU_USER, nullptr));
    // The call's result alone could have other causes; the log shows that it was the signature.
    EXPECT_NE(std::string::npos, m_folder.Read("log").find("Bad module signature!"));
}
