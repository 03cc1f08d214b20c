/*
 * Checks what a token keeps about its sessions, objects and mechanisms. Sessions are opened with
 * handles chosen by the test, and their objects can be found through the token as well. Login
 * changes are passed on to all open sessions, and closing the sessions takes their objects away
 * but not those that the token holds itself.
 */
#include "pkcs11/objects/data_object.h"
#include "tests/pkcs11/bare_token.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

TEST(Token, GivesSessionsTheStateOfTheLogin)
{
    CBareToken token;
    CP11Session* readOnly = token.Open(CKF_SERIAL_SESSION, 1);
    CP11Session* readWrite = token.Open(CKF_SERIAL_SESSION | CKF_RW_SESSION, 2);
    const struct
    {
        CK_USER_TYPE user;
        CK_STATE readOnly;
        CK_STATE readWrite;
    } rows[] = {
        {CKU_USER, CKS_RO_USER_FUNCTIONS, CKS_RW_USER_FUNCTIONS},
        {~0UL, CKS_RO_PUBLIC_SESSION, CKS_RW_PUBLIC_SESSION},
    };
    for (const auto& row : rows) {
        token.updateSessionsState(row.user);
        EXPECT_EQ(row.readOnly, readOnly->GetULong(SESSION_A_STATE));
        EXPECT_EQ(row.readWrite, readWrite->GetULong(SESSION_A_STATE));
    }
}

TEST(Token, LeavesEveryStateWhenAReadOnlySessionForbidsTheLogin)
{
    CBareToken token;
    // Opened before the read-only session, so an update that changed states while still checking
    // could already have altered this one.
    CP11Session* readWrite = token.Open(CKF_SERIAL_SESSION | CKF_RW_SESSION, 1);
    token.Open(CKF_SERIAL_SESSION, 2);
    token.updateSessionsState(~0UL);
    EXPECT_EQ(CKR_SESSION_READ_ONLY_EXISTS, GetCode([&] { token.updateSessionsState(CKU_SO); }));
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, readWrite->GetULong(SESSION_A_STATE));
}

TEST(Token, FindsFreeSessionNumbersOfItsSlot)
{
    CBareToken token;
    // The slot number is in the upper part of the handle: 0x30001 is session 1 of slot 3. With 1,
    // 2 and 4 taken, 3 is the lowest free number.
    for (CK_SESSION_HANDLE handle : {0x30001, 0x30002, 0x30004})
        token.Open(CKF_SERIAL_SESSION, handle);
    EXPECT_EQ(3u, token.getFreeSessionId(3));
    EXPECT_EQ(3u, token.getSessionCount(CKF_SERIAL_SESSION, true));
    EXPECT_EQ(0u, token.getSessionCount(CKF_SERIAL_SESSION | CKF_RW_SESSION, false));
}

TEST(Token, KeepsObjectsOfItsOwnWhenSessionsGo)
{
    CBareToken token;
    CP11Session* session = token.Open(CKF_SERIAL_SESSION, 1);
    std::unique_ptr<CP11Object> object = std::make_unique<CP11DataObject>();
    session->PushObject(object, 5);
    auto* own = new CP11DataObject;
    own->SetHandle(6);
    token.GetObjects().PushBack(own);

    // Here the number is an object handle: 5 leads to the session that holds the object, while 6
    // belongs to no session and gives null.
    EXPECT_EQ(session, token.GetSession(5, true));
    EXPECT_EQ(nullptr, token.GetSession(6, false));
    token.CloseAllSessions();
    EXPECT_EQ(CKR_OBJECT_HANDLE_INVALID, GetCode([&] { token.GetObject(5); }));
    EXPECT_EQ(own, token.GetObject(6));
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, GetCode([&] { token.GetSession(1); }));
}

TEST(Token, ListsMechanisms)
{
    CBareToken token;
    token.AddMechanism(CKM_RSA_PKCS);
    token.AddMechanism(CKM_ECDSA);
    CK_MECHANISM_TYPE list[3] = {};
    // The count is the room on the way in and the number of mechanisms on the way out. Room for
    // one is too little for two, so the list stays untouched but the count says 2.
    CK_ULONG count = 1;
    EXPECT_EQ(CKR_BUFFER_TOO_SMALL, GetCode([&] { token.GetMechanismList(list, &count); }));
    EXPECT_EQ(2u, count);
    EXPECT_EQ(0u, list[0]);
    count = 3;
    token.GetMechanismList(list, &count);
    EXPECT_EQ(2u, count);
    EXPECT_EQ(CKM_ECDSA, list[1]);

    CK_MECHANISM_INFO info = {1, 1, 1};
    token.GetMechanismInfo(CKM_RSA_PKCS, &info);
    EXPECT_EQ(4096u, info.ulMaxKeySize);
    EXPECT_EQ(CKR_MECHANISM_INVALID, GetCode([&] { token.GetMechanismInfo(CKM_AES_CBC, &info); }));
    // The call before left 4096 here, so 0 shows that a failed query clears the structure.
    EXPECT_EQ(0u, info.ulMaxKeySize);
}
