// The way of each function from its export to the token.

#include "tests/pkcs11/module/scripted_host.h"

#include <set>
#include <tuple>

namespace {

/// Calls a function with the slot id or session handle first, and zeros.
template <typename First, typename... Rest>
CK_RV CallWith(CK_ULONG first, CK_RV (*function)(First, Rest...))
{
    // Rest{} makes a null pointer or a zero for each remaining parameter, so one helper fits every
    // signature whose first parameter is a number.
    return function(static_cast<First>(first), Rest{}...);
}

// Slot 7 with session number 1, in the layout of the scripted token's handles. No test here has a
// slot 7.
constexpr CK_SESSION_HANDLE kNoSuchSlot = 0x70001;

} // namespace

// The function table is expanded once, and the group of each entry picks the macro that checks it.
// A new entry in the SLOT or SESSION group is therefore tested without a change here, and has to
// be added to the exceptions if it answers anything but CKR_FUNCTION_NOT_SUPPORTED.
TEST(Functions, ReachTheTokenThatRefusesThem)
{
    // What the scripted token answers, or what goes to the slot manager.
    const std::set<std::string> others = {"C_GetSlotInfo",  "C_GetTokenInfo",     "C_GetMechanismList",
                                          "C_OpenSession",  "C_GetMechanismInfo", "C_CloseAllSessions",
                                          "C_CloseSession", "C_GetSessionInfo"};
    CScriptedHost module;
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    CK_SESSION_HANDLE session = 0;
    ASSERT_EQ(CKR_OK, module->C_OpenSession(0, CKF_SERIAL_SESSION, nullptr, nullptr, &session));

#define GENERAL(name)
#define WAIT(name)
// Slot 7 doesn't exist and slot 0 holds the card. For a name in the exceptions the || stops before
// the second call, so C_CloseAllSessions can't close the session that the other checks still need.
#define SLOT(name)                                                                                                     \
    EXPECT_EQ(CKR_SLOT_ID_INVALID, CallWith(7, module->name)) << #name;                                                \
    EXPECT_TRUE(others.count(#name) != 0 || CallWith(0, module->name) == CKR_FUNCTION_NOT_SUPPORTED) << #name;
// The wrong handle is tried on the exceptions too, but they never get the real one, so
// C_CloseSession leaves it open.
#define SESSION(name)                                                                                                  \
    EXPECT_EQ(CKR_SESSION_HANDLE_INVALID, CallWith(kNoSuchSlot, module->name)) << #name;                               \
    EXPECT_TRUE(others.count(#name) != 0 || CallWith(session, module->name) == CKR_FUNCTION_NOT_SUPPORTED) << #name;
#define P11_FUNCTION(name, group) group(name)
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION

    module.Play(kFirstReader, EVT_CHANNEL_CARD_REMOVED);
    // The handle was good until the card went, and the answer names the missing token instead of
    // an invalid handle.
    EXPECT_EQ(CKR_TOKEN_NOT_PRESENT, module->C_Logout(session));
}

TEST(Functions, StandInTheOrderOfTheStandard)
{
    CScriptedHost module;
    CK_FUNCTION_LIST* list = nullptr;
    ASSERT_EQ(CKR_OK, module->C_GetFunctionList(&list));
    EXPECT_EQ(2, list->version.major);
    EXPECT_EQ(20, list->version.minor);
// Compares by member name, so two swapped entries in the list show up as two wrong addresses.
#define P11_FUNCTION(name, group) EXPECT_EQ(module.GetSymbol<CK_##name>(#name), list->name) << #name;
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION
}

TEST(Functions, TellOfTheLibraryAndAFreshToken)
{
    CScriptedHost module;
    ASSERT_EQ(CKR_OK, module->C_Initialize(nullptr));
    CK_INFO info;
    EXPECT_EQ(CKR_OK, module->C_GetInfo(&info));
    // The field has 32 characters, padded with blanks and without a final zero: 15 for the text
    // and 17 blanks. Hence the explicit length below.
    EXPECT_EQ("Scripted module" + std::string(17, ' '),
              std::string(reinterpret_cast<char*>(info.libraryDescription), 32));

    // Left uninitialized, so the blanks and the zero expected below must have been written by the
    // call.
    CK_TOKEN_INFO token;
    EXPECT_EQ(CKR_OK, module->C_GetTokenInfo(0, &token));
    EXPECT_EQ(std::string(32, ' '), std::string(reinterpret_cast<char*>(token.label), 32));
    EXPECT_EQ(CK_UNAVAILABLE_INFORMATION, token.ulMaxSessionCount);
    EXPECT_EQ(0u, token.ulTotalPublicMemory);
}
