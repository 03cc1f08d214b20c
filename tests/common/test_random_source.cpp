/*
 * Installs a source that fails and checks that both fill functions report it and leave zeros, then
 * returns to the usual source with null.
 */
#include "common/random_source.h"

#include <gtest/gtest.h>

TEST(RandomSource, ReportsAFailingSourceAndLeavesNoOldBytes)
{
    SetRandomSource([](void*, size_t) { return false; });
    unsigned char bytes[4] = {1, 2, 3, 4};
    EXPECT_FALSE(FillRandom(bytes, sizeof bytes));
    EXPECT_NE(0, FillRandomForMbedTls(nullptr, bytes, sizeof bytes));
    SetRandomSource(nullptr);

    EXPECT_EQ(0, bytes[0] | bytes[1] | bytes[2] | bytes[3]);
    EXPECT_TRUE(FillRandom(bytes, sizeof bytes));
}
