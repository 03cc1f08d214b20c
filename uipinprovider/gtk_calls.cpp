#include "uipinprovider/gtk_calls.h"

#include <cstdint>
#include <cstring>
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

void* GetAccessible(wxWindow* control) { return CallGtk<void*>("gtk_widget_get_accessible", control->GetHandle()); }

} // namespace

void DescribeLink(wxWindow* link, const wxString& name)
{
    CallGtk("atk_object_set_role", GetAccessible(link), CallGtk<int>("atk_role_for_name", "link"));
    CallGtk("atk_object_set_name", GetAccessible(link), name.utf8_str().data());
}

void SetDescription(wxWindow* control, const wxString& text)
{
    const char* old = CallGtk<const char*>("atk_object_get_description", GetAccessible(control));
    if (old == nullptr || strcmp(old, text.utf8_str()) != 0) // An old one would be told again.
        CallGtk("atk_object_set_description", GetAccessible(control), text.utf8_str().data());
}

void TakeKeyboard(wxWindow* window)
{
    // wxWindow::Raise would come with the time of the last key in this program, which may be too old.
    constexpr uint32_t kNow = 0;
    CallGtk("gdk_window_focus", CallGtk<void*>("gtk_widget_get_window", window->GetHandle()), kNow);
}

void PutOnAllWorkspaces(wxWindow* window) { CallGtk("gtk_window_stick", window->GetHandle()); }
