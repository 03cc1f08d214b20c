#include "pinui/module/ui_pin_manager.h"

#include "dialog_doubles.h"
#include "fake_pin_pad.h"

#include <chrono>
#include <gtest/gtest.h>
#include <thread>

namespace {

using namespace std::chrono_literals;

uint64_t GetSize(const CUIPinManagerCore& manager, uint64_t id)
{
    uint64_t size;
    bool found;
    manager.GetParamBinary(id, &size, &found);
    return found ? size : ~uint64_t{0};
}
constexpr uint64_t kAbsent = ~uint64_t{0};

void AskForAPin(CUIPinManagerCore& manager)
{
    manager.SetParam(UI_PIN_PP_OPERATION, UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN);
    manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, 8ul);
}

/// A reader that may have a PIN pad.
class UIPinPad : public testing::Test
{
protected:
    UIPinPad() : connection(CHANNEL_TYPE_PCSC, "reader", CHANNEL_PROTOCOL_T1, CBuffer())
    {
        g_fakePinPad.isThere = true;
        manager.InitInterface(&channel, &connection);
        AskForAPin(manager);
    }
    ~UIPinPad() override
    {
        manager.Final(true);
        g_fakePinPad = {};
    }

    CChannel channel;
    CCardConnection connection;
    CTestProvider provider;
    CUIPinManager manager;
};

} // namespace

TEST(UIPinManager, TakesEachParameterByItsOwnTypeOnly)
{
    CUIPinManager manager;
    EXPECT_FALSE(manager.SetParam(UI_PIN_PP_VALUE_CURRENT, 1ul));
    EXPECT_EQ(87u, manager.GetLastError());
    EXPECT_EQ(nullptr, manager.FindParam(UI_PIN_PP_VALUE_CURRENT));
    EXPECT_FALSE(manager.SetParam(UI_PIN_PP_SLOT, "reader", 6));
    EXPECT_FALSE(manager.SetParam(COMM_PROVIDER_PARAM_CALLER_ID, "4711"));
    EXPECT_FALSE(manager.SetParam(UI_PIN_PP_EVENT_FORCE_STOP, 1ul));

    EXPECT_TRUE(manager.SetParam(UI_PIN_PP_VALUE_CURRENT, "", 0));
    EXPECT_EQ(0u, GetSize(manager, UI_PIN_PP_VALUE_CURRENT));
    EXPECT_TRUE(manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 3ul));
    EXPECT_STREQ("UI_PIN_PP_VALUE_CURRENT_ATTAMPTS", manager.GetParamName(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
    EXPECT_FALSE(manager.RemoveParam(UI_PIN_PP_SLOT));
    EXPECT_EQ(1168u, manager.GetLastError());
}

TEST(UIPinManager, ChecksTheOperationAndMakesRoomForTheValues)
{
    const struct
    {
        uint64_t operation;
        uint64_t currentMax, newMax; // 0: not set
        uint64_t present;            // size of a current value that is there before
        uint64_t error, programError;
        uint64_t currentSize, newSize;
    } rows[] = {
        {0x101, 8, 0, 0, 0, 0, 8, kAbsent},
        {0x101, 8, 0, 4, 0, 0, 8, kAbsent},
        {0x101, 8, 0, 9, 0, 0, 9, kAbsent},
        {0x101, 0, 0, 4, 0, 0, 4, kAbsent},
        {0x101, 0, 0, 0, 13, 0, kAbsent, kAbsent},
        {0x201, 8, 12, 0, 0, 0, 8, 12},
        {0x011, 8, 0, 0, 13, 0, 8, kAbsent},
        {0x401, 0, 12, 0, 0, 0, kAbsent, 12},
        {0x802, 8, 12, 0, 0, 0, 8, 12},
        {0x103, 8, 8, 0, 13, 13, kAbsent, kAbsent},
        {0x301, 8, 8, 0, 13, 13, kAbsent, kAbsent},
        {0x100, 8, 8, 0, 13, 13, kAbsent, kAbsent},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.operation << " at " << &row - rows);
        CTestProvider provider;
        const auto init = [&](CUIPinManagerCore& manager, uint64_t error) {
            manager.SetParam(UI_PIN_PP_OPERATION, row.operation);
            if (row.currentMax > 0)
                manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, row.currentMax);
            if (row.newMax > 0)
                manager.SetParam(UI_PIN_PP_VALUE_NEW_MAX_SIZE, row.newMax);
            if (row.present > 0)
                manager.SetParam(UI_PIN_PP_VALUE_CURRENT, nullptr, row.present);
            EXPECT_EQ(error == 0, manager.Init(&provider));
            EXPECT_EQ(error, manager.GetLastError());
            EXPECT_EQ(row.currentSize, GetSize(manager, UI_PIN_PP_VALUE_CURRENT));
            EXPECT_EQ(row.newSize, GetSize(manager, UI_PIN_PP_VALUE_NEW));
        };
        CUIPinManager module;
        init(module, row.error);
        CUIPinManagerCore program;
        init(program, row.programError);
    }
}

TEST(UIPinManager, IsBoundToOneProviderAtATime)
{
    CTestToken token;
    CTestProvider provider;
    CTestProvider second;
    {
        CUIPinManager manager;
        AskForAPin(manager);
        EXPECT_FALSE(manager.Init(nullptr));
        EXPECT_EQ(87u, manager.GetLastError());
        EXPECT_FALSE(manager.Show(nullptr));
        EXPECT_EQ(4317u, manager.GetLastError());
        provider.openError = 1067;
        EXPECT_FALSE(manager.Init(&provider));
        EXPECT_EQ(1067u, manager.GetLastError());
        provider.openError = 0;
        EXPECT_FALSE(manager.Final(false));

        EXPECT_TRUE(manager.Init(&provider));
        EXPECT_FALSE(manager.Init(&second));
        EXPECT_EQ(1247u, manager.GetLastError());
        EXPECT_FALSE(manager.InitInterface(&token));
        EXPECT_EQ(1247u, manager.GetLastError());
    }
    EXPECT_EQ(std::vector<bool>{true}, provider.closes) << "closed by force at the end";
    EXPECT_TRUE(second.closes.empty());
}

TEST(UIPinManager, ChecksTheEnteredValueOnTheCard)
{
    const struct
    {
        const char* what;
        uint64_t operation;
        uint64_t role;
        const char* value; // null: none
        bool isAccepted;
        const char* questions;
        uint64_t triesBefore, triesAfter;
    } rows[] = {
        {"right PIN", 0x101, 0, "1234", true, "user 1234;", 3, 3},
        {"wrong PIN", 0x101, 0, "1111", false, "user 1111;", 3, 2},
        {"wrong PIN without tries", 0x101, 0, "1111", false, "user 1111;", 0, 0},
        {"PUK", 0x102, 0, "1234", true, "puk 1234;", 3, 3},
        {"unblocking a PIN takes the PUK", 0x801, 0, "1234", true, "puk 1234;", 3, 3},
        {"a role decides", 0x102, 3, "1234", true, "role 3 1234;", 3, 3},
        {"no value", 0x101, 0, nullptr, false, "", 3, 3},
        {"first PIN", 0x401, 0, nullptr, true, "", 3, 3},
        {"first PIN with a default", 0x401, 0, "1234", true, "user 1234;", 3, 3},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CTestToken token;
        token.triesLeft = row.triesBefore;
        CTestProvider provider;
        CUIPinManager manager;
        manager.InitInterface(&token, row.role);
        manager.SetParam(UI_PIN_PP_OPERATION, row.operation);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, row.triesBefore);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, 8ul);
        manager.SetParam(UI_PIN_PP_VALUE_NEW_MAX_SIZE, 8ul);
        ASSERT_TRUE(manager.Init(&provider));
        manager.RemoveParam(UI_PIN_PP_VALUE_CURRENT);
        if (row.value != nullptr)
            manager.SetParam(UI_PIN_PP_VALUE_CURRENT, row.value, strlen(row.value));

        EXPECT_EQ(row.isAccepted, manager.OnOK());
        EXPECT_EQ(row.questions, token.TakeQuestions());
        EXPECT_EQ(row.triesAfter, manager.GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
        std::vector<CTestProvider::event> events;
        if (!row.isAccepted && row.value != nullptr)
            events = {{UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, row.triesAfter}};
        EXPECT_EQ(events, provider.TakeEvents());
    }
    EXPECT_TRUE(CUIPinManager().OnOK()) << "without a token the caller checks";
}

TEST(UIPinManager, ClosesTheDialogWhenTheCardIsPulled)
{
    CTestToken token;
    CTestProvider provider;
    CUIPinManager manager(&token);
    AskForAPin(manager);
    ASSERT_TRUE(manager.Init(&provider));
    std::vector<CTestProvider::event> events;
    provider.run = [&] {
        token.isPresent = false;
        for (int i = 0; i < 150 && events.empty(); ++i) {
            std::this_thread::sleep_for(10ms);
            events = provider.TakeEvents();
        }
        return UI_PIN_PP_RESULT_CANCEL;
    };
    int result = UI_PIN_PP_RESULT_UNKNOWN;
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_EQ(UI_PIN_PP_RESULT_CANCEL, result);
    EXPECT_EQ((std::vector<CTestProvider::event>{{UI_PIN_PP_EVENT_FORCE_STOP, 0}}), events);

    // A dialog that ends by itself doesn't wait for the next look at the card.
    token.isPresent = true;
    provider.run = [] { return UI_PIN_PP_RESULT_OK; };
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 700ms);
    EXPECT_TRUE(provider.TakeEvents().empty());
}

TEST(UIPinManager, LeavesTheResultAloneWithoutAWindow)
{
    CUIPinProvider silent(true);
    CUIPinManager manager;
    AskForAPin(manager);
    ASSERT_TRUE(manager.Init(&silent));
    int result = 77;
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_EQ(77, result);
    EXPECT_TRUE(manager.Final(false));

    CUIPinProvider none(false);
    EXPECT_FALSE(manager.Init(&none));
    EXPECT_EQ(50u, manager.GetLastError());
}

TEST_F(UIPinPad, IsAskedForTheDialogsOperation)
{
    const struct
    {
        uint64_t operation;
        unsigned long expected;
    } rows[] = {
        {0x101, PINPAD_OP_VERIFY},
        {0x102, PINPAD_OP_VERIFY | PINPAD_OP_FLAG_PUK},
        {0x201, PINPAD_OP_MODIFY},
        {0x1011, PINPAD_OP_MODIFY | PINPAD_OP_FLAG_SIGNATURE_PIN},
        {0x01000401, PINPAD_OP_MODIFY_NEW | PINPAD_OP_FLAG_NO_RETRY},
        {0x03000801, PINPAD_OP_UNBLOCK},
    };
    g_fakePinPad.capability = PINPAD_CAP_HAS_DISPLAY;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.operation);
        manager.SetParam(UI_PIN_PP_OPERATION, row.operation);
        EXPECT_TRUE(manager.Init(&provider));
        EXPECT_EQ(row.expected, g_fakePinPad.operation);
        EXPECT_EQ(1u, manager.GetParamLong(UI_PIN_PP_DEVICE_TYPE));
        EXPECT_EQ(1u, manager.GetParamLong(UI_PIN_PP_DEVICE_HAS_DISPLAY));
        EXPECT_EQ(0u, manager.GetParamLong(UI_PIN_PP_DEVICE_CAN_ABORT));
        manager.Final(false);
    }
    g_fakePinPad.initError = 50;
    EXPECT_FALSE(manager.Init(&provider));
    EXPECT_EQ(50u, manager.GetLastError());
}

TEST_F(UIPinPad, DecidesTheResult)
{
    ASSERT_TRUE(manager.Init(&provider));
    const struct
    {
        int outcome;
        int result;
    } rows[] = {
        {PINPAD_RESULT_OK, UI_PIN_PP_RESULT_OK},
        {PINPAD_RESULT_TIMEOUT, UI_PIN_PP_RESULT_TIMEOUT},
        {PINPAD_RESULT_CANCEL, UI_PIN_PP_RESULT_CANCEL},
        {PINPAD_RESULT_BAD_LENGTH, UI_PIN_PP_RESULT_UNKNOWN},
        {PINPAD_RESULT_WRONG_PIN, UI_PIN_PP_RESULT_WRONG_PIN},
        {PINPAD_RESULT_WRONG_PIN_ONE_LEFT, UI_PIN_PP_RESULT_WRONG_PIN_ONE_LEFT},
        {PINPAD_RESULT_LOCKED, UI_PIN_PP_RESULT_LOCKED},
        {PINPAD_RESULT_NONE, UI_PIN_PP_RESULT_UNKNOWN},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.outcome);
        g_fakePinPad.outcome = row.outcome;
        int result = 77;
        EXPECT_TRUE(manager.Show(&result));
        EXPECT_EQ(row.result, result);
    }

    g_fakePinPad.isActive = false;
    int result;
    EXPECT_FALSE(manager.Show(&result));
    EXPECT_EQ(1003u, manager.GetLastError());

    g_fakePinPad.outcome = PINPAD_RESULT_OK; // over at once, but done
    EXPECT_TRUE(manager.Show(&result));
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, result);
}

TEST_F(UIPinPad, TellsTheDialogHowTheEntryGoes)
{
    using event = CTestProvider::event;
    manager.PinPadProcessEvent(PINPAD_EVENT_START, 2); // nobody listens yet
    ASSERT_TRUE(manager.Init(&provider));
    const struct
    {
        unsigned long event, value;
        std::vector<CTestProvider::event> told;
    } rows[] = {
        {PINPAD_EVENT_START, 2, {event(UI_PIN_PP_EVENT_PINPAD_START, 2)}},
        {PINPAD_EVENT_KEY, 0x0001002B, {event(UI_PIN_PP_EVENT_KEY_DIGIT, 1)}},
        {PINPAD_EVENT_KEY, 0x08, {event(UI_PIN_PP_EVENT_KEY_BACKSPACE, 0)}},
        {PINPAD_EVENT_KEY, 0x0A, {event(UI_PIN_PP_EVENT_KEY_CLEAR, 0)}},
        {PINPAD_EVENT_KEY, 0x0D, {event(UI_PIN_PP_EVENT_KEY_ENTER, 0)}},
        {PINPAD_EVENT_KEY, 0x1B, {event(UI_PIN_PP_EVENT_KEY_CANCEL, 0)}},
        {PINPAD_EVENT_KEY, 0x40, {event(UI_PIN_PP_EVENT_KEY_CANCEL, 0)}},
        {PINPAD_EVENT_KEY, 0x31, {}},
        {PINPAD_EVENT_RETRIES, 2, {event(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, 2)}},
        {PINPAD_EVENT_STATUS, 3, {event(UI_PIN_PP_EVENT_NEW_VALUES_DIFFER, 0)}},
        {PINPAD_EVENT_STATUS, 4, {event(UI_PIN_PP_EVENT_BAD_LENGTH, 0)}},
        {PINPAD_EVENT_STATUS, 5, {}},
        {PINPAD_EVENT_END, 1, {event(UI_PIN_PP_EVENT_PINPAD_FINISH, 1)}},
        {0x3006, 1, {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.event << " " << row.value);
        manager.PinPadProcessEvent(row.event, row.value);
        EXPECT_EQ(row.told, provider.TakeEvents());
    }
    EXPECT_EQ(2u, manager.GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
}

TEST_F(UIPinPad, IsCancelledWhereTheReaderCan)
{
    ASSERT_TRUE(manager.Init(&provider));
    EXPECT_TRUE(manager.OnCancel());
    EXPECT_FALSE(g_fakePinPad.isCancelled);
    g_fakePinPad.isActive = false;
    EXPECT_FALSE(manager.OnCancel());
    g_fakePinPad.capability = PINPAD_CAP_CAN_ABORT;
    EXPECT_TRUE(manager.OnCancel());
    EXPECT_TRUE(g_fakePinPad.isCancelled);
}
