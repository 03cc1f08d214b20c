/// A card holder logs in, makes a key and signs: through the built module and the real PC/SC service.
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/child_process.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/test_key.h"

namespace {

constexpr char kLabel[] = "my key";

/// A new card in a reader, and a program that has loaded the module.
class Signing : public testing::Test
{
protected:
    Signing()
    {
        m_service.plug();
        m_service.insert(m_plug);
    }
    // This runs before the members are destroyed, so the module is finalised while the service and
    // the card are still there.
    ~Signing() override { m_module->C_Finalize(nullptr); }

    /// Initialises the module and logs the user in.
    Session start()
    {
        EXPECT_EQ(CKR_OK, m_module->C_Initialize(nullptr));
        const Session session(m_module.GetFunctions(), m_module.GetSlots(CK_TRUE).at(0));
        EXPECT_EQ(CKR_OK, session.login());
        return session;
    }

    // Looks both keys up by their label instead of keeping handles, so it also works in a new
    // session and in a child process.
    static CK_RV findKeyAndSign(const Session& session)
    {
        const TestKey publicKey = TestKey::of(session, session.findOne(CKO_PUBLIC_KEY, kLabel));
        return publicKey.checkSigning(session, session.findOne(CKO_PRIVATE_KEY, kLabel));
    }

    /// Whether all of some signatures were right.
    static bool signsRepeatedly(const Session& session)
    {
        bool areRight = true;
        for (int i = 0; i < 10; ++i)
            areRight &= findKeyAndSign(session) == CKR_OK;
        return areRight;
    }

    // The plug refers to the card, so the card comes first. The module comes last and is therefore
    // unloaded first.
    IasCard m_card{IasProfile()};
    PcscService m_service;
    CardPlug m_plug{m_card};
    CLoadedModule m_module{CARD_MODULE};
};

} // namespace

TEST_F(Signing, WorksWithANewKeyAndAfterANewStart)
{
    const Session session = start();
    ASSERT_EQ(CKR_OK, session.generateRsa(2048, {{CKA_LABEL, kLabel}}).code);
    EXPECT_EQ(CKR_OK, findKeyAndSign(session));

    // This ends the first session, so the key has to be found again on the card.
    ASSERT_EQ(CKR_OK, m_module->C_Finalize(nullptr));
    EXPECT_EQ(CKR_OK, findKeyAndSign(start()));
}

TEST_F(Signing, WorksInAForkedChildAndItsParentAtOnceAndAfterwards)
{
    if (kHasAddressSanitizer || kHasThreadSanitizer)
        GTEST_SKIP() << "the sanitizers allow no threads around a fork";
    const Session session = start();
    ASSERT_EQ(CKR_OK, session.generateEc("prime256v1", {{CKA_LABEL, kLabel}}).code);

    int childIsReady[2];
    ASSERT_EQ(0, pipe(childIsReady));
    // Being noexcept, it ends the child if an exception escapes, instead of letting the child run
    // on in the parent's test.
    const auto playChild = [&]() noexcept {
        // A child that hangs is killed by the signal, so the parent's waitpid returns with a
        // status other than 0.
        alarm(100);
        const Session own = start();
        close(childIsReady[1]);
        const bool hasSigned = signsRepeatedly(own);
        // _exit skips the destructors, so the child does not tear down the service that the parent
        // still uses.
        _exit(hasSigned && m_module->C_Finalize(nullptr) == CKR_OK ? 0 : 1);
    };
    const pid_t child = fork();
    if (child == 0)
        playChild();
    // The pipe reaches its end only when both processes have closed the writing side, so the
    // parent closes its copy before it reads.
    close(childIsReady[1]);
    char nothing = 0;
    // Nothing is ever written: 0 means the end of the pipe, which comes when the child has started
    // its own session.
    EXPECT_EQ(0, read(childIsReady[0], &nothing, 1));
    close(childIsReady[0]);

    EXPECT_TRUE(signsRepeatedly(session));
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(0, status);
    // The child has finalised its module by now, which must not have harmed the parent's session.
    EXPECT_EQ(CKR_OK, findKeyAndSign(session));
}
