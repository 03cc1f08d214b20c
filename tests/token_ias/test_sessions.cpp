/// Sessions of the IAS token: their limits, their states, and what ends with them.
#include "tests/token/fixture/object_checks.h"
#include "tests/token_ias/fixture/test_module.h"

namespace {

constexpr CK_SLOT_ID kSlot = TestModule::kSlot;
const Attributes kPrivateKeys = {{CKA_CLASS, CKO_PRIVATE_KEY}};

CK_RV tryOpen(CK_FLAGS flags)
{
    CK_SESSION_HANDLE handle = 7;
    const CK_RV code = C_OpenSession(kSlot, flags, nullptr, nullptr, &handle);
    EXPECT_EQ(code == CKR_OK, handle != CK_INVALID_HANDLE);
    return code;
}

std::pair<CK_ULONG, CK_ULONG> sessionCounts(const TestModule& module)
{
    const CK_TOKEN_INFO info = module.tokenInfo();
    return {info.ulSessionCount, info.ulRwSessionCount};
}

int countCommands(RecordedCard& card, const std::function<void()>& work)
{
    card.takeCommands();
    work();
    return static_cast<int>(card.takeCommands().size());
}

} // namespace

TEST(OpenSession, RefusesBadArgumentsBeforeItReadsObjects)
{
    TestModule module;
    module.card().takeCommands();
    EXPECT_EQ(CKR_SESSION_PARALLEL_NOT_SUPPORTED, tryOpen(CKF_RW_SESSION));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, C_OpenSession(kSlot, kReadOnly, nullptr, nullptr, nullptr));
    EXPECT_EQ(0u, countOf(module.card().takeCommands(), 0xB0));
}

TEST(OpenSession, CountsReadWriteSessionsOnlyAgainstTheirKind)
{
    TestModule module;
    for (int i = 0; i < 16; ++i)
        ASSERT_EQ(CKR_OK, tryOpen(kReadOnly));
    EXPECT_EQ(CKR_SESSION_COUNT, tryOpen(kReadOnly));
    for (int i = 0; i < 16; ++i)
        ASSERT_EQ(CKR_OK, tryOpen(kReadWrite));
    EXPECT_EQ(CKR_SESSION_COUNT, tryOpen(kReadWrite));
    EXPECT_EQ(std::pair(32ul, 16ul), sessionCounts(module));

    EXPECT_EQ(CKR_OK, C_CloseSession(1));
    EXPECT_EQ(CKR_OK, C_CloseSession(32));
    EXPECT_EQ(std::pair(30ul, 15ul), sessionCounts(module));
    EXPECT_EQ(CKR_SESSION_COUNT, tryOpen(kReadOnly));
    EXPECT_EQ(CKR_OK, C_CloseAllSessions(kSlot));
    EXPECT_EQ(std::pair(0ul, 0ul), sessionCounts(module));
}

TEST(OpenSession, BeginsInTheStateOfTheLogin)
{
    TestModule module;
    const Session first = module.open();
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, first.state());

    ASSERT_EQ(CKR_OK, first.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKS_RW_SO_FUNCTIONS, module.open().state());
    EXPECT_EQ(CKR_SESSION_READ_WRITE_SO_EXISTS, tryOpen(kReadOnly));

    ASSERT_EQ(CKR_OK, first.logout());
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, module.open(kReadOnly).state());
    ASSERT_EQ(CKR_OK, first.login());
    EXPECT_EQ(CKS_RO_USER_FUNCTIONS, module.open(kReadOnly).state());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, module.open().state());
}

TEST(OpenSession, NumbersSessionsWithinTheirSlotAndBeginsAnewAfterTheLast)
{
    TestModule module;
    const CK_SLOT_ID other = module.plugOtherProgram();
    EXPECT_EQ(1u, module.open());
    EXPECT_EQ(2u, module.open());
    EXPECT_EQ(0x10001u, module.open(kReadOnly, other));
    EXPECT_EQ(CKR_OK, C_CloseSession(1));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, C_CloseSession(1));
    EXPECT_EQ(3u, module.open());
    EXPECT_EQ(CKR_OK, C_CloseSession(2));
    EXPECT_EQ(CKR_OK, C_CloseSession(3));
    EXPECT_EQ(1u, module.open());
    EXPECT_EQ(CKR_OK, C_CloseAllSessions(kSlot));
    EXPECT_EQ(1u, module.open());
}

TEST(OpenSession, LeavesNothingBehindWhicheverCommandFails)
{
    TestModule module(withKeys());
    std::vector<CK_OBJECT_HANDLE> objects;
    const int commands = countCommands(module.card(), [&] { objects = module.open().find(); });

    int failures = 0;
    for (int failing = 1; failing <= commands; ++failing) {
        SCOPED_TRACE(failing);
        module.restart();
        module.card().fault(CardFault::Status, failing, kAnyIns, 0x6F00);
        if (tryOpen(kReadWrite) == CKR_OK)
            continue; // a container that can't be read is left out
        ++failures;
        EXPECT_EQ(std::pair(0ul, 0ul), sessionCounts(module));
        const Session session = module.open();
        EXPECT_EQ(1u, session);
        EXPECT_EQ(objects, session.find());
    }
    EXPECT_GE(failures, 2); // before the session is added, and after
}

TEST(OpenSession, TellsThatTheCardWasPulled)
{
    TestModule module;
    module.card().fault(CardFault::Remove, 3);
    EXPECT_EQ(CKR_DEVICE_REMOVED, tryOpen(kReadOnly));
}

TEST(CloseSession, EndsTheLoginWithTheLastSessionOnly)
{
    TestModule module(withKeys());
    const Session first = module.openAsUser();
    const Session second = module.open();
    EXPECT_EQ(CKR_OK, first.close());
    EXPECT_EQ(CKR_OK, TestKey::rsa(1).checkSigning(second, second.findOne(CKO_PRIVATE_KEY, kRsaKey)));

    ASSERT_EQ(CKR_OK, second.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
    EXPECT_EQ(CKR_OK, second.close());
    EXPECT_FALSE(module.card().isVerified(0x83));
    const Session next = module.open();
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, next.state());
    EXPECT_TRUE(next.find(kPrivateKeys).empty());
}

TEST(CloseSession, EndsTheLoginWhicheverCommandFails)
{
    const std::function<CK_RV()> closings[] = {[] { return C_CloseSession(1); },
                                               [] { return C_CloseAllSessions(kSlot); }};
    TestModule module(withKeys());
    for (const auto& close : closings) {
        const auto objects = module.openAsUser().find();
        const int commands = countCommands(module.card(), close);
        int failures = 0;
        for (int failing = 1; failing <= commands; ++failing) {
            SCOPED_TRACE(failing);
            module.openAsUser();
            module.card().fault(CardFault::Status, failing, kAnyIns, 0x6F00);
            failures += close() == CKR_DEVICE_ERROR;
            module.card().clearFaults();

            const Session next = module.open();
            EXPECT_EQ(CKS_RW_PUBLIC_SESSION, next.state());
            EXPECT_EQ(CKR_OK, next.login());
            EXPECT_EQ(objects, next.find());
            EXPECT_EQ(CKR_OK, next.close());
        }
        EXPECT_GT(failures, 0);
    }
}

TEST(CloseSession, LeavesNoSignaturePinVerifiedWhicheverCommandFails)
{
    TestModule module;
    const auto open = [&] {
        const Session session = module.open();
        EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
        return session;
    };
    const Session first = open();
    const int commands = countCommands(module.card(), [&] { first.close(); });
    const struct
    {
        const char* what;
        CardFault fault;
        int count;
    } rows[] = {{"refused", CardFault::Status, 1},
                {"answer lost", CardFault::Lost, 1},
                // to the question about a PIN, to the one whether the applet is still selected, and to the PIN's end
                {"three answers lost", CardFault::Lost, 3}};
    for (const auto& row : rows)
        for (int failing = 1; failing <= commands; ++failing) {
            SCOPED_TRACE(testing::Message() << row.what << " from command " << failing);
            const Session session = open();
            for (int i = 0; i < row.count; ++i)
                module.card().fault(row.fault, failing + i, kAnyIns, 0x6F00);
            session.close();
            module.card().clearFaults();
            EXPECT_FALSE(module.card().isVerified(0x83));
        }
}

/// A program that dies has the card reset in our transaction, and a third one selects the applet again after it.
TEST(CloseSession, EndsTheSignaturePinAlsoWhenAnotherAppletHasSaidThatThereIsNone)
{
    for (const bool isTold : {false, true})
        for (int reset = 1; reset <= 12; ++reset) {
            SCOPED_TRACE(testing::Message() << (isTold ? "told of a reset" : "reset") << " before command " << reset);
            TestModule module;
            module.card().forge = [](const Bytes& command, Bytes& answer) {
                if (command[1] == 0x20 && answer == Bytes{0x6D, 0x00})
                    answer = {0x6A, 0x88}; // from an applet that has PINs, but not this one
            };
            const CK_SLOT_ID third = module.plugOtherProgram();
            const Session first = module.open();
            module.card().fault(CardFault::Reset, reset, kAnyIns, isTold);
            first.close();
            module.card().clearFaults();
            ASSERT_EQ(CKR_OK, module.open(kReadOnly, third).close());

            const Session session = module.open();
            ASSERT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));
            ASSERT_TRUE(module.card().isVerified(0x83));
            EXPECT_EQ(CKR_OK, session.close());
            EXPECT_FALSE(module.card().isVerified(0x83));
        }
}

TEST(CloseSession, LogsOutWhenAnotherProgramHasChangedAPin)
{
    TestModule module(withKeys());
    const Session staying = module.openAsUser();
    ASSERT_EQ(CKR_OK, module.open().close()); // the token learns where the card's counter stands
    const Session leaving = module.open();
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, module.plugOtherProgram()).setPin(kUserPin, "2580"));

    EXPECT_EQ(CKR_OK, leaving.close());
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, staying.state());
    EXPECT_TRUE(staying.find(kPrivateKeys).empty());

    // The change was taken over: it ends no later login.
    EXPECT_EQ(CKR_OK, staying.login(CKU_USER, "2580"));
    EXPECT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, staying.state());
}

TEST(CloseSession, KeepsALoginThatIsNewerThanTheChangeOfAPin)
{
    const struct
    {
        const char* what;
        CK_USER_TYPE userType;
        const char* oldPin;
        CK_STATE state;
    } rows[] = {
        {"user", CKU_USER, kUserPin, CKS_RW_USER_FUNCTIONS},
        {"SO", CKU_SO, kSoPin, CKS_RW_SO_FUNCTIONS},
        {"signature PIN", CKU_CONTEXT_SPECIFIC, kSignaturePin, CKS_RW_USER_FUNCTIONS},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        TestModule module;
        const Session staying = module.open(), other = module.open(kReadWrite, module.plugOtherProgram());
        ASSERT_EQ(CKR_OK, other.login(row.userType, row.oldPin));
        ASSERT_EQ(CKR_OK, other.setPin(row.oldPin, "24682468"));

        ASSERT_EQ(CKR_OK, staying.login(row.userType, "24682468"));
        for (int i = 0; i < 3; ++i) {
            const Session leaving = module.open();
            if (i == 0) // a counter that can't be read doesn't tell where it stands
                module.card().forge = [](const Bytes&, Bytes& answer) { answer = {0x6F, 0x00}; };
            EXPECT_EQ(CKR_OK, leaving.close());
            module.card().forge = nullptr;
            EXPECT_EQ(row.state, staying.state());
        }
    }
}

TEST(CloseSession, LeavesAChangeRightAfterTheLoginToTheNextUseOfThePin)
{
    TestModule module(withKeys());
    const Session staying = module.openAsUser();
    const CK_OBJECT_HANDLE key = staying.findOne(CKO_PRIVATE_KEY, kRsaKey);
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, module.plugOtherProgram()).setPin(kUserPin, "2580"));
    EXPECT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, staying.state());
    EXPECT_EQ(CKR_PIN_INCORRECT, TestKey::rsa(1).checkSigning(staying, key));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, staying.state());
}

TEST(CloseSession, KeepsTheLoginWhenTheCountersCannotBeRead)
{
    TestModule module;
    const Session staying = module.openAsUser();
    const Session leaving = module.open();
    module.card().forge = [](const Bytes&, Bytes& answer) { answer = {0x6F, 0x00}; };
    EXPECT_EQ(CKR_OK, leaving.close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, staying.state());
}

TEST(CardExchange, LeavesNoHandleAndNoLoginAlive)
{
    TestModule module(withKeys());
    const Session before = module.openAsUser();
    const CK_OBJECT_HANDLE oldKey = before.findOne(CKO_PRIVATE_KEY, kRsaKey);
    module.insertCard();

    for (int round = 0; round < 2; ++round) { // also after the new card's last session
        const Session after = module.open();
        EXPECT_EQ(before + 1, after);
        EXPECT_EQ(CKS_RW_PUBLIC_SESSION, after.state());
        ASSERT_EQ(CKR_OK, after.login());
        EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, before.logout());
        EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, after.read(oldKey, CKA_LABEL).code);
        EXPECT_EQ(CKR_OK, after.close());
    }
}

TEST(OpenSession, ShowsEveryObjectAlsoWhenTheCardIsResetMeanwhileOrAtItsInsertion)
{
    TestModule module(withKeys());
    const size_t atInsertion = module.card().takeCommands().size();
    const Picture objects = pictureOf(module.open());
    const int count = static_cast<int>(atInsertion + module.card().takeCommands().size());
    const CK_FLAGS flags = module.tokenInfo().flags;
    for (const auto& [isTold, losesAnswer] : {std::pair(false, false), {true, false}, {false, true}, {true, true}}) {
        for (int command = 1; command <= count; ++command) {
            SCOPED_TRACE(command);
            module.removeCard();
            if (losesAnswer) // the reset comes during the command
                module.card().fault(CardFault::Lost, command);
            module.card().fault(CardFault::Reset, command + losesAnswer, kAnyIns, isTold);
            module.insertCard();
            EXPECT_EQ(objects, pictureOf(module.open()));
            EXPECT_EQ(flags, module.tokenInfo().flags);
        }
    }
}
