/// Directories, and what the card's list of files says about them.
#include "tests/md/filled_card.h"

#include <gtest/gtest.h>

namespace {

unsigned long createDirectory(FilledCard& on, const char* name, unsigned long role = MD_DIRECTORY_USER)
{
    return on.errorOf(on.wrapper().CreateDirectory(name, role));
}

/// As a program does that is interrupted before it writes the list.
void forgetEntry(FilledCard& on, const char* directory, const char* file = nullptr)
{
    c_ias_file_info_list& list = *on.card->get_file_info_list();
    const CChannelLocker locker = on.lock();
    ASSERT_TRUE(list.remove(list.find(directory, file)) && on.card->file_info_prepare());
}

void deleteOnCardOnly(FilledCard& on, const char* directory, const char* file = nullptr)
{
    const c_ias_file_info* entry = on.card->get_file_info_list()->find(directory, file);
    const CChannelLocker locker = on.lock();
    ASSERT_TRUE(on.applet().select_file(0x3F00) && on.applet().select_file(entry->get_directory_id()) &&
                on.applet().delete_file(file != nullptr ? entry->get_file_id() : 0));
}

struct BypassConfig final : CMDWrapperConfig
{
    bool IsEnabledConfig(unsigned long question) override { return question == MD_CONFIG_BYPASS_CACHE_FILE; }
};

} // namespace

TEST(CardDirectories, ListTheirFilesAndGoOnlyWhenEmpty)
{
    FilledCard on;
    CBuffer names("BAD0");
    ASSERT_EQ(0u, createDirectory(on, "Mine"));
    EXPECT_TRUE(on.wrapper().EnumFiles("mine", &names));
    EXPECT_EQ(Bytes(), bytesOf(names));
    ASSERT_EQ(0u, on.store("mine", "a", {1}));
    ASSERT_EQ(0u, on.store("mine", "bb", {2}));

    on.reopen();
    EXPECT_TRUE(on.wrapper().EnumFiles("MINE", &names));
    EXPECT_EQ((Bytes{'a', 0, 'b', 'b', 0, 0}), bytesOf(names));
    EXPECT_EQ("cardid cardcf cardapps", on.list(kRootDirectory));
    EXPECT_EQ(kErrorDirNotEmpty, on.errorOf(on.wrapper().DeleteDirectory("mine")));
    EXPECT_EQ(Bytes{2}, on.read("mine", "bb"));

    ASSERT_TRUE(on.wrapper().DeleteFile("mine", "a") && on.wrapper().DeleteFile("mine", "bb"));
    EXPECT_TRUE(on.wrapper().ExistDirectory("mine"));
    EXPECT_TRUE(on.wrapper().DeleteDirectory("mine"));
    on.reopen();
    EXPECT_EQ(kScardDirNotFound, on.errorOf(on.wrapper().ExistDirectory("mine")));
    EXPECT_EQ(kScardDirNotFound, on.errorOf(on.wrapper().DeleteDirectory("mine")));
    EXPECT_EQ(kScardDirNotFound, on.errorOf(on.wrapper().EnumFiles("mine", &names)));
}

TEST(CardDirectories, StayListedWhenTheCardKeepsThem)
{
    FilledCard on;
    ASSERT_EQ(0u, createDirectory(on, "kept"));
    on.watched->fault(CardFault::Status, 2, 0xE4, 0x6982); // the first deletes the previous list
    EXPECT_EQ(kScardSecurityViolation, on.errorOf(on.wrapper().DeleteDirectory("kept")));
    EXPECT_EQ(0u, on.store("kept", "file", {1}));
    on.reopen();
    EXPECT_EQ(Bytes{1}, on.read("kept", "file"));
}

TEST(CardDirectories, GetTheRulesOfTheirRole)
{
    FilledCard on;
    ASSERT_EQ(0u, createDirectory(on, "user"));
    ASSERT_EQ(0u, createDirectory(on, "admin", MD_DIRECTORY_ADMIN));
    EXPECT_EQ("421313", on.fcpValue("user", nullptr, kFcpAccessRules));
    EXPECT_EQ("421212", on.fcpValue("admin", nullptr, kFcpAccessRules));
    EXPECT_EQ("7573657200000000", on.fcpValue("user", nullptr, kFcpName));
    EXPECT_EQ(kScardInvalidParameter, createDirectory(on, "other", 3));
    EXPECT_EQ(kScardInvalidParameter, createDirectory(on, nullptr));
}

TEST(CardDirectories, DoNotTakeTheNameOfAFileInAnyDirectory)
{
    FilledCard on;
    for (const char* name : {"mscp", "cardid", "cmapfile"})
        EXPECT_EQ(kErrorFileExists, createDirectory(on, name)) << name;
    on.reopen();
    EXPECT_EQ("cmapfile", on.list("mscp"));
}

TEST(CardFileList, DropsAnEntryWithoutItsFileOnlyTogetherWithTheCard)
{
    FilledCard on;
    ASSERT_EQ(0u, on.store("mscp", "gone", {1}));
    ASSERT_EQ(0u, createDirectory(on, "dir1"));
    ASSERT_EQ(0u, createDirectory(on, "dir2"));
    deleteOnCardOnly(on, "mscp", "gone");
    deleteOnCardOnly(on, "dir1");
    deleteOnCardOnly(on, "dir2");

    EXPECT_EQ(kScardWriteTooMany, on.store("mscp", "gone", Bytes(60000)));
    EXPECT_EQ("cmapfile gone", on.list("mscp"));

    EXPECT_EQ(0u, on.store("mscp", "gone", {2}));
    EXPECT_EQ(0u, createDirectory(on, "dir1"));
    EXPECT_EQ(0u, on.store(kRootDirectory, "dir2", {3}));
    on.reopen();
    EXPECT_EQ("cmapfile gone", on.list("mscp"));
    EXPECT_EQ(0u, on.store("dir1", "new", {4}));
    EXPECT_FALSE(on.wrapper().ExistDirectory("dir2"));
}

TEST(CardFileList, LeavesUnlistedFilesAloneAndPassesOverTheirIds)
{
    FilledCard on;
    ASSERT_EQ(0u, on.store(kRootDirectory, "first", {1}));
    ASSERT_EQ(0u, on.store(kRootDirectory, "second", {2}));
    const uint16_t id = on.card->get_file_info_list()->find(nullptr, "first")->get_file_id();
    forgetEntry(on, nullptr, "first");
    forgetEntry(on, nullptr, "second");

    EXPECT_EQ(0u, on.store(kRootDirectory, "third", {3}));
    EXPECT_EQ(0u, createDirectory(on, "fourth"));
    EXPECT_EQ(0u, on.store("fourth", "fifth", {5}));
    EXPECT_EQ(Bytes{3}, on.read(kRootDirectory, "third"));
    CBuffer unlisted;
    ASSERT_TRUE(on.applet().read_binary(id, 0, 1, unlisted));
    EXPECT_EQ(Bytes{1}, bytesOf(unlisted));
}

TEST(CardFileList, ListsAnUnlistedDirectoryWithItsFirstFile)
{
    FilledCard on;
    ASSERT_EQ(0u, createDirectory(on, "mine"));
    forgetEntry(on, "mine");
    EXPECT_EQ(kErrorFileExists, createDirectory(on, "mine"));
    EXPECT_EQ("", on.list("mine"));
    EXPECT_EQ(0u, on.store("mine", "file", {1}));
    on.reopen();
    EXPECT_EQ(Bytes{1}, on.read("mine", "file"));
}

TEST(CardFileList, IsReadAgainWhenTheCacheFileOrTheSettingsSaySo)
{
    FilledCard on;
    const CMDCardPtr otherCard = CMDWrapper::Initialize(&on.channel, on.connection.get(), true);
    CMDWrapper other(otherCard.get());
    BypassConfig config;
    CMDWrapper bypassing(&config, otherCard.get());
    ASSERT_FALSE(other.ExistFile("mscp", "one"));

    ASSERT_EQ(0u, on.store("mscp", "one", {1}));
    EXPECT_FALSE(other.ExistFile("mscp", "one"));
    ASSERT_TRUE(on.wrapper().UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES));
    EXPECT_TRUE(other.ExistFile("mscp", "one"));

    ASSERT_EQ(0u, on.store("mscp", "two", {2}));
    EXPECT_TRUE(bypassing.ExistFile("mscp", "two"));
}
