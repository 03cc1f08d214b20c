/// The product as a user gets it: installed into an empty root, with nothing changed afterwards.
#include "common/configurator.h"
#include "tests/card/ias_card.h"
#include "tests/card/pcsc_service.h"
#include "tests/support/installation.h"
#include "tests/support/loaded_module.h"
#include "tests/support/read_command.h"
#include "token/pins/pin_program.h"

#include <future>
#include <set>

namespace {

/// The sample settings choose the program beside the module, and its signature is good.
void ExpectPinProgramOf(const std::string& name)
{
    CConfigurator settings(("/usr/local/etc/vandor/" + name + ".x64.cfg").c_str());
    const std::string program = SelectPinProgram(settings.GetText("P11PinProvider").value_or("").c_str(),
                                                 ("/usr/local/lib/lib" + name + "11.so").c_str(), "/usr/local/lib/");
    EXPECT_EQ("/usr/local/lib/" + name + "11", program);
    EXPECT_TRUE(CheckPinProgram(program, program + ".sig"));
}

} // namespace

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

    ExpectPinProgramOf("talvokcm");
}

TEST(Installation, LeavesOutTheDebuggingInformationThatTheProxyWouldHashAtEveryStart)
{
    const CInstallation installation;
    for (const char* module : {"libtalvokcm11.so", "libtalvoproxyp11.so"}) {
        const std::string sections = ReadCommand("readelf --sections --wide /usr/local/lib/" + std::string(module));
        EXPECT_NE(std::string::npos, sections.find(".symtab")) << module;
        EXPECT_EQ(std::string::npos, sections.find(".debug_info")) << module;
    }
}

TEST(Installation, HasAWholeModuleForProgramsThatStartWhileItIsInstalledAgain)
{
    const CTemporaryFolder root;
    const std::string install = "DESTDIR=" + root.GetPath("") +
                                " " CMAKE " -DCMAKE_INSTALL_PREFIX=/usr/local -P '" BUILD_FOLDER
                                "/proxy/entry/cmake_install.cmake'";
    ReadCommand(install);
    const std::string module = root.GetPath("usr/local/lib/libtalvoproxyp11.so");
    const std::set<uintmax_t> wholeSize{std::filesystem::file_size(module)};

    auto secondInstallation = std::async(std::launch::async, [&] { return ReadCommand(install); });
    std::set<uintmax_t> sizes;
    while (secondInstallation.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        std::error_code whenThereIsNone;
        sizes.insert(std::filesystem::file_size(module, whenThereIsNone));
    }
    EXPECT_EQ(wholeSize, sizes);
}

TEST(Installation, CanBeReadByEverybodyWhateverTheUmaskIs)
{
    const mode_t former = umask(077);
    const CInstallation installation;
    umask(former);
    EXPECT_EQ("", ReadCommand("find /usr/local/lib /usr/local/etc ! -perm -o=r -o -type d ! -perm -o=x"));
}

TEST(Installation, HasTheOlderModuleWithItsReadersAndItsPinDialog)
{
    const CInstallation installation;
    PcscService service;
    service.plug();

    const CLoadedModule module("/usr/local/lib/libtalvocm11.so");
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    EXPECT_FALSE(module.GetSlots(CK_FALSE).empty());
    EXPECT_EQ(CKR_OK, module->C_Finalize(nullptr));

    ExpectPinProgramOf("talvocm");
}
