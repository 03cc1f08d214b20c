/// A card holder and their PINs: the built module, the real PIN program on a virtual screen, the real PC/SC service.
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/common/temporary_folder.h"
#include "tests/support/loaded_module.h"
#include "tests/support/test_display.h"
#include "tests/token_ias/fixture/test_key.h"
#include "token/vendor_constants.h"

#include <future>

namespace {

namespace fs = std::filesystem;

constexpr char kReader[] = "Desk";
// Too long to turn up in the log by chance.
constexpr char kNewPin[] = "9753186420";
constexpr char kNewSignaturePin[] = "975318642011";

/// The module and its signed PIN program lie side by side, as they are installed.
class PinEntry : public testing::Test
{
protected:
    PinEntry()
    {
        fs::current_path(m_folder.GetPath("."));
        fs::copy_file(CARD_MODULE, "libtalvotest.so");
        fs::copy_file(PIN_PROGRAM, "talvotest");
        EXPECT_EQ(0, system(SIGN_MODULE " talvotest"));
    }
    ~PinEntry() override
    {
        if (m_module)
            (*m_module)->C_Finalize(nullptr);
        m_module.reset();
        const std::string log = m_folder.Read("log");
        EXPECT_NE(std::string::npos, log.find("CP11TokenIAS::createPinProvider("));
        for (const char* secret : {kNewPin, "39 37 35 33 31 38 36 34", "3937353331383634"})
            EXPECT_EQ(std::string::npos, log.find(secret)) << secret;
        fs::current_path(m_previousFolder);
    }

    Session start(const std::string& settings = "", PinPadMode pinPad = PinPadMode::None)
    {
        m_folder.Write("talvotest.cfg", "LogP11=file:" + m_folder.GetPath("log") +
                                            "\nP11PinProvider=remote\nLanguage=en\nDlgTout=60000\n" + settings + "\n");
        m_service.plug(kReader, pinPad);
        m_service.insert(m_plug, kReader);
        m_module.emplace(m_folder.GetPath("libtalvotest.so"));
        EXPECT_EQ(CKR_OK, (*m_module)->C_Initialize(nullptr));
        return Session(m_module->operator->(), m_module->GetSlots(CK_TRUE).at(0));
    }

    /// The result of a call during which the holder does this, once a window with this title has come.
    static CK_RV answer(const std::string& title, const std::function<void()>& act, const std::function<CK_RV()>& call)
    {
        const auto holder = std::async(std::launch::async, [&] {
            const std::string window = CTestDisplay::WaitForWindow("^" + title + "$");
            ASSERT_NE("", window) << title;
            CTestDisplay::Focus(window);
            act();
        });
        return call();
    }

    static CK_RV type(const std::string& title, std::initializer_list<const char*> inputs,
                      const std::function<CK_RV()>& call)
    {
        return answer(
            title, [&] { CTestDisplay::Type(inputs); }, call);
    }

    const CTemporaryFolder m_folder;
    const fs::path m_previousFolder = fs::current_path();
    CTestDisplay m_display;
    IasCard m_card{IasProfile()};
    PcscService m_service{{kReader}};
    CardPlug m_plug{m_card};
    std::optional<CLoadedModule> m_module;
};

/// Makes a key and gives a call that signs with it, and checks the signature.
std::function<CK_RV()> makeSigner(const Session& session, KeyUse use)
{
    const KeyPair pair = session.generateEc("prime256v1", {}, use);
    EXPECT_EQ(CKR_OK, pair.code);
    return [=] { return TestKey::of(session, pair.publicKey).checkSigning(session, pair.privateKey); };
}

} // namespace

TEST_F(PinEntry, ChangesThePinAndLogsInWithIt)
{
    const Session session = start();
    ASSERT_EQ(CKR_OK, type("PIN change", {kUserPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.setPin(nullptr, nullptr); }));
    const auto login = [&] { return session.login(CKU_USER, nullptr); };
    EXPECT_EQ(CKR_FUNCTION_CANCELED, type("PIN verification", {"Escape"}, login));
    ASSERT_EQ(CKR_OK, type("PIN verification", {kNewPin, "Return"}, login));
    EXPECT_EQ(CKR_OK, makeSigner(session, KeyUse::Any)());
}

TEST_F(PinEntry, UnblocksBothPins)
{
    const Session session = start();
    for (int i = 0; i < 3; ++i) {
        session.login(CKU_USER, "0000");
        session.login(CKU_CUSTOM_SIG_PIN, "0000");
    }
    ASSERT_EQ(CKR_PIN_LOCKED, session.login());
    ASSERT_EQ(CKR_PIN_LOCKED, session.login(CKU_CUSTOM_SIG_PIN, kSignaturePin));

    EXPECT_EQ(CKR_OK, type("PIN unblock", {kSoPin, "Tab", kNewPin, "Tab", kNewPin, "Return"},
                           [&] { return session.login(CKU_CUSTOM_DLG_PIN_UNBLOCK, nullptr); }));
    EXPECT_EQ(CKR_OK, type("Signature PIN .QPIN. unblock",
                           {kSignaturePuk, "Tab", kNewSignaturePin, "Tab", kNewSignaturePin, "Return"},
                           [&] { return session.login(CKU_CUSTOM_DLG_QPIN_UNBLOCK, nullptr); }));
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, kNewPin));
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kNewSignaturePin));
}

TEST_F(PinEntry, RemembersTheSignaturePinWhenTheHolderTicksTheBox)
{
    constexpr char kTitle[] = "Verification of signature PIN .QPIN.";
    const Session session = start("P11PCUN=3");
    ASSERT_EQ(CKR_OK, session.login());
    const auto sign = makeSigner(session, KeyUse::SignatureOnly);
    const auto endVerification = [&] {
        CK_BYTE random = 0;
        EXPECT_EQ(CKR_OK, (*m_module)->C_GenerateRandom(session, &random, 1));
    };

    const auto typeAndTick = [] {
        CTestDisplay::Type({kSignaturePin, "Tab"});
        ReadCommand("xdotool key space shift+Tab Return");
    };
    ASSERT_EQ(CKR_OK, answer(kTitle, typeAndTick, sign));
    endVerification();
    EXPECT_EQ(CKR_OK, type(kTitle, {"Return"}, sign));
    endVerification();
    EXPECT_EQ(CKR_OK, type(kTitle, {"Return"}, [&] { return session.login(CKU_CONTEXT_SPECIFIC, nullptr); }));
    EXPECT_EQ(CKR_OK, sign());
    EXPECT_EQ(0u, session.getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).back());
}

TEST_F(PinEntry, FollowsTheReadersKeypadInItsWindow)
{
    const Session session = start("", PinPadMode::StartFinish);
    const auto press = [&](const char* keys) { return [this, keys] { m_service.press(kReader, keys); }; };
    ASSERT_EQ(CKR_OK, answer("PIN change", press("1234E9753186420E9753186420E"),
                             [&] { return session.setPin(nullptr, nullptr); }));
    ASSERT_EQ(CKR_OK,
              answer("PIN verification", press("9753186420E"), [&] { return session.login(CKU_USER, nullptr); }));
    EXPECT_EQ(CKR_OK, makeSigner(session, KeyUse::Any)());
}

TEST_F(PinEntry, EndsWhenTheCardIsPulled)
{
    const Session session = start();
    EXPECT_EQ(CKR_DEVICE_REMOVED,
              answer(
                  "PIN verification", [&] { m_plug.remove(); }, [&] { return session.login(CKU_USER, nullptr); }));
}

TEST_F(PinEntry, RefusesAProgramWithAChangedByte)
{
    const Session session = start();
    std::string program = m_folder.Read("talvotest");
    program.back() ^= 1; // it would still run
    m_folder.Write("talvotest", program);
    EXPECT_EQ(CKR_FUNCTION_FAILED, session.login(CKU_USER, nullptr));
    EXPECT_NE(std::string::npos, m_folder.Read("log").find("Bad module signature!"));
}
