/// Every change of files and containers, broken off at each of its commands.
#include "tests/md/filled_card.h"

#include <gtest/gtest.h>

namespace {

struct Change
{
    const char* name;
    unsigned long (*run)(FilledCard& on);
    /// After an interruption: a caller's next attempt, and what the card then holds.
    void (*finish)(FilledCard& on);
};

void PrintTo(const Change& change, std::ostream* out) { *out << change.name; }

constexpr uint8_t kVictim = 2; // the container that a change may name

EcTestKey keyNumber(uint8_t number) { return EcTestKey(256, Bytes(32, number + 1)); }

unsigned long createFile(FilledCard& on)
{
    const Bytes content = noise(300);
    return on.errorOf(on.wrapper().CreateFile("mscp", "new", CByteRun{content.data(), content.size()},
                                              MD_FILE_EVERYONE_READ_USER_WRITE));
}

void finishCreatingFile(FilledCard& on)
{
    if (!on.wrapper().ExistFile("mscp", "new") || on.read("mscp", "new").empty()) {
        EXPECT_EQ(0u, createFile(on));
    }
    EXPECT_EQ(noise(300), on.read("mscp", "new"));
    EXPECT_EQ(0u, on.store("mscp", "next", {1}));
}

unsigned long writeFile(FilledCard& on) { return on.write("mscp", "kxc02", noise(500)); }

void finishWritingFile(FilledCard& on)
{
    const Bytes left = on.read("mscp", "kxc02");
    EXPECT_TRUE(left == noise(100) || left == noise(500));
    EXPECT_EQ(0u, writeFile(on));
    EXPECT_EQ(noise(500), on.read("mscp", "kxc02"));
}

unsigned long deleteFile(FilledCard& on) { return on.errorOf(on.wrapper().DeleteFile("mscp", "kxc02")); }

void finishDeletingFile(FilledCard& on)
{
    if (on.wrapper().ExistFile("mscp", "kxc02")) {
        EXPECT_EQ(0u, deleteFile(on));
    }
    EXPECT_EQ("cmapfile kxc00", on.list("mscp"));
    EXPECT_EQ(0u, on.store("mscp", "kxc02", {1}));
}

unsigned long deleteDirectory(FilledCard& on) { return on.errorOf(on.wrapper().DeleteDirectory("empty")); }

void finishDeletingDirectory(FilledCard& on)
{
    if (!on.wrapper().ExistDirectory("empty")) {
        const unsigned long error = on.errorOf(on.wrapper().CreateDirectory("empty", MD_DIRECTORY_USER));
        EXPECT_TRUE(error == 0 || error == kErrorFileExists) << error;
    }
    EXPECT_EQ(0u, on.store("empty", "new", {1}));
}

unsigned long importKey(FilledCard& on) { return on.import(keyNumber(7)); }

unsigned long generateKey(FilledCard& on)
{
    MD_KOV_DATA origin;
    return on.generateEc(256, kGeneratedSignatureKey, &origin);
}

void finishMakingContainer(FilledCard& on)
{
    EXPECT_TRUE(on.signsWith(kVictim, keyNumber(kVictim)));
    EXPECT_EQ(0u, on.destroy(kVictim)); // whatever has become of the container map
    EXPECT_EQ(0u, generateKey(on));
    EXPECT_EQ(0u, importKey(on));
    EXPECT_TRUE(on.signsWith(on.made.containerIndex, keyNumber(7)));
}

unsigned long destroyContainer(FilledCard& on) { return on.destroy(kVictim); }

void finishDestroyingContainer(FilledCard& on)
{
    EXPECT_EQ(0u, destroyContainer(on));
    EXPECT_EQ(0u, importKey(on));
    EXPECT_EQ(kVictim, on.made.containerIndex);
    EXPECT_TRUE(on.signsWith(kVictim, keyNumber(7)));
}

constexpr Change kChanges[] = {
    {"CreateFile", createFile, finishCreatingFile},
    {"WriteFile", writeFile, finishWritingFile},
    {"DeleteFile", deleteFile, finishDeletingFile},
    {"DeleteDirectory", deleteDirectory, finishDeletingDirectory},
    {"ImportKey", importKey, finishMakingContainer},
    {"GenerateKey", generateKey, finishMakingContainer},
    {"DestroyContainer", destroyContainer, finishDestroyingContainer},
};

class InterruptedChange : public testing::TestWithParam<Change>
{
protected:
    void SetUp() override
    {
        m_profile.keySlots.clear();
        for (uint8_t reference = 1; reference <= 7; ++reference)
            m_profile.keySlots.push_back({reference, 0x22, reference <= 5 ? uint8_t{0x33} : kSignatureOnly, 1, 0xFF});
        FilledCard on(m_profile);
        for (uint8_t index = 0; index <= kVictim; ++index)
            ASSERT_EQ(0u, on.import(keyNumber(index)));
        ASSERT_TRUE(on.wrapper().CreateDirectory("empty", MD_DIRECTORY_USER));
        ASSERT_EQ(0u, on.store("mscp", "kxc00", noise(100)));
        ASSERT_EQ(0u, on.store("mscp", "kxc02", noise(100)));
        ASSERT_EQ(0u, on.store("bk_p11", "cont02", noise(100)));
        m_state = on.watched->save();
    }

    /// `recover` stands between the fault and the next attempt.
    void interruptEverywhere(CardFault fault, const std::function<void(FilledCard& on)>& recover)
    {
        FilledCard undisturbed(m_profile, m_state);
        ASSERT_EQ(0u, run(undisturbed));
        const int commands = static_cast<int>(undisturbed.frames.size());
        for (int command = 1; command <= commands && !HasFailure(); ++command) {
            SCOPED_TRACE("at command " + std::to_string(command) + ", " + undisturbed.frames[command - 1]);
            FilledCard on(m_profile, m_state);
            on.watched->fault(fault, command);
            run(on);
            recover(on);

            const CChannelLocker locker = on.lock();
            EXPECT_EQ(7u, on.containers().size());
            GetParam().finish(on);
            for (uint8_t index = 0; index < kVictim; ++index)
                EXPECT_TRUE(on.signsWith(index, keyNumber(index)));
            EXPECT_EQ(noise(100), on.read("mscp", "kxc00"));
        }
    }

private:
    /// In one transaction, as a token does it.
    static unsigned long run(FilledCard& on)
    {
        const CChannelLocker locker = on.lock();
        return GetParam().run(on);
    }

    IasProfile m_profile;
    std::string m_state;
};

} // namespace

TEST_P(InterruptedChange, SurvivesThatTheCardIsPulled)
{
    interruptEverywhere(CardFault::Remove, [](FilledCard& on) { on.reopen(); });
}

/// The card has done the command, but the card object has not heard so, and is used further.
TEST_P(InterruptedChange, SurvivesThatAnAnswerIsLost)
{
    interruptEverywhere(CardFault::Lost, [](FilledCard& on) {
        ASSERT_EQ(0u, on.verify());
        FilledCard fresh({}, on.watched->save());
        for (const char* directory : {kMscpDirectory, kP11Directory})
            EXPECT_EQ(fresh.list(directory), on.list(directory));
    });
}

INSTANTIATE_TEST_SUITE_P(, InterruptedChange, testing::ValuesIn(kChanges), testing::PrintToStringParamName());
