/// The PIN pads that the older generation knows, and how it reads the card's answer to an entry.
#include "tests/reader/pin_pad_doubles.h"

#include <gtest/gtest.h>
#include <winscard.h>

namespace {

/// "offset=value" for each byte that differs from the structure for an unknown reader.
std::string GetChanges(const char* reader, unsigned long operation, OneCommand& command)
{
    // "Another" matches no known reader. Both structures come from the same command, so only the
    // reader's name can make them differ.
    const std::string usual = GetStructure("Another", operation, command);
    const std::string own = GetStructure(reader, operation, command);
    std::string changes;
    // The structures are hex text with two characters for a byte, so "10=0E" means that byte 10 is
    // 0x0E: offsets are decimal, values hexadecimal. Both texts must have the same length.
    for (size_t i = 0; i < usual.size(); i += 2)
        if (usual.substr(i, 2) != own.substr(i, 2))
            changes += " " + std::to_string(i / 2) + "=" + own.substr(i, 2);
    // Each entry was added with a space before it, and the first one goes. On an empty string
    // substr(1) would throw.
    return changes.empty() ? changes : changes.substr(1);
}

// Keeps the last number of tries that the pad reports while it works.
struct TriesRecorder final : CPinPadProcessHandler
{
    void PinPadProcessEvent(unsigned long event, unsigned long value) override
    {
        if (event == PINPAD_EVENT_RETRIES)
            tries = static_cast<int>(value);
    }
    // Stays -1 when no such event comes, which differs from a report of 0 tries.
    int tries = -1;
};

} // namespace

TEST(OlderPinPads, GetTheirOwnPromptsAndLimits)
{
    constexpr unsigned long kPuk = PINPAD_OP_FLAG_PUK;
    // Some readers choose other prompts for it: a change on the APG8201-B2 goes from 20, 21, 22 to
    // 23, 24, 25, while a check on the CardMan 3821 stays as usual.
    constexpr unsigned long kOtherFlag = 0x40000000;
    const struct
    {
        // The first row has a known name in lower case inside a longer one, and it must still be
        // recognised.
        const char* reader;
        unsigned long operation;
        const char* changes;
        // Put into the command before both structures are built. It can decide the prompts:
        // unblocking by PUK on the APG8201-B2 changes bytes 14 and 15 with 2 messages, but not
        // with 0.
        uint8_t messages = 0;
        uint16_t limits = 0x0414;
    } rows[] = {
        {"x cardman 3821 00", PINPAD_OP_MODIFY_NEW, "14=01 15=02"},
        {"CardMan 3821", PINPAD_OP_VERIFY | kPuk, "10=0E"},
        {"CardMan 3821", PINPAD_OP_VERIFY | kOtherFlag, ""},
        {"CardMan 3821", PINPAD_OP_MODIFY | kPuk, "13=0E 15=01 16=02"},
        {"CardMan 3821", PINPAD_OP_UNBLOCK, "13=06 14=03 15=01 16=02", 2},
        {"Ezio Shield", PINPAD_OP_MODIFY_NEW | kOtherFlag, "7=0F 14=21 15=22"},
        {"Ezio Shield", PINPAD_OP_VERIFY | kPuk, "11=03", 0, 0x040C},
        {"IDBridge CT7xx", PINPAD_OP_VERIFY, "5=0F"},
        {"IDBridge CT7xx", PINPAD_OP_MODIFY | kPuk, "7=0F 14=20 15=21 16=22"},
        {"IDBridge CT7xx", PINPAD_OP_UNBLOCK | kPuk, "7=0F 14=03 15=01 16=02", 2},
        {"Dell Smart Card Reader Keyboard", PINPAD_OP_MODIFY, ""},
        {"APG8201-B2", PINPAD_OP_MODIFY_NEW | kPuk, "7=0F 10=06 14=24 15=25"},
        {"APG8201-B2", PINPAD_OP_VERIFY, "5=0F 7=06 11=20", 0, 0x0408},
        {"APG8201-B2", PINPAD_OP_MODIFY, "7=0F 10=06 14=20 15=21 16=22"},
        {"APG8201-B2", PINPAD_OP_MODIFY | kOtherFlag, "7=0F 10=06 14=23 15=24 16=25"},
        {"APG8201-B2", PINPAD_OP_UNBLOCK, "7=0F 10=06 14=23 15=21 16=22"},
        {"APG8201-B2", PINPAD_OP_UNBLOCK | kPuk, "7=0F 10=06"},
        {"APG8201-B2", PINPAD_OP_UNBLOCK | kPuk, "7=0F 10=06 14=24 15=25", 2},
        {"APG8201-B2", PINPAD_OP_UNBLOCK, "7=0F 10=06 14=21 15=22", 2},
        {"APG8201-B2", PINPAD_OP_UNBLOCK | kOtherFlag, "7=0F 10=06", 2},
        {"Draxell", PINPAD_OP_MODIFY_NEW | kPuk, "14=04 15=05"},
        {"Draxell", PINPAD_OP_VERIFY | kPuk, "11=03"},
        {"Draxell", PINPAD_OP_MODIFY | kPuk, "14=03 15=04 16=05"},
        {"Draxell", PINPAD_OP_UNBLOCK | kPuk, "14=03 15=01 16=02", 2},
    };
    for (const auto& row : rows) {
        OneCommand command;
        command.messages = row.messages;
        command.limits = row.limits;
        EXPECT_EQ(row.changes, GetChanges(row.reader, row.operation, command)) << "row " << &row - rows;
    }
}

// A card that counts in the low half byte would mean no tries by 63 C0. Here it is 0xC0, that is
// 192 tries, and the PIN is wrong but not locked. Only 63 00 means locked.
TEST(OlderPinPads, TakeTheWholeSecondByteForTheTries)
{
    const struct
    {
        const char* answer;
        int outcome;
        int tries;
        // Set when the status can't be read as a verdict. 69 83 gives no outcome and no event, yet
        // Final still succeeds.
        long error = 0;
    } rows[] = {
        {"63 00", PINPAD_RESULT_LOCKED, 0},
        {"63 01", PINPAD_RESULT_WRONG_PIN_ONE_LEFT, 1},
        {"63 C0", PINPAD_RESULT_WRONG_PIN, 0xC0},
        {"69 83", PINPAD_RESULT_NONE, -1, SCARD_E_UNEXPECTED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.answer);
        // Only the control code of the first feature has an answer. The second one is there to
        // show that an unknown feature in the list does no harm.
        KeypadChannel channel("06 04 42 33 00 06  C8 04 42 33 00 C8",
                              {{0x42330006, row.answer}}); // no feature has number 200
        CCardConnection connection(CHANNEL_TYPE_PCSC, "Another", CHANNEL_PROTOCOL_T0, CBuffer());
        CPinPad pad(&channel, &connection);
        OneCommand command;
        TriesRecorder recorder;
        // Init comes before Do, and Final reads the outcome of what Do has sent. The && keeps Do
        // from running on a pad that isn't ready.
        ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY | PINPAD_OP_FLAG_NO_RETRY, &command) && pad.Do(&recorder));
        int outcome = 0;
        EXPECT_TRUE(pad.Final(&outcome, false));
        EXPECT_EQ(row.outcome, outcome);
        EXPECT_EQ(row.tries, recorder.tries);
        EXPECT_EQ(row.error, static_cast<long>(pad.GetLastError()));
    }
}
