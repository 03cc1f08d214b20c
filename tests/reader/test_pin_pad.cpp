/// PIN entry on simulated readers behind the real PC/SC service, in each way that readers offer.
#include "reader/pinpad.h"
#include "tests/reader/reader_test.h"

#include <PCSC/reader.h>
#include <fstream>
#include <future>

using testing::ElementsAre;

namespace {

// What the card gets: digits as they are, '.' for FF, '_' for any other byte.
constexpr char kVerify1234[] = "_____1234............";
// Five header bytes, the PIN in ASCII and twelve bytes of filler, which make a block of 16.
constexpr char kVerify5555[] = "_____5555............";
// Two blocks of 16 bytes follow the header, the old PIN in the first and the new one in the
// second.
constexpr char kChange[] = "_____1234............5555............";
// No old PIN is asked for, so the first block keeps its filler and the new PIN still starts at
// offset 16.
constexpr char kNewOnly[] = "_____................5555............";

// The modes in which a PIN can be entered. PinPadMode::None is left to NeedsAReaderWithAKeypad.
constexpr PinPadMode kModes[] = {PinPadMode::Direct, PinPadMode::StartFinish, PinPadMode::Escape};

/// Answers with the status words given, and keeps the commands that brought a PIN.
class PinCard : public EchoCard
{
public:
    // Each command with a PIN uses up one answer, so the list must be as long as the number of
    // such commands. An entry that never reaches the card needs none.
    void expect(std::vector<uint16_t> answers)
    {
        m_answers.assign(answers.begin(), answers.end());
        m_commands.clear();
    }
    std::vector<std::string> commands() const { return m_commands; }

protected:
    Bytes answer(const Bytes& command) override
    {
        // Fetches the rest of an answer after 61 02. It brings no PIN, so it is not recorded and
        // uses up no answer: the card returns "PI" and 90 00.
        if (command[1] == 0xC0)
            return {0x50, 0x49, 0x90, 0x00};
        std::string text;
        for (uint8_t byte : command)
            text += isdigit(byte) ? static_cast<char>(byte) : byte == 0xFF ? '.' : '_';
        m_commands.push_back(text);
        const uint16_t status = m_answers.front();
        m_answers.pop_front();
        // High byte first: 0x63C2 becomes 63 C2.
        return {static_cast<uint8_t>(status >> 8), static_cast<uint8_t>(status)};
    }

private:
    std::deque<uint16_t> m_answers;
    std::vector<std::string> m_commands;
};

/// Blocks of 16 bytes, PINs of 4 to 8 digits.
class Commands : public CPinPadDataHandler
{
public:
    // The size of the command that PinPadDataModify will copy: 21 bytes for a verification, 37 for
    // a change. Both take it from Command, so that they cannot disagree.
    unsigned long PinPadDataInit(unsigned long operation) override { return Command(operation).size(); }

    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long) override
    {
        const Bytes command = Command(operation);
        // The flags lie above the low 16 bits and have to be masked off, or a verification without
        // retry would be filled in as a change.
        if ((operation & 0xFFFF) == PINPAD_OP_VERIFY) {
            auto* verify = static_cast<PIN_VERIFY_STRUCTURE*>(structure);
            verify->bTimerOut = verify->bTimerOut2 = timeout;
            // The high byte is the minimum and the low byte the maximum number of digits: 4 to 8.
            verify->wPINMaxExtraDigit = 0x0408;
            std::copy(command.begin(), command.end(), verify->abData);
        } else {
            auto* modify = static_cast<PIN_MODIFY_STRUCTURE*>(structure);
            modify->bTimerOut = modify->bTimerOut2 = timeout;
            modify->wPINMaxExtraDigit = 0x0408;
            // The new PIN belongs in the second block, 16 bytes after the start of the data.
            modify->bInsertionOffsetNew = 16;
            std::copy(command.begin(), command.end(), modify->abData);
        }
        return 0;
    }

    void PinPadDataFinal(unsigned long, const void* data, unsigned long length) override
    {
        const auto* bytes = static_cast<const char*>(data);
        // "none" keeps a missing answer apart from an empty one.
        answer = data != nullptr ? std::string(bytes, length) : "none";
    }

    // In seconds, for the first key and for those after it. A test may shorten it before Init.
    uint8_t timeout = 10;
    std::string answer;

private:
    static Bytes Command(unsigned long operation)
    {
        const bool verify = (operation & 0xFFFF) == PINPAD_OP_VERIFY;
        // The block is all FF, and the reader puts the digits over it. What stays FF shows as dots
        // in the expected commands.
        return Bytes{0x00, 0x20, 0x00, 0x81, static_cast<uint8_t>(verify ? 16 : 32)} + Bytes(verify ? 16 : 32, 0xFF);
    }
};

class Progress : public CPinPadProcessHandler
{
public:
    void PinPadProcessEvent(unsigned long event, unsigned long value) override
    {
        // An event that is not in this table makes at() throw, so an unexpected one cannot pass
        // unnoticed.
        static const std::map<unsigned long, std::string> names = {{PINPAD_EVENT_START, "start"},
                                                                   {PINPAD_EVENT_END, "end"},
                                                                   {PINPAD_EVENT_STATUS, "status"},
                                                                   {PINPAD_EVENT_RETRIES, "tries"},
                                                                   {PINPAD_EVENT_KEY, "key"}};
        std::ostringstream line;
        // Values are written in hexadecimal, which makes a key of 0x2B "key 2b".
        line << names.at(event) << std::hex << ' ' << value;
        lines.push_back(line.str());
    }
    std::vector<std::string> lines;
};

// There is no SetUp: a test has to call Plug before anything else, since the channel is closed and
// the connection null until then.
class PinPadEntry : public testing::Test
{
protected:
    // May be called again with another mode. The old connection, card and reader go in this order
    // before the new reader comes, and the first call has no reader to unplug.
    void Plug(PinPadMode mode)
    {
        m_connection.reset();
        m_plug.remove();
        if (!m_reader.empty())
            m_service.unplug(m_name);
        m_name = mode == PinPadMode::Escape ? "Draxell" : "Test Reader";
        m_reader = m_service.plug(m_name, mode);
        m_service.insert(m_plug, m_name);
        // Opened once, when the first reader is there. Readers plugged in later have to be found
        // by the channel while it is open.
        if (!m_channel.IsOpen()) {
            m_events.RegisterChannel(&m_channel, false);
            ASSERT_TRUE(m_channel.Open(CHANNEL_SCOPE_USER));
        }
        m_connection = m_channel.Connect(m_reader.c_str(), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        ASSERT_NE(nullptr, m_connection);
    }

    // Goes through one whole entry: Init, Do, then Final, which supplies the outcome. The keys are
    // handed to the reader before Do, so they are ready when it starts to ask. With no keys the
    // caller has to provide them.
    int Enter(unsigned long operation, const std::string& keys)
    {
        CPinPad pad(&m_channel, m_connection.get());
        EXPECT_TRUE(pad.IsPinPad(nullptr));
        EXPECT_TRUE(pad.Init(operation, &m_commands)) << pad.GetLastError();
        // Cleared for each entry, so the lines tell of the latest one only.
        m_progress.lines.clear();
        if (!keys.empty())
            m_service.press(m_name, keys);
        EXPECT_TRUE(pad.Do(&m_progress)) << pad.GetLastError();
        int outcome = PINPAD_RESULT_NONE;
        EXPECT_TRUE(pad.Final(&outcome, false));
        return outcome;
    }

    PcscService m_service{{"Test Reader", "Draxell"}};
    std::string m_name, m_reader;
    PinCard m_card;
    CardPlug m_plug{m_card};
    CEventRecorder m_events;
    CChannelPCSC m_channel;
    std::unique_ptr<CCardConnection> m_connection;
    Commands m_commands;
    Progress m_progress;
};

} // namespace

TEST_F(PinPadEntry, EndsAsTheCardAndTheUserWant)
{
    const struct
    {
        const char* what;
        unsigned long operation;
        // E confirms, C clears everything, < takes back one digit, X cancels and T lets the time
        // run out. In "99C129<34E" the two nines are cleared and the third is taken back, which
        // leaves 1234.
        const char* keys;
        // With 63C2 two tries are left, so the pad asks again within the same Do and the second
        // answer is needed. Where the user cancels or the time runs out, the card is never asked
        // and the list is empty.
        std::vector<uint16_t> card; // its answers
        int outcome;
        std::vector<std::string> commands; // that the card got
    } rows[] = {
        {"right", PINPAD_OP_VERIFY, "1234E", {0x9000}, PINPAD_RESULT_OK, {kVerify1234}},
        {"corrected", PINPAD_OP_VERIFY, "99C129<34E", {0x9000}, PINPAD_RESULT_OK, {kVerify1234}},
        {"wrong, then right",
         PINPAD_OP_VERIFY,
         "5555E1234E",
         {0x63C2, 0x9000},
         PINPAD_RESULT_OK,
         {kVerify5555, kVerify1234}},
        {"wrong, no second try",
         PINPAD_OP_VERIFY | PINPAD_OP_FLAG_NO_RETRY,
         "5555E",
         {0x63C2},
         PINPAD_RESULT_WRONG_PIN,
         {kVerify5555}},
        {"wrong, one try left",
         PINPAD_OP_VERIFY | PINPAD_OP_FLAG_NO_RETRY | PINPAD_OP_FLAG_SIGNATURE_PIN,
         "5555E",
         {0x63C1},
         PINPAD_RESULT_WRONG_PIN_ONE_LEFT,
         {kVerify5555}},
        {"wrong for the last time", PINPAD_OP_VERIFY, "5555E", {0x63C0}, PINPAD_RESULT_LOCKED, {kVerify5555}},
        {"blocked", PINPAD_OP_VERIFY, "1234E", {0x6983}, PINPAD_RESULT_LOCKED, {kVerify1234}},
        {"cancelled", PINPAD_OP_VERIFY, "12X", {}, PINPAD_RESULT_CANCEL, {}},
        {"time is up", PINPAD_OP_VERIFY, "12T", {}, PINPAD_RESULT_TIMEOUT, {}},
        {"too short, then right", PINPAD_OP_VERIFY, "123E1234E", {0x9000}, PINPAD_RESULT_OK, {kVerify1234}},
        {"answer fetched", PINPAD_OP_VERIFY, "1234E", {0x6102}, PINPAD_RESULT_OK, {kVerify1234}},
        {"refused otherwise", PINPAD_OP_VERIFY, "1234E", {0x6985}, PINPAD_RESULT_NONE, {kVerify1234}},
        {"changed", PINPAD_OP_MODIFY, "1234E5555E5555E", {0x9000}, PINPAD_RESULT_OK, {kChange}},
        {"new ones differ, then changed",
         PINPAD_OP_MODIFY,
         "1234E5555E5556E1234E5555E5555E",
         {0x9000},
         PINPAD_RESULT_OK,
         {kChange}},
        {"new only", PINPAD_OP_MODIFY_NEW, "5555E5555E", {0x9000}, PINPAD_RESULT_OK, {kNewOnly}},
    };
    // All rows of a mode run on the same connection, so each also shows that the entry before it
    // has left the reader usable.
    for (PinPadMode mode : kModes) {
        Plug(mode);
        for (const auto& row : rows) {
            SCOPED_TRACE(std::string(nameOf(mode)) + ": " + row.what);
            m_card.expect(row.card);
            EXPECT_EQ(row.outcome, Enter(row.operation, row.keys));
            EXPECT_EQ(row.commands, m_card.commands());
        }
    }
}

TEST_F(PinPadEntry, TellsTheUsersKeysButNotWhich)
{
    Plug(PinPadMode::StartFinish);
    m_card.expect({0x63C2, 0x9000});
    Enter(PINPAD_OP_VERIFY, "59<555E1234E");
    // Every digit is told as 2b, whichever it was. The keys 5, 9, <, 5, 5, 5, E give two digits, 8
    // for the correction, three digits and d. The answer 63C2 then brings "tries 2" and "status 5"
    // before the second entry starts.
    EXPECT_THAT(m_progress.lines,
                ElementsAre("start 1", "key 2b", "key 2b", "key 8", "key 2b", "key 2b", "key 2b", "key d", "tries 2",
                            "status 5", "key 2b", "key 2b", "key 2b", "key 2b", "key d", "end 1"));
    // The last digit is one too many: the reader takes none beyond the eighth.
    Enter(PINPAD_OP_VERIFY, "123456789X");
    // Nine digits are pressed and eight are told. The entry ends with X, so the card needs no
    // answer for it.
    EXPECT_EQ(8, std::count(m_progress.lines.begin(), m_progress.lines.end(), "key 2b"));

    Enter(PINPAD_OP_MODIFY, "1E2E3X");
    // The part above the key's code tells which PIN is being entered: nothing for the old one,
    // 1000 for the new one and 2000 for its repetition. The cancel key in the third entry is thus
    // 2001b.
    EXPECT_THAT(m_progress.lines, ElementsAre("start 3", "key 2b", "key d", "key 1002b", "key 1000d", "key 2002b",
                                              "key 2001b", "status 2", "end 2"));
}

TEST_F(PinPadEntry, TakesKeysWhoseFileIsMadeBeforeTheirTextIsInIt)
{
    Plug(PinPadMode::Direct);
    m_card.expect({0x9000});
    const std::string socket = m_service.socketOf(m_name);
    // Creates the file next to the reader's socket, under the same name with the ending .keys, and
    // leaves it empty for now.
    std::ofstream keys(socket.substr(0, socket.rfind('.')) + ".keys");
    const auto user = std::async(std::launch::async, [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        // endl also flushes the stream; otherwise the text could stay in the buffer while the
        // reader waits for it.
        keys << "1234E" << std::endl;
    });
    // With empty keys Enter presses nothing itself, so the entry depends on the file made above.
    EXPECT_EQ(PINPAD_RESULT_OK, Enter(PINPAD_OP_VERIFY, ""));
}

TEST_F(PinPadEntry, HandsOverTheCardsAnswer)
{
    Plug(PinPadMode::Direct);
    m_card.expect({0x6102});
    Enter(PINPAD_OP_VERIFY, "1234E");
    // After 61 02 the two bytes 50 49 are fetched and handed over without the status words.
    EXPECT_EQ("PI", m_commands.answer);
    m_card.expect({0x9000});
    Enter(PINPAD_OP_VERIFY, "1234E");
    // A plain 90 00 comes without data, and the handler is told so by a null pointer.
    EXPECT_EQ("none", m_commands.answer);
}

TEST_F(PinPadEntry, StopsWhenAsked)
{
    Plug(PinPadMode::StartFinish);
    CPinPad pad(&m_channel, m_connection.get());
    EXPECT_TRUE(pad.HasCapability(PINPAD_CAP_CAN_ABORT));
    // Starts as OK to show that Final overwrites it even when it fails because nothing was begun.
    int outcome = PINPAD_RESULT_OK;
    EXPECT_FALSE(pad.Final(&outcome, false));
    EXPECT_EQ(PINPAD_RESULT_NONE, outcome);
    EXPECT_EQ(kErrorObjectNotFound, pad.GetLastError());

    ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY, &m_commands));
    // Do returns while the reader still waits for keys. None are pressed, so the entry stays
    // active for the checks below.
    ASSERT_TRUE(pad.Do(&m_progress));
    EXPECT_TRUE(pad.IsActive());
    // A second Init is refused and leaves the running entry as it is, which can still be cancelled
    // afterwards.
    EXPECT_FALSE(pad.Init(PINPAD_OP_VERIFY, &m_commands));
    EXPECT_EQ(kErrorObjectAlreadyExists, pad.GetLastError());
    pad.Cancel();
    // Cancelling only asks the entry to stop; its outcome is still collected by Final, after which
    // the pad is free.
    EXPECT_TRUE(pad.Final(&outcome, false));
    EXPECT_EQ(PINPAD_RESULT_CANCEL, outcome);
    EXPECT_FALSE(pad.IsActive());
}

TEST_F(PinPadEntry, EndsWhenTheCardGoes)
{
    for (PinPadMode mode : {PinPadMode::Direct, PinPadMode::StartFinish}) {
        Plug(mode);
        // Limits the wait to a second in case the reader notices nothing until its own time is up.
        m_commands.timeout = 1;
        // Lives for one round only, so it is gone before Plug drops the connection it points to.
        CPinPad pad(&m_channel, m_connection.get());
        ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY, &m_commands));
        ASSERT_TRUE(pad.Do(nullptr));
        m_plug.remove();
        int outcome = PINPAD_RESULT_OK;
        // Final succeeds because the entry has ended, even though not well. Which outcome it gives
        // is left open, as long as it is not OK.
        EXPECT_TRUE(pad.Final(&outcome, false));
        EXPECT_NE(PINPAD_RESULT_OK, outcome);
    }
}

TEST_F(PinPadEntry, NeedsAReaderWithAKeypad)
{
    Plug(PinPadMode::None);
    EXPECT_FALSE(CPinPad::CheckPinPad(&m_channel, m_connection.get(), nullptr));
    EXPECT_FALSE(CPinPad::CheckPinPad(&m_channel, nullptr, nullptr));
    CPinPad pad(&m_channel, m_connection.get());
    EXPECT_FALSE(pad.Init(PINPAD_OP_VERIFY, &m_commands));
    EXPECT_EQ(kErrorNotSupported, pad.GetLastError());
    EXPECT_FALSE(pad.Do(nullptr));

    struct : CPinPadConfig
    {
        // Notes the name it is asked about, then refuses: the comma makes false the value
        // returned.
        bool IsSpeEnabled(const char* readerName) override { return asked = readerName, false; }
        std::string asked;
    } refuses;
    Plug(PinPadMode::Direct);
    // The same reader is accepted without a configuration, so the refusal on the next line comes
    // from the configuration alone.
    EXPECT_TRUE(CPinPad::CheckPinPad(&m_channel, m_connection.get(), nullptr));
    EXPECT_FALSE(CPinPad::CheckPinPad(&m_channel, m_connection.get(), &refuses));
    EXPECT_EQ(m_reader, refuses.asked);
}
