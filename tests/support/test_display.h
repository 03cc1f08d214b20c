/// An X server for tests that look at windows, and the hands of the person before it. Needs xvfb and xdotool.
#pragma once

#include "tests/support/read_command.h"

#include <cctype>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <string>

/// The display of this process and its children for the length of a scope; others may have theirs at the same time.
class CTestDisplay
{
public:
    CTestDisplay()
    {
        // The server ends with this process, also when that crashes.
        m_server = popen("echo $$; exec setpriv --pdeathsig KILL "
                         "Xvfb -displayfd 1 -screen 0 800x800x24 -nolisten tcp 2>/dev/null",
                         "r");
        int number;
        if (fscanf(m_server, "%d %d", &m_process, &number) == 2)
            setenv("DISPLAY", (":" + std::to_string(number)).c_str(), 1);
        unsetenv("WAYLAND_DISPLAY");
        setenv("NO_AT_BRIDGE", "1", 1); // there is no desktop around it
    }
    ~CTestDisplay()
    {
        unsetenv("DISPLAY");
        kill(m_process, SIGTERM);
        pclose(m_server);
    }

    CTestDisplay(const CTestDisplay&) = delete;
    CTestDisplay& operator=(const CTestDisplay&) = delete;

    /// The number of the visible window with this title, for xdotool; empty when none comes.
    static std::string WaitForWindow(const std::string& title)
    {
        const std::string window =
            ReadCommand("timeout 20 xdotool search --sync --onlyvisible --name '" + title + "' 2>/dev/null");
        return window.substr(0, window.find('\n'));
    }
    /// Without a window manager no window has the keyboard by itself.
    static void Focus(const std::string& window) { ReadCommand("timeout 20 xdotool windowfocus --sync " + window); }
    /// Words and names of keys, one after the other: {"1234", "Return"}.
    static void Type(std::initializer_list<const char*> inputs, int delay = 12)
    {
        for (const std::string input : inputs) {
            const bool isKey = isupper(input[0]);
            ReadCommand((isKey ? "xdotool key " : "xdotool type --delay " + std::to_string(delay) + " ") + input);
        }
    }

private:
    FILE* m_server;
    int m_process = 0;
};
