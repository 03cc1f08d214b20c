/// Creating, writing, reading and deleting files.
#include "tests/md/filled_card.h"
#include "tests/pkcs11/recording_log.h"

#include <gmock/gmock.h>
#include <zlib.h>

using testing::HasSubstr;
using testing::Not;

namespace {

// Drives the wrapper's file operations against a simulated card and judges them by error code,
// content read back, free memory and the commands sent. A test builds its own card, brings it into
// a state with store or create, then runs the operation in question. Several tests turn secure
// messaging off first, so that frames and answers stand in plain when they are counted or altered.
// takeCommands empties the record of commands, so it has to run before the operation whose traffic
// is judged. The forge hook replaces answers of the card, and fault makes a chosen command fail.
constexpr int kCreate = 0xE0;
constexpr int kUpdate = 0xD6;
constexpr int kSelect = 0xA4;
// The tests below expect this status to reach the caller as kErrorFunctionFailed.
constexpr uint16_t kExecutionError = 0x6400;

// Reports a failed query as a test failure but still returns, with 0 if nothing was filled in.
// ASSERT cannot be used here, because it needs a function returning void.
uint64_t freeMemory(FilledCard& on)
{
    uint64_t bytes = 0;
    EXPECT_TRUE(on.wrapper().GetFreeMemory(&bytes));
    return bytes;
}

// Returns the wrapper's error code instead of its bool, 0 standing for success, so that tests can
// compare refusals directly.
unsigned long create(WrappedCard& on, const char* directory, const char* file, uint64_t size = 4,
                     unsigned long access = MD_FILE_EVERYONE_READ_USER_WRITE)
{
    return on.errorOf(on.wrapper().CreateFile(directory, file, size, access));
}

} // namespace

TEST(CardFiles, KeepTheirRulesWhateverIsWrittenOverThem)
{
    for (const bool t0 : {false, true})
        for (const char* directory : {kRootDirectory, kP11Directory}) {
            IasProfile profile;
            profile.t0 = t0;
            FilledCard on(profile);
            ASSERT_EQ(0u, on.store(directory, "file", {0x01}, MD_FILE_USER_READ_WRITE));
            // The second 220 writes the content that is already there, and 221 is one byte more
            // than a single update command carries. 33000 lies beyond 32767, the highest offset
            // that fits the 15 bits of a plain binary read or update, and 1 shrinks the file
            // again.
            for (const size_t length : {219, 220, 220, 221, 33000, 1}) {
                SCOPED_TRACE(length);
                // Stored as "file" but written as "FILE": names have to match regardless of case,
                // or this write would not find the file.
                ASSERT_EQ(0u, on.write(directory, "FILE", noise(length)));
                EXPECT_EQ(noise(length), on.read(directory, "file"));
                // The rules must come from the old file, because a write that replaces it creates
                // a new one that could get other rules.
                EXPECT_EQ("43141414", on.fcpValue(directory, "file", kFcpAccessRules));
            }
        }
}

TEST(CardFiles, KeepTheIdThatTheyWereDeliveredWith)
{
    FilledCard on;
    const std::string id = on.fcpValue(kMscpDirectory, kContainerMapFile, kFcpIdentifier);
    // Going from 600 to 250 to 10 changes the size at least twice, so content can't simply be
    // updated in place. The identifier has to stay the same even so.
    for (const size_t length : {600, 250, 10}) {
        ASSERT_EQ(0u, on.write(kMscpDirectory, kContainerMapFile, noise(length)));
        EXPECT_EQ(noise(length), on.read(kMscpDirectory, kContainerMapFile));
        EXPECT_EQ(id, on.fcpValue(kMscpDirectory, kContainerMapFile, kFcpIdentifier));
    }
}

TEST(CardFiles, AreChangedInPlaceWhereOneCommandDoesIt)
{
    const struct
    {
        size_t length;
        // Positions whose byte is altered before the second write. What counts is the span from
        // the first to the last: 300 to 519 is 220 bytes and fits one command, 300 to 520 is 221
        // and has the file replaced.
        std::vector<size_t> changed;
        // Compared just for rows that aren't replaced. Unchanged content needs no update at all,
        // hence the 0.
        size_t updates;
        bool isReplaced;
    } rows[] = {
        {220, {0, 219}, 1, false}, {600, {}, 0, false}, {600, {300, 519}, 1, false}, {600, {300, 520}, 5, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        FilledCard on;
        Bytes content = noise(row.length);
        ASSERT_EQ(0u, on.store("mscp", "plain", content));
        // Flipping a bit guarantees that the byte differs from the stored one, whatever noise put
        // there.
        for (const size_t position : row.changed)
            content[position] ^= 1;
        // Plain frames begin with class 00, which the counting below relies on. Emptying the
        // record afterwards drops the commands of the set-up.
        on.wrapper().DeactivateSecureMessaging(false);
        on.takeCommands();
        ASSERT_EQ(0u, on.write("mscp", "plain", content));
        EXPECT_EQ(row.isReplaced, on.countFrames("00E0") > 0);
        if (!row.isReplaced) {
            EXPECT_EQ(row.updates, on.countFrames("00D6"));
        }
        EXPECT_EQ(content, on.read("mscp", "plain"));
    }
}

TEST(CardFiles, AreReplacedOnlyWhereTheCallerMayWriteAndDeleteThem)
{
    constexpr unsigned long kRefused = kScardSecurityViolation;
    const struct
    {
        const char* what;
        // The first byte is a bit mask of the operations that have a rule: 40 for deleting, 02 for
        // updating and 01 for reading. One byte follows per bit set, highest bit first. So 43 14
        // FF 00 lets the user delete, nobody update and everybody read, while 51 lacks the 02 and
        // thus says nothing about updating.
        const char* rules; // for deleting, updating and reading
        // Expected when 600 bytes replace 600, which may also be done in place. That is why a file
        // that can't be deleted still takes them.
        unsigned long sameLength;
        // Expected when the content grows to 700 bytes and the size of the file has to change.
        unsigned long otherLength;
        // Whether the identifier differs after the write. The row with D4 is written at both
        // lengths and yet keeps its identifier.
        bool isReplaced;
    } rows[] = {
        {"the user's", "43141400", 0, 0, true},
        {"everybody's", "43000000", 0, 0, true},
        {"the administrator's", "43121200", kRefused, kRefused, false},
        {"not to be deleted", "43FF1400", 0, kRefused, false},
        {"not to be written", "4314FF00", kRefused, kRefused, false},
        {"for the user's PIN and a secure channel at once", "43D4D400", 0, 0, false},
        {"without a rule for writing", "51141400", kRefused, kRefused, false},
    };
    FilledCard made;
    ASSERT_EQ(0u, made.store("mscp", "plain", noise(600)));
    const std::string usualRules = "43141400";
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        std::string state = made.watched->save();
        // Both strings have eight digits, so the rest of the saved state keeps its place. Should
        // the usual rules not be found, replace throws and the test ends instead of checking an
        // unaltered card.
        state.replace(state.find(usualRules), usualRules.size(), row.rules);
        for (const size_t length : {600, 700}) {
            FilledCard on({}, state);
            const CChannelLocker locker = on.lock();
            ASSERT_EQ(0u, on.verify());
            ASSERT_TRUE(on.wrapper().ExistFile("mscp", "plain"));
            const std::string id = on.fcpValue("mscp", "plain", kFcpIdentifier);
            const uint64_t before = freeMemory(on);
            const unsigned long expected = length == 600 ? row.sameLength : row.otherLength;
            const Bytes content(length, 0x41);
            EXPECT_EQ(expected, on.write("mscp", "plain", content));
            // An accepted write of 700 bytes costs 700 - 600 = 100 bytes. One of 600 costs
            // nothing, and neither does a refused one, so a replaced file must have given its
            // memory back.
            EXPECT_EQ(before - (expected == 0 ? length - 600 : 0), freeMemory(on));
            EXPECT_EQ(expected == 0 ? content : noise(600), on.read("mscp", "plain"));
            EXPECT_EQ(row.isReplaced, on.fcpValue("mscp", "plain", kFcpIdentifier) != id);
        }
    }
}

TEST(CardFiles, HoldAPlainZlibStreamOfTheComputedSize)
{
    FilledCard on;
    // 65534 is the largest length accepted, as 65535 is refused further down.
    for (const size_t length : {40001, 65534}) {
        const Bytes content(length, 0x41);
        const std::string name = "kxc" + std::to_string(length);
        uint64_t size = 0;
        on.takeCommands();
        ASSERT_TRUE(on.wrapper().ComputeFileSize("mscp", name.c_str(), content.data(), length, &size));
        // The size is computed without asking the card.
        EXPECT_EQ("", on.takeCommands());
        ASSERT_EQ(0u, on.store("mscp", name.c_str(), content));
        EXPECT_EQ(content, on.read("mscp", name.c_str()));

        CBuffer stored;
        ASSERT_TRUE(on.wrapper().ReadStoredFile("mscp", name.c_str(), &stored));
        Bytes expected(length);
        // Capacity on the way in, length of the stream on the way out. The buffer needs no
        // reserve, as one repeated byte compresses to far less than its length.
        uLongf expectedLength = length;
        ASSERT_EQ(Z_OK, compress(expected.data(), &expectedLength, content.data(), length));
        // The stored bytes must equal zlib's own output exactly, with no header before it and
        // nothing after it.
        EXPECT_EQ(slice(expected, 0, expectedLength), bytesOf(stored));
        EXPECT_EQ(expectedLength, size);
    }
}

TEST(CardFiles, SurviveContentThatDoesNotFit)
{
    FilledCard on;
    const Bytes old = noise(100);
    ASSERT_EQ(0u, on.store(kP11Directory, "packed", old));
    ASSERT_EQ(0u, on.store(kRootDirectory, "plain", old));
    const uint64_t room = freeMemory(on);
    // These zeros would compress to very little, so it is the length of the content itself that is
    // refused here.
    EXPECT_EQ(kScardWriteTooMany, on.write(kP11Directory, "packed", Bytes(65535)));
    // The 100 bytes of the old file count as available, since replacing it frees them. So 100 +
    // room is the most that fits, and this is one byte more.
    EXPECT_EQ(kScardWriteTooMany, on.write(kRootDirectory, "plain", Bytes(old.size() + room + 1)));

    // A card that doesn't tell its free memory.
    on.wrapper().DeactivateSecureMessaging(false);
    on.forge = [](const Bytes& command, Bytes& answer) {
        // Answers the query for tag DF35, whose low byte is 35, with "referenced data not found".
        if (command[1] == 0xCA && command[3] == 0x35)
            answer = {0x6A, 0x88};
    };
    EXPECT_EQ(kScardWriteTooMany, on.write(kP11Directory, "packed", noise(65534))); // grows beyond 16 bits
    EXPECT_EQ(old, on.read(kP11Directory, "packed"));
    EXPECT_EQ(old, on.read(kRootDirectory, "plain"));
    // Not knowing the free memory is no reason to refuse: a write that fits still succeeds.
    EXPECT_EQ(0u, on.write(kRootDirectory, "plain", Bytes(old.size() + 1)));

    on.forge = nullptr;
    // Exactly the limit. The file has 101 bytes by now and room - 1 are free, which again makes
    // 100 + room.
    EXPECT_EQ(0u, on.write(kRootDirectory, "plain", Bytes(old.size() + room)));
}

TEST(CardFiles, TellWhyTheyCannotBeRead)
{
    FilledCard on;
    // Never written, so it holds 20 zero bytes, which are no zlib stream. A file of size 0 counts
    // as empty content instead of an error.
    ASSERT_EQ(0u, create(on, kP11Directory, "zeros", 20));
    ASSERT_EQ(0u, create(on, kP11Directory, "empty", 0));
    ASSERT_EQ(0u, on.store(kP11Directory, "private", {1, 2, 3}, MD_FILE_USER_READ_WRITE));
    // Without this the user's verification would still open "private" for reading.
    ASSERT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    const struct
    {
        const char* directory;
        const char* file;
        unsigned long error;
    } rows[] = {
        {"bk_p11", "empty", 0},
        {"bk_p11", "zeros", kScardUnexpected},
        {"bk_p11", "private", kScardSecurityViolation},
        {"bk_p11", "cardid", kScardFileNotFound},
        {"nowhere", "cardid", kScardDirNotFound},
        {"", "cardid", kScardInvalidParameter},
        {nullptr, nullptr, kScardInvalidParameter},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // Filled beforehand, so that the length checked below proves the buffer is emptied on
        // failure too.
        CBuffer content("BAD0");
        EXPECT_EQ(row.error, on.errorOf(on.wrapper().ReadFile(row.directory, row.file, &content)));
        EXPECT_EQ(0u, content.GetLength());
    }

    Bytes start(17, 0xEE);
    // The card id has 16 bytes. Asking for 17 fails as a whole and must leave the caller's buffer
    // untouched instead of filling part of it.
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().ReadFile(nullptr, "cardid", start.data(), 17)));
    EXPECT_EQ(Bytes(17, 0xEE), start);
    ASSERT_TRUE(on.wrapper().ReadFile(nullptr, "cardid", start.data(), 3));
    // The fourth byte is still the filler, so no more than the three bytes asked for were copied.
    EXPECT_EQ(bytesOf("SIM\xEE"), slice(start, 0, 4));
}

/// It may refuse the path, not find the file by it, or tell nothing of the file.
TEST(CardFiles, AreFoundOnACardThatTakesNoPaths)
{
    for (const char* answerToPath : {"6A86", "6A82", "9000"}) {
        SCOPED_TRACE(answerToPath);
        FilledCard on;
        ASSERT_EQ(0u, on.store("mscp", "file", {1, 2, 3}));
        on.forge = [&](const Bytes& command, Bytes& answer) {
            if (slice(command, 0, 4) == Bytes{0x00, kSelect, 0x08, 0x04})
                answer = FromHexText(answerToPath);
        };
        on.insert();
        EXPECT_EQ((Bytes{1, 2, 3}), on.read("mscp", "file"));
        EXPECT_EQ(1u, on.countFrames("00A40804")) << "in the root it has been tried before";
        EXPECT_EQ((Bytes{1, 2, 3}), on.read("mscp", "file"));
        // Still one attempt after the second read: the wrapper has to remember that paths don't
        // work on this card.
        EXPECT_EQ(1u, on.countFrames("00A40804"));
    }
}

TEST(CardFiles, GetTheRulesOfTheirOwner)
{
    const struct
    {
        uint8_t layout;
        unsigned long access;
        const char* rules;
    } rows[] = {
        {3, 1, "43141400"}, {3, 2, "43141414"}, {3, 3, "43121200"}, {3, 6, "43121212"},
        {2, 5, "43141414"}, {1, 1, "43131300"}, {1, 5, "43131313"},
    };
    for (const auto& row : rows) {
        IasProfile profile;
        profile.layout = row.layout;
        FilledCard on(profile);
        // The rows 3 and 6 need the administrator, in addition to the user whom 2 and 5 need.
        ASSERT_EQ(0u, on.verify(ROLE_ADMIN, "12345678"));
        ASSERT_EQ(0u, create(on, "mscp", "new", 4, row.access));
        EXPECT_EQ(row.rules, on.fcpValue("mscp", "new", kFcpAccessRules)) << &row - rows;
    }
}

TEST(CardFiles, AreCreatedOnlyByTheirOwner)
{
    const struct
    {
        unsigned long role;
        const char* pin;
        std::vector<unsigned long> allowed;
    } rows[] = {{ROLE_USER, "1234", {1, 2, 5}}, {ROLE_ADMIN, "12345678", {1, 3, 6}}, {ROLE_3, "123456", {}}};
    for (const auto& row : rows) {
        // A fresh card per role, so that no verification from an earlier row adds to what this
        // role may do.
        WrappedCard on;
        ASSERT_EQ(0u, on.verify(row.role, row.pin));
        for (const unsigned long access : {1, 2, 3, 5, 6}) {
            SCOPED_TRACE(testing::Message() << "role " << row.role << ", access " << access);
            const bool allowed = std::count(row.allowed.begin(), row.allowed.end(), access) > 0;
            on.takeCommands();
            EXPECT_EQ(allowed ? 0ul : kScardSecurityViolation,
                      create(on, "mscp", std::to_string(access).c_str(), 4, access));
            // A refusal must come before any command to create a file is sent.
            EXPECT_EQ(allowed, on.takeCommands().find("E0") != std::string::npos);
        }
    }
}

TEST(CardFiles, RefuseBadArgumentsAndTakenNames)
{
    FilledCard on;
    EXPECT_EQ(kScardInvalidParameter, create(on, "mscp", "new", 0xFFFF));
    EXPECT_EQ(kScardInvalidParameter, create(on, "mscp", "new", 4, 4));
    EXPECT_EQ(kScardInvalidParameter, create(on, "mscp", "new", 4, 7));
    EXPECT_EQ(kScardInvalidParameter, on.write(nullptr, "cardcf", {}));
    // Bad arguments are turned down before anything goes to the card.
    EXPECT_EQ("", on.takeCommands());

    EXPECT_EQ(kErrorFileExists, create(on, "mscp", "CMapFile"));
    EXPECT_EQ(kErrorFileExists, create(on, nullptr, "cardid")); // while another directory is selected
    // Directories and files share the names in the root.
    EXPECT_EQ(kErrorFileExists, create(on, nullptr, "mscp"));
    EXPECT_EQ(kScardDirNotFound, create(on, "nowhere", "new"));
    EXPECT_EQ(kScardFileNotFound, on.write("mscp", "new", {1}));
    EXPECT_EQ(kScardFileNotFound, on.errorOf(on.wrapper().DeleteFile("mscp", "new")));
    EXPECT_EQ(kScardDirNotFound, on.errorOf(on.wrapper().DeleteFile("nowhere", "new")));
    EXPECT_EQ(kScardDirNotFound, on.errorOf(on.wrapper().ExistFile("nowhere", "new")));
}

TEST(CardFiles, GiveTheirMemoryBackWhenDeletedOrNotListed)
{
    FilledCard on;
    const uint64_t before = freeMemory(on);
    ASSERT_EQ(0u, on.store("mscp", "new", noise(500)));
    EXPECT_TRUE(on.wrapper().ExistFile("mscp", "new"));
    EXPECT_TRUE(on.wrapper().DeleteFile("mscp", "new"));
    EXPECT_EQ(before, freeMemory(on));

    on.wrapper().DeactivateSecureMessaging(false);
    const CChannelLocker locker = on.lock();                           // the list is not read again meanwhile
    // Lets the first command to create a file pass and fails the next one.
    on.watched->fault(CardFault::Status, 2, kCreate, kExecutionError); // the second is that of the list
    EXPECT_EQ(kErrorFunctionFailed, create(on, "mscp", "new", 500));
    EXPECT_EQ(kScardFileNotFound, on.errorOf(on.wrapper().ExistFile("mscp", "new")));
    // The new file was already on the card when the list failed, so it has to be deleted again for
    // the memory to match.
    EXPECT_EQ(before, freeMemory(on));
}

TEST(CardFiles, StayListedWhenTheCardFailsToSelectThem)
{
    FilledCard on;
    ASSERT_EQ(0u, on.store("mscp", "kept", {1, 2, 3}));
    on.wrapper().DeactivateSecureMessaging(false);
    const CChannelLocker locker = on.lock();
    ASSERT_TRUE(on.wrapper().ExistFile("mscp", "kept"));
    on.watched->fault(CardFault::Status, 2, kSelect, kExecutionError);
    // A failing selection must not be taken for a missing file, or the entry would be dropped from
    // the list and the name given away.
    EXPECT_EQ(kErrorFunctionFailed, create(on, "mscp", "kept"));
    EXPECT_EQ((Bytes{1, 2, 3}), on.read("mscp", "kept"));

    on.watched->fault(CardFault::Status, 1, kUpdate, kExecutionError);
    EXPECT_EQ(kErrorFunctionFailed, on.write("mscp", "kept", {4, 5, 6}));
}

TEST(CardFiles, AreMadeOnceMoreWhenTheCardTellsAnotherSize)
{
    FilledCard on;
    on.wrapper().DeactivateSecureMessaging(false);
    on.forge = [](const Bytes& command, Bytes& answer) {
        // The element that tells a size of 0x0123, which is 291 bytes. Changing its last byte to
        // 30 makes it 304.
        const Bytes size{0x81, 0x02, 0x01, 0x23};
        const auto found = std::search(answer.begin(), answer.end(), size.begin(), size.end());
        if (command[1] == kSelect && found != answer.end())
            found[3] = 0x30;
    };
    ASSERT_EQ(0u, create(on, "mscp", "new", 0x123));
    EXPECT_EQ(2u, on.countFrames("00E0"));
    EXPECT_EQ(1u, on.countFrames("00E4"));
    on.forge = nullptr;
    // With true answers again the file has the 291 bytes asked for, not the size that was told.
    EXPECT_EQ(Bytes(0x123), on.read("mscp", "new"));
}

TEST(CardFiles, KeepDataObjectsOutOfTheLog)
{
    FilledCard on;
    const Bytes content = noise(40); // stands as it is in the compressed stream too
    const std::string hex = ToHexText(content.data(), 8);
    const auto logOfUsing = [&](const char* file) {
        const CRecordingLog log;
        EXPECT_EQ(0u, on.store(kP11Directory, file, content));
        EXPECT_EQ(content, on.read(kP11Directory, file));
        // Goes to whatever file is selected, so it must follow the read directly. It overwrites
        // the first byte of the zlib header.
        EXPECT_TRUE(on.applet().update_binary(0, 1, "\0")); // no zlib stream any more
        EXPECT_EQ(Bytes(), on.read(kP11Directory, file));
        // Every function that indented the log has to undo it, also on the failing read.
        EXPECT_EQ(0, log.GetIndent());
        return log.GetText();
    };
    EXPECT_THAT(logOfUsing("DATA07"), testing::AllOf(HasSubstr("File (data07) data :"), Not(HasSubstr(hex))));
    // The counterpart: the same content does appear for another name, which shows that the search
    // above could have found it.
    EXPECT_THAT(logOfUsing("cont07"), HasSubstr(hex));
}
