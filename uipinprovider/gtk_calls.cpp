#include "uipinprovider/gtk_calls.h"

#include <dlfcn.h>
#include <wx/window.h>

namespace {

/// wxWidgets has loaded GTK, so its functions are at hand. Its headers would be 46 more packages to build with.
template <typename Result = void, typename... Args>
Result CallGtk(const char* name, Args... args)
{
    const auto function = reinterpret_cast<Result (*)(Args...)>(dlsym(RTLD_DEFAULT, name));
    return function != nullptr ? function(args...) : Result();
}

} // namespace

void PutOnAllWorkspaces(wxWindow* window) { CallGtk("gtk_window_stick", window->GetHandle()); }
