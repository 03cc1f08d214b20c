// What the shared functions write to the log, under each token's name.

#include "pkcs11/objects/certificate_object.h"
#include "tests/pkcs11/recording_log.h"
#include "tests/token/cardless_token.h"

#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// Runs the work under a log of its own and returns the text. An indent of 0 afterwards means that
// every level entered was left again, also when the work failed.
template <typename Work>
std::string Record(const Work& work)
{
    CRecordingLog log;
    GetCode(work);
    EXPECT_EQ(0, log.GetIndent());
    return log.GetText();
}

} // namespace

TEST(TokenLog, EntryAndEndNameTheTokensClass)
{
    CCardlessToken ias, other(kOtherDialect);
    // The same handle 0x100000002 is written whole by this token and as its lower 32 bits,
    // 0x00000002, by the other one. Both are called with a null pointer, so they end with
    // CKR_ARGUMENTS_BAD.
    EXPECT_EQ("CP11TokenIAS::GetObjectSize(0x00000001,0x100000002,(nil))\n"
              "CP11TokenIAS::GetObjectSize( 0x00000007 [ CKR_ARGUMENTS_BAD ] )\n",
              Record([&] { ias.GetObjectSize(1, 0x100000002, nullptr); }));
    EXPECT_THAT(Record([&] { other.GetObjectSize(1, 0x100000002, nullptr); }),
                StartsWith("COther::GetObjectSize(0x00000001,0x00000002,(nil))\n"));
    // Here the entry line carries the name CP11Token and only the end line that of the token's own
    // class.
    EXPECT_EQ("CP11Token::GenerateKeyPair(0x00000001,(nil),(nil),0x00000000,(nil),0x00000000,(nil),(nil))\n"
              "COther::GenerateKeyPair( 0x00000007 [ CKR_ARGUMENTS_BAD ] )\n",
              Record([&] { other.GenerateKeyPair(1, nullptr, nullptr, 0, nullptr, 0, nullptr, nullptr); }));
    // The length 256 appears as 0x100, without the zeros that fill a handle up to eight digits.
    EXPECT_THAT(Record([&] { ias.VerifyFinal(1, nullptr, 256); }),
                StartsWith("CP11TokenIAS::VerifyFinal(0x00000001,(nil),0x100)\n"));
    // A nested call is indented by one space, and its failure is repeated at the end of the outer
    // one.
    EXPECT_EQ("CP11TokenIAS::DecryptInit(0x00000001,(nil),0x00000005)\n"
              " CP11TokenIAS::prepareCipherContext(0x00000001,(nil),0x00000005,DECRYPT)\n"
              " CP11TokenIAS::prepareCipherContext( 0x00000007 [ CKR_ARGUMENTS_BAD ] )\n"
              "CP11TokenIAS::DecryptInit( 0x00000007 [ CKR_ARGUMENTS_BAD ] )\n",
              Record([&] { ias.DecryptInit(1, nullptr, 5); }));
    // The end line of CreateObject carries no code, unlike that of SetAttributeValue below.
    EXPECT_THAT(Record([&] { ias.Create(Data()); }), EndsWith("\nCP11TokenIAS::CreateObject( )\n"));
    EXPECT_THAT(Record([&] {
                    ias.Change(0, {{kSetting, true}});
                }),
                EndsWith("\nCP11TokenIAS::SetAttributeValue( 0x00000000 [ CKR_OK ] )\n"));
}

TEST(TokenLog, TheFillerFailsWithADash)
{
    // Without a CKA_VALUE the certificate cannot be filled. The message is indented twice because
    // it arises in fillCertificate, which runs inside fillObject. Both end lines put a dash before
    // the code's name instead of brackets around it.
    CP11X509Certificate empty;
    EXPECT_THAT(Record([&] { CObjectFiller(kIasDialect).fillObject(empty); }),
                EndsWith("  Unexpected 'CKA_VALUE' attribute value.\n"
                         " CP11TokenIAS::fillCertificate( 0x00000020 - CKR_DATA_INVALID )\n"
                         "CP11TokenIAS::fillObject( 0x00000020 - CKR_DATA_INVALID )\n"));
}

TEST(TokenLog, ATemplateIsShownByItsKindsAndReadWithinItsLengths)
{
    CCardlessToken token;
    // The class 0x77 has no name and the key type of two bytes is too short for a CK_ULONG, so
    // both fall back to hexadecimal. 0x77 then shows its eight bytes in memory order,
    // 7700000000000000. CKA_VALUE shows only its length, 0x100 for 256 bytes.
    const Attrs attributes = {{CKA_CLASS, CKO_PRIVATE_KEY},  {CKA_KEY_TYPE, CKK_RSA},     {CKA_TOKEN, true},
                              {CKA_VALUE_LEN, CK_ULONG{16}}, {CKA_CLASS, CK_ULONG{0x77}}, {CKA_KEY_TYPE, Bytes{1, 2}},
                              {CKA_ID, Bytes{0xAB}},         {CKA_VALUE, Bytes(256)},     {CKA_LABEL, Bytes()},
                              {CKA_SUBJECT, Bytes(1)}};
    std::vector<CK_ATTRIBUTE> entries = ToEntries(attributes);
    // This is the largest CK_ULONG. Taken as a length, it would lead far beyond the single byte of
    // the value, so the log must show nothing for it.
    entries.back().ulValueLen = CK_UNAVAILABLE_INFORMATION; // as C_GetAttributeValue leaves it
    EXPECT_THAT(Record([&] { token.FindObjectsInit(1, entries.data(), entries.size()); }),
                HasSubstr(" *** Searching template ***\n"
                          " CKA_CLASS : \n  CKO_PRIVATE_KEY\n"
                          " CKA_KEY_TYPE : \n  CKK_RSA\n"
                          " CKA_TOKEN : \n  CK_TRUE\n"
                          " CKA_VALUE_LEN : \n  0x00000010\n"
                          " CKA_CLASS : \n  7700000000000000\n"
                          " CKA_KEY_TYPE : \n  0102\n"
                          " CKA_ID : \n  AB\n"
                          " CKA_VALUE : \n  <secret value> (0x00000100)\n"
                          " CKA_LABEL : \n"
                          " CKA_SUBJECT : \n"
                          " **************************\n"));
}

TEST(TokenLog, HoldsNoKeyAndNoPlaintext)
{
    const Attrs rsa = RsaPrivate(), ec = EcPrivate(), aes = Aes();
    // AES-ECB takes whole blocks only, so the plaintext has exactly 16 characters.
    const Bytes plain = Text("a secret of 16 B"), administratorKey(24, 0xA7);
    CCardlessToken token;
    const std::string log = Record([&] {
        const CK_MECHANISM pkcs = Mechanism(CKM_RSA_PKCS);
        const Bytes cryptogram = token.Run(&Token::EncryptInit, &Token::Encrypt, pkcs, token.Add(RsaPublic()), plain);
        token.Run(&Token::DecryptInit, &Token::Decrypt, pkcs, token.Add(rsa), cryptogram);
        token.Run(&Token::SignInit, &Token::Sign, Mechanism(CKM_ECDSA_SHA1), token.Add(ec), Text("document"));
        token.Run(&Token::EncryptInit, &Token::Encrypt, Mechanism(CKM_AES_ECB), token.Add(aes), plain);
        token.Change(token.Add(Data()), {{CKA_VALUE, plain}});
        token.Change(0, {{CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE, administratorKey}});
    });

    // Relies on EcPrivate and Aes putting the secret value last in their lists.
    std::vector<Bytes> secrets = {plain, administratorKey, ec.back().value, aes.back().value};
    for (const Attr& attribute : rsa)
        if (attribute.type >= CKA_PRIVATE_EXPONENT)
            secrets.push_back(attribute.value);
    // Secrets are sought in hexadecimal, the form in which the log writes bytes.
    for (const Bytes& secret : secrets)
        EXPECT_THAT(log, Not(HasSubstr(ToHexText(secret.data(), secret.size()))));
    // The signed data does appear, which proves that the log was recording. An empty log would
    // pass the checks above.
    EXPECT_THAT(log, HasSubstr(ToHexText("document", 8)));
}
