/// The holder of an eiD card at the older PIN program.
#include "tests/card/eid/eid_card.h"
#include "tests/end_to_end/pin_entry/pin_entry.h"

namespace {

class OlderPinEntry : public PinEntryWith<EidCard, EidProfile>
{
protected:
    // The base class looks for this token class name in the log at the end of each test, so it has
    // to name the token class that this module makes for the card.
    OlderPinEntry() : PinEntryWith(OLDER_MODULE, OLDER_PIN_PROGRAM, "CP11Token_eiD") {}
};

CK_RV importAndSign(const Session& session)
{
    // The key is made outside the card and imported, so the card's own key generation plays no
    // part.
    const TestKey key = TestKey::rsa(1);
    return key.checkSigning(session, session.add(key.privateKey("key")));
}

} // namespace

TEST_F(OlderPinEntry, ChangesThePinAndLogsInAtTheSecondTry)
{
    const Session session = start();
    ASSERT_EQ(CKR_OK, type("PIN change", {kUserPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.setPin(nullptr, nullptr); }));
    // A null PIN makes the module ask for it in a window.
    const auto login = [&] { return session.login(CKU_USER, nullptr); };
    EXPECT_EQ(CKR_FUNCTION_CANCELED, type("PIN verification", {"Escape"}, login));
    // The first entry is the PIN from before the change and so is wrong. The program has to ask
    // again within the same call, since the second entry is typed without waiting for another
    // window.
    ASSERT_EQ(CKR_OK, type("PIN verification", {kUserPin, "Return", kNewPin, "Return"}, login));
    EXPECT_EQ(CKR_OK, importAndSign(session));
}

TEST_F(OlderPinEntry, UnblocksThePin)
{
    const Session session = start();
    // The results are ignored; what counts is that the right PIN is refused afterwards.
    for (int i = 0; i < EidPins::kMaxTries; ++i)
        session.login(CKU_USER, "0000");
    ASSERT_EQ(CKR_PIN_LOCKED, session.login());
    EXPECT_EQ(CKR_OK, type("PIN unblock", {kSoPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr); }));
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, kNewPin));
}

TEST_F(OlderPinEntry, FollowsTheReadersKeypadInItsWindow)
{
    const Session session = start("", PinPadMode::StartFinish);
    // The inner lambda copies the pointer to the keys, because it runs after press has returned,
    // on the holder's thread.
    const auto press = [&](const char* keys) { return [this, keys] { m_service.press(kReader, keys); }; };
    // E ends each entry: the unblocking PIN, then the new PIN 2468 twice. The next step gives 2468
    // as the old PIN and sets 9753186420, with which the last one logs in, so the three depend on
    // their order.
    ASSERT_EQ(CKR_OK, answer("PIN unblock", press("12345678E2468E2468E"),
                             [&] { return session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr); }));
    ASSERT_EQ(CKR_OK, answer("PIN change", press("2468E9753186420E9753186420E"),
                             [&] { return session.setPin(nullptr, nullptr); }));
    ASSERT_EQ(CKR_OK,
              answer("PIN verification", press("9753186420E"), [&] { return session.login(CKU_USER, nullptr); }));
    EXPECT_EQ(CKR_OK, importAndSign(session));
}

TEST_F(OlderPinEntry, NeedsOnlyTheReadersKeypadWhereThereIsNoScreen)
{
    unsetenv("DISPLAY");
    const Session session = start("ExceptionP11=0x80000000", PinPadMode::Direct);
    // No window can tell when to press, so the keys are pressed before the call and have to wait
    // for the reader's question.
    m_service.press(kReader, "1234E");
    ASSERT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    EXPECT_EQ(CKR_OK, importAndSign(session));
}

TEST_F(OlderPinEntry, EndsWhenTheCardIsPulled)
{
    const Session session = start();
    const auto pull = [&] { m_plug.remove(); };
    EXPECT_EQ(CKR_DEVICE_REMOVED, answer("PIN verification", pull, [&] { return session.login(CKU_USER, nullptr); }));
}

TEST_F(OlderPinEntry, EndsWithALaptopsSleep)
{
    const Session session = start();
    // Another card of the same kind goes with the sleep. Even so, the login that was under way has
    // to end with an error and not carry on with this card.
    EidCard card{EidProfile()};
    CardPlug plug(card);
    const auto sleep = [&] { m_service.sleep(std::chrono::milliseconds(0), {{kReader, &plug}}); };
    EXPECT_EQ(CKR_DEVICE_REMOVED, answer("PIN verification", sleep, [&] { return session.login(CKU_USER, nullptr); }));
}
