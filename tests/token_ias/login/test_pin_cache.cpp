/// The signature PIN that the holder asks the token to remember.
#include "tests/token_ias/login/scripted_holder.h"

#include <atomic>

namespace {

/// The time since the machine's start stands still here; 0 lets it run.
std::atomic<time_t> g_now{0};

constexpr char kTypeAndRemember[] = "remember pin=123456";
constexpr char kUseRemembered[] = "remember pin=";

class PinCache : public testing::Test
{
protected:
    ~PinCache() override { g_now = 0; }

    void start(const std::string& settings)
    {
        module.emplace(holder.at(withKeys(withSettings(settings))));
        session.emplace(module->openAsUser());
    }

    /// A signature for which the card needs its PIN again, and the holder follows the script.
    CK_RV sign(const std::string& script)
    {
        CK_BYTE random = 0;
        EXPECT_EQ(CKR_OK, C_GenerateRandom(*session, &random, 1));
        holder.will(script);
        const CK_RV code = signWith(*session, kQualifiedKey);
        dialog = holder.takeDialog();
        return code;
    }

    bool wasOffered() const { return dialog.operation() & UI_PIN_PP_FLAG_CACHE_VALID; }

    ScriptedHolder holder;
    std::optional<TestModule> module;
    std::optional<Session> session;
    ShownDialog dialog; // the last one
};

} // namespace

extern "C" int __real_clock_gettime(clockid_t clock, timespec* out);
extern "C" int __wrap_clock_gettime(clockid_t clock, timespec* out)
{
    const int result = __real_clock_gettime(clock, out);
    if (clock == CLOCK_BOOTTIME && g_now != 0)
        out->tv_sec = g_now;
    return result;
}

TEST_F(PinCache, TakesItsLimitFromTheSettings)
{
    constexpr CK_ULONG kNone = 0, kTime = 1, kUses = 2, kUnlimited = ~CK_ULONG{0};
    const struct
    {
        const char* settings;
        CK_ULONG type;
        CK_ULONG limit;
    } rows[] = {
        {"", kNone, 0},
        {"P11PCUN=1", kUses, 0},
        {"P11PCUN=5\nP11PCUT=60", kUses, 4},
        {"P11PCUN=5000", kUses, 999},
        {"P11PCUN=-5", kUses, 999},
        {"P11PCUN=-1", kUses, kUnlimited},
        {"P11PCUN=0\nP11PCUT=600", kTime, 600},
        {"P11PCUT=100000", kTime, 86400},
        {"P11PCUT=-1", kTime, kUnlimited},
        {"P11PCUT=0", kNone, 0},
    };
    module.emplace();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.settings);
        module->writeSettings(row.settings); // read at each first session
        const Session first = module->open();
        EXPECT_EQ((std::vector<CK_ULONG>{CKU_CUSTOM_SIG_PIN, row.type, row.limit, 0}),
                  first.getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO));
        first.close();
    }
}

TEST_F(PinCache, IsNotOfferedWithoutSettings)
{
    start("");
    EXPECT_EQ(CKR_OK, sign(kTypeAndRemember));
    EXPECT_NE(CKR_OK, sign(kUseRemembered));
    EXPECT_EQ(UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN | UI_PIN_PP_FLAG_SIGNATURE_PIN, dialog.operation());
}

TEST_F(PinCache, ServesAsManySignaturesAsTheSettingsAllow)
{
    start("P11PCUN=3");
    EXPECT_EQ(CKR_OK, sign(kTypeAndRemember));
    EXPECT_TRUE(dialog.operation() & UI_PIN_PP_FLAG_CACHE_OFFERED);
    EXPECT_FALSE(wasOffered());
    for (const uint64_t usesLeft : {2, 1}) {
        EXPECT_EQ(CKR_OK, sign(kUseRemembered));
        EXPECT_TRUE(wasOffered());
        EXPECT_EQ(usesLeft, dialog.number(UI_CACHE_PIN_PP_REST_ATTEMPTS));
    }

    // A program that takes what was not offered gets nothing, whatever it says about the offer.
    module->card().takeCommands();
    EXPECT_NE(CKR_OK, sign("claim=" + std::to_string(dialog.operation()) + " " + kUseRemembered));
    EXPECT_FALSE(wasOffered());
    EXPECT_EQ(0u, countPinAttempts(module->card().takeCommands(), kSignature));

    EXPECT_EQ(CKR_OK, sign(kTypeAndRemember));
    EXPECT_EQ(CKR_OK, sign(kUseRemembered));
}

TEST_F(PinCache, ServesAsLongAsTheSettingsAllow)
{
    start("P11PCUT=60");
    g_now = 1000;
    ASSERT_EQ(CKR_OK, sign(kTypeAndRemember));
    g_now += 59;
    EXPECT_EQ(CKR_OK, sign(kUseRemembered));
    EXPECT_EQ(1u, dialog.number(UI_CACHE_PIN_PP_REST_TIME));
    g_now += 1;
    EXPECT_NE(CKR_OK, sign(kUseRemembered));
    EXPECT_FALSE(wasOffered());
}

TEST_F(PinCache, ServesOnceMoreWhenTheHolderClearsTheBox)
{
    start("P11PCUN=-1");
    ASSERT_EQ(CKR_OK, sign(kTypeAndRemember));
    EXPECT_EQ(CKR_OK, sign(kUseRemembered));
    EXPECT_EQ(CKR_OK, sign("pin="));
    EXPECT_EQ(UINT32_MAX, dialog.number(UI_CACHE_PIN_PP_REST_ATTEMPTS)); // no limit
    EXPECT_EQ(CKR_OK, sign("pin=123456"));
    EXPECT_FALSE(wasOffered());
    EXPECT_EQ(CKR_FUNCTION_CANCELED, sign("cancel"));
    EXPECT_FALSE(wasOffered());
}

TEST_F(PinCache, ForgetsAPinThatIsNoLongerGood)
{
    const struct
    {
        const char* why;
        std::function<void()> spoil;
    } rows[] = {
        {"it was mistyped", [&] { EXPECT_EQ(CKR_FUNCTION_CANCELED, sign("remember pin=999999 cancel")); }},
        {"it was changed here",
         [&] {
             ASSERT_EQ(CKR_OK, session->login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
             ASSERT_EQ(CKR_OK, session->setPin(kSignaturePin, "135790"));
             session->login();
         }},
        {"it was changed elsewhere, and a login dialog has tried it",
         [&] {
             changeElsewhere(module->card(), kSignature, kSignaturePin, "135790");
             holder.will("remember pin= pin= cancel");
             EXPECT_EQ(CKR_FUNCTION_CANCELED, session->login(CKU_CONTEXT_SPECIFIC, nullptr));
             EXPECT_EQ(" refused; refused;", holder.takeDialog().entries);
             EXPECT_EQ(2, triesOf(module->card(), kSignature));
         }},
        {"it was changed elsewhere, and a signature has tried it",
         [&] {
             changeElsewhere(module->card(), kSignature, kSignaturePin, "135790");
             EXPECT_EQ(CKR_OK, sign("remember pin= pin= pin=135790"));
             EXPECT_EQ(" refused; refused;135790 accepted;", dialog.entries);
             EXPECT_EQ(CKR_OK, sign("pin="));
         }},
        {"another program has changed it, and a third has tried the old one",
         [&] {
             const Session other = module->open(kReadWrite, module->plugOtherProgram());
             ASSERT_EQ(CKR_OK, other.login(CKU_CONTEXT_SPECIFIC, kSignaturePin));
             ASSERT_EQ(CKR_OK, other.setPin(kSignaturePin, "135790"));
             EXPECT_FALSE(hasValue(module->card(), kSignature, kSignaturePin));
         }},
        {"it has one try left",
         [&] {
             for (int i = 0; i < 2; ++i)
                 EXPECT_FALSE(hasValue(module->card(), kSignature, "999999"));
         }},
        {"the login dialog has left it one try",
         [&] {
             holder.will("remember pin=999999 pin=999999 pin= cancel");
             EXPECT_EQ(CKR_FUNCTION_CANCELED, session->login(CKU_CONTEXT_SPECIFIC, nullptr));
             dialog = holder.takeDialog();
             EXPECT_EQ("999999 refused;999999 refused; refused;", dialog.entries);
             EXPECT_EQ("2;1;1;", dialog.tries); // the remembered PIN is not sent
             EXPECT_EQ(1, triesOf(module->card(), kSignature));
         }},
        {"the card was out",
         [&] {
             module->insertCard();
             session.emplace(module->openAsUser());
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.why);
        module.reset();
        start("P11PCUT=-1");
        ASSERT_EQ(CKR_OK, sign(kTypeAndRemember));
        row.spoil();
        EXPECT_EQ(CKR_FUNCTION_CANCELED, sign("cancel"));
        EXPECT_FALSE(wasOffered());
    }
}

TEST_F(PinCache, ServesTheDialogOfASignatureLogin)
{
    start("P11PCUN=2");
    for (const char* script : {kTypeAndRemember, kUseRemembered}) {
        unverifyElsewhere(module->card(), kSignature);
        holder.will(script);
        EXPECT_EQ(CKR_OK, session->login(CKU_CONTEXT_SPECIFIC, nullptr));
        EXPECT_EQ(CKR_OK, signWith(*session, kQualifiedKey));
        holder.takeDialog();
    }
    EXPECT_EQ(0u, session->getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).back());

    ASSERT_EQ(CKR_OK, session->login(CKU_CONTEXT_SPECIFIC, kSignaturePin)); // a given PIN starts the count anew
    EXPECT_EQ(1u, session->getNumbers(0, CKA_CUSTOM_TOKEN_PIN_CACHE_INFO).back());
}
