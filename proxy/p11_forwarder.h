/// Calls into a card module, each with its lines in the log.
#pragma once

#include "common/log/log.h"
#include "pkcs11/api/argument_text.h"
#include "pkcs11/api/const_tables.h"

/// Has a method for each function of PKCS#11, of the same name and with the same arguments: `module.C_Login(...)`.
class CP11Forwarder
{
public:
#define P11_FUNCTION(name, group)                                                                                      \
    template <typename... Args>                                                                                        \
    CK_RV name(Args... args)                                                                                           \
    {                                                                                                                  \
        return Forward(#name, #name, &CK_FUNCTION_LIST::name, args...);                                                \
    }
#include "pkcs11/api/function_table.def"
#undef P11_FUNCTION

    /// Of the latest call, or of loading and unloading.
    CK_RV GetLastResult() const { return m_lastResult; }
    void ClearLastResult() { m_lastResult = CKR_OK; }

protected:
    template <typename T>
    struct same
    {
        using type = T;
    };
    template <typename... Args>
    using function_pointer = CK_RV (*CK_FUNCTION_LIST::*)(Args...);

    template <typename... Args>
    CK_RV Call(function_pointer<Args...> function, typename same<Args>::type... args)
    {
        if (m_functions == nullptr)
            m_lastResult = CKR_CRYPTOKI_NOT_INITIALIZED;
        else if (m_functions->*function == nullptr)
            m_lastResult = CKR_FUNCTION_NOT_SUPPORTED;
        else
            m_lastResult = (m_functions->*function)(args...);
        return m_lastResult;
    }

    template <typename... Args>
    CK_RV Forward(const char* nameBefore, const char* nameAfter, function_pointer<Args...> function,
                  typename same<Args>::type... args)
    {
        return RunLogged(
            nameBefore, nameAfter, [&] { return Call(function, args...); }, args...);
    }

    template <typename Work, typename... Args>
    CK_RV RunLogged(const char* nameBefore, const char* nameAfter, const Work& work, Args... args)
    {
        if (IsLogging())
            LogEnter("CP11Module::%s(%s)\n", nameBefore, CArgumentText(args...).Get());
        const CK_RV rv = work();
        if (IsLogging())
            LogLeave("CP11Module::%s( 0x%.8lx ) [ %s ]\n", nameAfter, rv, GetCkrName(rv));
        return rv;
    }

    CK_FUNCTION_LIST* m_functions = nullptr;
    CK_RV m_lastResult = CKR_OK;
};
