/// The eiD token's lines in the trace log.
#include "common/bytes/hex_text.h"
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/card/test_keys.h"

#include <gmock/gmock.h>
#include <sstream>

using testing::HasSubstr;

namespace {

/// The messages alone, each address as "P".
std::string messagesOf(const TraceLog& log)
{
    std::istringstream lines(log.text());
    std::string messages;
    for (std::string line; std::getline(lines, line);) {
        const size_t header = line.find(") ");
        line.erase(0, line.find_first_not_of(' ', line[0] == '[' ? header + 1 : 0));
        for (size_t at = 0; (at = line.find("0x", at)) != std::string::npos; ++at) {
            const size_t length = strspn(line.c_str() + at + 2, "0123456789abcdef");
            if (length > 8)
                line.replace(at, length + 2, "P");
        }
        messages += line + "\n";
    }
    return messages;
}

/// As text, or as the start of a row of a dump.
bool shows(const std::string& log, const Bytes& secret)
{
    const Bytes start = slice(secret, 0, std::min<size_t>(secret.size(), 8));
    std::string letters;
    for (const char letter : log)
        if (letter != ' ')
            letters += static_cast<char>(toupper(letter));
    return log.find(std::string(start.begin(), start.end())) != std::string::npos ||
           letters.find(ToHexText(start.data(), start.size())) != std::string::npos;
}

} // namespace

TEST(EidLog, TellsOfTheCardTheSettingsAndTheCalls)
{
    EidSetup setup{{}, "", "SessionPinP11=0\nExceptionP11=16\nLanguage=SK\nP11PinProvider=Default", PinPadMode::Direct};
    setup.profile.recyclable = setup.profile.deviceCertificate = true;
    const TraceLog log;
    {
        EidModule module(setup);
        const Session session = module.open();
        EXPECT_EQ(CKR_ATTRIBUTE_TYPE_INVALID, session.read(0, 0x8000FFFF).code);
        EXPECT_EQ(CKR_USER_NOT_LOGGED_IN, session.generateRsa(1024).code);
    }
    const std::string messages = messagesOf(log);
    for (const char* lines : {
             "CP11Token_eiD::CP11Token_eiD(P)\n",
             "CP11Token_eiD::CP11Token_eiD()\n",
             "CP11Token_eiD::IsKnown( YES )\n",
             "Config[SessionPinP11] : 0\nSession PIN usage : NO\nRecyclation withou authentication is supported !\n",
             "Card contains device certificate (0).\nConfig[ExceptionP11] : 16 (0x00000010)\nConfig[Language] : sk\n"
             "Config[P11PinProvider] : Default\n",
             "PinPad is enabled.\nPinPad is not supported (Session PIN is not supported).\n"
             "CP11Token_eiD::tokenCacheSynchronize(0xffffffff)\n",
             "CP11Token_eiD::setMechanisms( )\nCP11Token_eiD::setTokenConstInfo()\n",
             "Default token pin range : (4 - 15 ).\nCurrent token pin range : (4 - 15 ).\n",
             "CP11Token_eiD::findRoleAdmin(BK_MD_PIN_TYPE_OWNER_PIN,false)\n"
             "CP11Token_eiD::findRoleAdmin ( 0x00000004 )\n",
             "SessionHandle : (0x00000001)\nCP11Token_eiD::OpenSession( )\n",
             "CP11Token_eiD::getVendorAttribute(P,(nil),P)\n"
             "CP11Token_eiD::getVendorAttribute( 0x00000012 - CKR_ATTRIBUTE_TYPE_INVALID )\n",
             "CP11Token::GenerateKeyPair(0x00000001,P,P,0x00000003,P,0x00000005,P,P)\n",
             "CP11Token_eiD::isCardRemoved( FALSE )\n"
             "CP11Token_eiD::GenerateKeyPair( 0x00000101 [ CKR_USER_NOT_LOGGED_IN ] )\n",
             "CP11Token_eiD::Finalize( )\nCP11Token_eiD::~CP11Token_eiD()\n",
         })
        EXPECT_NE(std::string::npos, messages.find(lines)) << lines;
}

TEST(EidLog, ShowsATemplateBeforeItIsChecked)
{
    EidModule module;
    const Session session = module.open();
    CK_ULONG number = CKO_SECRET_KEY;
    CK_ULONG unknown = 0x7777;
    CK_BBOOL flag = CK_TRUE;
    CK_ATTRIBUTE entries[] = {
        {CKA_CLASS, &number, sizeof number},
        {CKA_KEY_TYPE, &unknown, sizeof unknown},
        {CKA_VALUE_LEN, &unknown, sizeof unknown},
        {CKA_PRIVATE, &flag, sizeof flag},
        {CKA_TOKEN, nullptr, 0},
        {CKA_VALUE, &number, sizeof number},
        {0x7777, nullptr, 4},
        {CKA_MODULUS_BITS, &flag, sizeof flag},
    };
    const TraceLog log;
    CK_OBJECT_HANDLE object = 0;
    EXPECT_NE(CKR_OK, C_CreateObject(session, entries, std::size(entries), &object));
    EXPECT_THAT(messagesOf(log), HasSubstr("*** Object template ***\nCP11Token_eiD::dumpTemplate(P,0x00000008)\n"
                                           "CKA_CLASS : \nCKO_SECRET_KEY\n"
                                           "CKA_KEY_TYPE : \n(null)\n"
                                           "CKA_VALUE_LEN : \n0x00007777\n"
                                           "CKA_PRIVATE : \nCK_TRUE\n"
                                           "CKA_TOKEN : \n(null)\n"
                                           "CKA_VALUE : \n<secret value> (0x00000008)\n"
                                           "(null) : \n(null)\n"
                                           "CKA_MODULUS_BITS : \n"));
}

TEST(EidLog, DoesNotShowWhatIsSigned)
{
    EidModule module(withKey({}));
    const Session session = module.openAsUser();
    const Bytes text = bytesOf("contract of sale");
    const TraceLog log;
    EXPECT_EQ(CKR_OK, session.sign(session.findOne(CKO_PRIVATE_KEY, kRsaKey), CKM_SHA256_RSA_PKCS, text).code);
    EXPECT_THAT(messagesOf(log), testing::AllOf(HasSubstr("::SignUpdate("), testing::Not(HasSubstr("Data :"))));
    EXPECT_FALSE(shows(log.text(), text));
}

TEST(EidLog, HoldsNoPinNoKeyAndNoPrivateValue)
{
    const Bytes note = bytesOf("a private note");
    const Bytes plaintext = bytesOf("deciphered secret");
    const TestKey key = TestKey::rsa(1);
    EidSetup setup;
    setup.settings = "SessionPinP11=1";
    setup.profile.userPin = "user-one";
    setup.profile.adminPin = "officer-pin";
    std::vector<Bytes> secrets = {
        bytesOf("user-one"), bytesOf("user-two"),      bytesOf("user-three"), bytesOf("officer-pin"), note,
        plaintext,           test_keys::eidStaticKey()};
    for (const Attribute& attribute : key.privateKey(kRsaKey))
        if (attribute.type >= CKA_PRIVATE_EXPONENT && attribute.type <= CKA_COEFFICIENT)
            secrets.push_back(attribute.value);

    const TraceLog log;
    {
        EidModule module(setup);
        module.card().forge = [&](const Bytes& command, const Bytes& answer) {
            if (command[1] == kInsVerifyPin && answer.size() > 2)
                secrets.push_back(answer); // a session PIN
        };
        const Session session = module.open();
        EXPECT_EQ(CKR_PIN_INCORRECT, session.login(CKU_USER, "user-two"));
        EXPECT_EQ(CKR_OK, session.setPin("user-one", "user-two"));
        EXPECT_EQ(CKR_OK, session.login(CKU_SO, "officer-pin"));
        EXPECT_EQ(CKR_OK, session.initPin("user-three"));
        EXPECT_EQ(CKR_OK, session.logout());
        ASSERT_EQ(CKR_OK, session.login(CKU_USER, "user-three"));

        const CK_OBJECT_HANDLE privateKey = session.add(key.privateKey(kRsaKey));
        EXPECT_EQ(CKR_OK, key.checkSigning(session, privateKey));
        EXPECT_EQ(plaintext, session.decrypt(privateKey, CKM_RSA_PKCS, key.encrypt(plaintext)).bytes);
        session.add({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_VALUE, note}});

        module.restart();
        const Session next = module.open();
        ASSERT_EQ(CKR_OK, next.login(CKU_USER, "user-three"));
        EXPECT_EQ(1u, next.find({{CKA_VALUE, note}}).size());
        EXPECT_EQ(1u, next.find({{CKA_LABEL, kRsaKey}, {CKA_CLASS, CKO_PRIVATE_KEY}}).size());
    }
    const std::string text = log.text();
    for (const Attribute& attribute : key.privateKey(kRsaKey))
        if (attribute.type == CKA_MODULUS) {
            EXPECT_TRUE(shows(text, attribute.value)); // so a dump would be found
        }
    for (const Bytes& secret : secrets)
        EXPECT_FALSE(shows(text, secret)) << ToHexText(secret.data(), secret.size());
}
