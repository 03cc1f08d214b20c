#include "common/bytes/byte_buffer.h"
#include "common/bytes/hex_text.h"
#include "freed_block.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

namespace {

std::string Text(const CBuffer& buffer) { return ToHexText(buffer.GetData(), buffer.GetLength()); }

} // namespace

// With a length as its second argument the text would be taken for hex digits, and turned round.
static_assert(!std::is_constructible_v<CBuffer, const char*, int> &&
              !std::is_constructible_v<CBuffer, const char*, size_t> &&
              std::is_constructible_v<CBuffer, const char*, bool>);

TEST(ByteBuffer, PutsACommandTogether)
{
    CBuffer command("00 A4\r\n04 0c");
    EXPECT_TRUE(command.AppendByte(2));
    EXPECT_TRUE(command.AppendUInt16(0x1234, true));
    EXPECT_TRUE(command.AppendUInt16(0x1234, false));
    EXPECT_TRUE(command.AppendUInt32(0x01020304, true));
    EXPECT_TRUE(command.AppendHex("01 02 03", true));
    EXPECT_EQ("00A4040C0212343412010203040302"
              "01",
              Text(command));

    EXPECT_TRUE(command.WriteUInt16At(command.GetLength() - 2, 0xABCD, true));
    EXPECT_FALSE(command.WriteUInt16At(command.GetLength() - 1, 0, true));
    EXPECT_EQ("ABCD", Text(command).substr(2 * command.GetLength() - 4));
}

TEST(ByteBuffer, RefusesBadHexTextAsAWhole)
{
    for (const char* text : {"01 0", "01 02 0G", "", "  ", "01\t02"}) {
        CBuffer buffer("AABB");
        EXPECT_FALSE(buffer.AppendHex(text)) << text;
        EXPECT_EQ("AABB", Text(buffer)) << text;
    }
}

TEST(ByteBuffer, ReadsFieldsInOrder)
{
    CBuffer answer("0102 03 0405");
    uint16_t number = 0;
    uint8_t byte = 0;
    const uint8_t* rest = nullptr;
    EXPECT_TRUE(answer.ReadUInt16(&number, true));
    EXPECT_EQ(0x0102, number);
    EXPECT_TRUE(answer.ReadByte(&byte));
    EXPECT_TRUE(answer.AppendByte(6)); // the position stays
    uint32_t tooMuch = 7;
    EXPECT_FALSE(answer.ReadUInt32(&tooMuch, true));
    EXPECT_EQ(7u, tooMuch);
    EXPECT_TRUE(answer.ReadPointer(&rest, 3));
    EXPECT_EQ("040506", ToHexText(rest, 3));
    EXPECT_FALSE(answer.HasMore());
    EXPECT_FALSE(answer.ReadByte(&byte));
    EXPECT_TRUE(answer.Read(&byte, 0));
    answer.Rewind();
    EXPECT_TRUE(answer.ReadByte(&byte));
    EXPECT_EQ(1, byte);
}

TEST(ByteBuffer, RefusesRangesWhoseEndWrapsRound)
{
    CBuffer buffer("01020304");
    const uint8_t bytes[2] = {};
    uint8_t target[4] = {9, 9, 9, 9};
    EXPECT_FALSE(buffer.WriteAt(UINT64_MAX, bytes, 2));
    EXPECT_FALSE(buffer.Read(target, 0x100000001));
    buffer.ReverseRange(2, UINT64_MAX);
    EXPECT_FALSE(buffer.Append(bytes, UINT64_MAX));
    EXPECT_EQ("01020304", Text(buffer));
    EXPECT_EQ(9, target[0]);
}

TEST(ByteBuffer, ResizesAndPointsToTheNewBytes)
{
    CBuffer buffer("0102");
    const uint8_t* added = buffer.Resize(4);
    EXPECT_EQ(buffer.GetData() + 2, added);
    EXPECT_EQ("01020000", Text(buffer));
    const uint8_t* start = buffer.Resize(1);
    EXPECT_EQ(buffer.GetData(), start);
    EXPECT_EQ("01", Text(buffer));
    EXPECT_EQ(nullptr, buffer.Resize(0));
    EXPECT_EQ(nullptr, buffer.GetData());
}

TEST(ByteBuffer, LeavesBorrowedBytesAlone)
{
    uint8_t bytes[] = {1, 2};
    {
        CBuffer buffer(bytes, sizeof bytes, false);
        EXPECT_EQ(bytes, buffer.GetData());
        EXPECT_TRUE(buffer.AppendByte(3));
        buffer.Reverse();
        EXPECT_EQ("030201", Text(buffer));
        CBuffer another(bytes, sizeof bytes, false);
    }
    EXPECT_EQ("0102", ToHexText(bytes, sizeof bytes));
}

TEST(ByteBuffer, TakesRunsOfItsOwnBytes)
{
    CBuffer buffer("01020304");
    EXPECT_TRUE(buffer.Append(buffer.GetData(), 4));
    EXPECT_TRUE(buffer.Append(buffer.GetData() + 1, 1, true));
    EXPECT_EQ("010203040102030402", Text(buffer));
    EXPECT_TRUE(buffer.Set(buffer.GetData() + 1, 3, true));
    EXPECT_TRUE(buffer.Set(buffer.GetData() + 1, 2, false));
    EXPECT_TRUE(buffer.Set(buffer));
    EXPECT_EQ("0304", Text(buffer));
    EXPECT_TRUE(buffer.ToHexText());
    EXPECT_STREQ("0304", reinterpret_cast<char*>(buffer.GetData()));
    EXPECT_TRUE(buffer.AppendHex(reinterpret_cast<char*>(buffer.GetData())));
    EXPECT_EQ("303330340304", Text(buffer));
}

TEST(ByteBuffer, IsEmptiedByNothingAndKeptByHalfARun)
{
    CBuffer buffer("01");
    EXPECT_FALSE(buffer.Set(buffer.GetData(), 0, true));
    EXPECT_EQ("01", Text(buffer));
    EXPECT_FALSE(buffer.Set(nullptr, 0, true));
    EXPECT_EQ(nullptr, buffer.GetData());
    EXPECT_FALSE(buffer.ToHexText());
}

TEST(ByteBuffer, WipesWhatItFrees)
{
    constexpr size_t kSize = 1008;
    CBuffer buffer;
    memset(buffer.Alloc(kSize), 0x55, kSize);
    const void* const former = buffer.GetData();
    buffer.AppendByte(0x55); // moves to a larger block

    const int left = CountLeftBytes(former, kSize);
    if (left < 0)
        GTEST_SKIP() << "this allocator gives another block";
    EXPECT_EQ(0, left);
}
