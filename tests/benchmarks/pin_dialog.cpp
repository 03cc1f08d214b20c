/// How long a PIN dialog takes to appear when the card module opens it, beside what its program needs by itself.
#include "pinui/module/comm_ui_pin_provider.h"
#include "pinui/module/ui_pin_manager.h"
#include "tests/support/test_display.h"
#include "tests/uipinprovider/fake_module.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>

#include <X11/Xlib.h> // It comes last, because its macros are everyday words.

namespace {

/// A screen that tells when a window appears on it.
class CWatchedScreen
{
public:
    CWatchedScreen() : m_connection(XOpenDisplay(nullptr))
    {
        XSelectInput(m_connection, DefaultRootWindow(m_connection), SubstructureNotifyMask);
    }
    ~CWatchedScreen() { XCloseDisplay(m_connection); }

    /// The seconds from the call of `show` to the window. `show` returns when `close` has closed the window.
    double Measure(const std::function<void()>& show, const std::function<void()>& close)
    {
        XSync(m_connection, True);
        const auto start = std::chrono::steady_clock::now();
        std::thread caller(show);
        for (XEvent event = {}; event.type != MapNotify;)
            XNextEvent(m_connection, &event);
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        close();
        caller.join();
        return time.count();
    }

private:
    CTestDisplay m_display;
    Display* m_connection;
};

void AskForAPin(CUIPinManager& manager)
{
    manager.SetParam(UI_PIN_PP_OPERATION, UI_PIN_PP_OP_VERIFY | UI_PIN_PP_TYPE_PIN);
    manager.SetParam(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, uint64_t{8});
    manager.SetParam(UI_PIN_PP_VALUE_CURRENT, nullptr, 8);
}

/// The program is spawned directly, by a caller that is ready for it. It shows no window without one.
void ProgramByHand(benchmark::State& state)
{
    CWatchedScreen screen;
    CUIPinManager manager;
    AskForAPin(manager);
    std::string program = PIN_PROGRAM;
    std::string caller = "--caller=" + CFakeModule::GetId();
    char* arguments[] = {program.data(), caller.data(), nullptr};
    for (auto _ : state) {
        CFakeModule module;
        pid_t process = 0;
        const auto show = [&] {
            CAttributeStore parameters;
            if (posix_spawn(&process, arguments[0], nullptr, nullptr, arguments, environ) != 0 || !module.Connect() ||
                !manager.GetParamList(parameters) || module.Request(module.command, COMM_CMD_INIT, parameters) != 0)
                abort();
            module.Request(COMM_CMD_SHOW);
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
        };
        state.SetIterationTime(screen.Measure(show, [&] { module.Notify(UI_PIN_PP_EVENT_FORCE_STOP, 0); }));
    }
}
BENCHMARK(ProgramByHand)->UseManualTime()->Iterations(20)->Unit(benchmark::kMillisecond);

void DialogOfTheModule(benchmark::State& state)
{
    CWatchedScreen screen;
    CCommUIPinProvider provider(PIN_PROGRAM);
    CUIPinManager manager;
    for (auto _ : state) {
        AskForAPin(manager);
        const auto show = [&] {
            int result;
            if (!manager.Init(&provider) || !manager.Show(&result))
                abort();
        };
        state.SetIterationTime(
            screen.Measure(show, [&] { provider.OnEvent(UI_PIN_PP_EVENT_FORCE_STOP, uint64_t{0}); }));
        manager.Final(false);
    }
}
BENCHMARK(DialogOfTheModule)->UseManualTime()->Iterations(20)->Unit(benchmark::kMillisecond);

} // namespace
