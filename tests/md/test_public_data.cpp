/// Public files and keys are read once, and again as soon as anybody may have changed them.
#include "tests/md/filled_card.h"

namespace {

/// As another program does it, which the card object doesn't see.
void raiseCounter(FilledCard& on)
{
    // The file must be selected first, as the next command writes to the current file.
    EXPECT_EQ(FromHexText("9000"), on.watched->transmit(FromHexText("00A4080C020002")));
    // Overwrites two bytes from offset 2. It goes straight to the card, so the wrapper can learn
    // of it only by reading the counters again.
    EXPECT_EQ(FromHexText("9000"), on.watched->transmit(FromHexText("00D6000202FFFF")));
}

} // namespace

// Each round reads everything once to fill the memory, lets something happen and reads again. The
// recorded commands tell where the data came from: none means memory, "A4 B0" means that the file
// was selected and read on the card. A write to another file also discards the public one, even
// though no counter rises.
TEST(PublicData, IsReadAgainUnlessTheCountersStandStill)
{
    const struct
    {
        const char* meanwhile;
        void (*happen)(FilledCard&);
        bool isKnown;
    } rows[] = {
        {"nothing", [](FilledCard&) {}, true},
        {"a change by another program", raiseCounter, false},
        {"a change that raises no counter", [](FilledCard& on) { on.write("mscp", "other", {9}); }, false},
        {"a failure to read the counters",
         [](FilledCard& on) {
             // The counters fail to be read twice in a row. Neither failure may leave the old data
             // in use once reading works again.
             for (int reading = 1; reading <= 2; ++reading) {
                 on.watched->fault(CardFault::Status, 1, 0xB0, 0x6581);
                 on.wrapper().RecallPublicData();
             }
         },
         false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.meanwhile);
        FilledCard on;
        ASSERT_EQ(0u, on.import(RsaTestKey(2048)));
        ASSERT_EQ(0u, on.store("mscp", "public", {1, 2}));
        ASSERT_EQ(0u, on.store("mscp", "other", {3}));
        ASSERT_EQ(0u, on.store("mscp", "private", {4}, MD_FILE_USER_READ_WRITE));
        // Each call is a transaction of its own. With recall, the wrapper may go on using what it
        // kept, provided the counters allow it.
        const auto readAll = [&](bool recall) {
            const CChannelLocker transaction = on.lock();
            if (recall)
                on.wrapper().RecallPublicData();
            // Asked before the record is emptied, so whatever commands this needs don't count as
            // reading the file.
            EXPECT_TRUE(on.wrapper().ExistFile("mscp", "public"));
            on.takeCommands();
            EXPECT_EQ((Bytes{1, 2}), on.read("mscp", "public"));
            const std::string file = on.takeCommands();
            EXPECT_EQ(2048u / 8, on.publicKey<MD_RSA_PUBLIC_KEY>(on.made.containerIndex).modulus.length);
            const std::string key = on.takeCommands();
            EXPECT_EQ(Bytes{4}, on.read("mscp", "private"));
            // The private file comes from the card each time, even when the public data is still
            // known.
            EXPECT_EQ("A4 B0", on.takeCommands());
            return std::make_pair(file, key);
        };
        readAll(true);
        row.happen(on);
        const auto [file, key] = readAll(true);
        EXPECT_EQ(row.isKnown ? "" : "A4 B0", file);
        // The key is recognised by the instruction CB. Without it, nothing of the key was fetched
        // again.
        EXPECT_EQ(row.isKnown, key.find("CB") == std::string::npos) << key;
        // Without recall, kept data must not be used, not even if nothing has changed.
        EXPECT_EQ("A4 B0", readAll(false).first) << "others than a new session want to see the card itself";
    }
}

TEST(PublicData, IsNotKeptWithoutAllCounters)
{
    FilledCard on;
    ASSERT_EQ(0u, on.errorOf(on.wrapper().DeleteFile(kRootDirectory, kCacheFile)));
    // Four bytes are too few for all the counters. Without them a change by others couldn't be
    // noticed, so nothing may be kept.
    ASSERT_EQ(0u, on.store(kRootDirectory, kCacheFile, {0, 1, 1, 0}));
    ASSERT_EQ(0u, on.store("mscp", "public", {1, 2}));
    // Three rounds, because data kept by mistake in the first would only show in a later one.
    for (int reading = 0; reading < 3; ++reading) {
        const CChannelLocker transaction = on.lock();
        EXPECT_FALSE(on.wrapper().ReadCacheFile(kAllCacheCounters, nullptr, nullptr));
        on.wrapper().RecallPublicData();
        on.takeCommands();
        EXPECT_EQ((Bytes{1, 2}), on.read("mscp", "public"));
        EXPECT_EQ("A4 B0", on.takeCommands());
    }
}
