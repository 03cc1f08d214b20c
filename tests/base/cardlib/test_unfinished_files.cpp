/// What an interrupted write leaves of a file must never pass for its content, nor cost the old one.
#include "base/cardlib/files/stored_file_format.h"
#include "tests/base/cardlib/test_cards.h"

#include <random>

/// The context serves only to allocate.
constexpr BKMD_TRANSMIT kNoCard = [](auto...) -> BKMD_RESULT { return SCARD_E_UNEXPECTED; };

TEST(UnfinishedFile, IsRefusedAlsoWhenItsZerosHappenToFitTheChecksum)
{
    CCardContext card;
    ASSERT_EQ(0u, BKMD_CardInitStruct(card, 0, kNoCard));
    std::mt19937 random(1);
    // Enough files for the checksum of one byte to fit by chance many times.
    for (size_t round = 0; round < 2000; ++round) {
        std::vector<uint8_t> content(60 + round % 200);
        std::generate(content.begin(), content.end(), [&] { return static_cast<uint8_t>(random() % 16); });
        CCardBuffer whole, unfinished;
        ASSERT_EQ(0u, cardlib::PackFile(card, true, content.data(), content.size(), whole));
        ASSERT_EQ(0u, unfinished.Append(card, whole.GetData(), whole.GetLength()));
        const size_t written = round % 2 == 0 ? 0 : whole.GetLength() / 2;
        std::fill_n(unfinished.GetData() + written, unfinished.GetLength() - written, 0);

        EXPECT_NE(0u, cardlib::UnpackFile(card, true, content.size(), unfinished)) << round;
        ASSERT_EQ(0u, cardlib::UnpackFile(card, true, content.size(), whole)) << round;
        EXPECT_EQ(content, std::vector<uint8_t>(whole.begin(), whole.end()));
    }
}

TEST(UnfinishedFile, IsNotSeenInAWholeOneThatEndsWithZeros)
{
    CCardContext card;
    ASSERT_EQ(0u, BKMD_CardInitStruct(card, 0, kNoCard));
    int endingWithZeros = 0;
    for (int first = 0; first < 256; ++first) {
        std::vector<uint8_t> content(100, 'A');
        content[0] = static_cast<uint8_t>(first);
        CCardBuffer stored;
        ASSERT_EQ(0u, cardlib::PackFile(card, true, content.data(), content.size(), stored));
        endingWithZeros += stored.end()[-1] == 0 && stored.end()[-2] == 0;
        EXPECT_EQ(0u, cardlib::UnpackFile(card, true, content.size(), stored)) << first;
    }
    EXPECT_EQ(1, endingWithZeros);
}

TEST(UnfinishedFile, IsSeenInOneThatIsLongerThanAnyRealFile)
{
    CCardContext card;
    ASSERT_EQ(0u, BKMD_CardInitStruct(card, 0, kNoCard));
    std::vector<uint8_t> content(0x100036);
    content.back() = 230;
    CCardBuffer stored;
    ASSERT_EQ(0u, cardlib::PackFile(card, true, content.data(), content.size(), stored));
    ASSERT_TRUE(stored.end()[-1] == 0 && stored.end()[-2] == 0);
    EXPECT_NE(0u, cardlib::UnpackFile(card, true, content.size(), stored)) << "the comparison could take seconds";
}

namespace {

constexpr int kUncut = 1000;

/// Five records long. Where the card has only the first block, the zeros behind it fit the checksum.
Bytes MakeUnluckyContent(uint32_t seed)
{
    constexpr size_t kBlockLength = 255;
    Bytes content = MakeNoise(5 * kMapRecordSize, seed);
    while (cardlib::GetChecksum(content.data(), kBlockLength) != 0)
        ++content[kBlockLength - 1];
    return content;
}

/// The card is pulled after this many commands, and is then put in again. Returns what the file held before.
Bytes Rewrite(CConnectedCard& card, const char* directory, const char* file, const Bytes& content, int& commandsLeft)
{
    CCardBuffer previous;
    EXPECT_EQ(kOk, BKMD_ReadFile(card, directory, file, &previous));
    const auto transmit = card.answer;
    card.answer = [&](const Bytes& command) { return commandsLeft-- > 0 ? transmit(command) : Bytes(); };
    const BKMD_RESULT result = BKMD_RewriteFile(card, directory, file, content.data(), content.size(), previous);
    EXPECT_EQ(commandsLeft >= 0, result == kOk);
    card.answer = transmit;
    card.chip.reset();
    EXPECT_EQ(kOk, BKMD_CheckAppletSelection(card));
    card.LogIn();
    return ToBytes(previous);
}

} // namespace

TEST(RewriteFile, LeavesTheOldOrTheNewContentWhereverItIsCutOnceOrTwice)
{
    const Bytes first = MakeUnluckyContent(1), second = MakeUnluckyContent(2), third = MakeUnluckyContent(3);
    for (const auto& [directory, file] : {std::pair("mscp", "cmapfile"), {"mscp", "msroots"}, {"bk_p11", "msroots"}})
        for (int firstCut = 0, rest = -1; rest < 0; ++firstCut)
            for (int secondCut = 0, restOfSecond = -1; restOfSecond < 0; ++secondCut) {
                SCOPED_TRACE(directory + std::string(file) + std::to_string(firstCut) + "," +
                             std::to_string(secondCut));
                CConnectedCard card;
                card.LogIn();
                for (const char* store : {"mscp", "bk_p11"})
                    ASSERT_EQ(kOk, card.Create(store, "msroots", first));
                ASSERT_EQ(kOk, card.Write("mscp", "cmapfile", first));

                Rewrite(card, directory, file, second, rest = firstCut);
                const Bytes between = Rewrite(card, directory, file, third, restOfSecond = secondCut);
                ASSERT_TRUE(between == second || (between == first && rest < 0));
                const Bytes last = card.Read(directory, file);
                ASSERT_TRUE(last == third || (last == between && restOfSecond < 0));

                int all = kUncut;
                Rewrite(card, directory, file, first, all);
                EXPECT_EQ(Lines{"msroots"}, card.List("bk_p11"));
            }
}

TEST(RewriteFile, LetsNobodyReadTheCopyOfAPrivateFileWithoutALogin)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, card.Create("bk_p11", "data00", bytesOf("secret"), BK_MD_ACCESS_PRIVATE));
    int commandsLeft = 5; // the file's information, then the whole copy, and the file is resized
    Rewrite(card, "bk_p11", "data00", bytesOf("other"), commandsLeft);
    EXPECT_EQ((Lines{"data00", "~data00"}), card.List("bk_p11"));
    EXPECT_EQ(bytesOf("secret"), card.Read("bk_p11", "data00"));
    card.chip.reset();
    ASSERT_EQ(kOk, BKMD_CheckAppletSelection(card));
    CCardBuffer data;
    for (const char* file : {"data00", "~data00"})
        EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, BKMD_ReadFile(card, "bk_p11", file, &data));
}

TEST(RewriteFile, NeedsNoRoomForACopy)
{
    EidProfile profile;
    profile.memory = 1;
    CConnectedCard card(profile);
    card.LogIn();
    ASSERT_EQ(kOk, card.Create("bk_p11", "cont00", MakeNoise(400, 1)));
    const Bytes longer = MakeNoise(600, 2);
    int all = kUncut;
    Rewrite(card, "bk_p11", "cont00", longer, all);
    EXPECT_EQ(longer, card.Read("bk_p11", "cont00"));
    EXPECT_EQ(Lines{"cont00"}, card.List("bk_p11"));
}

TEST(RewriteFile, HeedsNoCopyOfAFileThatAnOlderProgramHasDeletedOrEmptied)
{
    const Bytes stale = MakeNoise(300, 1), content = MakeUnluckyContent(2);
    for (int cut = 0, rest = -1; rest < 0; ++cut) {
        SCOPED_TRACE(cut);
        CConnectedCard card;
        card.LogIn();
        ASSERT_EQ(kOk, card.Create("bk_p11", "-cmapfil", stale));
        Rewrite(card, "mscp", "cmapfile", content, rest = cut);
        CCardBuffer data;
        (void)BKMD_ReadFile(card, "mscp", "cmapfile", &data);
        EXPECT_NE(stale, ToBytes(data));
    }
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, card.Create("bk_p11", "~data00", stale));
    ASSERT_EQ(kOk, card.Create("bk_p11", "data00", content));
    EXPECT_EQ(Lines{"data00"}, card.List("bk_p11"));
}
