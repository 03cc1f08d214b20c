#include "pinui/ui_pin_provider.h"

#include "common/log/log.h"

CUIPinProvider::CUIPinProvider(bool silent) : m_silent(silent)
{
    LogEnter("CUIPinProvider::CUIPinProvider(%s)\n", silent ? "silent" : "default");
    LogLeave("CUIPinProvider::CUIPinProvider( )\n");
}

CUIPinProvider::~CUIPinProvider()
{
    LogEnter("CUIPinProvider::~CUIPinProvider()\n");
    LogLeave("CUIPinProvider::~CUIPinProvider( )\n");
}

bool CUIPinProvider::Open(CUIPinManagerCore* manager)
{
    LogEnter("CUIPinProvider::Open(%p)\n", manager);
    const bool done = Report(manager == nullptr ? kErrorInvalidParameter : IsSilent() ? 0 : kErrorNotSupported);
    LogLeave("CUIPinProvider::Open( %s )\n", TrueFalse(done));
    return done;
}

bool CUIPinProvider::Close(bool force)
{
    LogEnter("CUIPinProvider::Close(%s)\n", TrueFalse(force));
    const bool done = Report(IsSilent() ? 0 : kErrorNotSupported);
    LogLeave("CUIPinProvider::Close( %s )\n", TrueFalse(done));
    return done;
}

bool CUIPinProvider::Exec(int* result)
{
    LogEnter("CUIPinProvider::Exec(%p)\n", result);
    const bool done = Report(IsSilent() ? 0 : kErrorNotSupported);
    LogLeave("CUIPinProvider::Exec( %s )\n", TrueFalse(done));
    return done;
}

void CUIPinProvider::OnEvent(uint64_t id, uint64_t value)
{
    LogEnter("CUIPinProvider::OnEvent(0x%.8lx,0x%.8lx)\n", id, value);
    LogLeave("CUIPinProvider::OnEvent( )\n");
}

void CUIPinProvider::OnEvent(uint64_t id, const char* text)
{
    LogEnter("CUIPinProvider::OnEvent(0x%.8lx,%p)\n", id, text);
    LogLeave("CUIPinProvider::OnEvent( )\n");
}

void CUIPinProvider::OnEvent(uint64_t id, const void* data, uint64_t length)
{
    LogEnter("CUIPinProvider::OnEvent(0x%.8lx,%p,0x%.8lx)\n", id, data, length);
    LogLeave("CUIPinProvider::OnEvent( )\n");
}
