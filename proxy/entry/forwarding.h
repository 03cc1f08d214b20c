/// Exported functions that do nothing but find the module and call its function of the same name.
#pragma once

#include "proxy/entry/entry_frame.h"

#include <tuple>

/// `call` gets the module, and the arguments with the slot id or session handle that the module knows.
template <typename Call, typename... Args>
CK_RV CallSlot(const char* name, const Call& call, CK_SLOT_ID slotID, Args... args)
{
    return RunEntry(
        name, EEntryLocks::Calls,
        [&] {
            const CP11ProxySlot* slot = g_pProxy->GetManager().GetProxySlotWithToken(slotID);
            return call(*slot->GetModule(), slot->GetModuleSlotId(), args...);
        },
        slotID, args...);
}

template <typename Call, typename... Args>
CK_RV CallSession(const char* name, const Call& call, CK_SESSION_HANDLE hSession, Args... args)
{
    return RunEntry(
        name, EEntryLocks::Calls,
        [&] {
            CK_SESSION_HANDLE moduleSession;
            const CP11ProxySlot* slot = g_pProxy->GetManager().GetModuleSession(hSession, &moduleSession);
            return call(*slot->GetModule(), moduleSession, args...);
        },
        hSession, args...);
}

/// The parameters of a function as PKCS#11 declares it.
template <typename Function>
struct parameters;
template <typename... Args>
struct parameters<CK_RV(Args...)>
{
    template <size_t Number>
    using at = std::tuple_element_t<Number, std::tuple<Args...>>;
};

#define PARAMETER(name, number) parameters<decltype(name)>::at<number> a##number
#define PARAMETERS_1(name) PARAMETER(name, 0)
#define PARAMETERS_2(name) PARAMETERS_1(name), PARAMETER(name, 1)
#define PARAMETERS_3(name) PARAMETERS_2(name), PARAMETER(name, 2)
#define PARAMETERS_4(name) PARAMETERS_3(name), PARAMETER(name, 3)
#define PARAMETERS_5(name) PARAMETERS_4(name), PARAMETER(name, 4)
#define PARAMETERS_6(name) PARAMETERS_5(name), PARAMETER(name, 5)
#define PARAMETERS_7(name) PARAMETERS_6(name), PARAMETER(name, 6)
#define PARAMETERS_8(name) PARAMETERS_7(name), PARAMETER(name, 7)
#define ARGUMENTS_1 a0
#define ARGUMENTS_2 ARGUMENTS_1, a1
#define ARGUMENTS_3 ARGUMENTS_2, a2
#define ARGUMENTS_4 ARGUMENTS_3, a3
#define ARGUMENTS_5 ARGUMENTS_4, a4
#define ARGUMENTS_6 ARGUMENTS_5, a5
#define ARGUMENTS_7 ARGUMENTS_6, a6
#define ARGUMENTS_8 ARGUMENTS_7, a7

/// FORWARD(CallSession, 4, C_Login): an exported function with so many arguments.
#define FORWARD(find, count, name)                                                                                     \
    CK_RV name(PARAMETERS_##count(name))                                                                               \
    {                                                                                                                  \
        return find(                                                                                                   \
            #name, [](CP11Module& module, auto... args) { return module.name(args...); }, ARGUMENTS_##count);          \
    }
