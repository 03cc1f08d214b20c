#include "crypto/random.h"

#include "common/random_source.h"

#include <gtest/gtest.h>

TEST(Random, SaysWhenThereAreNoBytes)
{
    uint8_t bytes[16];
    EXPECT_FALSE(CRandom::GenerateRandom(nullptr, sizeof bytes));
    EXPECT_FALSE(CRandom::GenerateRandom(bytes, 0));
    EXPECT_TRUE(CRandom::GenerateRandom(bytes, sizeof bytes));

    SetRandomSource([](void*, size_t) { return false; });
    EXPECT_FALSE(CRandom::GenerateRandom(bytes, sizeof bytes));
    SetRandomSource(nullptr);
}
