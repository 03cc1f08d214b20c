#include "tests/proxy/proxy_host.h"

#include <atomic>
#include <future>
#include <thread>

namespace {

using std::chrono::milliseconds;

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
    proxy.second->RaiseEvent(4);
    proxy.first->RaiseEvent(4);
    while (proxy.first->HasEvent() || proxy.second->HasEvent())
        std::this_thread::sleep_for(milliseconds(10));
    EXPECT_EQ(CKR_OK, proxy->C_WaitForSlotEvent(0, m_slots, nullptr));
    EXPECT_EQ(1u, m_slots[0]);
    EXPECT_EQ(CKR_NO_EVENT, proxy->C_WaitForSlotEvent(CKF_DONT_BLOCK, m_slots, nullptr));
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
