#include "base/cardlib/spare/map_comparison.h"
#include "base/cardlib/spare/map_search.h"
#include "base/cardlib/spare/safe_mutex.h"
#include "tests/base/cardlib/test_cards.h"

#include <thread>

namespace {

constexpr BKMD_ALLOCATOR_TABLE kTestMemory = {CTestMemory::Allocate, nullptr, CTestMemory::Release};

struct test_list : BKMD_LIST
{
    explicit test_list(const std::map<uint64_t, std::string>& contents = {}, pthread_mutex_t* lock = nullptr)
    {
        EXPECT_EQ(kOk, BKMD_List_Init(this, &kTestMemory, lock));
        for (const auto& [key, text] : contents)
            EXPECT_EQ(kOk, BKMD_List_Set(this, key, text.data(), text.size()));
    }

    /// As "key=data ".
    std::string Describe()
    {
        std::string text;
        const auto add = [](const BKMD_ALLOCATOR_TABLE*, BKMD_LIST_NODE* node, void* sum) {
            *static_cast<std::string*>(sum) +=
                std::to_string(node->key) + "=" + std::string(node->data, node->data + node->length) + " ";
            return kOk;
        };
        EXPECT_EQ(kOk, BKMD_List_ForEach(this, add, &text));
        return text;
    }
};

} // namespace

TEST(MapSearch, FindsRecordsByTheirNamesInUtf8)
{
    const container_map_record tooLong = MakeRecord(std::u16string(40, u'x'), 1);
    Bytes image =
        MakeMap({MakeRecord(u"ab", 3), MakeRecord(u"\u017Eluty", 1, 2048), tooLong, MakeRecord(u"behind", 2)});
    const std::tuple<const char*, BKMD_RESULT, int> rows[] = {{"ab", 0, 0},
                                                              {"\xC5\xBEluty", 0, 1},
                                                              {"behind", SCARD_E_INVALID_VALUE, 3},
                                                              {"a", SCARD_E_INVALID_VALUE, 255},
                                                              {"", SCARD_E_INVALID_VALUE, 255}};
    uint8_t index = 9;
    for (const auto& [name, result, expected] : rows) {
        EXPECT_EQ(result, BKMD_CmapFile_GetContainerIndex(image.data(), image.size(), name, &index)) << name;
        EXPECT_EQ(expected, index);
    }
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_CmapFile_GetContainerIndex(image.data(), 87, "ab", &index));

    const char* name = "\xC5\xBEluty";
    EXPECT_EQ(SCARD_E_INVALID_PARAMETER,
              BKMD_CmapFile_ChangeContainerDataByName(image.data(), image.size(), name, nullptr, 0x140));
    EXPECT_EQ(3, image[80]);
    EXPECT_EQ(kOk, BKMD_CmapFile_ChangeContainerDataByName(image.data(), image.size(), name, nullptr, 0x040));
    EXPECT_EQ(MakeMap({MakeRecord(u"ab", 1), MakeRecord(u"\u017Eluty", 3, 2048), tooLong, MakeRecord(u"behind", 0)}),
              image);

    BKMD_EXPANDED_RECORD found;
    EXPECT_EQ(kOk, BKMD_CmapFile_FindRecord(image.data(), image.size(), name, &found));
    EXPECT_TRUE(found.valid && found.isDefault && found.record.signatureKeyBits == 2048);

    char text[50];
    size_t size = 39;
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_CmapFile_GetDefaultContainerName(image.data(), image.size(), text, &size));
    EXPECT_EQ(kOk, BKMD_CmapFile_GetDefaultContainerName(image.data(), image.size(), text, &(size = 50)));
    EXPECT_STREQ(name, text);
    EXPECT_EQ(40u, size);
    EXPECT_EQ(kOk, BKMD_CmapFile_GetDefaultContainerName(image.data(), 86, text, &size));
    EXPECT_STREQ("", text);
}

TEST(KeyedList, KeepsCopiesInTheOrderOfTheirComing)
{
    const CTestCard watchesTheMemory;
    test_list list({{5, "five"}, {7, "seven"}});
    EXPECT_EQ(kOk, BKMD_List_Set(&list, 1, "one", 3) | BKMD_List_Set(&list, 5, "V", 1) | BKMD_List_Remove(&list, 7));
    EXPECT_EQ(1168u, BKMD_List_Remove(&list, 7));
    EXPECT_EQ("5=V 1=one ", list.Describe());

    char text[8] = "";
    size_t length = 2;
    EXPECT_EQ(122u, BKMD_List_CopyOut(&list, 1, text, &length));
    EXPECT_STREQ("", text);
    EXPECT_EQ(kOk, BKMD_List_CopyOut(&list, 1, text, &length));
    EXPECT_STREQ("one", text);

    CTestMemory::allocationsLeft = 0;
    EXPECT_EQ(SCARD_E_NO_MEMORY, BKMD_List_Set(&list, 5, "five", 4));
    EXPECT_EQ(SCARD_E_NO_MEMORY, BKMD_List_Set(&list, 6, "six", 3));
    CTestMemory::allocationsLeft = -1;
    EXPECT_EQ("5= 1=one ", list.Describe());

    BKMD_List_Release(&list);
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_List_Set(&list, 1, "one", 3));
    EXPECT_EQ(87u, BKMD_List_Init(&list, nullptr, nullptr));
}

TEST(KeyedList, RemovesWhatTwoListsHaveInCommon)
{
    pthread_mutex_t shared = PTHREAD_MUTEX_INITIALIZER;
    BKMD_ALLOCATOR_TABLE defaults;
    ASSERT_EQ(kOk, BKMD_AllocatorTable_Init(&defaults, nullptr, nullptr, nullptr));
    test_list a({{1, "x"}, {2, "y"}, {3, "z"}, {4, ""}}, &shared),
        b({{1, "x"}, {2, "yy"}, {4, ""}, {8, "z"}, {9, "z"}}, &shared);
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_List_RemoveCommon(&defaults, &a, &a, BKMD_List_EqualNodes));
    EXPECT_EQ(kOk, BKMD_List_RemoveCommon(&defaults, &a, &b, BKMD_List_EqualNodes));
    EXPECT_EQ("2=y 3=z 4= |2=yy 4= 8=z 9=z ", a.Describe() + "|" + b.Describe());
    EXPECT_EQ(kOk, BKMD_List_RemoveCommon(&defaults, &a, &b, BKMD_List_EqualData));
    EXPECT_EQ("2=y 4= |2=yy 4= ", a.Describe() + "|" + b.Describe());
}

TEST(KeyedList, HoldsItsRecursiveMutexWhileItCallsBack)
{
    pthread_mutex_t mutex;
    SafeMutexInit(&mutex);
    {
        test_list list({{1, "x"}}, &mutex);
        const auto visit = [](const BKMD_ALLOCATOR_TABLE*, BKMD_LIST_NODE*, void* argument) {
            auto* own = static_cast<BKMD_LIST*>(argument);
            std::thread([&] { EXPECT_FALSE(SafeMutexTryLock(own->mutex)); }).join();
            return BKMD_List_Remove(own, 2);
        };
        EXPECT_EQ(1168u, BKMD_List_ForEach(&list, visit, static_cast<BKMD_LIST*>(&list)));
    }
    std::thread([&] {
        EXPECT_TRUE(SafeMutexTryLock(&mutex));
        SafeMutexUnlock(&mutex);
    }).join();
    SafeMutexDestroy(&mutex);
}

TEST(MapComparison, TellsWhatHasChangedEvenWhenAllListsShareOnePlainMutex)
{
    const container_map_record a = MakeRecord(u"A", 1, 1024), free;
    const struct
    {
        std::vector<container_map_record> before, after;
        std::map<uint64_t, uint64_t> changes;
    } rows[] = {
        {{a}, {a, MakeRecord(u"B", 3, 2048), free}, {{1, 0x041}}},
        {{a, free, a}, {a}, {{2, 0x002}}},
        {{a, free}, {free, a}, {{0, 0x10A}, {1, 0x105}}},
        {{MakeRecord(u"A", 3, 1024)}, {MakeRecord(u"A", 1, 0, 2048)}, {{0, 0x098}}},
        {{MakeRecord(u"A", 1, 0, 1024)}, {MakeRecord(u"A", 3)}, {{0, 0x060}}},
        {{MakeRecord(u"A", 0)}, {MakeRecord(u"B", 0)}, {}},
    };
    for (const auto& row : rows) {
        pthread_mutex_t shared = PTHREAD_MUTEX_INITIALIZER;
        test_list before({}, &shared), after({}, &shared), out({}, &shared);
        ASSERT_EQ(kOk, BKMD_CmapFile_ToList(MakeMap(row.before).data(), row.before.size() * 86, &before));
        ASSERT_EQ(kOk, BKMD_CmapFile_ToList(MakeMap(row.after).data(), row.after.size() * 86, &after));
        ASSERT_EQ(kOk, BKMD_List_Diff(nullptr, &before, &after, &out, BKMD_CmapFile_CompareRecords));
        std::map<uint64_t, uint64_t> changes;
        for (const BKMD_LIST_NODE* node = out.first; node != nullptr; node = node->next) {
            const auto& change = *reinterpret_cast<const BKMD_RECORD_CHANGE*>(node->data);
            changes[node->key] = change.changes;
            EXPECT_EQ(MakeMap({node->key < row.after.size() ? row.after[node->key] : free}),
                      MakeMap({change.after.record}));
        }
        EXPECT_EQ(row.changes, changes);
    }
    test_list wrong({{0, "no record"}}), empty, out;
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_List_Diff(nullptr, &wrong, &empty, &out, BKMD_CmapFile_CompareRecords));
}
