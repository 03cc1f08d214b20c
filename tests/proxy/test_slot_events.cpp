#include "tests/proxy/proxy_host.h"

#include <atomic>
#include <future>
#include <thread>

namespace {

using std::chrono::milliseconds;
using Slots = std::vector<CK_SLOT_ID>;

class SlotEvents : public testing::Test
{
protected:
    SlotEvents()
    {
        proxy.first->SetSlots({{4, "Desk", "Card"}});
        proxy.second->SetSlots({{4, "Wall", ""}, {5, "Door", ""}});
        EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    }

    std::future<CK_RV> WaitOnThread(CK_SLOT_ID* slot)
    {
        return std::async(std::launch::async, [this, slot] { return proxy->C_WaitForSlotEvent(0, slot, nullptr); });
    }
    static bool IsWaiting(const std::future<CK_RV>& call, milliseconds time = milliseconds(200))
    {
        return call.wait_for(time) == std::future_status::timeout;
    }

    /// What the proxy names when these modules tell of their slots with this number.
    CK_SLOT_ID RaiseAndTake(CK_SLOT_ID slot, const std::vector<const CPlayedModule*>& modules)
    {
        for (const CPlayedModule* module : modules)
            (*module)->RaiseEvent(slot);
        while (proxy.first->HasEvent() || proxy.second->HasEvent())
            std::this_thread::sleep_for(milliseconds(10));
        EXPECT_EQ(CKR_OK, proxy->C_WaitForSlotEvent(0, m_slots, nullptr));
        return m_slots[0];
    }

    CProxyHost proxy;
    CK_SLOT_ID m_slots[3] = {};
};

} // namespace

TEST_F(SlotEvents, OfAllModulesWakeAWaitingThread)
{
    for (CK_SLOT_ID slot : {5, 4}) {
        std::future<CK_RV> waiting = WaitOnThread(m_slots);
        EXPECT_TRUE(IsWaiting(waiting));
        proxy.second->RaiseEvent(slot);
        EXPECT_EQ(CKR_OK, waiting.get());
        EXPECT_EQ(slot - 2, m_slots[0]);
        EXPECT_EQ(CKR_NO_EVENT, proxy->C_WaitForSlotEvent(CKF_DONT_BLOCK, m_slots, nullptr));
    }
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_WaitForSlotEvent(CKF_DONT_BLOCK, nullptr, nullptr));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_WaitForSlotEvent(CKF_DONT_BLOCK, m_slots, m_slots));
}

TEST_F(SlotEvents, AreTakenTogether)
{
    EXPECT_EQ(1u, RaiseAndTake(4, {&proxy.second, &proxy.first}));
    EXPECT_EQ(CKR_NO_EVENT, proxy->C_WaitForSlotEvent(CKF_DONT_BLOCK, m_slots, nullptr));
}

TEST_F(SlotEvents, NameTheSlotThatProgramsSeeForAReader)
{
    const auto change = [&](std::vector<fake_slot> first, std::vector<fake_slot> second) {
        proxy.first->SetSlots(std::move(first));
        proxy.second->SetSlots(std::move(second));
    };
    // The first has two slots for the reader, as if there were a third module.
    const std::vector<fake_slot> empty = {{6, "Token", ""}, {7, "Token", ""}}, full = {{7, "Token", "Card"}};
    change(empty, full);
    const CK_SLOT_ID slot = RaiseAndTake(7, {&proxy.first, &proxy.second});
    EXPECT_EQ(Slots{slot}, proxy.GetSlots(CK_TRUE));
    change({}, full);
    EXPECT_EQ(slot, RaiseAndTake(7, {&proxy.first})) << "the first module has noticed that the reader is gone";
    change(empty, full);
    EXPECT_EQ(Slots{slot}, proxy.GetSlots(CK_TRUE));
    change(empty, {});
    EXPECT_EQ(Slots(), proxy.GetSlots(CK_TRUE)) << "the second module has noticed it";
    EXPECT_EQ(slot, RaiseAndTake(7, {&proxy.first}));
    change({}, {});
    EXPECT_EQ(Slots(), proxy.GetSlots(CK_TRUE)) << "another thread may ask before the event is taken";
    EXPECT_EQ(slot, RaiseAndTake(7, {&proxy.first, &proxy.second}));

    change(empty, full);
    EXPECT_EQ(slot, RaiseAndTake(7, {&proxy.first, &proxy.second})) << "it is back";
    change(empty, {{7, "Token", ""}});
    EXPECT_EQ(Slots(), proxy.GetSlots(CK_TRUE));
    EXPECT_EQ(slot, RaiseAndTake(7, {&proxy.second})) << "only the card is gone";
    const Slots shown = proxy.GetSlots(CK_FALSE);
    change({}, {});
    EXPECT_EQ(shown, Slots{RaiseAndTake(6, {&proxy.first})}) << "the empty reader is gone";
}

TEST_F(SlotEvents, EndForAllWaitingThreadsWithFinalize)
{
    std::future<CK_RV> waiting[] = {WaitOnThread(m_slots), WaitOnThread(m_slots + 1), WaitOnThread(m_slots + 2)};
    EXPECT_TRUE(IsWaiting(waiting[2]));
    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr)) << "at once";
    for (std::future<CK_RV>& call : waiting)
        EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, call.get());

    std::future<CK_RV> next = WaitOnThread(m_slots);
    EXPECT_TRUE(IsWaiting(next, milliseconds(1000))) << "nothing is left of the old signals";
    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, next.get());
}

TEST_F(SlotEvents, GoOnWhileOthersInitializeAndFinalize)
{
    std::atomic<bool> stop{false};
    auto repeat = [&](auto work) {
        return std::async(std::launch::async, [&stop, work] {
            while (!stop)
                work();
        });
    };
    std::future<void> waiting = repeat([&] { proxy->C_WaitForSlotEvent(0, m_slots, nullptr); });
    std::future<void> listing = repeat([&] { proxy.GetSlots(CK_TRUE); });
    std::future<void> pluggingIn = repeat([&] {
        proxy.second->RaiseEvent(4);
        std::this_thread::sleep_for(milliseconds(1));
    });
    std::future<void> otherLibrary = repeat([&] {
        EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
        EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    });
    for (int i = 0; i < 20; ++i) {
        proxy.Configure("Module1=" FIRST_MODULE "\n");
        EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
        proxy.Configure(kBothModules);
        EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
        EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    }
    stop = true;
    while (waiting.wait_for(milliseconds(1)) == std::future_status::timeout)
        EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
}
