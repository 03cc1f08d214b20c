/*
 * Checks calls on files, root certificates, keys, card numbers and compressed streams by their
 * results and by what the card holds afterwards. A CConnectedCard hands commands to a model of the
 * chip, whose files and keys the tests look into and whose answers they can replace. A
 * CScriptedCard gives out a fixed list of answers instead, so the number and order of the commands
 * matter there. The tests share no state.
 */
#include "base/cardlib/applet/device_object.h"
#include "base/cardlib/spare/card_numbers.h"
#include "base/cardlib/spare/cleanup.h"
#include "base/cardlib/spare/directories.h"
#include "base/cardlib/spare/key_access.h"
#include "base/cardlib/spare/lzhuf_streams.h"
#include "base/cardlib/spare/root_store.h"
#include "crypto/certificates/cert_attribute_store.h"
#include "tests/base/cardlib/test_cards.h"
#include "tests/crypto/test_certificate.h"

namespace {

bool Contains(const Bytes& whole, const Bytes& part)
{
    return std::search(whole.begin(), whole.end(), part.begin(), part.end()) != whole.end();
}

/// An attribute store with an entry for each certificate.
Bytes MakeAttributes(const std::vector<Bytes>& certificates)
{
    asn_msroots_attribute_store store;
    for (const Bytes& certificate : certificates) {
        // Any element will do as the attributes.
        asn_msroots_store holder;
        EXPECT_EQ(1, asn_msroots_store_set(&holder, certificate.data(), certificate.size()));
        EXPECT_EQ(1, asn_msroots_attribute_store_set(&store, certificate.data(), certificate.size(),
                                                     holder.certificates.get()));
    }
    Bytes file(4000);
    uint64_t length = file.size();
    EXPECT_EQ(0, asn_msroots_attribute_store_build(&store, file.data(), &length));
    return slice(file, 0, length);
}

} // namespace

TEST(Directories, HoldFilesThatCanBeWrittenInPlace)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, BKMD_CreateDirectory(card, "dir", BK_MD_ACCESS_PUBLIC));
    ASSERT_EQ(kOk, card.Create("dir", "file", Bytes(100)));
    // Ten bytes fit into the file of 100 and leave its capacity at 101. 200 do not fit, so it
    // grows to 201, one more than its new content.
    for (const auto& [length, capacity] : {std::pair<size_t, size_t>{10, 101}, {200, 201}}) {
        const Bytes data = MakeNoise(length, 1);
        EXPECT_EQ(kOk, BKMD_WriteFileInPlace(card, "dir", "file", data.data(), length));
        EXPECT_EQ(capacity, card.chip.files().find("dir", "file")->capacity);
        EXPECT_EQ(data, card.Read("dir", "file"));
    }
    EXPECT_EQ(kErrorDirNotEmpty, BKMD_DeleteDirectory(card, "dir"));
    EXPECT_EQ(kOk, BKMD_DeleteFile(card, "dir", "file") | BKMD_DeleteDirectory(card, "dir"));
}

TEST(RootStore, KeepsTheAttributesInStepWithTheCertificates)
{
    const COpenssl openssl;
    const Bytes first = MakeCertificate(openssl, "basicConstraints=CA:TRUE", kTestKey, "/CN=First");
    const Bytes second = MakeCertificate(openssl, "basicConstraints=CA:TRUE", kTestKey, "/CN=Second");
    const Bytes noRoot = MakeCertificate(openssl, "basicConstraints=CA:FALSE");
    CConnectedCard card;
    card.LogIn();
    // True at first, so that the false after the two additions must come from the calls. It tells
    // whether the certificate was in the store before.
    bool present = true;
    const auto change = [&](const Bytes& certificate, bool add, bool strict) {
        return BKMD_ChangeRootCertificate(card, certificate.data(), certificate.size(), add, strict, &present);
    };
    EXPECT_EQ(SCARD_E_FILE_NOT_FOUND, change(first, true, false));
    ASSERT_EQ(kOk, card.Create("mscp", "msroots", {}));
    EXPECT_EQ(SCARD_E_FILE_NOT_FOUND, change(first, true, true)); // of the attributes
    // A strict change that fails for want of the attributes must leave the certificates as they
    // were.
    EXPECT_EQ(Bytes(), card.Read("mscp", "msroots"));
    EXPECT_EQ(kOk, change(first, true, false) | change(second, true, false));
    EXPECT_FALSE(present);

    ASSERT_EQ(kOk, card.Create("bk_p11", "msroots", MakeAttributes({first, second})));
    EXPECT_EQ(kOk, change(first, true, true));
    EXPECT_TRUE(present);
    EXPECT_EQ(SCARD_E_UNEXPECTED, change(noRoot, true, true));
    EXPECT_EQ(SCARD_E_UNEXPECTED, change(bytesOf("no certificate"), true, true));

    EXPECT_EQ(kOk, change(first, false, true));
    const Bytes store = card.Read("mscp", "msroots");
    EXPECT_TRUE(Contains(store, second) && !Contains(store, first));
    EXPECT_EQ(MakeAttributes({second}), card.Read("bk_p11", "msroots"));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_SetRootStore(card, first.data(), first.size(), true));

    // Another program deletes the attributes between our reading and our writing.
    card.answer = [&](const Bytes& command) {
        const Bytes answer = card.chip.transmit(command);
        // The chip has carried out the command already. The first B0A00104 is followed by the
        // deletion of the attributes, sent straight to the chip, and 6A83 takes the place of its
        // answer.
        if (command[1] == 0xA0 && command[3] == 0x04 && card.CountSent("B0A00104") == 1) {
            card.chip.transmit(Hex("B0A8010210" + Name("bk_p11") + Name("msroots")));
            return Hex("6A83");
        }
        return answer;
    };
    // Empties the list of commands sent, as the hook counts from here.
    card.TakeSent();
    EXPECT_EQ(kOk, BKMD_SetRootStore(card, store.data(), store.size(), true));
    EXPECT_EQ(MakeAttributes({second}), card.Read("bk_p11", "msroots"));
    EXPECT_EQ(BK_MD_ACCESS_PUBLIC, card.chip.files().find("bk_p11", "msroots")->access);
}

TEST(PublicKeys, ComeOutAsOpensslWritesThem)
{
    const COpenssl openssl;
    openssl.Run("rsa -in '" TEST_KEY "' -outform MSBLOB -out private");
    openssl.Run("rsa -in '" TEST_KEY "' -outform MSBLOB -pubout -out public");
    const Bytes key = openssl.ReadFile("private");
    CConnectedCard card;
    card.LogIn();
    CCardBuffer blob;
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(9, 1, 2048, true)));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_GetPublicKeyBlob(card, 9, 1, blob)); // it has no modulus yet
    ASSERT_EQ(kOk, BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_IMPORT));
    ASSERT_EQ(kOk, BKMD_ContainerImportKey(card, key.data(), key.size(), 9, 1, nullptr));
    EXPECT_EQ(kOk, BKMD_GetPublicKeyBlob(card, 9, 1, blob));
    EXPECT_EQ(openssl.ReadFile("public"), ToBytes(blob));

    BKMD_CONTAINERS_INFO list;
    ASSERT_EQ(kOk, BKMD_Usage_GetAllKeysInfo(BKMD_Usage_MakeTable(card), list));
    ASSERT_EQ(32u, list.GetCount());
    for (const BKMD_CONTAINER_INFO& container : list) {
        EXPECT_EQ(container.containerIndex == 9 ? 256u : 0u, container.exchangeKey.modulus.GetLength());
        EXPECT_TRUE(container.signatureKey.modulus.IsEmpty());
    }

    blob.Clear();
    CScriptedCard small(
        {"0206 0010 00 03 9000", "03 9000", "C1C2 9000", "0206 0010 00 03 9000", "0100000001 9000", "C1C2 9000"});
    EXPECT_EQ(kOk, BKMD_GetPublicKeyBlob(small, 0, 0, blob));
    // The format stores numbers with the low byte first: 16 bits become 10000000, the exponent 3
    // becomes 03000000 and the modulus C1C2 is turned round to C2C1.
    EXPECT_EQ(Hex("06020000 00240000 52534131 10000000 03000000 C2C1"), ToBytes(blob));
    // The exponent 0100000001 has five bytes, and the format has room for four.
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_GetPublicKeyBlob(small, 0, 0, blob));
}

TEST(StaleContainers, AreClearedOnlyWhenEveryKeyCouldBeRead)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(3, 1, 1024, false)));
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(0, 0, 1024, true)));
    const container_map_record used = MakeRecord(u"used", 1, 1024), invalid = MakeRecord(u"invalid", 0), free;
    const Bytes map = MakeMap({used, used, invalid, used});
    ASSERT_EQ(kOk, card.Write("mscp", "cmapfile", map));

    for (int command = 1; command <= 10; ++command) {
        // Odd rounds lose the card, even ones get the status 6985. Neither may be taken for a
        // missing key, or a container in use would be cleared, so nothing is counted and nothing
        // changes.
        card.chip.fault(command % 2 ? CardFault::Lost : CardFault::Status, command, 0x74, 0x6985);
        EXPECT_EQ(0u, BKMD_CmapFile_RemoveStaleContainers(card)) << command;
    }
    EXPECT_EQ(map, card.Read("mscp", "cmapfile"));
    EXPECT_TRUE(card.chip.keys().has({0, 0}));

    EXPECT_EQ(2u, BKMD_CmapFile_RemoveStaleContainers(card));
    // Record 0 goes together with its key {0, 0}, and so does record 1, which has no key. The
    // invalid record 2 is left alone and record 3 has its key, which makes two cleared.
    EXPECT_EQ(MakeMap({free, free, invalid, used}), card.Read("mscp", "cmapfile"));
    EXPECT_TRUE(!card.chip.keys().has({0, 0}) && card.chip.keys().has({3, 1}));
}

TEST(RemoveContainers, DeletesOneByOneOnAnOldApplet)
{
    CScriptedCard card({"0004 9000", "9000", "6A83", "9000", "6A82", "6A83", "6A83", "6985", "6A83", "6A83"});
    // True stands for the old applet. A newer one removes all containers with one command, see the
    // row of BKMD_RemoveContainers in test_commands.cpp.
    card.LoadStaticInfo(true);
    // It is 6985 that gives this result. 6A83 is no failure, as the second run shows, which gets
    // nothing else after its first answer.
    EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, BKMD_RemoveContainers(card));
    EXPECT_EQ(3u, card.CountSent("B072"));
    card.Expect({"0001 9000", "6A83", "6A83", "6A83"});
    EXPECT_EQ(kOk, BKMD_RemoveContainers(card));
}

TEST(CardNumbers, StartWhereTheirPrefixSays)
{
    const std::string rest = "22334455667788 99AABBCCDDEEFF";
    // With F0 in front, the second byte tells at which digit the number starts: 06 leaves 32 - 6 =
    // 26 digits, 0x13 leaves 32 - 19 = 13. Without F0, or when the start lies outside as 0x20 = 32
    // does, it is digit 16.
    const std::tuple<const char*, const char*, std::string> rows[] = {
        {"0011", "8899AABBCCDDEEFF", Repeat("8899AABBCCDDEEFF", 3)},
        {"F020", "8899AABBCCDDEEFF", Repeat("8899AABBCCDDEEFF", 3)},
        {"F006", "33445566778899AABBCCDDEEFF", "0000003344556677" + Repeat("8899AABBCCDDEEFF", 2)},
        {"F013", "9AABBCCDDEEFF", Repeat("00", 8) + Repeat("0009AABBCCDDEEFF", 2)},
    };
    for (const auto& [start, number, keyText] : rows) {
        const Bytes cln = Hex(start + rest);
        char text[33];
        const char* digits = nullptr;
        size_t count = 0;
        BKMD_DESKEY_VALUE key;
        ASSERT_EQ(kOk,
                  BKMD_CLNToDigits(cln.data(), 16, text, 33, &digits, &count) | BKMD_CLNToKey(key, cln.data(), 16));
        EXPECT_STREQ(number, digits);
        EXPECT_EQ(strlen(number), count);
        // A number of 16 digits gives its eight bytes three times. The others are filled up with
        // zeros in front to 16 bytes, of which the last eight come twice: 13 digits give eight
        // bytes 00, then 0009AABBCCDDEEFF two times.
        EXPECT_EQ(keyText, ToHexText(key.data(), key.size()));
        EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_CLNToKey(key, cln.data(), 15));
        EXPECT_EQ(1u, BKMD_BytesToHex(cln.data(), 16, text, 32));
    }
}

TEST(CardNumbers, FindTheHistoricalBytesOfAnAtr)
{
    // In the second row, 92 announces 11, 81 and two historical bytes; 81 announces 31, and that
    // announces FE and 45. CC is the check byte behind. Failures are 1 for too few bytes, 2 for a
    // wrong first byte, 3 for historical bytes that don't match their count, and 4 for interface
    // bytes that run past the end.
    const std::tuple<const char*, int, const char*> rows[] = {
        {"3B 02 AABB", 0, "AABB"},
        {"3F 92 11 81 31 FE 45 AABB CC", 0, "AABB"},
        {"3B", 1, ""},
        {"3C 00", 2, ""},
        {"3B 02 AA", 3, ""},
        {"3B 02 AABB CC DD", 3, ""},
        {"3B 90 11", 4, ""},
        {"3B 80 80 80", 4, ""},
    };
    for (const auto& [text, result, expected] : rows) {
        const Bytes atr = Hex(text);
        const uint8_t* historical = nullptr;
        size_t count = 0;
        EXPECT_EQ(result, BKMD_ParseATRHistoricalBytes(atr.data(), atr.size(), historical, count)) << text;
        EXPECT_EQ(Hex(expected), Bytes(historical, historical + count));
    }
}

TEST(CardNumbers, IdentifiersComeFromTheDeviceObject)
{
    const Bytes numbers = MakeNoise(24, 1);
    for (uint16_t told : {24, 23}) {
        Bytes object(BKMD_TLV_Put(nullptr, 2, numbers.data(), told));
        BKMD_TLV_Put(object.data(), 2, numbers.data(), told);
        CScriptedCard card({"0000" + Text(object) + "9000", "0102030405060708 9000"});
        Bytes identifiers(30);
        size_t length = 23;
        // The result has 24 bytes, so 23 are refused, and before a command is sent: the script has
        // answers for the next call only.
        EXPECT_EQ(SCARD_E_INVALID_PARAMETER, BKMD_GetCardIdentifiers(card, identifiers.data(), length));
        EXPECT_EQ(told == 24 ? 0 : SCARD_E_UNEXPECTED, BKMD_GetCardIdentifiers(card, identifiers.data(), length = 30));
        // 16 bytes from offset 8 of the object are followed by the eight of the second answer.
        // When the object is one byte short, buffer and length stay as they were.
        EXPECT_EQ(told == 24 ? slice(numbers, 8, 16) + Hex("0102030405060708") : Bytes(30),
                  slice(identifiers, 0, length));
    }
}

TEST(LzhufStreams, CarryDataThroughAFileAndBack)
{
    const auto state = std::make_unique<BKMD_LZHUF_STATE>();
    Bytes data = MakeNoise(10000, 1), back(data.size());
    const auto encode = [&](BKMD_LZHUF_WRITE write, void* output) {
        BKMD_LZHUF_MEMORY_STREAM input(data.data(), data.size());
        return BKMD_LZHUF_Encode(*state, BKMD_LZHUF_ReadMemory, &input, write, output);
    };
    const std::unique_ptr<FILE, int (*)(FILE*)> file(tmpfile(), fclose), full(fopen("/dev/full", "w"), fclose);
    BKMD_LZHUF_FILE_STREAM writer(file.get()), reader(file.get()), failing(full.get());
    // Without a buffer, a memory stream only counts what it is given.
    BKMD_LZHUF_MEMORY_STREAM counter(nullptr, 0), small(back.data(), 100), output(back.data(), back.size());
    EXPECT_EQ(10000, encode(BKMD_LZHUF_WriteFile, &writer));
    EXPECT_EQ(10000, encode(BKMD_LZHUF_WriteMemory, &counter));
    EXPECT_EQ(static_cast<long>(counter.position), ftell(file.get()));
    EXPECT_EQ(-1, encode(BKMD_LZHUF_WriteMemory, &small));
    EXPECT_EQ(-1, encode(BKMD_LZHUF_WriteFile, &failing));
    // -2 tells a stream of the wrong kind from a failed write, which gives -1.
    EXPECT_EQ(-2, encode(BKMD_LZHUF_WriteFile, &counter));

    // Writer and reader share the file and its position.
    rewind(file.get());
    EXPECT_EQ(0, BKMD_LZHUF_Decode(*state, back.size(), BKMD_LZHUF_ReadFile, &reader, BKMD_LZHUF_WriteMemory, &output));
    EXPECT_TRUE(data == back);
}
