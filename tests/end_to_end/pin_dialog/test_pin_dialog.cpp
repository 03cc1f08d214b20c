/// The card module's side and the real PIN-entry program, with a person who types.
#include "tests/end_to_end/pin_dialog/pin_dialog_fixture.h"
#include "tests/pinui/fake_pin_pad.h"

#include <atomic>
#include <chrono>
#include <future>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include <X11/Xlib.h> // last: its macros are everyday words

namespace {

using namespace std::chrono_literals;
using clock = std::chrono::steady_clock;

/// What a window manager does when somebody clicks the close box.
void ClickCloseBox(const std::string& window)
{
    Display* display = XOpenDisplay(nullptr);
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.window = std::stoul(window);
    event.xclient.message_type = XInternAtom(display, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = static_cast<long>(XInternAtom(display, "WM_DELETE_WINDOW", False));
    XSendEvent(display, event.xclient.window, False, NoEventMask, &event);
    XCloseDisplay(display);
}

/// Gives the keyboard keys for these symbols. xdotool would borrow one for each stroke, and might give it back before a
/// busy program has looked it up.
void AddKeys(std::initializer_list<const char*> names)
{
    Display* display = XOpenDisplay(nullptr);
    int key = 200; // From here on the keys are for media players and the like.
    for (const char* name : names) {
        KeySym symbols[] = {XStringToKeysym(name), XStringToKeysym(name)};
        XChangeKeyboardMapping(display, key++, 2, symbols, 1);
    }
    XCloseDisplay(display);
}

/// The user's Wayland desktop in the current folder. It sends programs away again.
class CWaylandDesktop
{
public:
    CWaylandDesktop() : m_listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        const sockaddr_un address = {AF_UNIX, "wayland-0"};
        EXPECT_EQ(0, bind(m_listener, reinterpret_cast<const sockaddr*>(&address), sizeof address));
        EXPECT_EQ(0, listen(m_listener, 5));
        m_door = std::thread([this] {
            for (int visitor; (visitor = accept(m_listener, nullptr, nullptr)) >= 0; close(visitor))
                m_isVisited = true;
        });
    }
    ~CWaylandDesktop()
    {
        shutdown(m_listener, SHUT_RDWR);
        m_door.join();
        close(m_listener);
    }

    /// Whether a program has come since the last call.
    bool TakeVisit() { return m_isVisited.exchange(false); }

private:
    const int m_listener;
    std::atomic<bool> m_isVisited = false;
    std::thread m_door;
};

} // namespace

TEST_F(PinDialog, StaysOpenUntilThePinIsRight)
{
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  display.Type({"falsch"});
                  ReadCommand("xdotool keydown Return; sleep 1; xdotool keyup Return"); // counts once
                  display.Type({"geheim", "Return"});
              }));
    EXPECT_EQ("user falsch;user geheim;", token.TakeQuestions());
    EXPECT_EQ("geheim", GetValue(UI_PIN_PP_VALUE_CURRENT));
    EXPECT_EQ(2u, manager.GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS));
}

TEST_F(PinDialog, TakesNothingOfWhatIsTypedOnWhileItAppears)
{
    // Sums for a spreadsheet, from before the dialog comes to long after, however long that takes.
    std::atomic<bool> isSeen = false;
    auto typing = std::async(std::launch::async, [&] {
        while (!isSeen)
            ReadCommand("xdotool key --delay 70 1 2 5 0 Return 2 3 7 5 Return");
    });
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  std::this_thread::sleep_for(2s);
                  isSeen = true;
                  typing.wait();
                  std::this_thread::sleep_for(1s);
                  display.Type({"geheim", "Return"});
              }));
    EXPECT_EQ("user geheim;", token.TakeQuestions());
}

TEST_F(PinDialog, ChangesAPinOnlyWhenTheNewOneIsTypedTwice)
{
    SetOperation(UI_PIN_PP_OP_CHANGE);
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  display.Type({"geheim", "Tab", "geheim2", "Tab", "geheim3"});
                  display.Type({"BackSpace", "2", "Return"});
              }));
    EXPECT_EQ("user geheim;", token.TakeQuestions());
    EXPECT_EQ("geheim2", GetValue(UI_PIN_PP_VALUE_NEW));
}

TEST_F(PinDialog, GivesWhatWasTypedInUtf8)
{
    setenv("LC_ALL", "C", 1);
    SetOperation(UI_PIN_PP_OP_CHANGE);
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  AddKeys({"zcaron", "eacute", "odiaeresis"});
                  display.Type({"geheim", "Tab"});
                  // The first entry becomes one byte too long, the confirmation is right at the second try.
                  ReadCommand("xdotool key zcaron l u eacute 1 eacute BackSpace Tab zcaron l u odiaeresis 1 "
                              "Left BackSpace eacute Return");
              }));
    EXPECT_EQ("žlué1", GetValue(UI_PIN_PP_VALUE_NEW));
}

TEST_F(PinDialog, ClosesWhenNobodyTypesAnyMore)
{
    manager.SetParam(UI_PIN_PP_TIMEOUT, 3000ul);
    clock::time_point typed;
    EXPECT_EQ(UI_PIN_PP_RESULT_TIMEOUT, Run([&](const std::string&) {
                  display.Type({"geheim"}, 600);
                  typed = clock::now();
              }));
    EXPECT_GE(clock::now() - typed, 300ms); // each key gave it three seconds more
    EXPECT_EQ("", token.TakeQuestions());
}

TEST_F(PinDialog, ClosesAlsoWhenItsDisplayHasStalled)
{
    manager.SetParam(UI_PIN_PP_TIMEOUT, 4000ul);
    signal(SIGALRM, SIG_IGN); // as an application may have it
    ASSERT_TRUE(manager.Init(&provider));
    signal(SIGALRM, SIG_DFL);
    std::thread person([&] {
        WaitForDialog();
        display.Type({"1"}); // begins the time anew
        display.Freeze();
    });
    int result = UI_PIN_PP_RESULT_UNKNOWN;
    EXPECT_FALSE(manager.Show(&result));
    person.join();
    manager.Final(false);
    EXPECT_NE(std::string::npos, moduleLog.GetText().find("killed by signal : " + std::to_string(SIGALRM)));
}

TEST_F(PinDialog, CanBeCancelled)
{
    const struct
    {
        const char* how;
        uint64_t tries;
        std::function<void(const std::string&)> act;
        int result;
    } rows[] = {
        {"Escape", 3, [](const std::string&) { CTestDisplay::Type({"Escape"}); }, UI_PIN_PP_RESULT_CANCEL},
        {"Escape from a locked PIN", 0, [](const std::string&) { CTestDisplay::Type({"Escape"}); },
         UI_PIN_PP_RESULT_LOCKED},
        {"the close box", 3, ClickCloseBox, UI_PIN_PP_RESULT_CANCEL},
        {"the card is pulled", 3, [&](const std::string&) { token.isPresent = false; }, UI_PIN_PP_RESULT_CANCEL},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.how);
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, row.tries);
        EXPECT_EQ(row.result, Run(row.act));
    }
}

TEST_F(PinDialog, OffersARememberedPinUntilItsTimeIsUp)
{
    SetOperation(UI_PIN_PP_OP_VERIFY | UI_PIN_PP_FLAG_SIGNATURE_PIN | UI_PIN_PP_FLAG_CACHE_OFFERED |
                 UI_PIN_PP_FLAG_CACHE_VALID);
    token.pin = ""; // the module takes its own
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) { display.Type({"Return"}); }));
    EXPECT_EQ("user ;", token.TakeQuestions());

    token.pin = "geheim";
    manager.SetParam(UI_CACHE_PIN_PP_REST_TIME, 1ul);
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) {
                  std::this_thread::sleep_for(1500ms);
                  display.Type({"geheim", "Return"});
              }));
    EXPECT_EQ("user geheim;", token.TakeQuestions());

    manager.RemoveParam(UI_CACHE_PIN_PP_REST_TIME);
    EXPECT_EQ(UI_PIN_PP_RESULT_OK, Run([&](const std::string&) { // it was changed elsewhere
                  display.Type({"Return", "geheim", "Return"});
              }));
    EXPECT_EQ("user ;user geheim;", token.TakeQuestions());
}

TEST_F(PinDialog, SpeaksTheLanguageThatTheModuleAsksFor)
{
    manager.SetParam(UI_PIN_PP_LANGUAGE, "SK");
    EXPECT_EQ(UI_PIN_PP_RESULT_CANCEL, Run([&](const std::string& window) {
                  EXPECT_EQ("Overenie PIN\n", ReadCommand("xdotool getwindowname " + window));
                  display.Type({"Escape"});
              }));
}

TEST_F(PinDialog, TellsAScreenReaderItsFieldsARefusalAndTheDesktopsMenu)
{
    setenv("XDG_RUNTIME_DIR", std::filesystem::current_path().c_str(), 1);
    CTestService bus("dbus-daemon --session --nofork --print-address");
    setenv("DBUS_SESSION_BUS_ADDRESS", bus.ReadLine().c_str(), 1);
    unsetenv("NO_AT_BRIDGE");
    // A Czech desktop, also where only the locale C is installed; the dialog speaks English.
    std::filesystem::create_directory_symlink("/usr/lib/locale/C.utf8", "cs_CZ.utf8");
    setenv("LOCPATH", std::filesystem::current_path().c_str(), 1);
    setenv("LC_ALL", "cs_CZ.UTF-8", 1);
    manager.SetParam(UI_PIN_PP_LANGUAGE, "EN");
    SetOperation(UI_PIN_PP_OP_CHANGE);
    EXPECT_EQ(UI_PIN_PP_RESULT_CANCEL, Run([&](const std::string&) {
                  CTestService reader("/usr/bin/python3 '" SCREEN_READER "'");
                  const auto waitFor = [&](const std::string& start) {
                      std::string line;
                      do
                          line = reader.ReadLine();
                      while (!line.empty() && line.compare(0, start.size(), start) != 0);
                      return line;
                  };
                  for (const char* name : {"Current PIN", "New PIN", "New PIN (again)"})
                      EXPECT_EQ(name, reader.ReadLine());
                  display.Type({"falsch", "Tab", "geheim2", "Tab", "geheim2", "Return"});
                  EXPECT_EQ("Bad PIN value! Remaining attempts : 2", waitFor("Bad"));
                  if (std::filesystem::exists("/usr/share/locale/cs/LC_MESSAGES/gtk30.mo")) {
                      display.Type({"Menu"});
                      EXPECT_EQ("Vložit", waitFor("Vložit"));
                  }
                  token.isPresent = false; // closes the dialog
              }));
    unsetenv("LOCPATH");
    unsetenv("LC_ALL");
}

TEST_F(PinDialog, EndsWithTheEntryOnAPinPad)
{
    CChannel channel;
    CCardConnection connection(CHANNEL_TYPE_PCSC, "reader", CHANNEL_PROTOCOL_T1, CBuffer());
    manager.InitInterface(&channel, &connection);
    g_fakePinPad.isThere = true;
    g_fakePinPad.outcome = PINPAD_RESULT_WRONG_PIN;
    EXPECT_EQ(UI_PIN_PP_RESULT_WRONG_PIN, Run([&](const std::string& window) {
                  manager.PinPadProcessEvent(PINPAD_EVENT_START, 1);
                  ClickCloseBox(window);
                  for (int i = 0; i < 1000 && GetLog().find("OnCloseWindow( ") == std::string::npos; ++i)
                      std::this_thread::sleep_for(10ms);
                  EXPECT_NE(std::string::npos, GetLog().find("OnCloseWindow( FALSE )"));
                  EXPECT_EQ(window, CTestDisplay::WaitForWindow("PIN")) << "it has no close box";
                  manager.PinPadProcessEvent(PINPAD_EVENT_KEY, PINPAD_KEY_DIGIT);
                  manager.PinPadProcessEvent(PINPAD_EVENT_END, 1);
              }));
    g_fakePinPad = {};
}

TEST_F(PinDialog, EndsWithItsCaller)
{
    prctl(PR_SET_CHILD_SUBREAPER, 1); // the program comes to this process when its caller has gone
    const struct
    {
        const char* when;
        bool isAsking;
        std::chrono::seconds limit;
    } rows[] = {
        {"while the dialog waits", false, 3s},
        {"while the card is asked, and a forked process keeps the connection open", true, 8s},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.when);
        const pid_t caller = fork();
        if (caller == 0) {
            setpgid(0, 0);
            alarm(60);
            struct CHangingToken : CTestToken
            {
                bool VerifyPin(bool, const uint8_t*, uint64_t, uint64_t&) override
                {
                    fork();
                    pause();
                    return false;
                }
            } hangingToken;
            manager.InitInterface(&hangingToken);
            int result;
            _exit(manager.Init(&provider) && manager.Show(&result) ? 0 : 1);
        }
        const std::string window = WaitForDialog();
        const pid_t program = std::stoi(ReadCommand("xdotool getwindowpid " + window));
        if (row.isAsking)
            display.Type({"geheim", "Return"});
        std::this_thread::sleep_for(500ms);
        const clock::time_point start = clock::now();
        kill(caller, SIGKILL);
        siginfo_t end; // not collected yet: some parents are slow
        waitid(P_PID, static_cast<id_t>(caller), &end, WEXITED | WNOWAIT);
        int status = 0;
        EXPECT_EQ(program, waitpid(program, &status, 0));
        EXPECT_EQ(255, WEXITSTATUS(status));
        EXPECT_LT(clock::now() - start, row.limit);
        kill(-caller, SIGKILL); // the forked process
        waitpid(caller, nullptr, 0);
    }
}

TEST_F(PinDialog, LeavesNoCoreFileWhenItCrashes)
{
    rlimit size;
    getrlimit(RLIMIT_CORE, &size);
    size.rlim_cur = size.rlim_max;
    setrlimit(RLIMIT_CORE, &size);
    ASSERT_TRUE(manager.Init(&provider));
    siginfo_t end = {};
    std::thread person([&] {
        const pid_t program = std::stoi(ReadCommand("xdotool getwindowpid " + WaitForDialog()));
        kill(program, SIGQUIT);
        waitid(P_PID, static_cast<id_t>(program), &end, WEXITED | WNOWAIT);
    });
    int result;
    EXPECT_FALSE(manager.Show(&result));
    person.join();
    EXPECT_EQ(CLD_KILLED, end.si_code); // not CLD_DUMPED
    manager.Final(false);
}

TEST_F(PinDialog, FailsWithoutADisplay)
{
    setenv("DISPLAY", ":none", 1);
    const clock::time_point start = clock::now();
    EXPECT_FALSE(manager.Init(&provider));
    EXPECT_EQ(233u, manager.GetLastError());
    EXPECT_LT(clock::now() - start, 4s);
}

TEST_F(PinDialog, PrefersX11AndOpensOnNoDesktopThatItsCallerIsNotOn)
{
    CWaylandDesktop desktop;
    const struct
    {
        const char* environment;
        bool isOnX11;
        bool isOnWayland;
    } rows[] = {
        {"WAYLAND_DISPLAY=wayland-0", true, false},
        {"WAYLAND_DISPLAY=wayland-0 DISPLAY=", false, true},
        {"WAYLAND_DISPLAY=wayland-0 GDK_BACKEND=wayland", false, true},
        {"DISPLAY=", false, false}, // over ssh, while the same user's screen is locked
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.environment);
        const std::string command = std::string("XDG_RUNTIME_DIR=$PWD ") + row.environment + " '" PIN_PROGRAM "' -i 1";
        EXPECT_EQ(255, WEXITSTATUS(system((command + " 2>/dev/null").c_str())));
        EXPECT_EQ(row.isOnX11, GetLog().find("Run(") != std::string::npos);
        EXPECT_EQ(row.isOnWayland, desktop.TakeVisit());
    }
}

TEST_F(PinDialog, RefusesWrongArguments)
{
    const struct
    {
        const char* arguments;
        const char* log;
    } rows[] = {
        {"", "Caller ID not found!"},
        {"--caller=0", "Caller ID not found!"},
        {"--caller=-5", "Caller ID not found!"},
        {"--caller=4294967296", "Caller ID not found!"},
        {"--caller=1 --customer=md", "Unsupported customer (md)"},
        {"-i 1 -c MD", "customer : MD"}, // nobody answers
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.arguments);
        EXPECT_EQ(255, WEXITSTATUS(system((std::string("'" PIN_PROGRAM "' ") + row.arguments).c_str())));
        EXPECT_NE(std::string::npos, GetLog().find(row.log)) << GetLog();
        EXPECT_EQ(row.log == std::string("customer : MD"), GetLog().find("Run(") != std::string::npos);
    }
}
