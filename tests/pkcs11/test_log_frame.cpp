#include "pkcs11/api/log_frame.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

TEST(LogFrame, WritesEntryAndExit)
{
    CRecordingLog log;
    EXPECT_EQ(7U, CLogFrame("CThing::Count", "0x%.8lx,%s", 5UL, "ALL").Run([] { return CK_ULONG{7}; }));
    CLogFrame("CThing::Close").Run([] { LogPrint(LOG_INFO, "work\n"); });
    EXPECT_EQ("CThing::Count(0x00000005,ALL)\nCThing::Count( 0x00000007 )\n"
              "CThing::Close()\n work\nCThing::Close( )\n",
              log.GetText());
}

TEST(LogFrame, HasOtherFormsForBooleansAndFailures)
{
    CRecordingLog log;
    CLogFrame("CThing::Has").Run([] { return true; });
    CLogFrame("CThing::Has").NamesResultBy(TrueFalse).Run([] { return false; });
    EXPECT_THROW(CLogFrame("CThing::Open").FailsWith(kDashFailure).Run([] { throw CP11Exception(CKR_PIN_LOCKED); }),
                 CP11Exception);
    EXPECT_EQ("CThing::Has()\nCThing::Has( YES )\nCThing::Has()\nCThing::Has( false )\n"
              "CThing::Open()\nCThing::Open( 0x000000a4 - CKR_PIN_LOCKED )\n",
              log.GetText());
}

TEST(LogFrame, ReportsAFailureOnceAndThrowsItOn)
{
    const struct
    {
        void (*work)();
        CK_RV code;
        const char* line;
    } rows[] = {
        {[] { throw CP11Exception(CKR_PIN_LOCKED); }, CKR_PIN_LOCKED, "( 0x000000a4 [ CKR_PIN_LOCKED ] )\n"},
        {[] { throw std::bad_alloc(); }, CKR_HOST_MEMORY, "( 0x00000002 [ CKR_HOST_MEMORY ] )\n"},
    };
    for (const auto& row : rows) {
        CRecordingLog log;
        try {
            CLogFrame("CThing::Open").Run(row.work);
            ADD_FAILURE() << "nothing thrown";
        } catch (const CP11Exception& e) {
            EXPECT_EQ(row.code, e.GetCode());
        }
        EXPECT_EQ(std::string("CThing::Open()\nCThing::Open") + row.line, log.GetText());
        EXPECT_EQ(0, log.GetIndent());
    }
}

TEST(LogFrame, KeepsTheIndentationWhenAForeignExceptionPasses)
{
    CRecordingLog log;
    EXPECT_THROW(CLogFrame("CThing::Open").Run([] { throw 1; }), int);
    EXPECT_EQ(0, log.GetIndent());
}
