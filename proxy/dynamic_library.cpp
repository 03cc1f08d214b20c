#include "proxy/dynamic_library.h"

#include "common/log/log.h"

#include <dlfcn.h>
#include <strings.h>

namespace {

// What is released.
constexpr uint32_t kOneReference = 0x1;
constexpr uint32_t kName = 0x2;
constexpr uint32_t kErrorText = 0x4;
constexpr uint32_t kAllReferences = 0x80000000 | kOneReference;
constexpr uint32_t kEverything = kAllReferences | kName | kErrorText;

const char* ToResultText(uint64_t error) { return TrueFalseCapitals(error == 0); }

} // namespace

CDynamicLibrary::CDynamicLibrary()
{
    LogEnter("CDynamicLibrary::CDynamicLibrary()\n");
    LogLeave("CDynamicLibrary::CDynamicLibrary() [  ]\n");
}

CDynamicLibrary::CDynamicLibrary(const char* name, bool load)
{
    LogEnter("CDynamicLibrary::CDynamicLibrary(%p,%s)\n", static_cast<const void*>(name), TrueFalse(load));
    if (name != nullptr) {
        LogPrint(LOG_INFO, "Module name : %s\n", name);
        m_name = name;
        if (load)
            Load();
    } else {
        m_lastError = kErrorInvalidParameter;
    }
    LogLeave("CDynamicLibrary::CDynamicLibrary() [  ]\n");
}

CDynamicLibrary::CDynamicLibrary(void* handle)
{
    LogEnter("CDynamicLibrary::CDynamicLibrary(%p)\n", handle);
    if (handle != nullptr)
        Attach(handle, 1);
    else
        m_lastError = kErrorInvalidParameter;
    LogLeave("CDynamicLibrary::CDynamicLibrary() [  ]\n");
}

CDynamicLibrary::~CDynamicLibrary()
{
    LogEnter("CDynamicLibrary::~CDynamicLibrary()\n");
    release(kEverything);
    LogLeave("CDynamicLibrary::~CDynamicLibrary() [  ]\n");
}

void CDynamicLibrary::release(uint32_t what)
{
    LogEnter("CDynamicLibrary::release(0x%.8x)\n", what);
    m_lastError = 0;
    if (what & kErrorText)
        m_errorText.reset();
    if (what & kName)
        m_name.reset();
    if (what & kOneReference)
        CloseReferences((what & kAllReferences) == kAllReferences);
    LogLeave("CDynamicLibrary::release() [  ]\n");
}

void CDynamicLibrary::CloseReferences(bool all)
{
    while (m_references > 0) {
        if (dlclose(m_handle) != 0) {
            FailInLoader(kErrorInvalidHandle, "dlclose");
            return;
        }
        --m_references;
        if (!all)
            break;
    }
    if (m_references == 0)
        m_handle = nullptr;
}

void CDynamicLibrary::FailInLoader(uint64_t error, const char* function)
{
    m_lastError = error;
    const char* text = dlerror();
    SetErrorText(text != nullptr ? text : "");
    LogPrint(LOG_ERROR, "%s [ %s ].\n", function, GetErrorText());
}

void CDynamicLibrary::SetErrorText(const char* text)
{
    if (text != nullptr)
        m_errorText = text;
    else
        m_errorText.reset();
}

bool CDynamicLibrary::Load()
{
    LogEnter("CDynamicLibrary::Load()\n");
    m_lastError = 0;
    if (!m_name) {
        m_lastError = kErrorInvalidParameter;
    } else if (void* handle = dlopen(m_name->c_str(), RTLD_LAZY)) {
        m_handle = handle; // the same for every reference
        ++m_references;
    } else {
        FailInLoader(kErrorModuleNotFound, "dlopen");
    }
    LogLeave("CDynamicLibrary::Load() [ %s ]\n", ToResultText(m_lastError));
    return m_lastError == 0;
}

bool CDynamicLibrary::Load(const char* name)
{
    LogEnter("CDynamicLibrary::Load(%p)\n", static_cast<const void*>(name));
    if (name == nullptr || *name == 0) {
        m_lastError = kErrorInvalidParameter;
    } else {
        LogPrint(LOG_INFO, "Module  : %s\n", name);
        LogPrint(LOG_INFO, "Current : %s\n", m_name ? m_name->c_str() : "(null)");
        if (m_name && strcasecmp(m_name->c_str(), name) != 0)
            release(kEverything);
        if (!m_name)
            m_name = name;
        Load();
    }
    LogLeave("CDynamicLibrary::Load() [ %s ]\n", ToResultText(m_lastError));
    return m_lastError == 0;
}

bool CDynamicLibrary::Unload(bool all)
{
    LogEnter("CDynamicLibrary::Unload(%s)\n", TrueFalse(all));
    if (m_handle != nullptr)
        release(all ? kAllReferences : kOneReference);
    else
        m_lastError = kErrorInvalidHandle;
    LogLeave("CDynamicLibrary::Unload() [ %s ]\n", ToResultText(m_lastError));
    return m_lastError == 0;
}

bool CDynamicLibrary::Attach(void* handle, int references)
{
    LogEnter("CDynamicLibrary::Attach(%p,%d)\n", handle, references);
    if (handle != nullptr)
        release(kEverything);
    else
        m_lastError = kErrorInvalidParameter;
    if (m_lastError == 0) {
        m_handle = handle;
        m_references = references > 0 ? references : 0;
    }
    LogLeave("CDynamicLibrary::Attach() [ %s ]\n", ToResultText(m_lastError));
    return m_lastError == 0;
}

void* CDynamicLibrary::Detach()
{
    LogEnter("CDynamicLibrary::Detach()\n");
    void* handle = m_handle;
    if (handle != nullptr) {
        release(kErrorText);
        m_handle = nullptr;
        m_references = 0;
    } else {
        m_lastError = kErrorInvalidHandle;
    }
    LogLeave("CDynamicLibrary::Detach() [ %p ]\n", handle);
    return handle;
}

void* CDynamicLibrary::GetAddress(const char* symbol)
{
    LogEnter("CDynamicLibrary::GetAddress(%p)\n", static_cast<const void*>(symbol));
    void* address = nullptr;
    m_lastError = 0;
    if (symbol == nullptr) {
        m_lastError = kErrorInvalidParameter;
    } else {
        LogPrint(LOG_INFO, "Address : %s\n", symbol);
        if (m_handle == nullptr)
            m_lastError = kErrorInvalidHandle;
        else if ((address = dlsym(m_handle, symbol)) == nullptr)
            FailInLoader(kErrorProcedureNotFound, "dlsym");
    }
    LogLeave("CDynamicLibrary::GetAddress() [ %p ]\n", address);
    return address;
}
