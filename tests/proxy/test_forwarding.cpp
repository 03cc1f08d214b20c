#include "tests/proxy/proxy_host.h"

#include <set>

namespace {

constexpr CK_RV kAnswer = CKR_PIN_EXPIRED; // of the module, to each function

/// Calls a function with the id or handle first and a different number in each other place. Returns the numbers.
template <typename First, typename... Rest>
std::vector<CK_ULONG> CallMarked(CK_RV (*function)(First, Rest...), First first, CK_RV* result)
{
    std::vector<CK_ULONG> marks{first};
    [[maybe_unused]] auto mark = [&](auto type) {
        marks.push_back(0x1100 + 0x11 * marks.size());
        return (decltype(type))marks.back(); // a number or a pointer
    };
    std::tuple<First, Rest...> arguments{first, mark(Rest{})...};
    *result = std::apply(function, arguments);
    return marks;
}

} // namespace

TEST(Functions, ReachTheModuleWithTheirArguments)
{
    const std::set<std::string> askBefore = {"C_GetSlotInfo", "C_GetTokenInfo"}; // for the slots' state
    CProxyHost proxy;
    proxy.second->SetSlots({{4, "Desk", "Card"}});
    ASSERT_EQ(CKR_OK, proxy->C_Initialize(nullptr));

    auto check = [&](const char* name, auto function, CK_ULONG id, CK_ULONG moduleId) {
        SCOPED_TRACE(name);
        proxy.second->SetResult(name, kAnswer);
        proxy.second->TakeCalls();
        CK_RV rv = CKR_OK;
        std::vector<CK_ULONG> marks = CallMarked(function, id, &rv);
        marks[0] = moduleId;
        EXPECT_EQ(kAnswer, rv);
        const std::vector<fake_call> calls = proxy.second->TakeCalls();
        ASSERT_EQ(1u, calls.size());
        EXPECT_EQ(name, calls[0].function);
        EXPECT_EQ(marks, calls[0].arguments);
        proxy.second->SetResult(name, CKR_OK);
    };

#define GENERAL(name)
#define WAIT(name)
#define SLOT(name)                                                                                                     \
    if (askBefore.count(#name) == 0)                                                                                   \
        check(#name, proxy->name, 1, 4);
#define SESSION(name)                                                                                                  \
    {                                                                                                                  \
        CK_SESSION_HANDLE session = 0;                                                                                 \
        ASSERT_EQ(CKR_OK, proxy->C_OpenSession(1, CKF_SERIAL_SESSION, nullptr, nullptr, &session));                    \
        check(#name, proxy->name, session, 0x10000 + session);                                                         \
    }
#define P11_FUNCTION(name, group) group(name)
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION
}
