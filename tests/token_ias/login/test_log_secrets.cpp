/// The log of a run through everything that handles a PIN, at all levels.
#include "tests/card/test_keys.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token_ias/login/scripted_holder.h"

namespace {

// Letters keep them from turning up in an address or a length by chance.
constexpr char kFirstPin[] = "user-one";
constexpr char kSecondPin[] = "user-two";
constexpr char kThirdPin[] = "user-three";
constexpr char kOfficersPin[] = "officer-pin";
constexpr char kSigningPin[] = "signing-pin";
constexpr char kPlaintext[] = "a deciphered secret";

// The steps build on each other: C_SetPIN takes the user PIN from kFirstPin to kSecondPin and
// C_InitPIN takes it to kThirdPin, so the typed login further down needs the third one.
void runThroughEverything(TestModule& module, const ScriptedHolder& holder)
{
    EXPECT_EQ(CKR_OK, initToken(kOfficersPin));
    const Session session = module.open();
    // kSecondPin is not the PIN yet, so a refused value passes through the code as well.
    EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_USER, kSecondPin));
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, kFirstPin));
    EXPECT_EQ(CKR_OK, session.setPin(kFirstPin, kSecondPin));
    // This needs no logout first, because the change of the PIN has ended the user's login.
    EXPECT_EQ(CKR_OK, session.login(CKU_SO, kOfficersPin));
    EXPECT_EQ(CKR_OK, session.initPin(kThirdPin));
    EXPECT_EQ(CKR_OK, session.logout());

    holder.will(std::string("pin=") + kThirdPin);
    EXPECT_EQ(CKR_OK, session.login(CKU_USER, nullptr));
    for (const char* typed : {kSigningPin, ""}) { // the second time from the cache
        holder.will(std::string("remember pin=") + typed);
        EXPECT_EQ(CKR_OK, signWith(session, kQualifiedKey));
        const Bytes cryptogram = TestKey::rsa(1).encrypt(bytesOf(kPlaintext));
        EXPECT_EQ(bytesOf(kPlaintext),
                  session.decrypt(session.findOne(CKO_PRIVATE_KEY, kRsaKey), CKM_RSA_PKCS, cryptogram).bytes);
    }
    // One dialog for the login and one for each signature: the remembered PIN spares the typing,
    // not the dialog.
    EXPECT_EQ(3u, holder.takeDialogs().size());
    EXPECT_EQ(CKR_OK, session.login(CKU_CUSTOM_SIG_PIN, kSigningPin));
}

} // namespace

TEST(Log, HoldsNoPinNoCardKeyAndNoPlaintext)
{
    for (const char* exceptions : {"ExceptionP11=0", "ExceptionP11=0x20000000"}) { // the second sends PINs in plain
        SCOPED_TRACE(exceptions);
        ModuleSetup setup = withSettings("P11PCUN=5", withSettings(exceptions));
        setup.profile.pins.at(kUser).value = kFirstPin;
        setup.profile.pins.at(kAdmin).value = kOfficersPin;
        setup.profile.pins.at(kSignature).value = kSigningPin;
        const ScriptedHolder holder;
        setup = holder.at(withKeys(setup));

        const CRecordingLog log;
        {
            // The log outlives the module, so what the module writes while it is destroyed is
            // searched too.
            TestModule module(setup);
            runThroughEverything(module, holder);
        }
        const std::string text = log.GetText();
        // An empty log would pass the checks below, so this proves that the private-key operation
        // was logged.
        EXPECT_NE(std::string::npos, text.find("CP11TokenIAS::cryptPrivateRSA( )"));
        // Each secret is sought both as text and as hex, since a dump of a command would show it
        // in the second form.
        for (const Bytes& secret :
             {bytesOf(kFirstPin), bytesOf(kSecondPin), bytesOf(kThirdPin), bytesOf(kOfficersPin), bytesOf(kSigningPin),
              bytesOf(kPlaintext), test_keys::encryption(), test_keys::mac()}) {
            const std::string hex = ToHexText(secret.data(), secret.size());
            EXPECT_EQ(std::string::npos, text.find(std::string(secret.begin(), secret.end()))) << hex;
            EXPECT_EQ(std::string::npos, text.find(hex)) << hex;
        }
    }
}
