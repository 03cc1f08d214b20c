/// An X server for tests that look at windows, and the hands of the person before it. Needs xvfb and xdotool.
#pragma once

#include "tests/support/read_command.h"

#include <cctype>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string>
#include <thread>

/// A program that runs for the length of a scope, but no longer than the thread that started it, also in a crash.
class CTestService
{
public:
    explicit CTestService(const std::string& command)
        : m_output(popen(("echo $$; exec setpriv --pdeathsig KILL " + command + " 2>/dev/null").c_str(), "r")),
          m_process(atoi(ReadLine().c_str()))
    {}
    ~CTestService()
    {
        kill(m_process, SIGTERM);
        kill(m_process, SIGCONT);
        pclose(m_output);
    }

    CTestService(const CTestService&) = delete;
    CTestService& operator=(const CTestService&) = delete;

    /// What it writes, line by line; empty when it has ended.
    std::string ReadLine()
    {
        char line[500];
        if (fgets(line, sizeof line, m_output) == nullptr)
            return "";
        line[strcspn(line, "\n")] = 0;
        return line;
    }
    void Freeze() const { kill(m_process, SIGSTOP); }

private:
    FILE* m_output;
    int m_process;
};

/// The display of this process and its children for the length of a scope; others may have theirs at the same time.
class CTestDisplay : public CTestService
{
public:
    explicit CTestDisplay(const std::string& size = "800x800")
        : CTestService("Xvfb -displayfd 1 -screen 0 " + size + "x24 -nolisten tcp")
    {
        setenv("DISPLAY", (":" + ReadLine()).c_str(), 1);
        unsetenv("WAYLAND_DISPLAY");
        setenv("NO_AT_BRIDGE", "1", 1); // there is no desktop around it
    }
    ~CTestDisplay() { unsetenv("DISPLAY"); }

    /// The number of the visible window with this title, for xdotool; empty when none comes.
    static std::string WaitForWindow(const std::string& title)
    {
        const std::string window =
            ReadCommand("timeout 20 xdotool search --sync --onlyvisible --name '" + title + "' 2>/dev/null");
        return window.substr(0, window.find('\n'));
    }
    /// Without a window manager no window has the keyboard by itself.
    static void Focus(const std::string& window) { ReadCommand("timeout 20 xdotool windowfocus --sync " + window); }
    /// Words and names of keys, one after the other: {"1234", "Return"}. As a person does, it looks at the window
    /// before it types, and reads what Enter has led to.
    static void Type(std::initializer_list<const char*> inputs, int delay = 12)
    {
        std::chrono::seconds pause(1);
        for (const std::string input : inputs) {
            std::this_thread::sleep_for(pause);
            pause = std::chrono::seconds(input == "Return" ? 2 : 0);
            const bool isKey = isupper(input[0]);
            ReadCommand((isKey ? "xdotool key " : "xdotool type --delay " + std::to_string(delay) + " ") + input);
        }
    }
};
