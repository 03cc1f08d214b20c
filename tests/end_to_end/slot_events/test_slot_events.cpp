/// Readers and cards that come and go, from the PC/SC service to a program that has loaded the card module.
#include "tests/reader/reader_test.h"
#include "tests/support/child_process.h"
#include "tests/support/loaded_module.h"

#include <future>
#include <thread>

namespace {

using Slots = std::vector<CK_SLOT_ID>;

/// A program that waits for what happens next.
class CWatchingProgram : public CLoadedModule
{
public:
    explicit CWatchingProgram(const char* path) : CLoadedModule(path)
    {
        EXPECT_EQ(CKR_OK, (*this)->C_Initialize(nullptr));
    }

    CK_SLOT_ID WaitForEvent() const
    {
        // Starts with a number that no slot has, so a call that leaves it untouched cannot pass
        // for an event in slot 0.
        CK_SLOT_ID slot = ~CK_SLOT_ID{0};
        EXPECT_EQ(CKR_OK, (*this)->C_WaitForSlotEvent(0, &slot, nullptr));
        return slot;
    }

    /// The token's first character, 0 without a token.
    char GetLabel(CK_SLOT_ID slot) const
    {
        CK_TOKEN_INFO info;
        // The structure is read only after success, as nothing has filled it otherwise.
        return (*this)->C_GetTokenInfo(slot, &info) == CKR_OK ? static_cast<char>(info.label[0]) : '\0';
    }
    void WaitForLabel(CK_SLOT_ID slot, char label) const
    {
        // Looks before it waits, so it returns at once if the label is already there. One change
        // may come as several events, and each has to be for this slot.
        while (GetLabel(slot) != label)
            EXPECT_EQ(slot, WaitForEvent());
    }
};

} // namespace

TEST(ModuleEvents, TellOfReaders)
{
    PcscService service({"Desk", "Other"});
    service.plug("Desk");
    CWatchingProgram program(CARD_MODULE);
    EXPECT_EQ(Slots({0}), program.GetSlots(CK_FALSE));

    service.plug("Other");
    // The first reader has slot 0, so the new one gets 1.
    EXPECT_EQ(1u, program.WaitForEvent());
    EXPECT_EQ(Slots({0, 1}), program.GetSlots(CK_FALSE));
    service.unplug("Desk");
    EXPECT_EQ(0u, program.WaitForEvent());
    EXPECT_EQ(Slots({1}), program.GetSlots(CK_FALSE));
    // A reader that returns gets its old slot back and not a new number, even though the other one
    // stayed.
    service.plug("Desk");
    EXPECT_EQ(0u, program.WaitForEvent());
    EXPECT_EQ(Slots({0, 1}), program.GetSlots(CK_FALSE));

    service.unplug("Other");
    EXPECT_EQ(1u, program.WaitForEvent());

    // Without the service there are no readers. "Other" is already gone, so one event for slot 0
    // is all that is due, and another one when the service is back.
    service.stop();
    EXPECT_EQ(0u, program.WaitForEvent());
    EXPECT_EQ(Slots(), program.GetSlots(CK_FALSE));
    service.start();
    EXPECT_EQ(0u, program.WaitForEvent());
    EXPECT_EQ(Slots({0}), program.GetSlots(CK_FALSE));
}

TEST(ModuleEvents, TellOfCards)
{
    PcscService service({"Desk"});
    service.plug("Desk");
    // The letter ends up as the token's label, which tells the two cards apart.
    EchoCard card('A'), other('B');
    CardPlug plug(card), otherPlug(other);
    service.insert(plug, "Desk");
    CWatchingProgram program(ANY_CARD_MODULE);
    EXPECT_EQ(Slots({0}), program.GetSlots(CK_TRUE));
    EXPECT_EQ('A', program.GetLabel(0));

    for (int i = 0; i < 5; ++i) {
        SCOPED_TRACE(i);
        plug.remove();
        ASSERT_TRUE(otherPlug.insert(service.socketOf("Desk"))) << "at once, so that the service tells both together";
        // The swap may be told as one event or as several, so the test waits for the label and
        // does not count events.
        program.WaitForLabel(0, 'B');
        otherPlug.remove();
        program.WaitForLabel(0, '\0');
        EXPECT_EQ(Slots(), program.GetSlots(CK_TRUE));
        service.insert(plug, "Desk");
        program.WaitForLabel(0, 'A');
    }

    service.unplug("Desk");
    // The card and its reader go together, which may take one event or two.
    while (!program.GetSlots(CK_FALSE).empty())
        EXPECT_EQ(0u, program.WaitForEvent());
    EXPECT_EQ(Slots(), program.GetSlots(CK_TRUE));
}

TEST(ModuleEvents, EndThoughTheServiceHangs)
{
    PcscService service({"Desk"});
    service.plug("Desk");
    EchoCard card;
    CardPlug plug(card);
    CWatchingProgram program(ANY_CARD_MODULE);
    // Each round leaves the module initialised and the service running, which the next one needs.
    for (const bool hasCard : {false, true}) {
        SCOPED_TRACE(hasCard ? "with a card" : "without a card");
        if (hasCard) {
            service.insert(plug, "Desk");
            program.WaitForLabel(0, 'A');
        }
        service.freeze();
        const auto start = std::chrono::steady_clock::now();
        // The service cannot answer now, so the module has to give up waiting for it by itself.
        // With a card in the reader it may take longer, 15 seconds instead of 10.
        EXPECT_EQ(CKR_OK, program->C_Finalize(nullptr));
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(hasCard ? 15 : 10));
        service.thaw();
        EXPECT_EQ(CKR_OK, program->C_Initialize(nullptr));
        // The flag doubles as the question: the first round asks for all slots, the second for
        // those with a card.
        EXPECT_EQ(Slots({0}), program.GetSlots(hasCard));
    }
}

TEST(ModuleForks, LeaveTheChildAWorkingModuleWhileAnotherThreadInitialises)
{
    if (kHasAddressSanitizer || kHasThreadSanitizer)
        GTEST_SKIP() << "the sanitizers allow no fork beside a thread at work";
    PcscService service({"Desk"});
    service.plug("Desk");
    EchoCard card;
    CardPlug plug(card);
    service.insert(plug, "Desk");
    CLoadedModule module(ANY_CARD_MODULE);
    std::atomic<bool> stop{false};
    // The thread starts and ends the module without pause, so the forks below fall at arbitrary
    // moments of either call, even while it holds a lock that the child inherits.
    std::thread restarter([&] {
        while (!stop) {
            module->C_Initialize(nullptr);
            module->C_Finalize(nullptr);
        }
    });
    // The child turns success into the exit code 0. The first failure ends the loop.
    for (int i = 0; i < 30 && !HasFailure(); ++i)
        EXPECT_EQ(0, RunInChild([&] { return module->C_Initialize(nullptr) != CKR_OK; })) << "child " << i;
    // The thread uses the module and the flag by reference, so it has to end before they are
    // destroyed.
    stop = true;
    restarter.join();
}

TEST(ModuleForks, LeaveTheChildAWorkingModuleWhileACardDoesNotAnswer)
{
    if (kHasAddressSanitizer || kHasThreadSanitizer)
        GTEST_SKIP() << "the sanitizers allow no fork beside a thread at work";
    // Each question about its reader then takes the PC/SC library 0.4 s, with a lock of the whole process.
    struct : EchoCard
    {
        // An empty ATR makes this a card that does not answer.
        Bytes atr() const override { return {}; }
    } card;
    PcscService service({"Desk"});
    service.plug("Desk");
    CardPlug plug(card);
    service.insert(plug, "Desk");
    CWatchingProgram program(ANY_CARD_MODULE);
    for (int i = 0; i < 8 && !HasFailure(); ++i) {
        // The pause is about a third of the 0.4 s, so the forks fall at different points of a
        // question: after 130, 260 and 390 ms, and then early in the next one, leaving aside the
        // time that the children take.
        std::this_thread::sleep_for(std::chrono::milliseconds(130));
        EXPECT_EQ(0, RunInChild([&] { return program->C_Initialize(nullptr) != CKR_OK; })) << "child " << i;
    }
}

TEST(ModuleForks, LeaveTheChildAnErrorAtOnceWhileTheServiceHangs)
{
    if (kHasAddressSanitizer || kHasThreadSanitizer)
        GTEST_SKIP() << "the sanitizers allow no fork beside a thread at work";
    PcscService service({"Desk"});
    CLoadedModule module(CARD_MODULE);
    service.freeze();
    // Runs on a thread of its own, because it cannot finish while the service is frozen.
    auto initialised = std::async(std::launch::async, [&] { return module->C_Initialize(nullptr); });
    // The timeout proves that the other thread is still inside the call when the fork follows.
    EXPECT_EQ(std::future_status::timeout, initialised.wait_for(std::chrono::seconds(1)));
    // The result itself is the child's exit code. CKR_GENERAL_ERROR is 5, which fits into the
    // eight bits that a parent gets to see.
    EXPECT_EQ(CKR_GENERAL_ERROR, RunInChild([&] { return static_cast<int>(module->C_Initialize(nullptr)); }));
    // Without this the get() below would wait for a service that never answers.
    service.thaw();
    EXPECT_EQ(CKR_OK, initialised.get());
}
