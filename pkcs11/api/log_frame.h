/// What every method of the framework does around its work: a line at its entry, one at its end, and one for a
/// failure, which it throws on.
#pragma once

#include "common/log/log.h"
#include "pkcs11/api/const_tables.h"
#include "pkcs11/api/log_style.h"
#include "pkcs11/api/p11_exception.h"

#include <cstdio>
#include <new>
#include <type_traits>

/// Runs the work; a failure is reported with its code and thrown on. Lack of memory is a failure like any other.
template <typename Work, typename Report>
auto RunReported(const Work& work, const Report& report) -> decltype(work())
{
    CK_RV code = CKR_OK;
    try {
        return work();
    } catch (const CP11Exception& e) {
        code = e.GetCode();
    } catch (const std::bad_alloc&) {
        code = CKR_HOST_MEMORY;
    }
    report(code);
    throw CP11Exception(code);
}

/// Runs work whose failure goes no further; CKR_OK when there was none.
template <typename Work>
CK_RV GetFailureOf(const Work& work)
{
    try {
        RunReported(work, [](CK_RV) {});
        return CKR_OK;
    } catch (const CP11Exception& e) {
        return e.GetCode();
    }
}

/// For methods that log nothing but their failures: "Class::Method ( 0x00000002 [ CKR_HOST_MEMORY ] )".
template <typename Work>
auto RunLoggingFailure(const char* method, const Work& work, uint64_t level = LOG_EXCEPTION) -> decltype(work())
{
    return RunReported(work,
                       [&](CK_RV code) { LogPrint(level, "%s( 0x%.8lx [ %s ] )\n", method, code, GetCkrName(code)); });
}

/// "Class::Method"; empty while no log is open.
class CMethodName
{
public:
    CMethodName(const char* className, const char* method)
    {
        m_text[0] = '\0';
        if (IsLogging())
            snprintf(m_text, sizeof m_text, "%s::%s", className, method);
    }

    const char* Get() const { return m_text; }

private:
    char m_text[96];
};

// The two forms of a failure line. Both take the method, the code and the code's name.
inline constexpr char kBracketFailure[] = "%s( 0x%.8lx [ %s ] )\n";
inline constexpr char kDashFailure[] = "%s( 0x%.8lx - %s )\n";

// The two forms of the last line of a method without a result.
inline constexpr char kSpacedReturn[] = "%s( )\n";
inline constexpr char kBareReturn[] = "%s()\n";

/// For all other methods:
///
///     return CLogFrame("CP11Token::GetObject", "0x%.8lx", handle).Run([&] { ...; return object; });
///
/// writes "CP11Token::GetObject(0x00000001)", then "CP11Token::GetObject( 0x7f0012345678 )" or the failure.
class CLogFrame
{
public:
    explicit CLogFrame(const char* method) : m_return(method), m_failure(method) { LogEnter("%s()\n", method); }
    CLogFrame(const char* method, const char* format, ...) __attribute__((format(printf, 3, 4)));

    CLogFrame(const CLogFrame&) = delete;
    CLogFrame& operator=(const CLogFrame&) = delete;

    // For the few methods whose last line names another one; readers of logs search for these texts.
    CLogFrame& ReturnsAs(const char* method)
    {
        if (kLogStyle.misnamesMethods)
            m_return = method;
        return *this;
    }
    CLogFrame& FailsAs(const char* method)
    {
        if (kLogStyle.misnamesMethods)
            m_failure = method;
        return *this;
    }

    /// For a method whose entry line is the one that names another: this name stands in its last line, in every log.
    CLogFrame& EndsAs(const char* method)
    {
        m_return = m_failure = method;
        return *this;
    }

    /// Another form of the failure line than kBracketFailure, such as kDashFailure.
    CLogFrame& FailsWith(const char* format)
    {
        m_failureFormat = format;
        return *this;
    }
    /// kBareReturn in the place of kSpacedReturn.
    CLogFrame& ReturnsWith(const char* format)
    {
        m_returnFormat = format;
        return *this;
    }
    /// Other words for a boolean result than YES and NO: TrueFalse, TrueFalseCapitals or OkFailed.
    CLogFrame& NamesResultBy(const char* (*words)(bool))
    {
        m_nameResult = words;
        return *this;
    }

    template <typename Work>
    auto Run(const Work& work, uint64_t failureLevel = LOG_EXCEPTION) -> decltype(work())
    {
        try {
            return RunReported([&] { return LogResult(work); },
                               [&](CK_RV code) {
                                   m_left = true;
                                   LogLeaveAt(failureLevel, m_failureFormat, m_failure, code, GetCkrName(code));
                               });
        } catch (...) {
            if (!m_left) // neither ours nor lack of memory, perhaps a cancelled thread
                LogLeaveAt(LOG_EXCEPTION, "%s( )\n", m_failure);
            throw;
        }
    }

private:
    template <typename Work>
    auto LogResult(const Work& work) -> decltype(work())
    {
        if constexpr (std::is_void_v<decltype(work())>) {
            work();
            LogLeave(m_returnFormat, m_return);
        } else {
            auto result = work();
            Leave(result);
            return result;
        }
    }

    static const char* YesNo(bool result) { return result ? "YES" : "NO"; }

    void Leave(bool result) { LogLeave("%s( %s )\n", m_return, m_nameResult(result)); }
    void Leave(CK_ULONG result) { LogLeave("%s( 0x%.8lx )\n", m_return, result); }
    void Leave(const void* result) { LogLeave("%s( %p )\n", m_return, result); }

    const char* m_return;
    const char* m_failure;
    const char* m_returnFormat = kSpacedReturn;
    const char* m_failureFormat = kBracketFailure;
    const char* (*m_nameResult)(bool) = YesNo;
    bool m_left = false;
};
