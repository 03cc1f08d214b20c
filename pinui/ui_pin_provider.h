/// What shows a PIN dialog.
#pragma once

#include "common/last_error.h"

#include <atomic>
#include <cstdint>

class CUIPinManagerCore;

/// This base is the silent provider: it shows no window, and fails with error 50 when it isn't silent.
class CUIPinProvider : public CLastError
{
public:
    explicit CUIPinProvider(bool silent);
    virtual ~CUIPinProvider();

    CUIPinProvider(const CUIPinProvider&) = delete;
    CUIPinProvider& operator=(const CUIPinProvider&) = delete;

    /// Binds the manager: values and decisions of the user go to it.
    virtual bool Open(CUIPinManagerCore* manager);
    /// Forced when the manager ends without an orderly end.
    virtual bool Close(bool force);
    /// Returns when the dialog has closed; the result is an EUIPinResult, untouched when there is none.
    virtual bool Exec(int* result);

    // For the open dialog, from any thread.
    virtual void OnEvent(uint64_t id, uint64_t value);
    virtual void OnEvent(uint64_t id, const char* text);
    virtual void OnEvent(uint64_t id, const void* data, uint64_t length);

    bool IsSilent() const { return m_silent; }
    void SetSilent(bool silent) { m_silent = silent; }

protected:
    std::atomic<CUIPinManagerCore*> m_manager{nullptr};

private:
    std::atomic<bool> m_silent;
};
