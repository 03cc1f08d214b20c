#include "pkcs11/objects/p11_base.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

class CHolder : public CP11Base
{
public:
    CHolder()
    {
        AddString(1, "first", "ONE");
        AddULong(2, 7, nullptr);
        AddBytes(3, nullptr, 0, "THREE");
    }
};

} // namespace

TEST(P11Base, HasExactlyTheAttributesOfItsConstructor)
{
    CHolder holder;
    EXPECT_FALSE(holder.SetULong(4, 1));
    CK_ULONG count = 0;
    EXPECT_TRUE(holder.GetAttributeTypes(nullptr, &count));
    EXPECT_EQ(3U, count);

    CK_ATTRIBUTE_TYPE types[3] = {};
    count = 2;
    EXPECT_FALSE(holder.GetAttributeTypes(types, &count));
    EXPECT_EQ(3U, count);
    EXPECT_TRUE(holder.GetAttributeTypes(types, &count));
    EXPECT_EQ(3U, types[2]);
}

TEST(P11Base, TakesTheTypeOfTheLastSetter)
{
    CHolder holder;
    EXPECT_TRUE(holder.SetULong(1, 5));
    bool found = true;
    EXPECT_EQ(nullptr, holder.GetString(1, &found));
    EXPECT_FALSE(found);
    EXPECT_EQ(0, holder.GetBool(1, &found));
    EXPECT_FALSE(found);
    CK_ULONG size = 0;
    EXPECT_NE(nullptr, holder.GetBytes(1, &size));
    EXPECT_EQ(8U, size);
    EXPECT_TRUE(holder.SetString(1, "abcdef", 3));
    EXPECT_STREQ("abc", holder.GetString(1));

    EXPECT_EQ(nullptr, holder.GetBytes(9, &size, &found));
    EXPECT_FALSE(found);
    EXPECT_EQ(0U, size);
}

TEST(P11Base, ListsNames)
{
    char names[11] = {};
    CK_ULONG length = 10;
    EXPECT_FALSE(CHolder().GetAttributeNames(names, &length));
    ASSERT_EQ(11U, length);
    EXPECT_TRUE(CHolder().GetAttributeNames(names, &length));
    EXPECT_EQ(std::string("ONE\0THREE\0", 11), std::string(names, length));
}

TEST(P11Base, CopiesAndHandsOutAttributes)
{
    CHolder holder;
    CHolder copy(holder);
    std::unique_ptr<CAttribute> detached(holder.DetachAttribute(1));
    EXPECT_STREQ("first", detached->GetString());
    EXPECT_EQ(nullptr, holder.FindAttribute(1));
    EXPECT_EQ(nullptr, holder.DetachAttribute(1));
    EXPECT_STREQ("first", copy.GetString(1));
}
