/// Where the older generation's conversation about a PIN differs.
#include "base/ground/trace_sink.h"
#include "pinui/comm_server_thread.h"
#include "pinui/module/comm_ui_pin_provider.h"
#include "pinui/module/ui_pin_manager.h"
#include "tests/common/temporary_folder.h"
#include "tests/pinui/dialog_doubles.h"
#include "tests/pinui/fake_pin_pad.h"
#include "tests/pkcs11/recording_log.h"
#include "uipinprovider/entry_validation.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

TEST(OlderPinManager, KnowsNeitherTheCacheNorAFirstChange)
{
    CRecordingLog log;
    CTestProvider dialog;
    CUIPinManager manager;
    for (uint64_t id : {UI_CACHE_PIN_PP_REST_ATTEMPTS, UI_CACHE_PIN_PP_REST_TIME, UI_CACHE_PIN_PP_ACTIVE}) {
        EXPECT_FALSE(manager.SetParam(id, 1ul));
        EXPECT_EQ(87u, manager.GetLastError());
    }
    manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, 8ul);
    manager.SetParam(UI_PIN_PP_VALUE_NEW_MAX_SIZE, 8ul);
    for (uint64_t operationWord : {0x011, 0x111}) {
        manager.SetParam(UI_PIN_PP_OPERATION, operationWord);
        EXPECT_FALSE(manager.Init(&dialog));
        EXPECT_EQ(13u, manager.GetLastError());
    }
    EXPECT_THAT(log.GetText(), HasSubstr("Invalid operation type ( 0x00000010 ).\n"));
}

TEST(OlderPinManager, TellsThePinPadNothingOfASignaturePin)
{
    CChannel channel;
    CCardConnection connection(CHANNEL_TYPE_PCSC, "reader", CHANNEL_PROTOCOL_T1, CBuffer());
    CTestProvider dialog;
    CUIPinManager manager(&channel, &connection, nullptr);
    g_fakePinPad.isThere = true;
    manager.SetParam(UI_PIN_PP_OPERATION, 0x01001101ul);
    EXPECT_TRUE(manager.Init(&dialog));
    EXPECT_EQ(0x01001002u, g_fakePinPad.operation);
    g_fakePinPad = {};
}

TEST(OlderProtocol, TakesASignedNumberForBytes)
{
    CAttributeStore sent;
    sent.SetLong(7, 1);
    TLV request;
    ASSERT_TRUE(CCommProtocol::BuildRequest(COMM_CMD_OK, 1, 1, &sent, request));
    CAttributeStore received;
    ASSERT_TRUE(CCommProtocol::ParseRequest(request, nullptr, nullptr, nullptr, &received));
    uint64_t size = 0;
    const uint8_t* value = received.GetBinary(7, &size);
    EXPECT_EQ(ATTR_TYPE_BINARY, received.Find(7)->GetType());
    EXPECT_EQ("00000001", ToHexText(value, size));
}

TEST(OlderProvider, SendsNoFinalRequestToAProgramThatNeverTookItsParameters)
{
    const CTemporaryFolder folder;
    setenv("PIN_PROGRAM_JOURNAL", folder.GetPath("journal").c_str(), 1);
    setenv("PIN_PROGRAM_SCRIPT", "refuse-init refuse-init refuse-init refuse-init refuse-init", 1);
    pin_program_times times;
    times.retry = 10;
    times.patience = 100;
    CCommUIPinProvider provider(FAKE_PIN_PROGRAM, times);
    CUIPinManagerCore manager;
    OpenTraceLog("file:" + folder.GetPath("log"));
    EXPECT_FALSE(provider.Open(&manager));
    CloseTraceLog();
    EXPECT_THAT(folder.Read("journal"), testing::AllOf(HasSubstr("init 5"), Not(HasSubstr("final"))));
    EXPECT_THAT(folder.Read("log"), HasSubstr("Killing child process"));
    EXPECT_THAT(folder.Read("log"), HasSubstr(" CCommUIPinProvider::CCommEventThread::Entry()\n"));
}

TEST(OlderServerThread, LogsWhyItCannotListenInCapitals)
{
    CRecordingLog log;
    CCommServer unopened;
    CCommUIPinProvider provider(FAKE_PIN_PROGRAM);
    CCommServerThread thread("CCommEventThread", unopened, provider);
    ASSERT_TRUE(thread.Start());
    thread.Wait(kWaitForever);
    EXPECT_THAT(log.GetText(), HasSubstr("Listen [ 0x0000006D ( 109 ) ].\n"));
}

TEST(OlderEntryCheck, JudgesTheNewValuesWhileTheyAreEditedOrTheCurrentOneIsWrong)
{
    const struct
    {
        const char *current, *fresh, *again;
        bool isNewEdited;
        bool isUsable;
        std::string message;
    } rows[] = {
        {"1234", "", "", false, false, "The entered value can be used."},
        {"12", "", "", false, false, "The new value of PIN is too short."},
        {"12", "5678", "5678", false, false, "The value of PIN is too short."},
        {"1234", "1234", "1243", true, false, "The new values of PIN are different!"},
        {"1234", "5678", "5678", true, true, "The entered value can be used."},
    };
    const pin_dialog_mode change(UI_PIN_PP_OP_CHANGE | UI_PIN_PP_TYPE_PIN);
    for (const auto& row : rows) {
        const entry_verdict verdict =
            CheckEntry(change, {{row.current, row.fresh, row.again}, {4, 8}, {4, 8}}, row.isNewEdited);
        EXPECT_EQ(row.isUsable, verdict.isUsable) << row.message;
        EXPECT_EQ(row.message, verdict.status.text);
    }
}
