#include "common/attributes/attribute_store.h"
#include "freed_block.h"
#include "temporary_folder.h"

#include <gtest/gtest.h>

TEST(Attribute, TakesTheTypeOfItsLastValue)
{
    CAttribute attribute(5, "abc", "label");
    bool ok = false;
    EXPECT_STREQ("abc", attribute.GetString(&ok));
    EXPECT_TRUE(ok);
    EXPECT_EQ(3u, attribute.GetSize());
    EXPECT_EQ(0, attribute.Compare("abc"));

    attribute.SetULong(7);
    EXPECT_EQ(7u, attribute.GetULong(&ok));
    EXPECT_TRUE(ok);
    EXPECT_EQ(0, attribute.Compare(uint64_t{7}));
    EXPECT_EQ(nullptr, attribute.GetString(&ok));
    EXPECT_FALSE(ok);
    EXPECT_EQ(0, attribute.GetLong(&ok)) << "the same size, another type";
    EXPECT_FALSE(ok);
}

TEST(Attribute, TakesBytesWithTheirRules)
{
    CAttribute attribute(1, "\x01\x02", 2, nullptr);
    EXPECT_FALSE(attribute.SetBinary("x", 0)) << "data without a size";
    EXPECT_EQ(0, attribute.Compare("\x01\x02", 2));
    EXPECT_TRUE(attribute.SetBinary(nullptr, 4));
    EXPECT_EQ(0, attribute.Compare("\0\0\0\0", 4));
    EXPECT_TRUE(attribute.SetBinary(nullptr, 0));
    EXPECT_EQ(nullptr, attribute.GetValue());
}

TEST(Attribute, ComparesThreeWays)
{
    const CAttribute none, two(0, "\x02\x02", 2, nullptr);
    const struct
    {
        const CAttribute& value;
        const void* data;
        uint64_t size;
        int sign;
    } rows[] = {
        {none, nullptr, 0, 0},   {none, "a", 1, -1},       {none, nullptr, 1, -1},
        {two, nullptr, 0, 1},    {two, "\x03", 1, 1},      {two, "\x01\x01\x01", 3, -1},
        {two, "\x02\x02", 2, 0}, {two, "\x02\x03", 2, -1}, {two, "\x01\x03", 2, 1},
    };
    for (const auto& row : rows) {
        int result = row.value.Compare(row.data, row.size);
        EXPECT_EQ(row.sign, (result > 0) - (result < 0)) << &row - rows;
    }
}

TEST(Attribute, TakesValuesFromItself)
{
    CAttribute attribute(1, "abcdef", "name");
    EXPECT_TRUE(attribute.SetString(attribute.GetString() + 2));
    EXPECT_STREQ("cdef", attribute.GetString());
    EXPECT_TRUE(attribute.SetBinary(attribute.GetValue() + 1, 2));
    EXPECT_EQ(0, attribute.Compare("de", 2));
    EXPECT_TRUE(attribute.SetName(attribute.GetName() + 2));
    EXPECT_STREQ("me", attribute.GetName());
}

TEST(Attribute, WipesItsOldValue)
{
    const std::string secret(1000, 'x');
    CAttribute attribute(1, secret.c_str(), nullptr);
    const void* former = attribute.GetValue();
    attribute.SetInt(0);
    const int left = CountLeftBytes(former, secret.size() + 1);
    if (left < 0)
        GTEST_SKIP() << "this allocator gives another block";
    EXPECT_EQ(0, left);
}

TEST(AttributeStore, SettersChangeWhatIsThere)
{
    CAttributeStore store;
    EXPECT_TRUE(store.SetString(5, "abc", "old name"));
    EXPECT_TRUE(store.SetInt(6, -1));
    EXPECT_TRUE(store.SetULong(5, 7));
    EXPECT_EQ(2u, store.GetCount());
    EXPECT_EQ(nullptr, store.Find(5)->GetName());
    EXPECT_EQ(store.Find(5), store.FindByName(nullptr));

    bool ok = true;
    EXPECT_EQ(nullptr, store.GetString(5, &ok));
    EXPECT_FALSE(ok);
    EXPECT_EQ(7u, store.GetULong(5, &ok));
    EXPECT_TRUE(ok);
    uint64_t size = 99;
    EXPECT_EQ(nullptr, store.GetBinary(1, &size, &ok));
    EXPECT_FALSE(ok);
    EXPECT_EQ(99u, size);
}

TEST(AttributeStore, IsWalkedInOrderAndLosesWhatIsRemoved)
{
    CAttributeStore store;
    for (int id : {30, 10, 20})
        store.SetInt(static_cast<uint64_t>(id), id);
    uint32_t index = ~0u;
    for (int id : {30, 10, 20})
        EXPECT_EQ(id, store.GetNext(index)->GetInt());
    EXPECT_EQ(nullptr, store.GetNext(index));
    EXPECT_EQ(2u, index);

    store.Find(20)->SetId(30); // now there are two of them
    EXPECT_TRUE(store.Remove(30));
    EXPECT_FALSE(store.Remove(30));
    EXPECT_EQ(1u, store.GetCount());
}

TEST(AttributeStore, CopiesAndComparesValues)
{
    CAttributeStore store;
    store.SetString(1, "text", "a");
    store.SetBinary(2, "\0\1", 2);
    CAttributeStore copy(store);
    EXPECT_TRUE(copy.IsEqual(&store));
    EXPECT_STREQ("a", copy.Find(1)->GetName());
    copy.Find(1)->SetId(9);
    EXPECT_TRUE(copy.IsEqual(&store)) << "numbers don't count";
    copy.SetBinary(9, "text", 4);
    EXPECT_FALSE(copy.IsEqual(&store)) << "types do";
    EXPECT_TRUE(copy.Assign(&copy));
    EXPECT_EQ(2u, copy.GetCount());
    EXPECT_TRUE(copy.Assign(nullptr));
    EXPECT_EQ(0u, copy.GetCount());
}

TEST(AttributeStore, ListsNumbersAndNames)
{
    CAttributeStore store;
    uint64_t size = 0;
    EXPECT_TRUE(store.GetNames(nullptr, &size));
    EXPECT_EQ(2u, size);

    store.SetInt(7, 1, "x");
    store.SetInt(8, 1);
    store.SetInt(9, 1, "yz");
    uint32_t count = 1;
    uint64_t ids[3];
    EXPECT_FALSE(store.GetIds(ids, &count));
    EXPECT_EQ(3u, count);
    EXPECT_TRUE(store.GetIds(ids, &count));
    EXPECT_EQ(9u, ids[2]);

    char names[6];
    EXPECT_FALSE(store.GetNames(names, &size));
    EXPECT_EQ(6u, size);
    EXPECT_TRUE(store.GetNames(names, &size));
    EXPECT_EQ(std::string("x\0yz\0\0", 6), std::string(names, size));
}

TEST(AttributeStore, DumpsEachTypeItsWay)
{
    CAttributeStore store;
    store.SetByte(1, 0x0a, "byte");
    store.SetBool(2, true, "bool");
    store.SetInt(3, -1, "int");
    store.SetULong(4, 0x100000002, "ulong");
    store.SetLong(5, 0x100000002, "long");
    store.SetString(6, "text", "string");
    store.SetBinary(7, "0123456789abcdef\x01\x7f\x80z", 20, "bytes");
    CTemporaryFolder folder;
    store.Dump(2, folder.GetPath("dump").c_str());
    EXPECT_EQ("  byte\n     0x0a ( 10 )\n"
              "  bool\n     TRUE\n"
              "  int\n     0xffffffff ( -1 )\n"
              "  ulong\n     0x00000002 ( 2 )\n"
              "  long\n     0x100000002 ( 2 )\n"
              "  string\n     text\n"
              "  bytes\n"
              "     30:31:32:33:34:35:36:37:38:39:61:62:63:64:65:66  | 0123456789abcdef\n"
              "     01:7F:80:7A                                      | .\x7f.z\n",
              folder.Read("dump"));
}
