/// A program of a few lines uses the simulated card, and OpenSSL judges what comes of it.
#include "tests/base/cardlib/test_cards.h"
#include "tests/card/pcsc_service.h"
#include "tests/crypto/openssl.h"

#include <winscard.h>

namespace {

// Runs one course of work on a card that somebody else has set up, so the same steps serve the
// card in process, under T=1 rules and behind the real service. The key store lives in this object
// while the card only refers to it, so the destructor unbinds it; otherwise the card would keep
// pointers into a dead object.
class CProgram
{
public:
    explicit CProgram(BKMD_CARD_DATA& card) : m_card(card) { m_keys.Bind(card.secureMessaging); }
    ~CProgram() { m_card.secureMessaging = {}; }

    // The login comes first, since the file is private and the keys are used as the user. Each
    // SignAndDecrypt needs the public.pem of its own key, which ExportPublicKey or Import has just
    // written over the former one. A failed ASSERT in a step ends only that step, not the whole
    // run.
    void Run()
    {
        ASSERT_EQ(kOk, BKMD_CheckAppletSelection(m_card));
        ASSERT_EQ(kOk, BKMD_Authenticate(m_card, BK_MD_ROLE_USER, BKMD_AUTHENTICATION_PIN, "1234", 4, nullptr, nullptr,
                                         false));
        StoreAFile();

        ASSERT_EQ(kOk, BKMD_CreateContainer(m_card, MakeKeyParams(0, 0, 1024, false)));
        ExportPublicKey(0, 0);
        SignAndDecrypt(0, 0, 128);

        Import(1, 1);
        SignAndDecrypt(1, 1, 256);
        EXPECT_EQ(kOk, BKMD_DeleteContainer(m_card, 1));
    }

private:
    void StoreAFile()
    {
        const Bytes data = MakeNoise(3000, 1, 4);
        ASSERT_EQ(kOk, BKMD_CreateFile(m_card, "bk_p11", "data00", data.data(), data.size(), BK_MD_ACCESS_PRIVATE));
        BKMD_FILE_INFO info{};
        CCardBuffer again;
        ASSERT_EQ(kOk, BKMD_ReadFileInfo(m_card, "bk_p11", "data00", info));
        ASSERT_EQ(kOk, BKMD_ReadFile(m_card, "bk_p11", "data00", &again));
        // The noise is compressible, so less than half of it on the card shows that the file was
        // really stored compressed.
        EXPECT_LT(info.storedLength, data.size() / 2);
        EXPECT_EQ(data, ToBytes(again));
    }

    void ExportPublicKey(uint8_t index, uint8_t keyNumber)
    {
        BKMD_KEY_INFO key = cardlib::NameKey(index, keyNumber);
        // The two parts are read one after the other into the same key, so the second call has to
        // leave the modulus in place.
        ASSERT_EQ(kOk, BKMD_ReadKeyInfo(m_card, key, BK_MD_KEY_PART_MODULUS));
        ASSERT_EQ(kOk, BKMD_ReadKeyInfo(m_card, key, BK_MD_KEY_PART_EXPONENT));
        // OpenSSL builds the key from this description: a sequence of modulus and exponent, which
        // is the PKCS #1 form of an RSA public key. Both are written as hexadecimal numbers,
        // highest byte first.
        m_openssl.WriteFile("key.cnf", "asn1=SEQUENCE:key\n[key]\nn=INTEGER:0x" + Text(ToBytes(key.modulus)) +
                                           "\ne=INTEGER:0x" + Text(ToBytes(key.publicExponent)) + "\n");
        m_openssl.Run("asn1parse -genconf key.cnf -out key.der");
        m_openssl.Run("rsa -RSAPublicKey_in -inform DER -in key.der -pubout -out public.pem");
    }

    /// A key of 2048 bits, in a blob that OpenSSL has written.
    void Import(uint8_t index, uint8_t keyNumber)
    {
        m_openssl.Run("rsa -in '" TEST_KEY "' -outform MSBLOB -out key.blob");
        m_openssl.Run("rsa -in '" TEST_KEY "' -pubout -out public.pem");
        const Bytes blob = m_openssl.ReadFile("key.blob");
        ASSERT_EQ(kOk, BKMD_CreateContainer(m_card, MakeKeyParams(index, keyNumber, 2048, true)));
        // The container has to exist before the key goes in, and the key travels only inside a
        // session of the level for key import.
        ASSERT_EQ(kOk, BKMD_OpenSM(m_card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_IMPORT));
        EXPECT_EQ(kOk, BKMD_ContainerImportKey(m_card, blob.data(), blob.size(), index, keyNumber, nullptr));
        EXPECT_EQ(kOk, BKMD_CloseSM(m_card));
    }

    /// Both in one session, so that the chain of MACs has to stay in step.
    void SignAndDecrypt(uint8_t index, uint8_t keyNumber, size_t keyLength)
    {
        const Bytes message = bytesOf("a message");
        m_openssl.WriteFile("message", message);
        ASSERT_EQ(kOk, BKMD_OpenSM(m_card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_USE));

        const Bytes digestInfo = Hex("3031300D060960864801650304020105000420") + sha256(message);
        // The test does the PKCS #1 padding itself and hands over a block as long as the key. For
        // 128 bytes that is 128 - 3 - 51 = 74 bytes of FF, for 256 bytes 202; the 3 are 00 01 in
        // front and the zero before the 51 bytes of digest info.
        const Bytes padded = Hex("0001") + Bytes(keyLength - 3 - digestInfo.size(), 0xFF) + Bytes(1) + digestInfo;
        CCardBuffer signature;
        ASSERT_EQ(kOk, BKMD_RSASign(m_card, index, keyNumber, padded.data(), padded.size(), signature, true));
        m_openssl.WriteFile("signature", ToBytes(signature));
        EXPECT_EQ("Verified OK\n", m_openssl.Run("dgst -sha256 -verify public.pem -signature signature message"));

        m_openssl.Run("pkeyutl -encrypt -pubin -inkey public.pem -in message -out cryptogram");
        Bytes block = m_openssl.ReadFile("cryptogram");
        size_t length = block.size();
        ASSERT_EQ(kOk, BKMD_RSADecrypt(m_card, index, keyNumber, block.data(), length));
        // The card takes no padding off: the whole block comes back, beginning with 00 02, and the
        // message stands at its end after a zero. For these 9 letters the last 10 bytes are
        // compared.
        ASSERT_EQ(keyLength, length);
        EXPECT_EQ(Hex("0002"), slice(block, 0, 2));
        EXPECT_EQ(Bytes(1) + message, slice(block, length - message.size() - 1, message.size() + 1));
        EXPECT_EQ(kOk, BKMD_CloseSM(m_card));
    }

    BKMD_CARD_DATA& m_card;
    CTestKeys m_keys;
    const COpenssl m_openssl;
};

} // namespace

TEST(Program, WorksInProcess)
{
    EidProfile profile;
    profile.oldAid = true;
    CConnectedCard card(profile);
    // The program is a temporary, gone at the end of this statement, so it unbinds its keys while
    // the card still exists.
    CProgram(card).Run();
}

// The simulated card speaks T=0; here its commands lose the Le that T=1 has added.
TEST(Program, WorksByTheRulesOfT1)
{
    CConnectedCard card;
    card.transport.protocol = BK_MD_PROTOCOL_T1;
    card.answer = [&](Bytes command) {
        // Cuts a command to its header and Lc bytes of data: one of 5 + 4 + 1 bytes becomes 9
        // long. A command of four bytes, or of five with only a length, keeps its size, because
        // the smaller value wins. The index is held within the command for those without a fifth
        // byte.
        command.resize(std::min<size_t>(command.size(), 5 + command.at(std::min<size_t>(4, command.size() - 1))));
        return card.chip.transmit(command);
    };
    CProgram(card).Run();
}

TEST(Program, WorksThroughTheRealService)
{
    PcscService service;
    const std::string reader = service.plug();
    EidCard chip{EidProfile()};
    CardPlug plug(chip);
    service.insert(plug);

    SCARDCONTEXT context = 0;
    SCARDHANDLE handle = 0;
    DWORD protocol = 0;
    ASSERT_EQ(SCARD_S_SUCCESS, SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context));
    // Both protocols are offered; the service settles on T=0 with this card, and the library has
    // to find that out from the handle.
    ASSERT_EQ(SCARD_S_SUCCESS, SCardConnect(context, reader.c_str(), SCARD_SHARE_SHARED,
                                            SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, &handle, &protocol));
    CCardContext card;
    ASSERT_EQ(kOk, BKMD_CardInitStruct(card, handle, nullptr));
    EXPECT_EQ(BK_MD_PROTOCOL_T0, card.transport.protocol);
    CProgram(card).Run();

    SCardDisconnect(handle, SCARD_LEAVE_CARD);
    // With the handle closed, both an initialized card and a new initialization have to pass on
    // the service's own error.
    EXPECT_EQ(SCARD_E_INVALID_HANDLE, BKMD_CheckAppletSelection(card));
    EXPECT_EQ(SCARD_E_INVALID_HANDLE, BKMD_CardInitStruct(card, handle, nullptr));
    SCardReleaseContext(context);
}
