/// Which program asks for the PIN: its file and its window. All texts are UTF-8, and empty when there is nothing to
/// tell.
#pragma once

#include <string>

// Process 0 is this one.
std::string GetProcessPath(int process);
/// The title of the process's first top-level window.
std::string GetProcessWindowTitle(int process);

/// On X11 somebody else may place the windows, and know where the user works.
bool HasWindowManager();
