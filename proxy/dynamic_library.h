/// A shared library that is opened at run time.
#pragma once

#include "common/error_numbers.h"

#include <cstdint>
#include <optional>
#include <string>

/// Closes the library as often as it has opened it.
class CDynamicLibrary
{
public:
    CDynamicLibrary();
    CDynamicLibrary(const char* name, bool load);
    explicit CDynamicLibrary(void* handle);
    ~CDynamicLibrary();

    CDynamicLibrary(const CDynamicLibrary&) = delete;
    CDynamicLibrary& operator=(const CDynamicLibrary&) = delete;

    bool Load();
    /// A library of another name is closed first; letter case makes no difference.
    bool Load(const char* name);
    /// Gives back all references, or one.
    bool Unload(bool all);
    /// Takes over a handle with so many references; one without any is only borrowed.
    bool Attach(void* handle, int references);
    /// Hands out the handle and forgets it.
    void* Detach();
    void* GetAddress(const char* symbol);

    bool IsLoaded() const { return m_handle != nullptr; }
    uint64_t GetLastError() const { return m_lastError; }
    // Null when there is none.
    const char* GetName() const { return m_name ? m_name->c_str() : nullptr; }
    const char* GetErrorText() const { return m_errorText ? m_errorText->c_str() : nullptr; }
    void SetErrorText(const char* text);

private:
    void release(uint32_t what);
    void CloseReferences(bool all);
    void FailInLoader(uint64_t error, const char* function);

    std::optional<std::string> m_name;
    void* m_handle = nullptr;
    uint64_t m_references = 0;
    uint64_t m_lastError = 0;
    std::optional<std::string> m_errorText; // the loader's
};
