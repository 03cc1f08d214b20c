#include "pinui/module/comm_ui_pin_provider.h"

#include "dialog_doubles.h"
#include "freed_memory.h"
#include "pinui/comm_address.h"
#include "pinui/module/ui_pin_manager.h"
#include "tests/pkcs11/recording_log.h"

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>
#include <thread>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using clock = std::chrono::steady_clock;

/// Quick, but in the proportions of real life.
pin_program_times GetTestTimes()
{
    pin_program_times times;
    times.start = 600000; // No test would live to see its end.
    times.initAnswer = 500;
    times.retry = 10;
    times.notifyAnswer = 1000;
    times.finalAnswer = 300;
    times.end = 200;
    times.patience = 100;
    return times;
}

/// A card module's dialog with a program that plays a script.
class CommUIPinProvider : public testing::Test
{
protected:
    CommUIPinProvider() : m_journal(testing::TempDir() + "/pin_program." + std::to_string(getpid()))
    {
        unlink(m_journal.c_str());
        setenv("PIN_PROGRAM_JOURNAL", m_journal.c_str(), 1);
        token.pin = "geheim";
        manager.InitInterface(&token);
        manager.SetParam(UI_PIN_PP_OPERATION, UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, 8ul);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 3ul);
        manager.SetParam(UI_PIN_PP_TOKEN_LABEL, ""); // a card without a label
    }
    ~CommUIPinProvider() override { unlink(m_journal.c_str()); }

    void Play(const char* script) { setenv("PIN_PROGRAM_SCRIPT", script, 1); }

    std::string GetJournal() const
    {
        std::stringstream text;
        text << std::ifstream(m_journal).rdbuf();
        return text.str();
    }
    std::string GetValue(uint64_t id) const
    {
        uint64_t size;
        const uint8_t* value = manager.GetParamBinary(id, &size);
        return std::string(value, value + size);
    }

    CRecordingLog log;
    CTestToken token;
    CCommUIPinProvider provider{FAKE_PIN_PROGRAM, GetTestTimes()};
    CUIPinManager manager; // ends before its provider
    int result = UI_PIN_PP_RESULT_UNKNOWN;

private:
    const std::string m_journal;
};

} // namespace

TEST_F(CommUIPinProvider, ChecksTheRightPinWhileTheDialogIsOpen)
{
    Play("new=other pin=geheim");
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_TRUE(manager.Final(false));

    EXPECT_EQ(UI_PIN_PP_RESULT_OK, result);
    EXPECT_EQ("geheim", GetValue(UI_PIN_PP_VALUE_CURRENT));
    EXPECT_EQ("other", GetValue(UI_PIN_PP_VALUE_NEW));
    EXPECT_EQ("user geheim;", token.TakeQuestions());
    EXPECT_EQ("init 1 257\nshow 2\npin=geheim accepted\nfinal 3\n", GetJournal());
    EXPECT_THAT(log.GetText(), HasSubstr("exit code : 0"));
}

TEST_F(CommUIPinProvider, LeavesNoPinBehind)
{
    Play("new=other pin=geheim");
    CFreedMemoryWatch freed("geheim");
    manager.SetParam(UI_PIN_PP_VALUE_CURRENT, "geheim++", 8); // goes to the program
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_TRUE(manager.Final(false));
    manager.Clear();
    EXPECT_EQ(0, freed.GetFinds());
    EXPECT_THAT(log.GetText(), Not(HasSubstr("geheim")));
}

TEST_F(CommUIPinProvider, TellsTheTriesLeftBeforeItRefuses)
{
    Play("pin=falsch pin=geheim");
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_TRUE(manager.Final(false));

    EXPECT_EQ(UI_PIN_PP_RESULT_OK, result);
    EXPECT_EQ(2u, manager.GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
    EXPECT_EQ("init 1 257\nshow 2\nnotify 3 10000023=2\npin=falsch refused\npin=geheim accepted\nfinal 4\n",
              GetJournal());
}

TEST_F(CommUIPinProvider, ServesSeveralDialogsOneAfterTheOther)
{
    for (const char* script : {"cancel", "pin=geheim"}) {
        Play(script);
        ASSERT_TRUE(manager.Init(&provider));
        EXPECT_TRUE(manager.Show(&result));
        EXPECT_EQ(script == std::string("cancel") ? UI_PIN_PP_RESULT_CANCEL : UI_PIN_PP_RESULT_OK, result);
        EXPECT_TRUE(manager.Final(false));
    }
}

TEST_F(CommUIPinProvider, ClosesTheDialogWhenTheCardIsPulled)
{
    Play("wait-stop");
    token.isPresent = false;
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_EQ(UI_PIN_PP_RESULT_CANCEL, result);
}

TEST_F(CommUIPinProvider, KillsAProgramThatDoesNotCloseItsDialogWhenTheCardIsPulled)
{
    token.isPresent = false;
    for (const char* script : {"freeze", "hang"}) {
        SCOPED_TRACE(script);
        Play(script);
        const size_t before = log.GetText().size();
        ASSERT_TRUE(manager.Init(&provider));
        const clock::time_point start = clock::now();
        EXPECT_FALSE(manager.Show(&result));
        EXPECT_GE(clock::now() - start, 700ms);
        EXPECT_TRUE(manager.Final(false));
        EXPECT_THAT(log.GetText().substr(before), HasSubstr("killed by signal : 9"));
    }
}

TEST_F(CommUIPinProvider, WaitsForAUserBeyondAllLimits)
{
    Play("wait-stop");
    ASSERT_TRUE(manager.Init(&provider));
    std::thread later([&] {
        std::this_thread::sleep_for(1500ms);
        provider.OnEvent(UI_PIN_PP_EVENT_FORCE_STOP, uint64_t{0});
    });
    EXPECT_TRUE(manager.Show(&result));
    later.join();
}

TEST_F(CommUIPinProvider, OffersTheParametersUpToFiveTimes)
{
    Play("refuse-init refuse-init refuse-init cancel");
    EXPECT_TRUE(manager.Init(&provider));
    EXPECT_EQ("init 1 257\ninit 2 257\ninit 3 257\ninit 4 257\n", GetJournal());
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_TRUE(manager.Final(false));

    Play("refuse-init refuse-init refuse-init refuse-init refuse-init");
    EXPECT_FALSE(manager.Init(&provider));
    EXPECT_EQ(30u, manager.GetLastError());
}

TEST_F(CommUIPinProvider, FailsWithoutAProgramThatTalks)
{
    const struct
    {
        const char* script;
        const char* path;
        uint64_t error;
        const char* log;
    } rows[] = {
        {"exit", FAKE_PIN_PROGRAM, 233, "exit code : 0"},
        {"", "/nowhere/program", 233, "exit code : 1"},
        {"ignore-init", FAKE_PIN_PROGRAM, 30, "killed by signal : 9"},
        {"", "", 87, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.script + std::string(" ") + row.path);
        Play(row.script);
        CRecordingLog ownLog;
        CCommUIPinProvider failing(row.path, GetTestTimes());
        const clock::time_point start = clock::now();
        EXPECT_FALSE(manager.Init(&failing));
        EXPECT_EQ(row.error, manager.GetLastError());
        EXPECT_LT(clock::now() - start, 5s);
        EXPECT_THAT(ownLog.GetText(), HasSubstr(row.log));
    }
}

TEST_F(CommUIPinProvider, SurvivesAProgramThatDies)
{
    Play("die");
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_FALSE(manager.Show(&result));
    EXPECT_EQ(109u, manager.GetLastError());
    EXPECT_TRUE(manager.Final(false));
    EXPECT_THAT(log.GetText(), HasSubstr("exit code : 3"));
    EXPECT_FALSE(provider.Close(false));
    EXPECT_EQ(109u, provider.GetLastError());
}

TEST_F(CommUIPinProvider, KillsAProgramThatDoesNotEnd)
{
    Play("cancel ignore-final");
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_TRUE(manager.Final(false));
    EXPECT_THAT(log.GetText(), HasSubstr("killed by signal : 9"));
}

TEST_F(CommUIPinProvider, ServesOnlyItsProgram)
{
    Play("late");
    std::thread stranger([] { // is there before the program
        CCommClient client;
        client.SetParamString(COMM_PARAM_CLIENT_PATH,
                              GetCommChannelName(ECommChannel::Event, std::to_string(getpid()).c_str()).c_str());
        client.SetParamLong(COMM_PARAM_CLIENT_TIMEOUT, 5000);
        client.SetReceiveLimit(5000);
        EXPECT_TRUE(client.Connect());
        CCommProtocol::SendRequest(&client, COMM_CMD_CANCEL, 1, 1, nullptr);
        char answer;
        EXPECT_FALSE(client.Receive(&answer, 1));
        EXPECT_FALSE(client.IsExpired());
    });
    EXPECT_TRUE(manager.Init(&provider));
    stranger.join();
    EXPECT_TRUE(manager.Final(false));
}

TEST_F(CommUIPinProvider, LeavesTheDialogToAnotherModuleThatAskedFirst)
{
    Play("late");
    std::thread first([this] { EXPECT_TRUE(manager.Init(&provider)); });
    while (log.GetText().find("CCommEventThread::Entry") == std::string::npos)
        std::this_thread::sleep_for(1ms);

    Play(""); // A program that isn't late would take the channels of the first one.
    CCommUIPinProvider otherProvider(FAKE_PIN_PROGRAM, GetTestTimes());
    CUIPinManager otherManager;
    EXPECT_FALSE(otherProvider.Open(&otherManager));
    first.join();
}
