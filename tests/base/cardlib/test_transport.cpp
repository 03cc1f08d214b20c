#include "base/cardlib/transport/applet_command.h"
#include "base/cardlib/transport/known_answers.h"
#include "base/cardlib/transport/secure_exchange.h"
#include "base/cardlib/transport/size_code.h"
#include "tests/base/cardlib/test_cards.h"

namespace {

void PutCommand(BKMD_TRANSPORT& transport, const Bytes& command)
{
    std::copy(command.begin(), command.end(), transport.command);
    transport.commandLength = command.size();
}

std::string GetResponse(const BKMD_TRANSPORT& transport)
{
    return ToHexText(transport.response, transport.responseLength);
}

} // namespace

TEST(Transport, FollowsWhatTheStatusWordAsksFor)
{
    const std::string command = "B0A40000021122";
    const std::string full = Repeat("5A", 512) + "9000";
    const struct
    {
        const char* what;
        BKMD_PROTOCOL protocol;
        Lines answers;
        BKMD_RESULT result;
        std::string response;
        Lines further; // commands
    } rows[] = {
        {"more data", BK_MD_PROTOCOL_T0, {"AABB 6102", "CCDD 9000"}, 0, "AABBCCDD9000", {"00C0000002"}},
        {"more data twice", BK_MD_PROTOCOL_T0, {"AA 6101", "BB 6105"}, 0, "AABB6105", {"00C0000001"}},
        {"more data under T=1", BK_MD_PROTOCOL_T1, {"AA 6110"}, 0, "AA6110", {}},
        {"wrong Le", BK_MD_PROTOCOL_T0, {"6C08", "EE 9000"}, 0, "EE9000", {"B0A4000008"}},
        {"wrong Le twice", BK_MD_PROTOCOL_T1, {"6C08", "6C09"}, 0, "6C09", {"B0A4000008"}},
        {"wrong Le of the GET RESPONSE", BK_MD_PROTOCOL_T0, {"AA 6102", "6C01"}, 0, "AA6C01", {"00C0000002"}},
        {"as long as the room", BK_MD_PROTOCOL_T0, {full}, 0, full, {}},
        {"longer than the room", BK_MD_PROTOCOL_T0, {Repeat("90", 600)}, SCARD_E_UNEXPECTED, "", {}},
        {"one byte", BK_MD_PROTOCOL_T0, {"90"}, SCARD_E_UNEXPECTED, "", {}},
        {"one byte more", BK_MD_PROTOCOL_T0, {"AA90 6101", "00"}, SCARD_E_UNEXPECTED, "", {"00C0000001"}},
        {"too much more", BK_MD_PROTOCOL_T0, {"AA 6100", full}, SCARD_E_UNEXPECTED, "", {"00C0000000"}},
        {"one byte after the resending", BK_MD_PROTOCOL_T0, {"6C01", "90"}, SCARD_E_UNEXPECTED, "", {"B0A4000001"}},
        {"the reader fails", BK_MD_PROTOCOL_T0, {"AA 6101"}, kReaderFailure, "", {"00C0000001"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CScriptedCard card(row.answers);
        card.transport.protocol = row.protocol;
        card.transport.sw1 = 0x12;
        card.transport.sw2 = 0x34;
        PutCommand(card.transport, Hex(command));
        EXPECT_EQ(row.result, BKMD_Transport_Exchange(card.transport));

        Lines sent = row.further;
        sent.insert(sent.begin(), command);
        EXPECT_EQ(sent, card.TakeSent());
        EXPECT_EQ(row.response, GetResponse(card.transport));
        EXPECT_EQ(row.result == 0 ? row.response.substr(row.response.size() - 4) : "1234",
                  Text({card.transport.sw1, card.transport.sw2}));
        EXPECT_EQ(0xA4, card.transport.command[1]);
    }
}

TEST(Transport, SendsAQuestionOnceMoreWhoseAnswerGetsLost)
{
    const std::string who = "B010060000", nobody = "00010000 9000";
    const std::string select = "00A404000AA0000000288010300101", read = "B0A4000001AA";
    const struct
    {
        const char* what;
        std::string command;
        Lines answers; // an empty one gets lost
        Lines sent;
        bool fails;
    } rows[] = {
        {"a file", read, {"", nobody, "AA 9000"}, {read, who, read}, false},
        {"its second part", read, {"AA 6101", "", nobody, "AA 9000"}, {read, "00C0000001", who, read}, false},
        {"its right length", read, {"6C01", "", nobody, "AA 9000"}, {read, "B0A4000001", who, read}, false},
        {"twice", read, {"", nobody, ""}, {read, who, read}, true},
        {"of a card that was reset", read, {"", "6D00"}, {read, who}, true},
        {"information", "B010010000", {"", nobody, "9000"}, {"B010010000", who, "B010010000"}, false},
        {"a key", "B0740001", {"", nobody, "9000"}, {"B0740001", who, "B0740001"}, false},
        {"the applet", select, {"", "9000"}, {select, select}, false},
        {"a PIN", "B02000000131", {""}, {"B02000000131"}, true},
        {"a signature", "B47800000131", {""}, {"B47800000131"}, true},
        {"a question with a MAC", "B4A400000131", {""}, {"B4A400000131"}, true},
        {"a rest alone", "00C0000001", {""}, {"00C0000001"}, true},
        {"a change", "B0A200000131", {""}, {"B0A200000131"}, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CScriptedCard card(row.answers);
        card.failure = SCARD_E_NOT_TRANSACTED;
        PutCommand(card.transport, Hex(row.command));
        EXPECT_EQ(row.fails ? SCARD_E_NOT_TRANSACTED : 0, BKMD_Transport_Exchange(card.transport));
        EXPECT_EQ(row.sent, card.TakeSent());
    }
}

TEST(Transport, AsksACardOnlyOnceThatStaysSilent)
{
    const std::string read = "B0A4000001AA", who = "B010060000", nobody = "00010000 9000";
    CScriptedCard card({"", "", "", "AA 9000", "", nobody, "AA 9000"}); // an empty one gets lost
    card.failure = SCARD_E_NOT_TRANSACTED;
    for (const bool works : {false, false, true, true}) {
        PutCommand(card.transport, Hex(read));
        EXPECT_EQ(works, BKMD_Transport_Exchange(card.transport) == 0);
    }
    EXPECT_EQ((Lines{read, who, read, read, read, who, read}), card.TakeSent());
}

TEST(Transport, RefusesASuccessWithoutAnyByte)
{
    CCardContext card;
    ASSERT_EQ(kOk, BKMD_CardInitStruct(card, 0, [](BKMD_CARD_HANDLE, const uint8_t*, size_t, uint8_t*, size_t* length) {
                  *length = 0;
                  return kOk;
              }));
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_CheckAppletSelection(card));
}

TEST(Transport, LeavesTheMoreDataOfAGetResponseToItsCaller)
{
    CScriptedCard card({"AA 6105"});
    EXPECT_EQ(kOk, cardlib::SendGetResponse(card, 1));
    EXPECT_EQ(Lines{"00C0000001"}, card.TakeSent());
}

TEST(Transport, AppendsLeUnderT1Only)
{
    const struct
    {
        BKMD_PROTOCOL protocol;
        size_t length;
        size_t sentLength; // 0: refused
    } rows[] = {
        {BK_MD_PROTOCOL_T0, 4, 4},    {BK_MD_PROTOCOL_T0, 260, 260}, {BK_MD_PROTOCOL_T1, 4, 5},
        {BK_MD_PROTOCOL_T1, 5, 5},    {BK_MD_PROTOCOL_T1, 260, 261}, {BK_MD_PROTOCOL_T1, 261, 0},
        {BK_MD_PROTOCOL_UNSET, 5, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.length);
        CScriptedCard card({"9000"});
        card.transport.protocol = row.protocol;
        Bytes command(row.length, 0x77);
        PutCommand(card.transport, command);
        EXPECT_EQ(row.sentLength != 0 ? 0 : SCARD_E_INVALID_VALUE, BKMD_Transport_ExchangeLe(card.transport));
        command.resize(row.sentLength);
        EXPECT_EQ(row.sentLength != 0 ? Lines{Text(command)} : Lines{}, card.TakeSent());
    }
}

TEST(SecureExchange, AppendsToChainedOutputOrSaysThatItDoesNotFit)
{
    CScriptedCard card({"CCDD 9000", "CCDD 9000"});
    uint8_t output[6] = {0xAA, 0xBB};
    size_t length = 2;
    PutCommand(card.transport, Hex("00C0000002"));
    EXPECT_EQ(SCARD_E_INSUFFICIENT_BUFFER, BKMD_SendCommand(card, true, false, true, true, output, &length, 5, false));
    EXPECT_EQ(2u, length);
    EXPECT_EQ(kOk, BKMD_SendCommand(card, true, false, true, true, output, &length, 6, false));
    EXPECT_EQ("AABBCCDD9000", ToHexText(output, length));
}

TEST(StatusTables, EachFamilyOfCommandsHasItsOwnMeanings)
{
    constexpr BKMD_RESULT x = SCARD_E_UNEXPECTED, denied = SCARD_W_SECURITY_VIOLATION;
    constexpr int untouched = 99;
    const struct
    {
        const char* status;
        BKMD_RESULT file, key, pin, secured;
        int tries;
    } rows[] = {
        {"9000", 0, 0, 0, 0, untouched},
        {"6201", 80, x, SCARD_W_CHV_BLOCKED, x, 0},
        {"6202", 145, x, SCARD_W_CHV_BLOCKED, x, 0},
        {"6283", x, x, SCARD_W_CHV_BLOCKED, x, 0},
        {"6302", x, x, SCARD_W_WRONG_CHV, x, 2},
        {"63C1", x, x, SCARD_W_WRONG_CHV, x, 0xC1},
        {"63FF", x, x, SCARD_W_WRONG_CHV, x, -1},
        {"6700", x, x, SCARD_W_WRONG_CHV, x, -2},
        {"6985", denied, denied, SCARD_W_WRONG_CHV, denied, untouched},
        {"6A80", x, SCARD_E_NO_KEY_CONTAINER, x, x, untouched},
        {"6A82", SCARD_E_DIR_NOT_FOUND, SCARD_E_NO_KEY_CONTAINER, x, x, untouched},
        {"6A83", SCARD_E_FILE_NOT_FOUND, SCARD_E_NO_FILE, x, x, untouched},
        {"6A84", SCARD_E_WRITE_TOO_MANY, x, x, x, untouched},
        {"6B00", x, x, SCARD_E_INVALID_PARAMETER, x, untouched},
        {"9001", x, x, x, x, untouched},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.status);
        CScriptedCard card({row.status});
        ASSERT_EQ(kOk, cardlib::SendGetResponse(card, 0));
        int tries = untouched;
        EXPECT_EQ(row.file, BKMD_CheckFileStatus(card, kNoData));
        EXPECT_EQ(row.file, BKMD_CheckReadStatus(card, kNoData));
        EXPECT_EQ(row.key, BKMD_CheckKeyStatus(card, kAnyLength));
        EXPECT_EQ(row.pin, BKMD_CheckPinStatus(card, &tries));
        EXPECT_EQ(row.secured, BKMD_CheckSecureStatus(card));
        EXPECT_EQ(row.tries, tries);
        EXPECT_EQ(row.file == 0 ? 0 : x, BKMD_Transport_CheckStatus(card.transport, kAnyLength));
        EXPECT_EQ(row.pin == SCARD_E_INVALID_PARAMETER, BKMD_IsWrongParametersStatus(card));
    }
}

TEST(SizeCode, CountsInUnitsOf32767)
{
    const std::pair<uint64_t, const char*> rows[] = {{0, "000000"},     {300, "012C00"},   {32766, "7FFE00"},
                                                     {32767, "000001"}, {65536, "000202"}, {4161409, "00007F"}};
    Bytes code(3);
    for (const auto& [size, text] : rows) {
        EXPECT_EQ(kOk, BKMD_EncodeSize(code.data(), size));
        EXPECT_EQ(text, Text(code));
        EXPECT_EQ(size, BKMD_DecodeSize(code.data()));
    }
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_EncodeSize(code.data(), 4161410));
}

TEST(CardBuffer, KeepsItsBytesWithoutMemoryAndLeavesNoCopy)
{
    CScriptedCard card;
    CCardBuffer buffer;
    ASSERT_EQ(kOk, buffer.Append(card, "secret", 6));
    CTestMemory::allocationsLeft = 0;
    EXPECT_EQ(SCARD_E_NO_MEMORY, buffer.Resize(card, 8));
    CTestMemory::allocationsLeft = 1;
    EXPECT_EQ(kOk, buffer.Resize(card, 8));
    EXPECT_EQ(bytesOf("secret") + Bytes(2), ToBytes(buffer));
    buffer.Truncate(1);
    buffer = {};
    EXPECT_EQ(Bytes(6 + 8), CTestMemory::freed);
}

namespace {

CBuffer ReadFile(const char* name) { return CBuffer(("B0A4000010" + Name("mscp") + Name(name)).c_str()); }

} // namespace

TEST(KnownAnswers, EndWithTheFirstCommandThatMayChangeTheCard)
{
    const CBuffer readKey("B0740001"), createFile("B0A00101"), answer("AA9000");
    CBuffer known;
    CKnownAnswers answers;
    answers.Begin(1, 1);
    EXPECT_FALSE(answers.Find(1, readKey, known));
    answers.Learn(1, readKey, answer);
    EXPECT_TRUE(answers.Find(1, readKey, known));
    EXPECT_FALSE(answers.Find(1, createFile, known));
    EXPECT_FALSE(answers.Find(1, readKey, known));
}

TEST(KnownAnswers, TellFilesApartWhenTheCardWantsAnotherLength)
{
    const CBuffer again("B0A4000002"), wrongLength("6C02");
    CKnownAnswers answers;
    CBuffer known;
    answers.Begin(1, 1);
    for (const bool isKnown : {false, true})
        for (const auto& [file, content] : {std::pair("kxc00", "AAAA9000"), {"kxc01", "BBBB9000"}}) {
            const CBuffer answer(content);
            EXPECT_EQ(isKnown, answers.Find(1, ReadFile(file), known));
            if (!isKnown)
                answers.Learn(1, ReadFile(file), wrongLength);
            EXPECT_EQ(isKnown, answers.Find(1, again, known));
            if (!isKnown)
                answers.Learn(1, again, answer);
            else
                EXPECT_EQ(ToHexText(answer.GetData(), 4), ToHexText(known.GetData(), known.GetLength()));
        }
}

TEST(KnownAnswers, HaveNoPartOfAFileDuringWhichTheCardWasReset)
{
    const CBuffer file = ReadFile("kxc00"), getResponse("00C0000002"), answer("AAAA9000");
    for (const bool isResetAtOnce : {false, true}) {
        CKnownAnswers answers;
        CBuffer known;
        answers.Begin(1, 1);
        EXPECT_FALSE(answers.Find(1, file, known));
        answers.Learn(isResetAtOnce ? 2 : 1, file, answer);
        EXPECT_FALSE(answers.Find(isResetAtOnce ? 2 : 1, getResponse, known));
        answers.Learn(2, getResponse, answer);
        answers.Begin(3, 1);
        EXPECT_FALSE(answers.Find(3, file, known));
    }
}

TEST(KnownAnswers, LeaveOutWhatFollowsACommandWithoutItsRightLength)
{
    const CBuffer file = ReadFile("kxc00"), again("B0A4000002"), wrongLength("6C02");
    const CBuffer askWhoIsAuthenticated("B0100600"), nobody("000100009000");
    CKnownAnswers answers;
    CBuffer known;
    answers.Begin(1, 1);
    for (int i = 0; i < 2; ++i) {
        for (const CBuffer* command : {&file, &again})
            if (!answers.Find(1, *command, known))
                answers.Learn(1, *command, wrongLength);
        EXPECT_FALSE(answers.Find(1, askWhoIsAuthenticated, known));
        answers.Learn(1, askWhoIsAuthenticated, nobody);
    }
}

TEST(KnownAnswers, TellACommandFromItsRepetitionWithTheSameLength)
{
    const CBuffer readModulus("B074003100"), wrongLength("6C00"), answer("AA9000");
    CKnownAnswers answers;
    CBuffer known;
    answers.Begin(1, 1);
    for (const CBuffer* given : {&wrongLength, &answer}) {
        EXPECT_FALSE(answers.Find(1, readModulus, known));
        answers.Learn(1, readModulus, *given);
    }
}
