/// The older log of a card's stay, word for word. It holds every line of the framework that the sink rewords.
#include "base/ground/trace_sink.h"
#include "pkcs11/api/cryptoki.h"
#include "tests/common/temporary_folder.h"
#include "tests/reader/scripted/pcsc_double.h"

#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <sstream>
#include <unistd.h>
#include <winscard.h>

namespace {

/// Returns when the monitor has written all its lines about the change. Polling writes none.
void ChangeReaders(const std::vector<PcscDouble::Reader>& readers)
{
    g_pcsc.setReaders(readers);
    CK_SLOT_ID slot;
    while (C_WaitForSlotEvent(CKF_DONT_BLOCK, &slot, nullptr) == CKR_NO_EVENT)
        usleep(1000);
}

void UseToken()
{
    CK_SLOT_INFO slotInfo;
    EXPECT_EQ(CKR_OK, C_GetSlotInfo(0, &slotInfo));
    CK_MECHANISM_INFO mechanismInfo;
    EXPECT_EQ(CKR_MECHANISM_INVALID, C_GetMechanismInfo(0, CKM_VENDOR_DEFINED + 1, &mechanismInfo));
    CK_SESSION_HANDLE session = 0;
    EXPECT_EQ(CKR_OK, C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session));
    EXPECT_EQ(CKR_FUNCTION_NOT_SUPPORTED, C_UnwrapKey(session, nullptr, ~0UL, nullptr, 0, nullptr, 0, nullptr));

    CK_MECHANISM generator = {CKM_RSA_PKCS_KEY_PAIR_GEN, nullptr, 0};
    CK_ULONG bits = 1024;
    CK_ATTRIBUTE size = {CKA_MODULUS_BITS, &bits, sizeof bits};
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT,
              C_GenerateKeyPair(session, &generator, nullptr, 0, nullptr, 0, nullptr, nullptr));
    EXPECT_EQ(CKR_OK, C_GenerateKeyPair(session, &generator, &size, 1, nullptr, 0, nullptr, nullptr));
    CK_KEY_TYPE keyType = CKK_DSA;
    CK_ATTRIBUTE otherType = {CKA_KEY_TYPE, &keyType, sizeof keyType};
    EXPECT_EQ(CKR_TEMPLATE_INCONSISTENT,
              C_GenerateKeyPair(session, &generator, &otherType, 1, nullptr, 0, nullptr, nullptr));

    CK_BYTE noSet[] = {0x30, 0x00};
    CK_ATTRIBUTE secret = {CKA_VALUE, noSet, sizeof noSet};
    EXPECT_EQ(CKR_DATA_INVALID, C_SetAttributeValue(session, 1, &secret, 1));
    CK_ATTRIBUTE wanted[] = {size, secret};
    EXPECT_EQ(CKR_OK, C_FindObjectsInit(session, wanted, 2));
    EXPECT_EQ(CKR_OK, C_SeedRandom(session, noSet, 0));
}

/// Without what differs from run to run: addresses, and the path of this program.
std::string Mask(const std::string& log)
{
    const std::regex address("0x[0-9a-f]{9,}");
    const std::regex program("(SetModuleName\\(|Module : ).*test_base_log_story");
    return std::regex_replace(std::regex_replace(log, address, "@"), program, "$1PROGRAM");
}

} // namespace

TEST(OlderLog, TellsTheStoryOfACard)
{
    const CTemporaryFolder folder;
    g_pcsc.setReaders({{"A", SCARD_STATE_PRESENT}});
    OpenTraceLog("(0,0x140,0)file:" + folder.GetPath("log"));

    CK_C_INITIALIZE_ARGS arguments = {};
    arguments.flags = CKF_OS_LOCKING_OK;
    ASSERT_EQ(CKR_OK, C_Initialize(&arguments));
    UseToken();
    ChangeReaders({{"A", SCARD_STATE_EMPTY}});
    ChangeReaders({});
    ChangeReaders({{"B", SCARD_STATE_EMPTY}});
    const std::string log = folder.Read("log"); // at the end two threads write at once
    EXPECT_EQ(CKR_OK, C_Finalize(nullptr));
    CloseTraceLog();
    EXPECT_NE(std::string::npos, folder.Read("log").find("CP11Slot::~CP11Slot( )\n"));

    std::stringstream story;
    story << std::ifstream(STORY_LOG).rdbuf();
    EXPECT_EQ(story.str(), Mask(log));
}
