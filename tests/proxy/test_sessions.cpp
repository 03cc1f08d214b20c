#include "tests/proxy/proxy_host.h"

namespace {

/// Two modules with a card each: slots 1 and 2 of the first, slot 3 of the second.
class Sessions : public testing::Test
{
protected:
    Sessions()
    {
        proxy.first->SetSlots({{4, "Desk", "One"}, {5, "Wall", "Two"}});
        proxy.second->SetSlots({{4, "Door", "Three"}});
        EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    }

    CK_SESSION_HANDLE Open(CK_SLOT_ID slot) const
    {
        CK_SESSION_HANDLE session = 0;
        EXPECT_EQ(CKR_OK, proxy->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session));
        return session;
    }

    /// 0 when the session is closed.
    CK_SLOT_ID GetSlot(CK_SESSION_HANDLE session) const
    {
        CK_SESSION_INFO info{};
        const CK_RV rv = proxy->C_GetSessionInfo(session, &info);
        EXPECT_EQ(info.slotID == 0 ? CKR_SESSION_HANDLE_INVALID : CKR_OK, rv);
        return info.slotID;
    }

    CProxyHost proxy;
};

} // namespace

TEST_F(Sessions, HaveTheProxysHandlesAndSlots)
{
    EXPECT_EQ(1u, Open(3));
    EXPECT_EQ(2u, Open(1));
    EXPECT_EQ(3u, Open(2));
    CK_SESSION_INFO info;
    EXPECT_EQ(CKR_OK, proxy->C_GetSessionInfo(1, &info));
    EXPECT_EQ(3u, info.slotID);
    EXPECT_EQ(CKS_RW_USER_FUNCTIONS, info.state);
    EXPECT_EQ(7u, info.ulDeviceError);

    EXPECT_EQ(CKR_OK, proxy->C_CloseAllSessions(1));
    EXPECT_EQ(0u, GetSlot(2));
    EXPECT_EQ(2u, GetSlot(3)) << "another slot of the same module";
    EXPECT_EQ(4u, Open(1)) << "handles are not used again";

    EXPECT_EQ(CKR_OK, proxy->C_Finalize(nullptr));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, proxy->C_Logout(3));
    EXPECT_EQ(CKR_OK, proxy->C_Initialize(nullptr));
    EXPECT_EQ(1u, Open(1));
}

TEST_F(Sessions, AreClosedWhateverTheModuleSaysButOnlyOneByOne)
{
    const CK_SESSION_HANDLE session = Open(1);
    const CK_SESSION_HANDLE other = Open(1);
    proxy.first->SetResult("C_CloseSession", CKR_DEVICE_REMOVED);
    EXPECT_EQ(CKR_DEVICE_REMOVED, proxy->C_CloseSession(session));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, proxy->C_CloseSession(session));
    proxy.first->SetResult("C_CloseAllSessions", CKR_DEVICE_ERROR);
    EXPECT_EQ(CKR_DEVICE_ERROR, proxy->C_CloseAllSessions(1));
    EXPECT_EQ(1u, GetSlot(other));
}

TEST_F(Sessions, OfARemovedCardDontReachTheNextOne)
{
    const CK_SESSION_HANDLE old = Open(1);
    proxy.first->ChangeCard();
    const CK_SESSION_HANDLE session = Open(1); // the module gives it the same handle
    EXPECT_EQ(0u, GetSlot(old));
    EXPECT_EQ(1u, GetSlot(session));
    EXPECT_EQ(CKR_OK, proxy->C_CloseSession(session));
    EXPECT_EQ(0u, GetSlot(session));
}

TEST_F(Sessions, NeedAPlaceForTheirHandle)
{
    proxy.first->TakeCalls();
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_OpenSession(1, CKF_SERIAL_SESSION, nullptr, nullptr, nullptr));
    EXPECT_EQ(CKR_SLOT_ID_INVALID, proxy->C_OpenSession(9, CKF_SERIAL_SESSION, nullptr, nullptr, nullptr));
    EXPECT_TRUE(proxy.first->TakeCalls().empty());
    EXPECT_EQ(CKR_ARGUMENTS_BAD, proxy->C_GetSessionInfo(Open(1), nullptr));
}
