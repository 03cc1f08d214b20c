/// A program that starts while another one holds the card.
#include "tests/end_to_end/editions/modules_and_cards.h"
#include "tests/reader/after_connect.h"
#include "tests/reader/reader_test.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/token/fixture/test_key.h"

using namespace std::chrono_literals;

TEST(BusyCard, StopsNoStartAndIsReportedWhenItIsFree)
{
    const CInstallation installation;
    PcscService service;
    const std::string reader = service.plug();
    const ModulesAndCards served;
    for (const auto& row : served.rows) {
        SCOPED_TRACE(row.module);
        CardPlug plug(row.card);
        service.insert(plug);
        COtherProgram rival(reader);
        g_afterNextConnect = [&] { rival.Begin(); };

        const CLoadedModule module(row.module);
        const auto start = std::chrono::steady_clock::now();
        ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
        EXPECT_EQ(1, module.GetSlots(CK_FALSE).size());
        EXPECT_EQ(0, module.GetSlots(CK_TRUE).size());
        EXPECT_LT(std::chrono::steady_clock::now() - start, 15s);

        rival.End();
        CK_SLOT_ID slot = 0;
        ASSERT_EQ(CKR_OK, module->C_WaitForSlotEvent(0, &slot, nullptr));
        rival.Begin(); // The module has ended its transaction.
        rival.End();
        EXPECT_EQ(CKR_OK, Session(module.GetFunctions(), slot).login());
        EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));
    }
}
