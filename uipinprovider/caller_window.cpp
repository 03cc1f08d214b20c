#include "uipinprovider/caller_window.h"

#include <climits>
#include <memory>
#include <unistd.h>

#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace {

/// The X display; null where there is none. Other programs close windows while they are looked at: such errors, which
/// would end this program, are ignored meanwhile.
class CDisplay
{
public:
    CDisplay() : m_display(XOpenDisplay(nullptr))
    {
        if (m_display != nullptr)
            m_oldHandler = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    }
    ~CDisplay()
    {
        if (m_display == nullptr)
            return;
        XCloseDisplay(m_display); // brings in the last errors
        XSetErrorHandler(m_oldHandler);
    }

    CDisplay(const CDisplay&) = delete;
    CDisplay& operator=(const CDisplay&) = delete;

    operator Display*() const { return m_display; }

private:
    Display* m_display;
    XErrorHandler m_oldHandler = nullptr;
};

template <typename T>
using x_data = std::unique_ptr<T, int (*)(void*)>;

struct window_property
{
    x_data<unsigned char> data{nullptr, XFree};
    unsigned long count = 0; // of items; those of 32 bits are longs here
    int format = 0;
};

window_property ReadProperty(Display* display, Window window, const char* name, Atom type, long length)
{
    window_property property;
    Atom actualType;
    unsigned long bytesLeft;
    unsigned char* data = nullptr;
    if (XGetWindowProperty(display, window, XInternAtom(display, name, False), 0, length, False, type, &actualType,
                           &property.format, &property.count, &bytesLeft, &data) != Success)
        return {};
    property.data.reset(data);
    return property;
}

unsigned long GetWindowCardinal(Display* display, Window window, const char* name)
{
    const window_property property = ReadProperty(display, window, name, XA_CARDINAL, 1);
    return property.format == 32 && property.count > 0 ? *reinterpret_cast<unsigned long*>(property.data.get()) : 0;
}

std::string GetWindowString(Display* display, Window window, const char* name)
{
    const window_property property = ReadProperty(display, window, name, AnyPropertyType, 1000);
    return property.format == 8 ? std::string(property.data.get(), property.data.get() + property.count) : "";
}

/// Toolkits keep windows that nobody ever sees. A minimised one isn't mapped either, but the window manager has marked
/// it.
bool IsForUser(Display* display, Window window)
{
    XWindowAttributes attributes;
    return (XGetWindowAttributes(display, window, &attributes) != 0 && attributes.map_state != IsUnmapped) ||
           ReadProperty(display, window, "WM_STATE", AnyPropertyType, 1).count > 0;
}

Window FindWindowByPid(Display* display, Window window, unsigned long process)
{
    if (GetWindowCardinal(display, window, "_NET_WM_PID") == process && IsForUser(display, window))
        return window;
    Window root, parent;
    Window* list = nullptr;
    unsigned count = 0;
    if (XQueryTree(display, window, &root, &parent, &list, &count) == 0)
        return None;
    const x_data<Window> children(list, XFree);
    for (unsigned i = 0; i < count; ++i)
        if (const Window found = FindWindowByPid(display, list[i], process))
            return found;
    return None;
}

int OrThisProcess(int process) { return process != 0 ? process : getpid(); }

} // namespace

std::string GetProcessPath(int process)
{
    char path[PATH_MAX];
    const std::string link = "/proc/" + std::to_string(OrThisProcess(process)) + "/exe";
    const ssize_t length = readlink(link.c_str(), path, sizeof path);
    return length > 0 ? std::string(path, length) : "";
}

std::string GetProcessWindowTitle(int process)
{
    const CDisplay display;
    if (display == nullptr)
        return "";
    const Window window = FindWindowByPid(display, DefaultRootWindow(static_cast<Display*>(display)),
                                          static_cast<unsigned long>(OrThisProcess(process)));
    return window != None ? GetWindowString(display, window, "_NET_WM_NAME") : "";
}

bool HasWindowManager()
{
    const CDisplay display;
    return display != nullptr && ReadProperty(display, DefaultRootWindow(static_cast<Display*>(display)),
                                              "_NET_SUPPORTING_WM_CHECK", XA_WINDOW, 1)
                                         .count > 0;
}
