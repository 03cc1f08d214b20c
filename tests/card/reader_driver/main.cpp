/// Readers to play with: a PC/SC service of one's own, for one command or until the end of input.
#include "tests/card/pcsc_service.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char kHelp[] = R"(Usage: simreader [READER[=KEYPAD]]... [-- COMMAND [ARGUMENT]...]
Starts a PC/SC service of its own with these readers plugged in, runs the command with it, and stops it again. Without a
command it runs until the end of input. KEYPAD is 'direct', 'startfinish' or 'escape', for the ways in which readers with
a keypad take a PIN. The machine's own PC/SC service goes on undisturbed.

The command finds in its environment
  PCSCLITE_CSOCK_NAME   where the service is: any PC/SC program goes there by itself
  READER1, READER2...   where a card is put into each reader:  simcard ias --socket "$READER1"

What a user presses on the keypad (digits, E enter, X cancel):  echo 1234E > "${READER1%.sock}.keys"
To pull a reader out, and plug it in again:                     rm "${READER1%.sock}"; touch "${READER1%.sock}"

Try it, in the folder of this program:
  ./simreader Desk -- sh -c './simcard ias --socket "$READER1" --state demo.card'
)";

struct Reader
{
    std::string name;
    PinPadMode keypad = PinPadMode::None;
};

[[noreturn]] void fail(const std::string& message)
{
    std::cerr << "simreader: " << message << std::endl;
    std::exit(2);
}

Reader parseReader(const std::string& text)
{
    const size_t equals = text.find('=');
    if (equals == std::string::npos)
        return {text};
    const std::optional<PinPadMode> keypad = pinPadModeByName(text.substr(equals + 1));
    if (!keypad)
        fail("no such keypad: " + text);
    return {text.substr(0, equals), *keypad};
}

int run(char** command)
{
    const pid_t process = fork();
    if (process == 0) {
        std::signal(SIGINT, SIG_DFL);
        execvp(command[0], command);
        std::perror(command[0]);
        _exit(127);
    }
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

/// Interrupts what waits, so that the service is stopped in any case.
void catchInterrupt()
{
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    sigaction(SIGINT, &action, nullptr);
    sigaction(SIGTERM, &action, nullptr);
}

} // namespace

int main(int argc, char** argv)
try {
    std::vector<Reader> readers;
    int next = 1;
    for (; next < argc && std::string(argv[next]) != "--"; ++next) {
        if (argv[next][0] == '-') {
            std::cout << kHelp;
            return std::string(argv[next]) == "--help" ? 0 : 2;
        }
        readers.push_back(parseReader(argv[next]));
    }
    if (readers.empty())
        readers.push_back({"Test Reader"});

    catchInterrupt();
    std::vector<std::string> names;
    for (const Reader& reader : readers) {
        if (std::find(names.begin(), names.end(), reader.name) != names.end())
            fail("two readers called " + reader.name);
        names.push_back(reader.name);
    }
    PcscService service(names);
    for (size_t i = 0; i < readers.size(); ++i) {
        service.plug(readers[i].name, readers[i].keypad);
        setenv(("READER" + std::to_string(i + 1)).c_str(), service.socketOf(readers[i].name).c_str(), true);
    }
    if (next + 1 < argc)
        return run(argv + next + 1);

    std::cout << "export PCSCLITE_CSOCK_NAME=" << std::getenv("PCSCLITE_CSOCK_NAME") << '\n';
    for (size_t i = 0; i < readers.size(); ++i)
        std::cout << "export READER" << i + 1 << '=' << service.socketOf(readers[i].name) << '\n';
    std::cout << std::flush;
    for (std::string line; std::getline(std::cin, line);) {
    }
    return 0;
} catch (const std::exception& error) {
    fail(error.what());
}
