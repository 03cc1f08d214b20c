#include "pinui/tlv_items.h"

#include "common/bytes/hex_text.h"

#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

std::string ToHex(const TLV& items) { return ToHexText(items.GetData(), items.GetSize()); }

/// Tag 1 with 4 bytes, tag 2 with 2 bytes, tag 3 empty.
constexpr const char* kThreeItems = "00000001 00000004 01020304 00000002 00000002 0506 00000003 00000000";

} // namespace

TEST(TlvItems, TakesOnlyWholeItems)
{
    const struct
    {
        const char* bytes;
        bool isTaken;
    } rows[] = {
        {"", true},
        {"00000001 00000000", true},
        {kThreeItems, true},
        {"00000001 00000001 AA 00", false},
        {"00000001 00000001 AA 00000002 000000", false},
        {"00000001 00000002 AA", false},
        {"00000001 FFFFFFFF AA", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.bytes);
        const std::vector<uint8_t> bytes = FromHexText(row.bytes);
        for (bool copy : {true, false}) {
            TLV items(7u, 0, nullptr);
            const std::string before = ToHex(items);
            EXPECT_EQ(row.isTaken, items.SetBuffer(bytes.data(), bytes.size(), copy));
            EXPECT_EQ(row.isTaken ? ToHexText(bytes.data(), bytes.size()) : before, ToHex(items));
        }
        TLV items(7u, 0, nullptr);
        EXPECT_EQ(row.isTaken, items.AppendEncoded(bytes.data(), bytes.size()));
        EXPECT_EQ(8 + (row.isTaken ? bytes.size() : 0), items.GetSize());
    }
}

TEST(TlvItems, WalksToTheEndAndStepsOverWrongWidths)
{
    const std::vector<uint8_t> bytes = FromHexText(kThreeItems);
    TLV items(bytes.data(), bytes.size(), false);
    uint32_t tag;
    uint32_t number;
    uint32_t length;
    const uint8_t* value;

    EXPECT_EQ(-1, items.GetRemaining());
    EXPECT_EQ(-1, items.GetNext(&tag, &length, &value));
    EXPECT_EQ(18, items.GetFirstLong(&tag, &number));
    EXPECT_EQ(0x01020304u, number);
    EXPECT_EQ(1, items.IsNextTag(2));
    EXPECT_EQ(-1, items.GetNextLong(&tag, &number));
    EXPECT_EQ(0, items.GetNext(&tag, &length, &value));
    EXPECT_EQ(3u, tag);
    EXPECT_EQ(nullptr, value);
    EXPECT_EQ(-1, items.GetNext(&tag, &length, &value));
    EXPECT_EQ(-1, items.IsNextTag(3));

    EXPECT_TRUE(items.Find(3, &length, &value));
    EXPECT_NE(nullptr, value);
    EXPECT_EQ(0, items.IsFirstTag(2));
    EXPECT_EQ(18, items.GetNext(&tag, &length, &value));
}

TEST(TlvItems, NeverReadsBehindARefilledSequence)
{
    TLV items;
    items.AppendLong(1, 1);
    items.AppendLong(2, 2);
    uint32_t tag;
    uint32_t length;
    const uint8_t* value;
    items.GetFirst(&tag, &length, &value);
    items.GetNext(&tag, &length, &value);

    const std::vector<uint8_t> longer = FromHexText("00000005 00000014 0101010101010101010101010101010101010101");
    items.SetBuffer(longer.data(), longer.size(), true);
    EXPECT_EQ(-1, items.IsNextTag(0x01010101));
    EXPECT_EQ(-1, items.GetNext(&tag, &length, &value));
    EXPECT_EQ(nullptr, value);
    EXPECT_EQ(0, items.GetFirst(&tag, &length, &value));
    EXPECT_EQ(5u, tag);
}

TEST(TlvItems, TakesItsOwnBytesAsInput)
{
    TLV items(1u, uint8_t{0xAA});
    EXPECT_TRUE(items.AppendItems(items));
    EXPECT_TRUE(items.AppendTLV(2, items));
    EXPECT_TRUE(items.Append(3, 1, items.GetData() + 8));
    items.Assign(items);
    EXPECT_EQ("0000000100000001AA0000000100000001AA"
              "00000002000000120000000100000001AA0000000100000001AA"
              "0000000300000001AA",
              ToHex(items));

    uint32_t length;
    const uint8_t* value;
    ASSERT_TRUE(items.Find(2, &length, &value));
    EXPECT_TRUE(items.SetBuffer(value, length, false));
    EXPECT_TRUE(items.SetTLV(4, items));
    EXPECT_EQ("00000004000000120000000100000001AA0000000100000001AA", ToHex(items));
}

TEST(TlvItems, LeavesABorrowedBufferAlone)
{
    const std::vector<uint8_t> bytes = FromHexText(kThreeItems);
    std::vector<uint8_t> buffer = bytes;
    TLV items(buffer.data(), buffer.size(), false);
    EXPECT_FALSE(items.Append(9, 0, buffer.data()));
    EXPECT_FALSE(items.Append(9, 3, nullptr));
    EXPECT_EQ(buffer.data(), items.GetData());
    EXPECT_TRUE(items.AppendByte(9, 1));
    EXPECT_NE(buffer.data(), items.GetData());
    EXPECT_EQ(bytes, buffer);
}

TEST(TlvItems, SavesAndLoadsFiles)
{
    const std::string path = testing::TempDir() + "/tlv_items." + std::to_string(getpid());
    TLV items;
    EXPECT_FALSE(items.SaveFile(path.c_str()));
    EXPECT_TRUE(TLV(1u, uint8_t{1}).LoadFile(path.c_str())) << "an empty file is an empty sequence";

    items.AppendShort(1, 0x1234);
    EXPECT_TRUE(items.SaveFile(path.c_str()));
    TLV loaded;
    EXPECT_TRUE(loaded.LoadFile(path.c_str()));
    EXPECT_EQ(ToHex(items), ToHex(loaded));
    EXPECT_TRUE(loaded.SetFile(2, path.c_str()));
    EXPECT_EQ("000000020000000A00000001000000021234", ToHex(loaded));

    std::ofstream(path, std::ios::app) << "partial";
    EXPECT_FALSE(loaded.LoadFile(path.c_str()));
    remove(path.c_str());
    EXPECT_FALSE(loaded.AppendFile(3, path.c_str()));
    EXPECT_EQ(18u, loaded.GetSize());
}
