/// How APDUs travel: with command chaining, GET RESPONSE and either protocol, and what their status words mean.
#include "tests/ias/connected_applet.h"

#include <gtest/gtest.h>

namespace {

using Texts = std::vector<std::string>;

constexpr char kData[221] = {};

struct Recorder final : c_ias_apdu_logger
{
    void record(const CBuffer& command, const CBuffer& answer) override
    {
        text += ToHexText(command.GetData(), command.GetLength()) + " " +
                ToHexText(answer.GetData(), answer.GetLength()) + "\n";
    }
    std::string text;
};

} // namespace

TEST(AppletTransport, StatusWordsBecomeErrors)
{
    const struct
    {
        uint16_t status;
        unsigned long error;
    } rows[] = {
        {0x9000, 0},          {0x6282, 0x8010006D}, {0x6283, 114},        {0x6300, 0x8010006B}, {0x63C2, 0x8010006B},
        {0x63FF, 0x8010006B}, {0x6400, 1626},       {0x6700, 0x80090004}, {0x6881, 0x80090029}, {0x6883, 0x8010001F},
        {0x6884, 0x8009000A}, {0x6982, 0x8010006A}, {0x6983, 0x8010006C}, {0x6984, 0x80090005}, {0x6985, 0x80090010},
        {0x6986, 22},         {0x6A80, 0x80090005}, {0x6A81, 120},        {0x6A82, 0x80100024}, {0x6A84, 0x80100028},
        {0x6A86, 0x80100004}, {0x6A88, 0x80090011}, {0x6B00, 0x80100004}, {0x6D00, 0x80090029}, {0x6E00, 1630},
        {0x6F00, 0x8010001F}, {0x6401, 0x8010001F},
    };
    const auto card = std::make_shared<ScriptedCard>();
    ConnectedApplet on(card);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.status);
        card->fault(CardFault::Status, 1, kAnyIns, row.status);
        EXPECT_EQ(row.error == 0, on.applet.pin_unverify(0x81));
        EXPECT_EQ(row.error, on.applet.get_last_error());
        EXPECT_EQ(row.status, on.applet.get_last_sw());
    }
    card->fault(CardFault::Lost, 1);
    EXPECT_FALSE(on.applet.pin_unverify(0x81));
    EXPECT_EQ(0x80100013, on.applet.get_last_error());
    EXPECT_EQ(0, on.applet.get_last_sw());
}

TEST(AppletTransport, FramesAndAnswersInParts)
{
    const std::string full(440, '0');
    const struct
    {
        const char* what;
        bool t0;
        s_ias_command command;
        Texts answers;
        Texts frames;
        const char* received;
        unsigned long error;
    } rows[] = {
        {"nothing to say", false, {0, 0x20, 0xFF, 0x81}, {}, {"0020FF81"}, "", 0},
        {"T=1 names the length that is wanted",
         false,
         {0, 0xCB, 0, 0xFF, {"A", 1}, kLeAll},
         {"AB9000"},
         {"00CB00FF014100"},
         "AB",
         0},
        {"T=0 can't, and asks for the answer",
         true,
         {0, 0xCB, 0, 0xFF, {"A", 1}, kLeAll},
         {"6102", "ABCD9000"},
         {"00CB00FF0141", "00C0000002"},
         "ABCD",
         0},
        {"without data it can", true, {0, 0x84, 0, 0, {}, 8}, {}, {"0084000008"}, "", 0},
        {"a question for the status word, T=1", false, {0, 0x20, 0, 0x81, {}, kLeOfStatus}, {}, {"0020008100"}, "", 0},
        {"and T=0", true, {0, 0x20, 0, 0x81, {}, kLeOfStatus}, {}, {"00200081"}, "", 0},
        {"a long answer",
         false,
         {0, 0xB0, 0, 0, {}, kLeAll},
         {"AA6100", "BB6101", "CC6282"},
         {"00B0000000", "00C0000000", "00C0000001"},
         "AABBCC",
         kScardEof},
        {"a promise that is never kept",
         false,
         {0, 0xB0, 0, 0, {}, kLeAll},
         {"AA6101", "6101", "6101", "6101"},
         {"00B0000000", "00C0000001"},
         "",
         kScardCommError},
        {"another length",
         false,
         {0, 0xCA, 0, 0, {}, kLeAll},
         {"6C02", "AABB9000"},
         {"00CA000000", "00CA000002"},
         "AABB",
         0},
        {"which is tried once",
         false,
         {0, 0xCA, 0, 0, {}, kLeAll},
         {"6C02", "6C02"},
         {"00CA000000", "00CA000002"},
         "",
         kScardUnexpected},
        {"just one link", false, {0, 0xDB, 0, 0xFF, {kData, 220}}, {}, {"00DB00FFDC" + full}, "", 0},
        {"two links",
         false,
         {0, 0xDB, 0, 0xFF, {kData, 221}, kLeAll},
         {"9000", "AA9000"},
         {"10DB00FFDC" + full, "00DB00FF010000"},
         "AA",
         0},
        {"the first is refused",
         false,
         {0, 0xDB, 0, 0xFF, {kData, 221}, kLeAll},
         {"6883"},
         {"10DB00FFDC" + full},
         "",
         kScardUnexpected},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const auto card = std::make_shared<ScriptedCard>(row.t0);
        card->answers = row.answers;
        ConnectedApplet on(card);
        CBuffer answer;
        EXPECT_EQ(row.error == 0, on.applet.send("test", row.command, &answer));
        EXPECT_EQ(row.error, on.applet.get_last_error());
        EXPECT_EQ(row.frames, card->commands);
        EXPECT_EQ(row.received, ToHexText(answer.GetData(), answer.GetLength()));
    }
}

TEST(AppletTransport, AQuestionWhoseAnswerGetsLostIsSentOnceMore)
{
    const s_ias_command getSelection{0, 0xCA, 0xDF, 0x38, {}, kLeAll};
    const std::string asked = "00CADF3800", selection = "DF380101", afterReset = "DF380201";
    const std::string lost, ok = "9000", unknown = "6D00"; // no bytes are a lost answer
    const uint8_t applet[10] = {0xA0}, directory[] = {0x10, 0x00}, master[] = {0x3F, 0x00};
    const struct
    {
        const char* what;
        s_ias_command command;
        Texts answers;
        Texts frames;
        bool fails;
    } rows[] = {
        {"a file", {0, 0xB0, 0, 0, {}, 1}, {lost, selection + ok}, {"00B0000001", asked, "00B0000001"}, false},
        {"twice", {0, 0xB0, 0, 0, {}, 1}, {lost, selection + ok, lost}, {"00B0000001", asked, "00B0000001"}, true},
        {"after a reset", {0, 0xB0, 0, 0, {}, 1}, {lost, afterReset + ok}, {"00B0000001", asked}, true},
        {"another applet", {0, 0xB0, 0, 0, {}, 1}, {lost, unknown}, {"00B0000001", asked}, true},
        {"the second part of an answer",
         {0, 0xCA, 1, 0, {}, kLeAll},
         {"AA6101", lost, selection + ok},
         {"00CA010000", "00C0000001", asked, "00CA010000"},
         false},
        {"a PIN's state", {0, 0x20, 0, 0x81}, {lost, selection + ok}, {"00200081", asked, "00200081"}, false},
        {"a challenge", {0, 0x84, 0, 0, {}, 8}, {lost, selection + ok}, {"0084000008", asked, "0084000008"}, false},
        {"the applet",
         {0, 0xA4, 4, 12, {applet, 10}},
         {lost},
         {"00A4040C0AA0000000000000000000", "00A4040C0AA0000000000000000000"},
         false},
        {"the master file",
         {0, 0xA4, 0, 12, {master, 2}},
         {lost, selection + ok},
         {"00A4000C023F00", asked, "00A4000C023F00"},
         false},
        {"a directory, which isn't in itself", {0, 0xA4, 0, 12, {directory, 2}}, {lost}, {"00A4000C021000"}, true},
        {"a PIN", {0, 0x20, 0, 0x81, {"1", 1}, kNoLe, true}, {lost}, {"002000810131"}, true},
        {"the end of its verification", {0, 0x20, 0xFF, 0x81}, {lost}, {"0020FF81"}, true},
        {"a key for signing", {0, 0x22, 0x41, 0xB6, {"1", 1}}, {lost}, {"002241B60131"}, true},
        {"a signature", {0, 0x2A, 0x9E, 0x9A, {}, kLeAll}, {lost}, {"002A9E9A00"}, true},
        {"an authentication", {0, 0x82, 0, 0, {"1", 1}}, {lost}, {"008200000131"}, true},
        {"a change", {0, 0xD6, 0, 0, {"1", 1}}, {lost}, {"00D600000131"}, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const auto card = std::make_shared<ScriptedCard>();
        card->answers = {selection + ok};
        ConnectedApplet on(card);
        ASSERT_TRUE(on.applet.send("test", getSelection));
        card->commands.clear();
        card->answers = row.answers;
        EXPECT_EQ(!row.fails, on.applet.send("test", row.command));
        EXPECT_EQ(row.fails ? kScardCommError : 0, on.applet.get_last_error());
        EXPECT_EQ(row.frames, card->commands);
    }
}

/// Nobody has asked before which applet is selected, so the card's answer to that doesn't show the reset.
TEST(AppletTransport, NoQuestionIsSentOnceMoreWhenTheServiceTellsOfAReset)
{
    const auto card = std::make_shared<ScriptedCard>();
    card->answers = {"", "DF3802019000"}; // an empty one gets lost
    card->fault(CardFault::Reset, 2, kAnyIns, true);
    ConnectedApplet on(card);
    const CChannelLocker transaction(&on.channel, on.connection.get());
    EXPECT_FALSE(on.applet.send("test", {0, 0xB0, 0, 0, {}, 1}));
    EXPECT_EQ((Texts{"00B0000001", "00CADF3800"}), card->commands);
}

TEST(AppletTransport, ACardThatStaysSilentKeepsNobodyWaitingTwice)
{
    const auto card = std::make_shared<ScriptedCard>();
    ConnectedApplet on(card);
    const s_ias_command question{0, 0xB0, 0, 0, {}, 1};
    const std::string read = "00B0000001", asked = "00CADF3800", ok = "9000";
    card->answers = {"", "", "", ok, "", ok, ok}; // an empty one gets lost
    for (const bool works : {false, false, true, true})
        EXPECT_EQ(works, on.applet.send("test", question));
    EXPECT_EQ((Texts{read, asked, read, read, read, asked, read}), card->commands);
}

TEST(AppletTransport, AnAnswerWithoutEndIsGivenUp)
{
    const auto card = std::make_shared<ScriptedCard>();
    card->answers.assign(1000, "006101");
    ConnectedApplet on(card);
    EXPECT_FALSE(on.applet.send("test", {0, 0xB0, 0, 0, {}, kLeAll}));
    EXPECT_EQ(kScardCommError, on.applet.get_last_error());
    EXPECT_GT(300u, card->commands.size());
}

TEST(AppletTransport, ObserverSeesEverythingButSecrets)
{
    const auto card = std::make_shared<ScriptedCard>();
    card->answers = {"AABB6101", "CC9000"};
    ConnectedApplet on(card);
    Recorder recorder;
    on.applet.set_apdu_logger(&recorder);
    CBuffer data;
    EXPECT_TRUE(on.applet.read_binary(0, 3, data));
    EXPECT_TRUE(on.applet.pin_verify(0x81, "1234", 4));
    EXPECT_EQ("00B0000003 AABBCC9000\n00200081 9000\n", recorder.text);
}
