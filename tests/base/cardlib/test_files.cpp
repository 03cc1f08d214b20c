#include "base/cardlib/files/stored_file_format.h"
#include "tests/base/cardlib/test_cards.h"

namespace {

const std::string kContainerFile = Name("bk_p11") + Name("cont00");
const std::string kPlainFile = Name("mscp") + Name("plain");
const std::string kCacheFilePath = Name("") + Name("cardcf");

std::string WithChecksum(const Bytes& data)
{
    return Text(data + Bytes{cardlib::GetChecksum(data.data(), data.size())});
}

} // namespace

TEST(WriteFile, CompressesAndAddsTheChecksumOfThePlainData)
{
    CScriptedCard card({"9000", "01 9000"});
    EXPECT_EQ(kOk, BKMD_WriteFile(card, "bk_p11", "cont00", "abc", 3));
    EXPECT_EQ(Tidy({"B0A0010417" + kContainerFile + "00 000500 000300", "B0A2010005 F6FBBDE0 41"}), card.TakeSent());

    for (const char* confirmation : {"9000", "00 9000", "0101 9000"}) {
        card.Expect({"9000", confirmation});
        EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_WriteFile(card, "bk_p11", "cont00", "abc", 3));
    }
}

TEST(WriteFile, SendsBlocksOf255Bytes)
{
    for (size_t length : {255, 300}) {
        const Bytes data = MakeNoise(length, 1);
        const std::string stored = WithChecksum(data);
        CScriptedCard card({"9000", "9000", "01 9000"});
        EXPECT_EQ(kOk, BKMD_WriteFile(card, "mscp", "plain", data.data(), length));
        EXPECT_EQ(
            Tidy({"B0A0010417" + kPlainFile + "00" + Text(twoBytes(length + 1)) + "00" + Text(twoBytes(length)) + "00",
                  "B0A20000FF" + stored.substr(0, 510),
                  "B0A20100" + Text({uint8_t(length - 254)}) + stored.substr(510)}),
            card.TakeSent());
    }
}

TEST(WriteFile, OnlyAnOldAppletStoresAChecksumForNothing)
{
    for (bool old : {false, true}) {
        CScriptedCard card({"9000", "01 9000"});
        card.LoadStaticInfo(old);
        EXPECT_EQ(kOk, BKMD_WriteFile(card, "bk_p11", "cont00", nullptr, 0));
        EXPECT_EQ(old ? Tidy({"B0A0010417" + kContainerFile + "00 000100 000000", "B0A2010001 C7"})
                      : Tidy({"B0A0010817" + kContainerFile + "00 000000 000000"}),
                  card.TakeSent());
    }
}

TEST(WriteFile, RefusesWhatIsTooLongBeforeItDestroysTheOldContent)
{
    CScriptedCard card;
    const Bytes data(4161410);
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_WriteFile(card, "mscp", "plain", data.data(), 511 * 255));
    EXPECT_EQ(SCARD_E_WRITE_TOO_MANY, BKMD_WriteFile(card, "bk_p11", "data00", data.data(), data.size()));
    EXPECT_EQ(SCARD_E_WRITE_TOO_MANY, BKMD_CreateFile(card, "mscp", "plain", data.data(), data.size(), 0x3D));
    EXPECT_EQ(Lines{}, card.TakeSent());
    EXPECT_EQ(kReaderFailure, BKMD_WriteFile(card, "mscp", "plain", data.data(), 511 * 255 - 1));
}

TEST(WriteFile, TheCacheFileKeepsItsMemoryWhenThatIsLargeEnough)
{
    const std::pair<const char*, const char*> rows[] = {
        {"000700 000700 000600 3D 9000", "08"}, {"000600 000600 000500 3D 9000", "04"}, {"6A83", "04"}};
    for (const auto& [information, p2] : rows) {
        CScriptedCard card({information, "9000", "01 9000"});
        EXPECT_EQ(kOk, BKMD_WriteFile(card, nullptr, "cardcf", Bytes(6).data(), 6));
        EXPECT_EQ(Tidy({"B0AA010010" + kCacheFilePath,
                        std::string("B0A001") + p2 + "17" + kCacheFilePath + "00 000700 000600",
                        "B0A2010007 000000000000 3F"}),
                  card.TakeSent());
    }
}

TEST(ReadFile, ChecksLengthsAndChecksum)
{
    const std::string block = WithChecksum(Bytes(259, 0x11));
    const struct
    {
        const char* what;
        const char* file;
        Lines answers;
        BKMD_RESULT result;
        std::string data{};
    } rows[] = {
        {"plain", "plain", {"000400 000400 000300 616263 41 9000"}, 0, "616263"},
        {"compressed", "kxc0A", {"000500 000500 000300 F6FBBDE0 41 9000"}, 0, "616263"},
        {"should be compressed", "kxc0A", {"000400 000400 000300 616263 41 9000"}, 0, "616263"},
        {"nothing stored", "plain", {"000000 000400 000300 9000"}, 0},
        {"an old applet's empty file", "kxc0A", {"000100 000100 000000 C7 9000"}, 0},
        {"in parts",
         "plain",
         {"010400 010400 010300 9000", block.substr(0, 512) + "6104", block.substr(512) + "9000"},
         0,
         Repeat("11", 259)},
        {"a short part", "plain", {"000400 000400 000300 61 9000", "6263 9000", "41 9000"}, SCARD_E_UNEXPECTED},
        {"more than is stored", "plain", {"000300 000400 000300 616263 41 9000"}, SCARD_E_UNEXPECTED},
        {"more than 511 parts", "plain", {"000004 000004 000004 9000"}, SCARD_E_UNEXPECTED},
        {"only a checksum", "plain", {"000100 000100 000100 C7 9000"}, SCARD_E_UNEXPECTED},
        {"a wrong checksum", "plain", {"000400 000400 000300 616263 40 9000"}, SCARD_E_UNEXPECTED},
        {"a wrong checksum, compressed", "kxc0A", {"000500 000500 000300 F6FBBDE0 40 9000"}, SCARD_E_UNEXPECTED},
        {"a stream that ends early", "kxc0A", {"000500 000500 002800 F6FBBDE0 41 9000"}, SCARD_E_UNEXPECTED},
        {"half of the lengths", "plain", {"000000 000000 0000 9000"}, SCARD_E_UNEXPECTED},
        {"no login", "plain", {"6985"}, SCARD_W_SECURITY_VIOLATION},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        Lines answers = row.answers;
        answers.push_back("6A83"); // a damaged file has no copy
        CScriptedCard card(answers);
        CCardBuffer data;
        EXPECT_EQ(row.result, BKMD_ReadFile(card, "mscp", row.file, &data));
        EXPECT_EQ(row.data, Text(ToBytes(data)));
        EXPECT_EQ(row.result != 0 || row.data.empty(), data.GetData() == nullptr);
    }
}

TEST(FileNames, DecideOnCompression)
{
    for (const char* file : {"ksc0A", "kxcff", "msroots"})
        EXPECT_TRUE(BKMD_IsCompressedFile("mscp", file)) << file;
    for (const char* file : {"ksc0G", "ksc001", "ksc0", "kyc00", "cmapfile", "msroots2", ""})
        EXPECT_FALSE(BKMD_IsCompressedFile("mscp", file)) << file;
    EXPECT_TRUE(BKMD_IsCompressedFile("bk_p11", "any"));
    EXPECT_FALSE(BKMD_IsCompressedFile("mscp2", "ksc00") || BKMD_IsCompressedFile(nullptr, "msroots"));

    CScriptedCard card;
    BKMD_FILE_NAME name;
    BKMD_FillContainerFileName(card, name, 10);
    EXPECT_STREQ("cont0a", name);
    BKMD_FillDataFileName(card, name, 10);
    EXPECT_STREQ("data10", name);
    EXPECT_EQ(kOk, BKMD_FillCertFileName(card, name, 171, 1));
    EXPECT_STREQ("kxcab", name);
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_FillCertFileName(card, name, 0, 3));
}

TEST(Files, ComeBackFromTheSimulatedCardAtEveryLength)
{
    CConnectedCard card;
    card.LogIn();
    for (const char* directory : {"mscp", "bk_p11"}) {
        ASSERT_EQ(kOk, card.Create(directory, "eightchars", {}));
        for (size_t length : {1, 0, 245, 246, 247, 254, 255, 502, 503, 509, 40000}) {
            const Bytes data = MakeNoise(length, length, length < 1000 ? 256 : 16);
            ASSERT_EQ(kOk, card.Write(directory, "eightcha", data)) << length;
            EXPECT_TRUE(data == card.Read(directory, "eightcha")) << length;
        }
        BKMD_FILE_INFO info{};
        EXPECT_EQ(kOk, BKMD_ReadFileInfo(card, directory, "eightcha", info));
        EXPECT_EQ(40000u, info.uncompressedLength);
        EXPECT_EQ(card.chip.files().find(directory, "eightcha")->stored.size(), info.storedLength);
        EXPECT_EQ(BK_MD_ACCESS_PUBLIC, info.access);
        EXPECT_EQ(kOk, BKMD_DeleteFile(card, directory, "eightcha"));
    }
}

TEST(CreateFile, LeavesNoHalfMadeFileAndNeverDeletesAnOldOne)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, card.Create("bk_p11", "kxc00", bytesOf("old")));
    EXPECT_EQ(kErrorFileExists, card.Create("bk_p11", "kxc00", bytesOf("new")));

    card.chip.fault(CardFault::Status, 2, 0xA0, 0x6A84);
    EXPECT_EQ(SCARD_E_WRITE_TOO_MANY, card.Create("mscp", "kxc00", bytesOf("new")));
    EXPECT_EQ(Lines{"cmapfile"}, card.List("mscp"));
    EXPECT_EQ(bytesOf("old"), card.Read("bk_p11", "kxc00"));
}

TEST(DeleteFile, AlsoDeletesInTheVendorDirectory)
{
    const struct
    {
        Lines answers;
        BKMD_RESULT result;
    } rows[] = {
        {{"9000", "9000"}, 0},
        {{"9000", "6A83"}, 0},
        {{"9000", "6A82"}, 0},
        {{"9000", "6985"}, SCARD_W_SECURITY_VIOLATION},
        {{"6A83", "6985"}, SCARD_E_FILE_NOT_FOUND},
    };
    for (const auto& row : rows) {
        CScriptedCard card({StaticInfo(), "6986", row.answers[0], row.answers[1]});
        EXPECT_EQ(row.result, BKMD_DeleteFile(card, "mscp", "kxc01"));
        EXPECT_EQ(Tidy({"B010050000", "B0100C0000", "B0A8010210" + Name("mscp") + Name("kxc01"),
                        "B0A8010210" + Name("bk_p11") + Name("kxc01")}),
                  card.TakeSent());
    }
}

TEST(EnumFiles, ListsInUpTo15Answers)
{
    CScriptedCard card({Name("a") + Name("eightcha") + "6108", "620063000000 0000 9000"});
    card.transport.protocol = BK_MD_PROTOCOL_T1;
    CCardBuffer list;
    EXPECT_EQ(kOk, BKMD_EnumFiles(card, "bk_p11", &list, true));
    EXPECT_EQ(Tidy({"B0AA000009" + Name("bk_p11") + "01 00", "00C0000008"}), card.TakeSent());
    EXPECT_EQ(bytesOf(std::string("a\0eightcha\0b\0\0", 14)), ToBytes(list));

    for (size_t count : {15, 16}) {
        Lines answers(count - 1, Name("a") + "6108");
        answers.push_back(Name("a") + "9000");
        card.Expect(answers);
        EXPECT_EQ(count == 15 ? 0 : SCARD_E_UNEXPECTED, BKMD_EnumFiles(card, "bk_p11", &list, false));
        EXPECT_EQ(count == 15 ? 31u : 0u, list.GetLength());
    }

    card.Expect({"61 9000", "6A82", "9000", "9000"});
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_EnumFilesEx(card, "bk_p11", &list, false));
    EXPECT_EQ(SCARD_E_DIR_NOT_FOUND, BKMD_EnumFilesEx(card, "bk_p11", &list, false));
    EXPECT_EQ(SCARD_E_FILE_NOT_FOUND, BKMD_EnumFiles(card, "bk_p11", &list, false));
    EXPECT_EQ(kOk, BKMD_EnumFilesEx(card, "bk_p11", &list, false));
    EXPECT_EQ(nullptr, list.GetData());
}

TEST(EnumFiles, ListsAFullDirectoryOfTheSimulatedCard)
{
    CConnectedCard card;
    card.LogIn();
    Lines names;
    for (uint8_t i = 0; i < 100; ++i) {
        BKMD_FILE_NAME name;
        BKMD_FillDataFileName(card, name, i);
        ASSERT_EQ(kOk, card.Create("bk_p11", name, {}));
        names.push_back(name);
    }
    EXPECT_EQ(names, card.List("bk_p11"));
}

TEST(CacheFile, RaisesTheCountersNamedAndKeepsTheRest)
{
    CConnectedCard card;
    EXPECT_EQ(kOk, BKMD_OperationChangeCache(card, 0));
    EXPECT_EQ(Lines{}, card.TakeSent());
    ASSERT_EQ(kOk, card.Write("", "cardcf", Hex("07 FF FFFF FF00 AB")));
    EXPECT_EQ(kOk, BKMD_OperationChangeCache(card, BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS));
    EXPECT_EQ(Hex("07 FF 0000 FF00 AB"), card.Read("", "cardcf"));
    EXPECT_EQ(kOk, BKMD_IncrementAllCacheCounters(card));
    card_cache_record record;
    EXPECT_EQ(kOk, BKMD_ReadCacheFile(card, &record));
    EXPECT_EQ(std::make_tuple(0, 1, 256),
              std::tie(record.pinFreshness, record.containersFreshness, record.filesFreshness));
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER, BKMD_ReadCacheFile(card, nullptr));

    ASSERT_EQ(kOk, card.Write("", "cardcf", Bytes(5)));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_ReadCacheFile(card, &record));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_OperationChangeCache(card, BK_MD_OPERATION_CHANGE_CACHE_PIN));
    testing::internal::CaptureStdout();
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_IncrementAllCacheCounters(card));
    EXPECT_EQ(0u, testing::internal::GetCapturedStdout().find("cacheDataLength too small 0x"));
}
