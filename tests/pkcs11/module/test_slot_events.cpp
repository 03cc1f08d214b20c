/*
 * Tests how played reader and card events change the slot lists and tokens and how
 * C_WaitForSlotEvent reports them. The fixture loads and initializes a module for each test, so
 * slot 0 with its card exists from the start. Tests then play events and collect them either by
 * polling with TakeEvent or through a thread that WaitOnThread has left blocked in the call. The
 * later tests cover competition with slow calls and the end of a wait through C_Finalize.
 */
#include "tests/pkcs11/module/scripted_host.h"

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

namespace {

class SlotEvents : public testing::Test
{
protected:
    SlotEvents() { EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr)); }

    std::future<CK_RV> WaitOnThread()
    {
        // The policy is needed: a deferred task would not start by itself, and wait_for would
        // report that instead of a timeout. The destructor of such a future waits for its thread,
        // so a test has to end the wait with an event or C_Finalize, or it hangs.
        auto result = std::async(std::launch::async, [&] {
            CK_SLOT_ID slot = 0;
            return module->C_WaitForSlotEvent(0, &slot, nullptr);
        });
        // Being still unfinished after 100 ms is taken as the sign that the thread is blocked
        // inside the call.
        EXPECT_EQ(std::future_status::timeout, result.wait_for(std::chrono::milliseconds(100))) << "not waiting";
        return result;
    }

    CScriptedHost module;
};

} // namespace

// The steps build on each other: each one starts from the readers and cards that the previous one
// left. Pulling a reader with its card counts as one event, and the reader gets its old slot
// number 1 when it returns.
TEST_F(SlotEvents, FollowReadersAndCards)
{
    constexpr unsigned long kConnected = EVT_CHANNEL_READER_CONNECTED;
    constexpr unsigned long kDisconnected = EVT_CHANNEL_READER_DISCONNECTED;
    constexpr unsigned long kInserted = EVT_CHANNEL_CARD_INSERTED;
    constexpr unsigned long kRemoved = EVT_CHANNEL_CARD_REMOVED;
    using Slots = std::vector<CK_SLOT_ID>;
    const struct
    {
        const char* what;
        const char* reader;
        unsigned long event;
        int trouble;
        Slots readers;
        Slots cards;
        // The slot of the one event that the step causes, or -1 if it should cause none.
        long reported;
    } steps[] = {
        {"the same card again", kFirstReader, kInserted, 0, {0}, {0}, 0},
        {"card out", kFirstReader, kRemoved, 0, {0}, {}, 0},
        {"out again", kFirstReader, kRemoved, 0, {0}, {}, -1},
        {"new reader", kSecondReader, kConnected, 0, {0, 1}, {}, 1},
        {"a card nobody knows", kSecondReader, kInserted, TOKEN_TROUBLE_UNKNOWN_CARD, {0, 1}, {}, -1},
        {"a card that fails", kSecondReader, kInserted, TOKEN_TROUBLE_INITIALIZE_FAILS, {0, 1}, {}, -1},
        {"a token class gone wild", kSecondReader, kInserted, TOKEN_TROUBLE_IS_KNOWN_THROWS, {0, 1}, {}, -1},
        {"a card at last", kSecondReader, kInserted, 0, {0, 1}, {1}, 1},
        {"card out, with trouble", kSecondReader, kRemoved, TOKEN_TROUBLE_FINALIZE_THROWS, {0, 1}, {}, 1},
        {"card in", kSecondReader, kInserted, 0, {0, 1}, {1}, 1},
        {"reader pulled with its card", kSecondReader, kDisconnected, 0, {0}, {}, 1},
        {"reader back, empty", kSecondReader, kConnected, 0, {0, 1}, {}, 1},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.what);
        // Set before the event, because the token consults it while the event is being handled.
        module.SetTrouble(step.trouble);
        module.Play(step.reader, step.event);
        EXPECT_EQ(step.readers, module.GetSlots(CK_FALSE));
        EXPECT_EQ(step.cards, module.GetSlots(CK_TRUE));
        // Tokens that were turned down or failed must be destroyed, and so must one whose Finalize
        // throws. Just the cards that are listed may have one.
        EXPECT_EQ(static_cast<int>(step.cards.size()), module.GetTokenCount());
        EXPECT_EQ(step.reported, module.TakeEvent());
        // A second poll shows that the step left no further event behind.
        EXPECT_EQ(-1, module.TakeEvent());
    }
}

TEST_F(SlotEvents, AreTakenOneByOneByBlockingCallsToo)
{
    EXPECT_EQ(-1, module.TakeEvent()) << "what was there from the beginning is no event";
    module.Play(kFirstReader, EVT_CHANNEL_CARD_REMOVED);
    module.Play(kSecondReader, EVT_CHANNEL_READER_CONNECTED);
    for (CK_SLOT_ID expected : {0, 1}) {
        // A slot that doesn't exist, so a call that returns CKR_OK without writing the slot is
        // noticed.
        CK_SLOT_ID slot = 9;
        EXPECT_EQ(CKR_OK, module->C_WaitForSlotEvent(0, &slot, nullptr));
        EXPECT_EQ(expected, slot);
    }
}

TEST_F(SlotEvents, WakeAWaitingThread)
{
    std::future<CK_RV> waiting = WaitOnThread();
    module.Play(kFirstReader, EVT_CHANNEL_CARD_REMOVED);
    EXPECT_EQ(CKR_OK, waiting.get());
}

// Each C_OpenSession takes 100 ms and the next follows at once. An event that always lost the race
// for the module would have to wait for all 20 calls, about two seconds. Fewer than 5 finished
// calls after Play returns show that it got its turn in between.
TEST_F(SlotEvents, ComeInBetweenTheCallsOfABusyProgram)
{
    constexpr int kCalls = 20;
    std::atomic<int> calls{0};
    module.SetTrouble(TOKEN_TROUBLE_SLOW_SESSIONS);
    std::thread busy([&] {
        CK_SESSION_HANDLE session;
        while (calls < kCalls) {
            module->C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
            ++calls;
        }
    });
    // The event should meet a program that is already busy, so this waits for the first finished
    // call.
    while (calls == 0)
        std::this_thread::yield();
    module.Play(kSecondReader, EVT_CHANNEL_READER_CONNECTED);
    EXPECT_LT(calls, 5);
    // Ends the loop of the busy thread early, after the call it is in.
    calls = kCalls;
    busy.join();
}

TEST_F(SlotEvents, EndForAllWaitingThreadsWithFinalize)
{
    std::future<CK_RV> first = WaitOnThread();
    std::future<CK_RV> second = WaitOnThread();
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    // A waiting thread that merely looked whether the module is initialized would find it so again
    // and go on waiting. Both must still learn that the module they waited in has ended.
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr)) << "at once, before the threads have looked";
    for (std::future<CK_RV>* waiting : {&first, &second}) {
        EXPECT_EQ(std::future_status::ready, waiting->wait_for(std::chrono::milliseconds(300)));
        EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, waiting->get());
    }
}

TEST_F(SlotEvents, ComeAgainAfterAFinalizingThreadWasCancelled)
{
    std::future<CK_RV> waiting = WaitOnThread();
    std::thread([&] {
        // Cancellation is deferred by default, so the request stays pending until the thread
        // reaches a cancellation point, which may lie inside C_Finalize. The checks below show
        // that the waiting thread was released all the same and that the module can start again.
        pthread_cancel(pthread_self());
        module->C_Finalize(nullptr);
    }).join();
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, waiting.get());
    EXPECT_EQ(CKR_OK, module->C_Initialize(nullptr));
    module.Play(kSecondReader, EVT_CHANNEL_READER_CONNECTED);
    CK_SLOT_ID slot = 0;
    EXPECT_EQ(CKR_OK, module->C_WaitForSlotEvent(0, &slot, nullptr));
}

TEST_F(SlotEvents, ShowInTheInformationOfSlots)
{
    CK_SLOT_INFO info;
    EXPECT_EQ(CKR_OK, module->C_GetSlotInfo(0, &info));
    // Compares the 18 characters of the name and leaves out the rest of the field.
    EXPECT_EQ("First Reader 00 00", std::string(reinterpret_cast<char*>(info.slotDescription), 18));
    // The manufacturer is the first word of the reader's name: 5 characters and 27 blanks fill the
    // 32.
    EXPECT_EQ("First" + std::string(27, ' '), std::string(reinterpret_cast<char*>(info.manufacturerID), 32));
    EXPECT_EQ(CKF_REMOVABLE_DEVICE | CKF_HW_SLOT | CKF_TOKEN_PRESENT, info.flags);
    EXPECT_EQ(CKR_SLOT_ID_INVALID, module->C_GetSlotInfo(1, &info));

    // Pulling the reader makes the slot id itself invalid, whereas removing just a card leaves the
    // slot listed.
    module.Play(kFirstReader, EVT_CHANNEL_READER_DISCONNECTED);
    EXPECT_EQ(CKR_SLOT_ID_INVALID, module->C_GetSlotInfo(0, &info));
}
