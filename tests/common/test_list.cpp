/*
 * Makes 5000 random changes to a CTList and to a std::list side by side and compares the two after
 * each.
 */
#include "common/list.h"

#include <gtest/gtest.h>

#include <list>
#include <random>

TEST(List, KeepsOrderThroughAnyChanges)
{
    // The fixed seed makes a failure repeatable.
    std::minstd_rand random(1);
    CTList<int> list;
    std::list<int> expected;
    for (int i = 0; i < 5000; ++i) {
        switch (random() % 4) {
        case 0:
            list.PushFront(i);
            expected.push_front(i);
            break;
        case 1:
            list.PushBack(i);
            expected.push_back(i);
            break;
        default: { // any position, the end included
            auto it = list.Begin();
            auto same = expected.begin();
            for (size_t n = random() % (expected.size() + 1); n > 0; --n, ++it, ++same)
                ;
            list.Erase(it);
            // The walk may stop at the end. CTList must then erase nothing, whereas erasing the
            // end of a std::list is undefined, so the model is guarded.
            if (same != expected.end())
                expected.erase(same);
        }
        }
        ASSERT_EQ(expected.size(), list.GetCount());
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), list.begin()));
    }
    list.RemoveAll();
    EXPECT_TRUE(list.Begin() == list.End());
    list.PushBack(1);
    EXPECT_EQ(1, *list.Begin());
}
