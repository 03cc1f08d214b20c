/// The product as a user gets it: installed into an empty root, with nothing changed afterwards.
#include "common/configurator.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "token/pin_program.h"

TEST(Installation, ShowsTheCardThroughTheProxyAndHasItsPinDialogReady)
{
    const CInstallation installation;
    PcscService service;
    service.plug();
    IasCard card{IasProfile()};
    CardPlug plug(card);
    service.insert(plug);

    const CLoadedModule proxy("/usr/local/lib/libtalvoproxyp11.so");
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    const std::vector<CK_SLOT_ID> slots = proxy.GetSlots(CK_TRUE);
    ASSERT_EQ(1u, slots.size());
    CK_SESSION_HANDLE session = 0;
    EXPECT_EQ(CKR_OK, proxy->C_OpenSession(slots[0], CKF_SERIAL_SESSION, nullptr, nullptr, &session));
    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));

    CConfigurator settings("/usr/local/etc/vandor/talvokcm.x64.cfg");
    const std::string program = SelectPinProgram(settings.GetText("P11PinProvider").value_or("").c_str(),
                                                 "/usr/local/lib/libtalvokcm11.so", "/usr/local/lib/");
    EXPECT_EQ("/usr/local/lib/talvokcm11", program);
    EXPECT_TRUE(CheckPinProgram(program, program + ".sig"));
}
