/// The records of the container map, apart from any card.
#include "common/bytes/hex_text.h"
#include "ias/ias_exception.h"
#include "md/container_map.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

/// The start of the name, and all that follows the name.
std::string summaryOf(const uint8_t* record) { return ToHexText(record, 4) + " " + ToHexText(record + 80, 6); }

} // namespace

TEST(ContainerMap, ViewsWholeRecordsOnly)
{
    uint8_t file[258] = {};
    MD_CMAP_RECORD_INFO info;
    CMapRecordWrapper map(file, 100);
    EXPECT_EQ(0u, map.GetCount());
    EXPECT_EQ(kErrorNotFound, map.GetLastError());
    EXPECT_FALSE(map.ModifyByIndex(0, nullptr, CMAP_CLEAR_RECORD));
    EXPECT_EQ(kErrorNotFound, map.GetLastError());

    ASSERT_TRUE(map.Attach(file, sizeof file));
    EXPECT_FALSE(map.Attach(file, 100));
    EXPECT_FALSE(map.Attach(file, 0));
    EXPECT_FALSE(map.Attach(nullptr, 86));
    EXPECT_EQ(3u, map.GetCount());
    EXPECT_TRUE(map.GetByIndex(2, &info));
    EXPECT_FALSE(map.GetByIndex(3, &info));
    EXPECT_EQ(kScardInvalidValue, map.GetLastError());
    EXPECT_FALSE(map.ModifyByIndex(3, nullptr, CMAP_SET_VALID));
    EXPECT_EQ(kScardInvalidValue, map.GetLastError());

    EXPECT_TRUE(map.Attach(nullptr, 0));
    EXPECT_EQ(0u, map.GetCount());
}

TEST(ContainerMap, ChangesARecordAsItsBitsSay)
{
    constexpr char kUnchanged[] = "5A000000 027711112222";
    const struct
    {
        unsigned long changes;
        bool hasSource;
        const char* after;
        unsigned long error = 0;
    } rows[] = {
        {0x001, false, "5A000000 017711112222"},
        {0x041, false, "5A000000 037711112222"},
        {0x0C0, false, "5A000000 007711112222"},
        {0x105, true, "41004200 017700082222"},
        {0x010, true, "5A000000 027711110001"},
        {0x01C, true, "5A000000 027700000001"},
        {0x034, true, "5A000000 027700080000"},
        {0x142, true, "00000000 000000000000"},
        {0x003, true, kUnchanged, kScardInvalidParameter},
        {0x004, false, kUnchanged, kScardInvalidParameter},
        {0x008, false, kUnchanged, kScardInvalidParameter},
        {0x101, false, kUnchanged, kScardInvalidParameter},
    };
    const container_map_record source{{'A', 'B'}, 0xFF, 0xFF, 2048, 256};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.changes);
        uint8_t storage[1 + 3 * kMapRecordSize] = {};
        uint8_t* file = storage + 1; // a file's contents have no alignment
        StoreMapRecord(file, 1, {{'Z'}, kContainerDefault, 0x77, 0x1111, 0x2222});
        CMapRecordWrapper map(file, 3 * kMapRecordSize);
        EXPECT_EQ(row.error == 0, map.ModifyByIndex(1, row.hasSource ? &source : nullptr, row.changes));
        EXPECT_EQ(row.error, map.GetLastError());
        EXPECT_EQ(row.after, summaryOf(file + kMapRecordSize));
        EXPECT_EQ(86, std::count(file, file + kMapRecordSize, 0));
        EXPECT_EQ(86, std::count(file + 2 * kMapRecordSize, file + 3 * kMapRecordSize, 0));
    }
}

TEST(ContainerMap, ReadsANameThatFillsItsFieldAndNothingBehindIt)
{
    container_map_record record{{}, kContainerValid | kContainerDefault};
    std::fill(std::begin(record.name), std::end(record.name), 0x20AC);
    MD_CMAP_RECORD_INFO info;
    ASSERT_TRUE(CMapRecordWrapper(&record, sizeof record).GetByIndex(0, &info));

    std::string expected;
    for (int i = 0; i < 40; ++i)
        expected += "\xE2\x82\xAC";
    EXPECT_EQ(expected, info.name);
    EXPECT_TRUE(info.isValid && info.isDefault);
}
