/*
 * Checks searches for objects in a session: starting, fetching in portions and finishing, and how
 * a search copes with changes made meanwhile. Add puts data objects with chosen handles into the
 * session, and FindSome fetches the next portion of the active search as a list of handles.
 * FindObjectsInit has to come before FindSome, and FindObjectsFinal before another search can
 * start. The last two tests turn to what a session accepts and how it ends.
 */
#include "pkcs11/objects/data_object.h"
#include "tests/pkcs11/bare_token.h"
#include "tests/pkcs11/object_helpers.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

namespace {

class SessionSearch : public testing::Test
{
protected:
    SessionSearch() : session(token.Open(CKF_SERIAL_SESSION, 1)) {}

    void Add(CK_OBJECT_HANDLE handle, CK_BBOOL isPrivate)
    {
        std::unique_ptr<CP11Object> object = std::make_unique<CP11DataObject>();
        object->SetBool(CKA_PRIVATE, isPrivate);
        session->PushObject(object, handle);
    }

    std::vector<CK_OBJECT_HANDLE> FindSome(CK_ULONG most)
    {
        // One element more than asked for keeps data() a real pointer even when most is 0.
        std::vector<CK_OBJECT_HANDLE> found(most + 1);
        // A count that the call forgets to set shows up as a list of 99 handles.
        CK_ULONG count = 99;
        session->FindObjects(found.data(), most, &count);
        found.resize(count);
        return found;
    }

    CBareToken token;
    CP11Session* session;
};

using Handles = std::vector<CK_OBJECT_HANDLE>;

} // namespace

TEST_F(SessionSearch, GivesWhatFitsAndGoesOn)
{
    for (CK_OBJECT_HANDLE handle = 1; handle <= 5; ++handle)
        Add(handle, CK_FALSE);
    session->FindObjectsInit(nullptr, 0);
    // The refused second start must not disturb the running search, which still begins with handle
    // 1 below.
    EXPECT_EQ(CKR_OPERATION_ACTIVE, GetCode([&] { session->FindObjectsInit(nullptr, 0); }));
    EXPECT_EQ(Handles({1, 2}), FindSome(2));
    // Asking for nothing is allowed and does not advance the search: 3 comes next.
    EXPECT_EQ(Handles(), FindSome(0));
    EXPECT_EQ(Handles({3, 4}), FindSome(2));
    EXPECT_EQ(Handles({5}), FindSome(2));
    // A search that has run out stays active and keeps giving nothing until it is finished.
    EXPECT_EQ(Handles(), FindSome(2));
    session->FindObjectsFinal();
    EXPECT_EQ(CKR_OPERATION_NOT_INITIALIZED, GetCode([&] { session->FindObjectsFinal(); }));
    EXPECT_EQ(CKR_OPERATION_NOT_INITIALIZED, GetCode([&] { FindSome(1); }));
}

TEST_F(SessionSearch, SkipsWhatIsDestroyedOrLoggedOutMeanwhile)
{
    Add(1, CK_FALSE);
    Add(2, CK_FALSE);
    Add(3, CK_TRUE);
    Add(4, CK_FALSE);
    session->FindObjectsInit(nullptr, 0);
    EXPECT_EQ(Handles({1}), FindSome(1));
    session->DestroyObject(session->GetObject(2, true));
    token.logoutSessions();
    // As a login or logout does: the list is made anew.
    token.GetObjects().RemoveAll();
    token.updateSessionObjects(false);
    // Of the four, 1 was already given, 2 is destroyed and 3 was private. Handle 1 must not come
    // again although the list was rebuilt.
    EXPECT_EQ(Handles({4}), FindSome(9));
}

TEST_F(SessionSearch, MatchesTheTemplate)
{
    Add(1, CK_FALSE);
    Add(2, CK_TRUE);
    CK_BBOOL yes = CK_TRUE;
    CK_OBJECT_CLASS data = CKO_DATA;
    const CK_ATTRIBUTE wanted[] = {{CKA_PRIVATE, &yes, sizeof yes}, {CKA_CLASS, &data, sizeof data}};
    // Both attributes have to match; object 1 has the right class but is not private.
    session->FindObjectsInit(wanted, 2);
    EXPECT_EQ(Handles({2}), FindSome(9));
    session->FindObjectsFinal();

    // Data objects have no modulus, which means no match rather than an error.
    const CK_ATTRIBUTE unknown = {CKA_MODULUS, &yes, 1};
    session->FindObjectsInit(&unknown, 1);
    EXPECT_EQ(Handles(), FindSome(9));
    // The search above is still active, so this code shows that the arguments are checked before
    // the state.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, GetCode([&] { session->FindObjectsInit(nullptr, 1); }));
}

TEST_F(SessionSearch, LogsWhatEachCallFinds)
{
    Add(1, CK_FALSE);
    session->FindObjectsInit(nullptr, 0);
    CRecordingLog log;
    FindSome(9);
    // Searched as one piece, so the four lines must follow each other directly and in this order.
    EXPECT_NE(std::string::npos, log.GetText().find(" Object class not specified !\n"
                                                    " Total token objects : ( 0x00000001 )\n"
                                                    " Found token object : ( 0x00000001 [ 1 ] )\n"
                                                    " Found object count: ( 0x00000001 )\n"));
}

TEST_F(SessionSearch, TakesNoTokenObjects)
{
    std::unique_ptr<CP11Object> object = std::make_unique<CP11DataObject>();
    object->SetBool(CKA_TOKEN, CK_TRUE);
    EXPECT_EQ(CKR_ATTRIBUTE_VALUE_INVALID, GetCode([&] { session->PushObject(object, 1); }));
    EXPECT_NE(nullptr, object) << "it stays the caller's";
    EXPECT_EQ(0u, token.GetObjects().GetCount());
}

TEST(Session, EndsWithoutAnExceptionWhenMemoryRunsOut)
{
    struct CFailingLog final : CLogSink
    {
        void PrintV(uint64_t, const char* format, va_list) override
        {
            // The counter rises only for lines with this format, and only the first of them
            // throws. A final count of 1 therefore also means that no second such line came.
            if (strcmp(format, "%s( )\n") == 0 && failures++ == 0) // This is the last line of a method.
                throw std::bad_alloc();
        }
        void Dump(uint64_t, const void*, size_t) override {}
        void IncreaseIndent() override {}
        void DecreaseIndent() override {}
        int failures = 0;
    } failingLog;
    auto session = std::make_unique<CP11Session>(nullptr, 1);
    std::unique_ptr<CP11Object> object = std::make_unique<CP11DataObject>();
    session->PushObject(object, 1);
    // Installed only now, so that adding the object does not use up the one failure.
    g_pLogger = &failingLog;
    // Destructors are noexcept by default, so an exception that escaped here would end the whole
    // test program.
    session.reset();
    g_pLogger = nullptr;
    EXPECT_EQ(1, failingLog.failures);
}
