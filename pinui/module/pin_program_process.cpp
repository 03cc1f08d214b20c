#include "pinui/module/pin_program_process.h"

#include "common/error_numbers.h"
#include "common/log/log.h"

#include <chrono>
#include <csignal>
#include <cstring>
#include <exception>
#include <fcntl.h>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr size_t kMaxWords = 15;
constexpr uint32_t kGlance = 5; // ms between two looks at the program
constexpr int kMaxKills = 3;

/// The words of a text, split at blanks, in the text's own memory. The vector ends with a null pointer.
std::vector<char*> SplitWords(char* program, char* text)
{
    std::vector<char*> words = {program};
    char* rest = text;
    while (char* word = strsep(&rest, " "))
        if (*word != 0 && words.size() <= kMaxWords)
            words.push_back(word);
    words.push_back(nullptr);
    return words;
}

/// In the child of an application with threads: only calls that are safe in a signal handler, no memory, no log.
[[noreturn]] void BecomeProgram(const char* path, char* const* words, int gate, uint32_t delay)
{
    // The application's own handlers must not run in this copy of it.
    for (int number = 1; number < NSIG; ++number) {
        struct sigaction action;
        if (sigaction(number, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
            signal(number, SIG_DFL);
    }
    // Nor does the program inherit what the calling thread happens to block.
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    pollfd release = {gate, POLLIN, 0};
    poll(&release, 1, static_cast<int>(delay));
    const int null = open("/dev/null", O_RDONLY);
    for (int standard = STDIN_FILENO; standard <= STDERR_FILENO; ++standard)
        if (null != standard)
            dup2(null, standard);
    if (close_range(STDERR_FILENO + 1, ~0u, 0) != 0)
        for (int file = STDERR_FILENO + 1; file < 1024; ++file)
            close(file);
    execv(path, words);
    _exit(1);
}

} // namespace

uint64_t CPinProgramProcess::Start(const char* path, const char* arguments, uint32_t delay)
{
    m_id = 0;
    std::string program; // the words point into these two
    std::string text;
    std::vector<char*> words;
    try {
        const char* separator = strrchr(path, '/');
        program = separator != nullptr ? separator + 1 : path;
        text = arguments != nullptr ? arguments : "";
        words = SplitWords(program.data(), text.data());
    } catch (const std::exception&) {
        return kErrorNotEnoughMemory;
    }

    m_gate = eventfd(0, EFD_CLOEXEC); // Without one the process waits for the whole delay.
    const pid_t child = fork();
    if (child == 0)
        BecomeProgram(path, words.data(), m_gate, delay);
    if (child < 0) {
        LogPrint(LOG_ERROR, "fork [ failed ].\n");
        Release();
        return kErrorProcessAborted;
    }
    LogPrint(LOG_INFO, "Master : current(%d), parent(%d), child(%d)\n", getpid(), getppid(), child);
    m_id = child;
    return 0;
}

void CPinProgramProcess::Release()
{
    if (m_gate < 0)
        return;
    eventfd_write(m_gate, 1);
    close(m_gate);
    m_gate = -1;
}

bool CPinProgramProcess::HasEnded() const
{
    siginfo_t ended = {};
    // Only looks: Finish collects the program.
    return waitid(P_PID, m_id, &ended, WEXITED | WNOHANG | WNOWAIT) != 0 || ended.si_pid != 0;
}

void CPinProgramProcess::WaitForEnd(uint32_t time) const
{
    for (uint32_t waited = 0; waited < time && !HasEnded(); waited += kGlance)
        std::this_thread::sleep_for(std::chrono::milliseconds(kGlance));
}

void CPinProgramProcess::Kill() const
{
    LogPrint(LOG_INFO, "Killing child process %d.\n", m_id);
    if (kill(m_id, SIGKILL) == 0)
        LogPrint(LOG_INFO, "The process '%d' successfully terminated.\n", m_id);
    else
        LogPrint(LOG_WARNING, "The process '%d' was not terminated.\n", m_id);
}

void CPinProgramProcess::Finish(uint32_t pause, int patience)
{
    Release();
    if (m_id <= 0)
        return;
    LogPrint(LOG_INFO, ">> Wait for process %d\n", m_id);
    int status = 0;
    pid_t ended = 0;
    for (int pass = 0;; ++pass) {
        ended = waitpid(m_id, &status, WNOHANG);
        LogPrint(LOG_INFO, "waitpid = %d\n", ended);
        if (ended != 0 || pass == patience + kMaxKills)
            break;
        if (pass < patience)
            LogPrint(LOG_INFO, "Parent waiting for process %d %d second(s).\n", m_id, pass);
        else
            Kill();
        WaitForEnd(pause);
    }
    if (ended > 0 && WIFEXITED(status))
        LogPrint(LOG_INFO, "Child process %d exit code : %d\n", m_id, WEXITSTATUS(status));
    else if (ended > 0 && WIFSIGNALED(status))
        LogPrint(LOG_INFO, "Child process %d killed by signal : %d\n", m_id, WTERMSIG(status));
    LogPrint(LOG_INFO, "<< Wait for process %d\n", m_id);
    m_id = 0;
}
