#include "tests/proxy/proxy_host.h"

namespace {

using Slots = std::vector<CK_SLOT_ID>;

std::string GetText(const CK_UTF8CHAR* field, size_t size)
{
    const std::string text(reinterpret_cast<const char*>(field), size);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

} // namespace

TEST(Slots, OfAllModulesAreOneList)
{
    CProxyHost proxy;
    proxy.first->SetSlots({{0, "Desk", ""}, {1, "Wall", ""}});
    proxy.second->SetSlots({{0, "Desk", "Card"}, {1, "Door", ""}});
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));

    const struct
    {
        const char* what;
        std::vector<fake_slot> first;
        std::vector<fake_slot> second;
        Slots all;
        Slots withToken;
    } steps[] = {
        // 1 second:Desk, 2 first:Wall, 3 second:Door, 4 first:Desk
        {"only the second knows the card",
         {{0, "Desk", ""}, {1, "Wall", ""}},
         {{0, "Desk", "Card"}, {1, "Door", ""}},
         {1, 2, 3},
         {1}},
        {"no card", {{0, "Desk", ""}, {1, "Wall", ""}}, {{0, "Desk", ""}, {1, "Door", ""}}, {1, 2, 3}, {}},
        {"a card for the first",
         {{0, "Desk", "Old"}, {1, "Wall", ""}},
         {{0, "Desk", ""}, {1, "Door", ""}},
         {2, 3, 4},
         {4}},
        {"a card for both",
         {{0, "Desk", "Old"}, {1, "Wall", ""}},
         {{0, "Desk", "Card"}, {1, "Door", ""}},
         {1, 2, 3, 4},
         {1, 4}},
        {"readers gone", {}, {{1, "Door", ""}}, {3}, {}},
        {"a new reader, an old one back", {{1, "Wall", "Card"}, {2, "Hall", ""}}, {{1, "Door", ""}}, {2, 3, 5}, {2}},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        proxy.first->SetSlots(step.first);
        proxy.second->SetSlots(step.second);
        EXPECT_EQ(step.all, proxy.GetSlots(CK_FALSE));
        EXPECT_EQ(step.withToken, proxy.GetSlots(CK_TRUE));
    }

    CK_SLOT_INFO info;
    EXPECT_EQ(CKR_OK, proxy->C_GetSlotInfo(5, &info));
    EXPECT_EQ("Hall", GetText(info.slotDescription, sizeof info.slotDescription));
    EXPECT_EQ(CKR_SLOT_ID_INVALID, proxy->C_GetSlotInfo(1, &info)) << "its reader is gone";
    EXPECT_EQ(CKR_SLOT_ID_INVALID, proxy->C_GetSlotInfo(0, &info));
    CK_TOKEN_INFO token;
    EXPECT_EQ(CKR_OK, proxy->C_GetTokenInfo(2, &token));
    EXPECT_EQ("Card", GetText(token.label, sizeof token.label));
    EXPECT_EQ(CKR_TOKEN_NOT_PRESENT, proxy->C_GetTokenInfo(3, &token));
}

TEST(Slots, MayComeWhileTheyAreCounted)
{
    int calls = 0;
    CProxyHost proxy;
    proxy.first->SetSlots({{0, "Desk", "One"}});
    proxy.first->SetWork("C_GetSlotList", [&] {
        if (++calls == 2)
            proxy.first->SetSlots({{0, "Desk", "One"}, {1, "Wall", "Two"}});
    });
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ((Slots{1, 2}), proxy.GetSlots(CK_TRUE));
}

TEST(Slots, AreCountedForShortLists)
{
    CProxyHost proxy;
    proxy.first->SetSlots({{0, "Desk", ""}, {1, "Wall", ""}});
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    CK_SLOT_ID slots[2] = {77, 77};
    CK_ULONG count = 1;
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, proxy->C_GetSlotList(CK_FALSE, slots, &count));
    EXPECT_EQ(2u, count);
    EXPECT_EQ(77u, slots[0]);
    EXPECT_EQ(CKR_OK, proxy->C_GetSlotList(2, slots, &count)) << "neither true nor false lists all";
    EXPECT_EQ(2u, count);
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_GetSlotList(CK_FALSE, slots, nullptr));
}
