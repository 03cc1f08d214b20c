/// For classes whose operations answer with success or failure, and keep the reason.
#pragma once

#include "common/error_numbers.h"

#include <atomic>
#include <cstdint>

class CLastError
{
public:
    /// 0 after a success. For reporting, from any thread: an operation's own result tells whether it worked.
    uint64_t GetLastError() const { return m_lastError; }

protected:
    CLastError() = default;
    ~CLastError() = default;

    /// Keeps the reason and gives the operation's result.
    bool Report(uint64_t error)
    {
        m_lastError = error;
        return error == 0;
    }

private:
    std::atomic<uint64_t> m_lastError{0};
};
