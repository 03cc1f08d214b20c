#include "uipinprovider/comm_ui_pin_manager.h"

#include "fake_module.h"
#include "tests/pinui/dialog_doubles.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace {

using namespace std::chrono_literals;
using clock = std::chrono::steady_clock;

std::string GetText(const CAttributeStore& list, uint64_t id)
{
    uint64_t size = 0;
    const uint8_t* value = list.GetBinary(id, &size);
    return std::string(value, value + size);
}

/// The program with a window that a test operates, and the module that started it.
class CommUIPinManager : public testing::Test
{
protected:
    CommUIPinManager()
    {
        manager.SetParam(COMM_PROVIDER_PARAM_CALLER_ID, CFakeModule::GetId().c_str());
        m_program = std::thread([this] { m_hasRun = manager.Run(&dialog); });
        EXPECT_TRUE(module.Connect());
    }
    ~CommUIPinManager() override
    {
        module.Request(COMM_CMD_FINAL);
        m_program.join();
        EXPECT_TRUE(m_hasRun);
    }

    uint32_t Init(uint64_t deviceType = UI_PIN_PP_DEVICE_DIALOG)
    {
        CAttributeStore params;
        params.SetULong(UI_PIN_PP_OPERATION, UI_PIN_PP_OP_CHANGE | UI_PIN_PP_TYPE_PIN);
        params.SetULong(UI_PIN_PP_DEVICE_TYPE, deviceType);
        params.SetULong(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, 8);
        params.SetBinary(UI_PIN_PP_VALUE_CURRENT, "xxxx", 4);
        return module.Request(module.command, COMM_CMD_INIT, params);
    }
    /// Runs the dialog and gives the status; `list` takes the results.
    uint32_t Show(CAttributeStore& list) { return module.Request(module.command, COMM_CMD_SHOW, list); }

    CFakeModule module;
    CTestProvider dialog;
    CCommUIPinManager manager;

private:
    std::thread m_program;
    bool m_hasRun = false;
};

} // namespace

TEST_F(CommUIPinManager, AsksTheModuleAboutTheEnteredValues)
{
    std::string asked;
    module.answer = [&](uint32_t command, const CAttributeStore& values) {
        asked += std::to_string(command) + GetText(values, UI_PIN_PP_VALUE_CURRENT) + ";";
        return command == COMM_CMD_CANCEL || GetText(values, UI_PIN_PP_VALUE_CURRENT) == "1234" ? COMM_STATUS_OK
                                                                                                : COMM_STATUS_REFUSED;
    };
    dialog.run = [&] {
        CAttributeStore room;
        manager.CopyParam(UI_PIN_PP_VALUE_CURRENT, room);
        EXPECT_EQ(std::string(8, 0), GetText(room, UI_PIN_PP_VALUE_CURRENT));
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT, "9999", 4);
        EXPECT_FALSE(manager.OnOK());
        EXPECT_TRUE(manager.OnCancel());
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT, "1234", 4);
        EXPECT_TRUE(manager.OnOK());
        return UI_PIN_PP_RESULT_OK;
    };
    ASSERT_EQ(0u, Init());
    CAttributeStore results;
    EXPECT_EQ(0u, Show(results));
    EXPECT_EQ("41019999;4102;41011234;", asked);
    EXPECT_EQ(1u, results.GetULong(UI_PIN_PP_SHOW_RESULT));
    EXPECT_EQ("1234", GetText(results, UI_PIN_PP_VALUE_CURRENT));
}

TEST_F(CommUIPinManager, KeepsValuesThatTheModuleHasNoUseForToItself)
{
    const struct
    {
        const char* what;
        uint64_t deviceType;
        EUIPinResult result;
    } rows[] = {
        {"entered on a PIN pad", UI_PIN_PP_DEVICE_PINPAD, UI_PIN_PP_RESULT_OK},
        {"typed, but cancelled", UI_PIN_PP_DEVICE_DIALOG, UI_PIN_PP_RESULT_CANCEL},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        ASSERT_EQ(0u, Init(row.deviceType));
        dialog.run = [&] { return row.result; };
        CAttributeStore results;
        EXPECT_EQ(0u, Show(results));
        EXPECT_EQ(1u, results.GetCount());
        manager.Final(false);
    }
}

TEST_F(CommUIPinManager, TellsWhyItRefuses)
{
    CAttributeStore list;
    list.SetULong(UI_PIN_PP_OPERATION, UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN);
    list.SetULong(4711, 1);
    EXPECT_EQ(13u, module.Request(module.command, COMM_CMD_INIT, list)); // no such parameter
    EXPECT_EQ(4317u, module.Request(COMM_CMD_SHOW));                     // so there is no dialog

    EXPECT_EQ(0u, Init());
    EXPECT_EQ(1247u, Init());
    EXPECT_EQ(22u, module.Request(UI_PIN_PP_EVENT_PINPAD_FINISH));

    list.SetULong(UI_PIN_PP_OPERATION, 1);
    EXPECT_EQ(CFakeModule::kNoAnswer, Show(list)); // brings attributes
    module.command.Disconnect();
    EXPECT_TRUE(module.command.Connect()); // the next connection is served
    EXPECT_EQ(0u, module.Request(COMM_CMD_SHOW));
}

TEST_F(CommUIPinManager, DeliversEventsBehindTheAnswerThatTheyBelongTo)
{
    module.answer = [&](auto...) {
        EXPECT_EQ(0u, module.Notify(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 2));
        EXPECT_TRUE(dialog.TakeEvents().empty());
        return COMM_STATUS_REFUSED;
    };
    dialog.run = [&] {
        EXPECT_FALSE(manager.OnOK());
        EXPECT_EQ(2u, manager.GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
        EXPECT_EQ((std::vector<CTestProvider::event>{{UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 2}}), dialog.TakeEvents());
        return UI_PIN_PP_RESULT_CANCEL;
    };
    ASSERT_EQ(0u, Init());
    EXPECT_EQ(0u, module.Request(COMM_CMD_SHOW));
}

TEST_F(CommUIPinManager, TakesNoSingleByteAsANotification)
{
    ASSERT_EQ(0u, Init());
    CAttributeStore event;
    event.SetByte(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 2);
    EXPECT_EQ(0u, module.Request(module.notify, COMM_CMD_NOTIFY, event));
    EXPECT_EQ(nullptr, manager.FindParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
}

TEST_F(CommUIPinManager, LosesNoEventAndNoAnswerWhileBothChannelsAreBusy)
{
    constexpr uint64_t kCount = 1000;
    std::atomic<uint32_t> status{COMM_STATUS_OK};
    module.answer = [&](auto...) { return status.load(); };
    std::atomic<bool> isFlooding{true};
    dialog.run = [&] {
        while (isFlooding) {
            status = status == COMM_STATUS_OK ? COMM_STATUS_REFUSED : COMM_STATUS_OK;
            EXPECT_EQ(status == COMM_STATUS_OK, manager.OnOK());
        }
        return UI_PIN_PP_RESULT_OK;
    };
    ASSERT_EQ(0u, Init());
    std::thread flood([&] {
        for (uint64_t number = 0; number < kCount; ++number)
            // One is a parameter, the other is unknown to it: both change the manager's last error.
            module.Notify(number % 2 ? UI_PIN_PP_EVENT_FORCE_STOP : UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, number);
        isFlooding = false;
    });
    EXPECT_EQ(0u, module.Request(COMM_CMD_SHOW));
    flood.join();
    const std::vector<CTestProvider::event> events = dialog.TakeEvents();
    ASSERT_EQ(kCount, events.size());
    for (uint64_t number = 0; number < kCount; ++number)
        EXPECT_EQ(number, events[number].second);
}

TEST(CommUIPinManagerRun, NeedsACallerWhoListens)
{
    const struct
    {
        const char* caller;
        uint64_t error;
    } rows[] = {{nullptr, 87}, {"0", 87}, {"-5", 87}, {"4294967296", 87}, {"x", 87}, {"1", 233}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.caller != nullptr ? row.caller : "none");
        CTestProvider dialog;
        CCommUIPinManager manager;
        if (row.caller != nullptr)
            manager.SetParam(COMM_PROVIDER_PARAM_CALLER_ID, row.caller);
        const clock::time_point start = clock::now();
        EXPECT_FALSE(manager.Run(&dialog));
        EXPECT_EQ(row.error, manager.GetLastError());
        EXPECT_LT(clock::now() - start, 6s);
        EXPECT_TRUE(manager.OnCancel()); // nobody is left to object
        EXPECT_FALSE(manager.OnOK());
    }
}
