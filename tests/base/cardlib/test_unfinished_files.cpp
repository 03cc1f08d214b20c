/// What an interrupted write leaves of a compressed file must never pass for its content.
#include "base/cardlib/files/stored_file_format.h"
#include "base/cardlib/transport/card_context.h"

#include <gtest/gtest.h>

#include <algorithm>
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
