/// Sessions of the eiD token: their limits and states, and what ends with them.
#include "common/card_records.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/object_checks.h"

namespace {

CK_RV tryOpen(CK_FLAGS flags)
{
    CK_SESSION_HANDLE handle = 1;
    const CK_RV code = C_OpenSession(EidModule::kSlot, flags, nullptr, nullptr, &handle);
    EXPECT_EQ(code == CKR_OK, handle != 0);
    return code;
}

size_t countPrivateKeys(const Session& session) { return session.find({{CKA_CLASS, CKO_PRIVATE_KEY}}).size(); }

} // namespace

TEST(EidSessions, AreCountedAndLimitedByKind)
{
    EidModule module;
    EXPECT_EQ(CKR_SESSION_PARALLEL_NOT_SUPPORTED, tryOpen(CKF_RW_SESSION));
    const Session first = module.open(kReadOnly);
    EXPECT_EQ(1u, first);
    for (int count = 0; count < 16; ++count) {
        ASSERT_EQ(CKR_OK, tryOpen(kReadWrite));
    }
    EXPECT_EQ(CKR_SESSION_COUNT, tryOpen(kReadWrite));
    EXPECT_EQ(CKR_SESSION_COUNT, tryOpen(kReadOnly));
    EXPECT_EQ(1u, module.tokenInfo().ulSessionCount);
    EXPECT_EQ(16u, module.tokenInfo().ulRwSessionCount);

    ASSERT_EQ(CKR_OK, first.close());
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, first.close());
    EXPECT_EQ(0u, module.tokenInfo().ulSessionCount);
    ASSERT_EQ(CKR_OK, C_CloseAllSessions(module.kSlot));
    EXPECT_EQ(0u, module.tokenInfo().ulRwSessionCount);
    EXPECT_EQ(1u, module.open());
}

TEST(EidSessions, BeginInTheStateOfTheLogin)
{
    EidModule module;
    const Session session = module.open();
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    ASSERT_EQ(CKR_OK, session.login(CKU_SO, kSoPin));
    EXPECT_EQ(CKS_RW_SO_FUNCTIONS, module.open().state());
    EXPECT_EQ(CKR_SESSION_READ_WRITE_SO_EXISTS, tryOpen(kReadOnly));

    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(CKS_RO_PUBLIC_SESSION, module.open(kReadOnly).state());
    ASSERT_EQ(CKR_OK, session.login());
    EXPECT_EQ(CKS_RO_USER_FUNCTIONS, module.open(kReadOnly).state());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, module.open().state());
}

TEST(EidSessions, EndTheLoginAtACloseOnlyWhenAnotherProgramHasChangedAPin)
{
    EidModule module(withKey());
    const Session session = module.openAsUser();
    module.card().raiseCounters(BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS | BK_MD_OPERATION_CHANGE_CACHE_FILES);
    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, session.state());
    EXPECT_EQ(1u, countPrivateKeys(session));

    module.card().raiseCounters(MD_OPERATION_CHANGE_CACHE_PIN);
    ASSERT_EQ(CKR_OK, module.open().close());
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, session.state());
    EXPECT_EQ(0u, countPrivateKeys(session));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
}

TEST(EidSessions, LeaveNoLoginBehindWhateverTheCardAnswers)
{
    const std::pair<const char*, uint8_t> failing[] = {{"information", kInsInformation}, {"reading", kInsSelectOrRead}};
    for (const bool closesAll : {false, true})
        for (const auto& [name, instruction] : failing) {
            SCOPED_TRACE(testing::Message() << name << closesAll);
            EidModule module(withKey());
            const Session session = module.openAsUser();
            module.card().forge = [refused = instruction](const Bytes& command, Bytes& answer) {
                if (command[1] == refused)
                    answer = {0x6F, 0x00};
            };
            const bool isAsked = !closesAll || instruction == kInsInformation;
            EXPECT_EQ(isAsked ? CKR_DEVICE_ERROR : CKR_OK,
                      closesAll ? C_CloseAllSessions(module.kSlot) : session.close());

            module.card().forge = nullptr;
            const Session next = module.open();
            EXPECT_EQ(1u, next);
            EXPECT_EQ(CKS_RW_PUBLIC_SESSION, next.state());
            EXPECT_EQ(2u, next.find().size());
            EXPECT_EQ(1u, module.tokenInfo().ulRwSessionCount);
        }
}

TEST(EidSessions, ShowEveryObjectOnceAfterAFirstSessionThatFailed)
{
    EidModule module(withKey());
    module.card().takeCommands();
    const std::vector<CK_OBJECT_HANDLE> objects = module.open().find();
    const int count = module.card().takeCommands().size();
    int failures = 0;
    for (int command = 1; command <= count; ++command) {
        SCOPED_TRACE(command);
        ASSERT_EQ(CKR_OK, C_CloseAllSessions(module.kSlot));
        module.card().raiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES); // so that it is asked everything again
        for (int lost = command; lost < command + 4; ++lost)             // a single lost answer is asked for again
            module.card().fault(CardFault::Lost, lost);
        if (tryOpen(kReadWrite) == CKR_OK)
            continue; // the token has selected the applet again, or could do without the answer
        ++failures;
        module.card().clearFaults();
        EXPECT_EQ(0u, module.tokenInfo().ulRwSessionCount);
        const Session session = module.open();
        EXPECT_EQ(1u, session);
        EXPECT_EQ(objects, session.find());
    }
    EXPECT_GT(failures, count / 2);
}

TEST(EidSessions, OpenAlsoWhenTheCardIsResetMeanwhileOrAtItsInsertion)
{
    EidModule module(withKey());
    const int atInsertion = module.card().takeCommands().size();
    const Picture objects = pictureOf(module.open());
    const int count = atInsertion + module.card().takeCommands().size();
    const CK_FLAGS flags = module.tokenInfo().flags;
    for (const bool losesAnswer : {false, true})
        for (int command = 1; command <= count; ++command) {
            SCOPED_TRACE(command);
            module.removeCard();
            if (losesAnswer) // the reset comes during the command
                module.card().fault(CardFault::Lost, command);
            module.card().fault(CardFault::Reset, command + losesAnswer);
            module.insertCard();
            EXPECT_EQ(objects, pictureOf(module.open()));
            EXPECT_EQ(flags, module.tokenInfo().flags);
        }
}

TEST(EidSessions, TellThatTheCardWasPulled)
{
    EidModule module;
    module.card().fault(CardFault::Remove, 3);
    EXPECT_EQ(CKR_DEVICE_REMOVED, tryOpen(kReadWrite));
}

TEST(EidSessions, OfTheLastCardAreInvalidOnTheNext)
{
    EidModule module;
    const Session old = module.openAsUser();
    module.insertCard();
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, module.open().state());
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, old.logout());
}

TEST(EidSessions, KeepTheirNumbersOutOfTheSlotsBits)
{
    EidModule module;
    const Session kept = module.open();
    CK_SESSION_HANDLE last = 0;
    for (int count = 0; count < 0xFFFF; ++count) {
        ASSERT_EQ(CKR_OK, C_OpenSession(module.kSlot, kReadOnly, nullptr, nullptr, &last));
        ASSERT_EQ(CKR_OK, C_CloseSession(last));
        module.card().takeCommands();
    }
    EXPECT_EQ(kept + 1, last);
}
