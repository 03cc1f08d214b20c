/// The older module as a program loads it.
#include "tests/common/temporary_folder.h"
#include "tests/support/exported_names.h"
#include "tests/support/loaded_module.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(OlderModule, ExportsTheFunctionsTellsItsVersionAndUnloads)
{
    EXPECT_EQ(GetStandardNames(), GetExportedNames(OLDER_MODULE));

    setenv("PCSCLITE_CSOCK_NAME", "/nonexistent", 1);
    CLoadedModule module(OLDER_MODULE);
    EXPECT_EQ(CKR_FUNCTION_NOT_PARALLEL, module->C_GetFunctionStatus(1));
    EXPECT_EQ(CKR_FUNCTION_NOT_PARALLEL, module->C_CancelFunction(1));
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    CK_INFO info;
    ASSERT_EQ(CKR_OK, module->C_GetInfo(&info));
    EXPECT_EQ(2, info.libraryVersion.major);
    EXPECT_EQ(1, info.libraryVersion.minor);
    EXPECT_EQ(20, info.cryptokiVersion.minor);
    EXPECT_EQ("Talvo+ PKCS#11 library          ", std::string(info.libraryDescription, info.libraryDescription + 32));
    module.Unload();
    EXPECT_EQ(nullptr, dlopen(OLDER_MODULE, RTLD_NOW | RTLD_NOLOAD));
}

TEST(OlderModule, WritesTheTraceLogFromLoadingToUnloading)
{
    const CTemporaryFolder folder;
    const std::string settings = "LogP11=(0,0x1A0,0)file:" + folder.GetPath("log") + "\n";
    setenv("TALVO_TEST_CONFIG", folder.Write("cfg", settings).c_str(), 1);
    CLoadedModule module(TOKENLESS_MODULE);
    EXPECT_EQ(CKR_FUNCTION_NOT_PARALLEL, module->C_CancelFunction(0x1000000AB));
    EXPECT_EQ(CKR_CRYPTOKI_NOT_INITIALIZED, module->C_GetInfo(nullptr));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, module->C_WaitForSlotEvent(0, nullptr, nullptr));
    module.Unload();

    const std::string log = folder.Read("log");
    EXPECT_THAT(log, testing::StartsWith("[]IN  L(00)    _init\n"
                                         "[]IN  L(01)    libtokenlessp11.so version : 1.2.3.4\n"
                                         "[]IN  L(01)    Path    : " TOKENLESS_MODULE "\n"
                                         "[]IN  L(01)    Process : /"));
    EXPECT_THAT(log, HasSubstr("[]>>  L(02)  C_CancelFunction(0x000000ab)\n"
                               "[]<<  L(02)  C_CancelFunction( 0x00000051 ) [ CKR_FUNCTION_NOT_PARALLEL ]\n"
                               "[]>>  L(02)  C_GetInfo((nil))\n"
                               "[]>>  L(03)  CP11Manager::GetInfo((nil))\n"
                               "[]EX  L(02)    CP11Manager::GetInfo( 0x00000190 [ CKR_CRYPTOKI_NOT_INITIALIZED ] )\n"
                               "[]<<  L(02)  C_GetInfo( 0x00000190 ) [ CKR_CRYPTOKI_NOT_INITIALIZED ]\n"));
    EXPECT_THAT(log, HasSubstr("[]ER  L(02)    C_WaitForSlotEvent( 0x00000007 ) [ CKR_ARGUMENTS_BAD ]\n"
                               "[]<<  L(02)  C_WaitForSlotEvent( 0x00000007 ) [ CKR_ARGUMENTS_BAD ]\n"
                               "[]IN  L(00)    _fini\n"
                               "[]>>  L(01)  C_Finalize((nil))\n"));
    EXPECT_THAT(log, HasSubstr("[]<<  L(01)  C_Finalize( 0x00000000 ) [ CKR_OK ]\n"));
}

TEST(OlderModule, LetsOnlyAProgramWithBit2ForbidThreads)
{
    CK_C_INITIALIZE_ARGS arguments = {};
    arguments.flags = CKF_LIBRARY_CANT_CREATE_OS_THREADS | CKF_OS_LOCKING_OK;
    const std::pair<const char*, CK_RV> rows[] = {
        {"certutil=0x2\n", CKR_NEED_TO_CREATE_THREADS},
        {"test_base_ground=0x1\n", CKR_NEED_TO_CREATE_THREADS},
        {"test_base_ground=0x2\n", CKR_OK},
    };
    setenv("PCSCLITE_CSOCK_NAME", "/nonexistent", 1);
    for (const auto& [settings, code] : rows) {
        const CTemporaryFolder folder;
        setenv("TALVO_TEST_CONFIG", folder.Write("cfg", settings).c_str(), 1);
        CLoadedModule module(TOKENLESS_MODULE);
        EXPECT_EQ(code, module->C_Initialize(&arguments)) << settings;
        module.Unload();
    }
}
