/// The list of files on the card: read when it has changed, and never lost.
#include "tests/ias/connected_card.h"

#include <gtest/gtest.h>

namespace {

std::string listText(c_ias_card& card)
{
    std::string text;
    int index = -1;
    while (const c_ias_file_info* entry = card.get_file_info_list()->next(index))
        text += std::string(entry->get_name()) + "/";
    return text;
}

/// What it is after the card has been taken out and put back.
std::string savedList(const WatchedCard& card)
{
    ConnectedCard again(IasProfile(), card.save());
    return again.card.file_list_read(true) ? listText(again.card) : "unreadable";
}

constexpr char kNewCard[] = "/mscp/bk_p11/cardid/cardcf/cardapps/cmapfile////////";

} // namespace

TEST(FileList, IsReadOnlyWhenItMayHaveChanged)
{
    ConnectedCard user;
    c_ias_card& card = user.card;
    EXPECT_EQ(kNewCard, listText(card));

    // The counters, then both places of the list.
    EXPECT_TRUE(card.file_list_read(true));
    EXPECT_EQ("A4 B0 A4 B0 A4", user.watched->takeCommands());
    EXPECT_EQ(kNewCard, listText(card));
    EXPECT_TRUE(card.file_list_read(true));
    EXPECT_EQ("A4 B0", user.watched->takeCommands());
    EXPECT_TRUE(card.file_list_read(false));
    EXPECT_EQ("A4 B0 A4", user.watched->takeCommands());

    // In a transaction nobody else can change it.
    const CChannelLocker lock(&user.channel, user.connection.get());
    EXPECT_TRUE(card.file_list_read(true));
    EXPECT_EQ("A4 B0 A4 B0 A4", user.watched->takeCommands()) << "the last reading didn't look at the counter";
    EXPECT_TRUE(card.file_list_read(true) && card.file_list_read(false));
    EXPECT_EQ("", user.watched->takeCommands());
}

TEST(FileList, IsWrittenUnderSecureMessaging)
{
    ConnectedCard user;
    c_ias_card& card = user.card;
    ASSERT_TRUE(user.verifyPin() && card.file_list_read(true));
    user.watched->takeCommands();

    card.get_file_info_list()->add({0x3F00, 0x000A, "first"});
    EXPECT_TRUE(card.file_info_prepare()) << std::hex << card.get_last_error();
    // Environments 1 to 6, the CPLC; mutual authentication; both places; the master file; the new file, its entries,
    // its header; the old file; the applet.
    EXPECT_EQ("CB CB CB CB CB CB CA 84 82 A4 B0 A4 A4 E0 D6 D6 A4 E4 A4", user.watched->takeCommands());
    EXPECT_EQ(kSmOff, user.provider.get_flags());
    EXPECT_EQ(std::string(kNewCard) + "first/", savedList(*user.watched));

    // Whoever has secure messaging on keeps it.
    ASSERT_TRUE(user.applet.mutual_authenticate(1));
    user.provider.set_flags(kSmOn);
    user.watched->takeCommands();
    card.get_file_info_list()->add({0x3F00, 0x000B, "second"});
    EXPECT_TRUE(card.file_info_prepare());
    EXPECT_EQ("82 A4 A4 B0 A4 E0 D6 D6 A4 E4", user.watched->takeCommands());
    EXPECT_EQ(kSmOn, user.provider.get_flags());
    EXPECT_EQ(std::string(kNewCard) + "first/second/", savedList(*user.watched));
}

TEST(FileList, InterruptedWriteLosesNothing)
{
    const std::string after = std::string(kNewCard) + "new/";
    constexpr int kCommands = 19; // as counted above
    for (const CardFault fault : {CardFault::Remove, CardFault::Lost})
        for (int command = 1; command <= kCommands; ++command) {
            SCOPED_TRACE((fault == CardFault::Lost ? "after command " : "before command ") + std::to_string(command));
            ConnectedCard user;
            ASSERT_TRUE(user.verifyPin() && user.card.file_list_read(true));
            user.card.get_file_info_list()->add({0x3F00, 0x000A, "new"});
            user.watched->fault(fault, command);
            const bool written = user.card.file_info_prepare();

            // One of the lists is whole, and the next write puts things in order.
            ConnectedCard again(IasProfile(), user.watched->save());
            ASSERT_TRUE(again.verifyPin() && again.card.file_list_read(true));
            const std::string found = listText(again.card);
            EXPECT_TRUE(found == after || (!written && found == kNewCard)) << found;
            again.card.get_file_info_list()->add({0x3F00, 0x000B, "next"});
            EXPECT_TRUE(again.card.file_info_prepare()) << std::hex << again.card.get_last_error();
            EXPECT_EQ(found + "next/", savedList(*again.watched));
            EXPECT_NE(again.applet.select_file(0x0006), again.applet.select_file(0x0007));
        }
}

TEST(FileList, EntriesOfAnotherProgramAreNotOverwritten)
{
    ConnectedCard user;
    ASSERT_TRUE(user.verifyPin() && user.card.file_list_read(true));

    const std::unique_ptr<CCardConnection> connection(
        user.channel.Connect("reader", CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T1));
    c_ias_card other(&user.channel, connection.get());
    other.get_applet()->set_sm_provider(&user.provider);
    ASSERT_TRUE(other.file_list_read(true));
    other.get_file_info_list()->add({0x3F00, 0x000A, "theirs"});
    ASSERT_TRUE(other.file_info_prepare());

    // It hasn't changed the counter yet.
    ASSERT_TRUE(user.card.file_list_read(true));
    user.card.get_file_info_list()->add({0x3F00, 0x000A, "ours"});
    EXPECT_FALSE(user.card.file_info_prepare());
    EXPECT_EQ(kUnexpected, user.card.get_last_error());

    ASSERT_TRUE(user.card.file_list_read(true));
    EXPECT_TRUE(user.card.get_file_info_list()->add({0x3F00, 0x000B, "ours"}));
    EXPECT_TRUE(user.card.file_info_prepare());
    EXPECT_EQ(std::string(kNewCard) + "theirs/ours/", savedList(*user.watched));
}
