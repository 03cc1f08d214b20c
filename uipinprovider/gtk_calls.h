/// What GTK does for a window and wxWidgets doesn't offer.
#pragma once

class wxWindow;

/// Call it before the window is shown. Wayland has no such thing.
void PutOnAllWorkspaces(wxWindow* window);
