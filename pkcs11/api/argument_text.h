/// The arguments of a PKCS#11 call as the log shows them: "0x00000001,0x7ffd0c3a2b10,0x00000004".
#pragma once

#include "common/log/log.h"
#include "pkcs11/api/cryptoki.h"
#include "pkcs11/api/log_style.h"

#include <cstddef>
#include <cstdio>
#include <type_traits>

class CArgumentText
{
public:
    template <typename... Args>
    explicit CArgumentText(Args... args)
    {
        (Add(args), ...);
    }

    const char* Get() const { return m_text; }

private:
    template <typename T>
    void Add(T value)
    {
        const char* comma = m_length == 0 ? "" : ",";
        if constexpr (std::is_pointer_v<T>)
            Append("%s%p", comma, reinterpret_cast<const void*>(value));
        else if constexpr (std::is_same_v<T, CK_BBOOL>)
            Append("%sCK_%s", comma, TrueFalseCapitals(value));
        else
            Append("%s0x%.8lx", comma, static_cast<unsigned long>(value) & kLogStyle.argumentMask);
    }

    template <typename... Values>
    void Append(const char* format, Values... values)
    {
        int added = snprintf(m_text + m_length, sizeof m_text - m_length, format, values...);
        if (added > 0 && m_length + added < sizeof m_text)
            m_length += added;
    }

    char m_text[256] = ""; // eight arguments, the most there are, take 176 at most
    size_t m_length = 0;
};
