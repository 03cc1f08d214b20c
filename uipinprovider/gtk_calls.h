/// What GTK does for a window and wxWidgets doesn't offer, above all for people who work with a screen reader.
#pragma once

class wxString;
class wxWindow;

/// For a control that draws its text itself.
void DescribeLink(wxWindow* link, const wxString& name);

/// A screen reader tells the text behind the control's name, and at once when it changes under the focus. It shows
/// nowhere.
void SetDescription(wxWindow* control, const wxString& text);

/// For a shown window, where no window manager gives it the keyboard.
void TakeKeyboard(wxWindow* window);

/// Call it before the window is shown. Wayland has no such thing.
void PutOnAllWorkspaces(wxWindow* window);
