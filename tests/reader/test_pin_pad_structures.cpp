/// What a reader gets to know of a PIN entry, and what it may say of itself.
#include "tests/reader/pin_pad_doubles.h"

#include <PCSC/reader.h>
#include <gtest/gtest.h>
#include <map>

// The whole structure is compared as hex digits, numbers of several bytes with the low byte first.
// 1004 is the range of PIN lengths, 4 to 16, and 0904 the language 0x0409. At the end 02000000 is
// the length of the command, followed by its two bytes.
TEST(PinPadStructures, ArePreset)
{
    OneCommand command;
    EXPECT_EQ("2828820000"
              "1004"
              "0201"
              "090400"
              "000000"
              "020000000000",
              GetStructure("Any", PINPAD_OP_VERIFY, command));
    // Two insertion offsets (0000) come before the PIN lengths here, a confirmation byte (01)
    // after them, and there are three message indexes instead of one.
    EXPECT_EQ("2828820000"
              "0000"
              "1004"
              "010202"
              "0904000000"
              "000000"
              "020000000000",
              GetStructure("Any", PINPAD_OP_MODIFY_NEW, command));
    // Asking for the old PIN as well turns the confirmation byte from 01 into 03 and the number of
    // messages from 2 into 3.
    EXPECT_EQ("2828820000"
              "0000"
              "1004"
              "030203"
              "0904000000"
              "000000"
              "020000000000",
              GetStructure("Any", PINPAD_OP_MODIFY, command));
}

TEST(PinPadStructures, SpeakTheLanguageOfEachReader)
{
    constexpr unsigned long kNew = PINPAD_OP_MODIFY_NEW, kVerify = PINPAD_OP_VERIFY, kModify = PINPAD_OP_MODIFY,
                            kUnblock = PINPAD_OP_UNBLOCK, kPuk = PINPAD_OP_FLAG_PUK;
    // The rows differ in how a PUK is announced: OMNIKEY changes the language from 0904 to 090E
    // and keeps the messages, Draxell keeps the language and adds 3 to each index, so that 000102
    // becomes 030405.
    const struct
    {
        const char* reader;
        unsigned long operation;
        const char* expected; // longest PIN, language, messages
    } rows[] = {
        {"Any reader", kModify, "10 0904 000000"},
        {"HID OMNIKEY CARDMAN 3821 00 00", kNew, "10 0904 010200"},
        {"HID OMNIKEY CARDMAN 3821 00 00", kNew | kPuk, "10 090E 010200"},
        {"HID OMNIKEY CARDMAN 3821 00 00", kVerify | kPuk, "10 090E 00"},
        {"HID OMNIKEY CARDMAN 3821 00 00", kModify, "10 0904 000102"},
        {"HID OMNIKEY CARDMAN 3821 00 00", kUnblock, "10 0906 030102"},
        {"Gemalto Ezio Shield 00 00", kNew, "0F 0904 010200"},
        {"Gemalto Ezio Shield 00 00", kNew | kPuk, "0F 0904 212200"},
        {"Gemalto IDBridge CT7xx 00 00", kVerify, "0F 0904 00"},
        {"Gemalto IDBridge CT7xx 00 00", kVerify | kPuk, "0F 0904 03"},
        {"Gemalto IDBridge CT7xx 00 00", kModify | kPuk, "0F 0904 202122"},
        {"Gemalto IDBridge CT7xx 00 00", kUnblock | kPuk, "0F 0904 030102"},
        {"Dell Smart Card Reader Keyboard 00 00", kModify, "10 0904 000000"},
        {"Draxell 01 00", kNew | kPuk, "10 0904 040500"},
        {"Draxell 01 00", kVerify | kPuk, "10 0904 03"},
        {"Draxell 01 00", kModify, "10 0904 000102"},
        {"Draxell 01 00", kModify | kPuk, "10 0904 030405"},
        {"Draxell 01 00", kUnblock, "10 0904 030102"},
    };
    for (const auto& row : rows) {
        OneCommand command;
        const std::string all = GetStructure(row.reader, row.operation, command);
        // The mask drops the PUK flag, so that kVerify | kPuk is still cut up as a verification.
        const bool verify = (row.operation & 0xFFFF) == kVerify;
        // Positions count digits, not bytes. The other structure has 4 more digits of offsets
        // before the PIN lengths and 2 more for the confirmation, which moves the longest PIN from
        // 10 to 14 and the language from 18 to 24.
        const std::string some = verify ? all.substr(10, 2) + ' ' + all.substr(18, 4) + ' ' + all.substr(22, 2)
                                        : all.substr(14, 2) + ' ' + all.substr(24, 4) + ' ' + all.substr(28, 6);
        EXPECT_EQ(row.expected, some) << row.reader << std::hex << ' ' << row.operation;
    }

    OneCommand withoutPuk;
    withoutPuk.messages = 2;
    EXPECT_EQ("010200", GetStructure("Draxell", kUnblock, withoutPuk).substr(28, 6));
}

TEST(PinPadStructures, AreAsLongAsTheirCommand)
{
    OneCommand command;
    command.length = 4;
    // The structure must state what the command came to, 4 - 2 = 2 bytes, and not the 4 set as its
    // length.
    command.growth = -2;
    EXPECT_EQ("020000000000", GetStructure("Any", PINPAD_OP_UNBLOCK, command).substr(40));
    command.growth = 1;
    EXPECT_EQ("error 13", GetStructure("Any", PINPAD_OP_UNBLOCK, command));
    // The growth is still 1, yet the command's own error, 0x80100003 in decimal, now takes the
    // place of 13.
    command.error = 0x80100003;
    EXPECT_EQ("error 2148532227", GetStructure("Any", PINPAD_OP_UNBLOCK, command));
    command.length = 0;
    EXPECT_EQ("error 13", GetStructure("Any", PINPAD_OP_VERIFY, command));
    // The length is still 0, so 87 instead of 13 shows that the operation is checked before the
    // command.
    EXPECT_EQ("error 87", GetStructure("Any", 0x1005, command));
}

TEST(PinPadFeatures, DecideWhatTheReaderIsGoodFor)
{
    const struct
    {
        const char* what;
        // Each feature is a tag, the length 4 and a control code with the high byte first: 06 04
        // 42 33 00 06 is feature 6 with 0x42330006. Null stands for a reader that refuses the
        // request.
        const char* features;
        unsigned long error;
        bool isPinPad;
    } rows[] = {
        {"direct", kDirect, 0, true},
        {"start and finish", kStartFinish, 0, true},
        {"verifies only", "06 04 42 33 00 06", 0, false},
        {"unknown feature", "20 04 42 33 00 20", 0, false},
        {"none", "", 0, false},
        {"no such control", nullptr, 50, false},
        {"cut short", "06 04 42 33 00", 13, false},
        {"another length", "06 03 42 33 00 06", 13, false},
    };
    CCardConnection connection(CHANNEL_TYPE_PCSC, "Any", CHANNEL_PROTOCOL_T1, CBuffer());
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        FeatureChannel channel(row.features);
        CPinPad pad(&channel, &connection);
        EXPECT_EQ(row.error, pad.GetLastError());
        EXPECT_EQ(row.isPinPad, pad.IsPinPad(nullptr));
    }

    FeatureChannel channel(kDirect);
    uint32_t table[kPinPadFeatureCount];
    // Room for 3 is too little. The call fails but leaves the needed number in count, with which
    // the next call succeeds.
    unsigned long count = 3;
    EXPECT_EQ(234, CPinPad::getFeatures(&channel, &connection, table, &count));
    EXPECT_EQ(kPinPadFeatureCount, count);
    EXPECT_EQ(0, CPinPad::getFeatures(&channel, &connection, table, &count));
    // The tag of a feature is its index in the table.
    EXPECT_EQ(0x42330007, table[FEATURE_MODIFY_PIN_DIRECT]);
    EXPECT_EQ(87, CPinPad::getFeatures(&channel, nullptr, table, &count));
}

TEST(PinPadFeatures, LeadToAnEntryThatEnds)
{
    // Without a way to ask for keys the start and finish are of no use.
    KeypadChannel channel("01 04 42 00 00 01  02 04 42 00 00 02  06 04 42 00 00 06  07 04 42 00 00 07");
    CCardConnection connection(CHANNEL_TYPE_PCSC, "Any", CHANNEL_PROTOCOL_T1, CBuffer());
    CPinPad pad(&channel, &connection);
    OneCommand command;
    // Starting from OK proves that Final has written the NONE expected below.
    int outcome = PINPAD_RESULT_OK;
    ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY, &command) && pad.Do(nullptr) && pad.Final(&outcome, false));
    EXPECT_EQ(std::vector<unsigned long>{0x42000006}, channel.controls);
    EXPECT_EQ(1, channel.commands);
    EXPECT_EQ(PINPAD_RESULT_NONE, outcome);
    EXPECT_EQ(0x8010001F, pad.GetLastError());
}

TEST(PinPadFeatures, ReaderThatObeysAnAbortHasNoPin)
{
    // Feature 5 asks for the pressed key and 0B aborts the entry. The answer 1B is the escape
    // character.
    KeypadChannel channel("01 04 42 00 00 01  02 04 42 00 00 02  05 04 42 00 00 05  0B 04 42 00 00 0B",
                          {{0x42000005, "1B"}, {0x4200000B, "90 00"}});
    CCardConnection connection(CHANNEL_TYPE_PCSC, "Any", CHANNEL_PROTOCOL_T1, CBuffer());
    CPinPad pad(&channel, &connection);
    OneCommand command;
    int outcome = PINPAD_RESULT_OK;
    ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY, &command) && pad.Do(nullptr) && pad.Final(&outcome, false));
    // To a verification 90 00 would mean success. Here it answers the abort, so it must not turn
    // into OK.
    EXPECT_EQ(PINPAD_RESULT_CANCEL, outcome);
}
