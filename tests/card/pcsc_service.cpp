/*
 * Runs a pcscd process with its files in a temporary folder and works its readers through files
 * there. The constructor lays out the folder and the driver bundle, sets the socket's environment
 * variable and forks the service; the destructor stops it and deletes the folder. Creating
 * usb/readerN plugs a reader in and removing it unplugs it, and the effect is then polled for
 * through the PC/SC library. The order of m_readers gives N, and m_names holds the names that the
 * service gave, so plug() must come before insert() and sleep().
 */
#include "tests/card/pcsc_service.h"

#include "tests/support/own_namespace.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sched.h>
#include <stdexcept>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <winscard.h>

namespace fs = std::filesystem;

namespace {

constexpr char kProgram[] = "/usr/sbin/pcscd";
constexpr char kDriverFolder[] = "/usr/lib/pcsc/drivers";
// The path of the build folder may hold blanks and colons, at which LD_PRELOAD is split.
constexpr char kPreload[] = "LD_PRELOAD=/usr/lib/pcsc/drivers/plug_udev.so";

template <typename Condition>
void waitFor(const char* what, const Condition& condition)
{
    // The time is looked at only after a failed try, so the condition is tested at least once.
    // What the condition throws passes through, which start() relies on.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error(std::string("still waiting for ") + what);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
}

void writeFile(const fs::path& path, const std::string& text)
{
    // The rename replaces the file in one step, so whoever opens it finds the old text or the
    // whole new one, not half of it.
    const fs::path unfinished = path.string() + ".new";
    std::ofstream(unfinished) << text;
    fs::rename(unfinished, path);
}

/// One string a line, or the service sees only the first.
std::string plistArray(const char* key, const std::vector<std::string>& values)
{
    std::string text = "<key>" + std::string(key) + "</key><array>\n";
    for (const std::string& value : values)
        text += "<string>" + value + "</string>\n";
    return text + "</array>\n";
}

} // namespace

/// All contexts of the PC/SC library write to one table of readers, without a lock. And a thread that still waits for a
/// card when the program ends is left behind.
extern "C" const char* __tsan_default_suppressions()
{
    return "race:libpcsclite.so.1\nthread:CChannelPCSC::ConnectCard\n";
}

PcscService::PcscService(const std::vector<std::string>& readers)
    : m_readers(readers), m_folder(fs::temp_directory_path() / ("pcsc-" + std::to_string(getpid())))
{
    // The process ID keeps programs apart that run at once, but IDs are used again, so a folder
    // left by an earlier process has to go first.
    fs::remove_all(m_folder);
    for (const char* folder : {"run", "usb", "conf", "drivers/test.bundle/Contents/Linux"})
        fs::create_directories(fs::path(m_folder) / folder);
    writeDriverList();
    // Must precede start(), which already asks for the service by this socket. Inside the service
    // the same socket lies in /run, as runService() puts the run folder there.
    setenv("PCSCLITE_CSOCK_NAME", (m_folder + "/run/pcscd/pcscd.comm").c_str(), true);
    start();
}

PcscService::~PcscService()
{
    stop();
    // With an error code, remove_all doesn't throw for a file that can't be deleted, which in a
    // destructor would end the program.
    std::error_code ignored;
    fs::remove_all(m_folder, ignored);
}

void PcscService::writeDriverList() const
{
    // The three arrays of the list belong together by position: the second reader has the second
    // name, vendor 0x1234 and product 0x0002.
    std::vector<std::string> vendors, products;
    for (size_t i = 1; i <= m_readers.size(); ++i) {
        vendors.push_back("0x1234");
        products.push_back("0x000" + std::to_string(i));
    }
    const fs::path contents = m_folder + "/drivers/test.bundle/Contents";
    fs::create_symlink(READER_DRIVER, contents / "Linux/libreader_driver.so");
    fs::create_symlink(PLUG_UDEV, m_folder + "/drivers/plug_udev.so");
    std::ofstream(contents / "Info.plist")
        << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\"><dict>\n"
           "<key>CFBundleExecutable</key><string>libreader_driver.so</string>\n"
           "<key>ifdCapabilities</key><string>0x00000000</string>\n"
           "<key>ifdManufacturerString</key><string>test</string>\n"
        << plistArray("ifdVendorID", vendors) << plistArray("ifdProductID", products)
        << plistArray("ifdFriendlyName", m_readers) << "</dict></plist>\n";
}

void PcscService::start()
{
    m_process = fork();
    if (m_process == 0)
        runService();
    waitFor("the PC/SC service", [this] {
        // Notices a service that has already ended, instead of polling for it until the time is
        // up.
        if (waitpid(m_process, nullptr, WNOHANG) == m_process)
            throw std::runtime_error("the PC/SC service doesn't start");
        return isRunning();
    });
}

/// It ends with its starter, and is the group of processes that stop() and freeze() reach.
void PcscService::runService() const
{
    setpgid(0, 0);
    // This setting survives execvp but isn't inherited by child processes, so setpriv sets it once
    // more for the service that proot starts.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::string run = m_folder + "/run", drivers = m_folder + "/drivers", conf = m_folder + "/conf";
    const std::string shownRun = run + ":/run", shownDrivers = drivers + ":" + kDriverFolder;
    const std::string bus = "PLUG_DIR=" + m_folder + "/usb";
    // From version 2 on the service asks polkit about each program, and refuses all when it can't reach polkit.
    const char* const withoutPolkit = PCSCLITE_VERSION_NUMBER[0] >= '2' ? "--disable-polkit" : nullptr;
    // The first five words are proot's, the rest is needed either way. env -i empties the
    // environment, so that the service gets just the two variables named here. When withoutPolkit
    // is null, it ends the list one word early.
    const char* const command[] = {"proot",     "-b",          shownRun.c_str(), "-b",           shownDrivers.c_str(),
                                   "setpriv",   "--pdeathsig", "KILL",           "env",          "-i",
                                   bus.c_str(), kPreload,      kProgram,         "--foreground", "--critical",
                                   "--config",  conf.c_str(),  withoutPolkit,    nullptr};
    constexpr size_t kProotWords = 5;
    // proot shows the service its folders where no mounts are allowed, as in an ordinary container.
    const char* const* start = command;
    // In a namespace of its own the process mounts the two folders itself and skips proot: command
    // + 5 begins at "setpriv".
    if (enterOwnNamespace()) {
        if (mount(run.c_str(), "/run", nullptr, MS_BIND, nullptr) != 0 ||
            mount(drivers.c_str(), kDriverFolder, nullptr, MS_BIND, nullptr) != 0)
            _exit(1);
        start = command + kProotWords;
    }
    execvp(*start, const_cast<char* const*>(start));
    // Reached only when execvp fails. _exit leaves out the exit handlers and buffers that the
    // child has copied from its parent; start() learns of the end by waitpid.
    _exit(1);
}

// A frozen service must be thawed first, since a stopped process doesn't act on SIGTERM and
// waitpid would go on waiting. The -1 lets the destructor call this again without effect.
void PcscService::stop()
{
    if (m_process < 0)
        return;
    kill(-m_process, SIGTERM);
    waitpid(m_process, nullptr, 0);
    m_process = -1;
}

void PcscService::freeze()
{
    kill(-m_process, SIGSTOP);
    waitpid(m_process, nullptr, WUNTRACED); // Until then its threads go on.
}

void PcscService::thaw() { kill(-m_process, SIGCONT); }

std::string PcscService::fileOf(const std::string& reader, const char* ending) const
{
    const auto found = std::find(m_readers.begin(), m_readers.end(), reader);
    if (found == m_readers.end())
        throw std::invalid_argument("unknown reader: " + reader);
    // Counts from 1, like the product numbers in the driver list: the first reader's socket is
    // usb/reader1.sock.
    return m_folder + "/usb/reader" + std::to_string(found - m_readers.begin() + 1) + ending;
}

std::string PcscService::plug(const std::string& reader, PinPadMode mode)
{
    // Taken before the reader appears, because its new name is recognized by not being in this
    // list.
    const std::vector<std::string> before = listReaders();
    // The mode is written before the reader's own file, so that it is there as soon as the reader
    // is.
    writeFile(fileOf(reader, ".pad"), nameOf(mode));
    std::ofstream(fileOf(reader, ""));

    // The service can list a reader a moment before it has added these numbers to the name.
    const size_t length = (reader + " 00 00").size();
    std::string name;
    waitFor("a reader", [&] {
        for (const std::string& listed : listReaders())
            if (listed.size() >= length && std::find(before.begin(), before.end(), listed) == before.end())
                name = listed;
        return !name.empty();
    });
    m_names[reader] = name;
    waitForCard(reader, false); // The service lists a reader before its driver has begun.
    return name;
}

void PcscService::waitForCard(const std::string& reader, bool present) const
{
    SCARDCONTEXT context;
    if (SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) != SCARD_S_SUCCESS)
        throw std::runtime_error("no PC/SC service");
    waitFor(present ? "a card" : "the last card to go", [&] {
        SCARD_READERSTATE state{};
        state.szReader = m_names.at(reader).c_str();
        // With a timeout of 0 and no known state given, the call reports the present state at
        // once; the waiting is left to waitFor().
        SCardGetStatusChange(context, 0, &state, 1);
        return (state.dwEventState & (present ? SCARD_STATE_PRESENT : SCARD_STATE_EMPTY)) != 0;
    });
    SCardReleaseContext(context);
}

void PcscService::insert(CardPlug& card, const std::string& reader)
{
    // The old card has to be seen gone first, or the last wait could be satisfied by it before the
    // new one is in.
    card.remove();
    waitForCard(reader, false);
    waitFor("the reader's socket", [&] { return card.insert(socketOf(reader)); });
    waitForCard(reader, true);
}

void PcscService::unplug(const std::string& reader)
{
    const size_t before = listReaders().size();
    fs::remove(fileOf(reader, ""));
    // Goes by the number of readers, so no other one may be plugged in meanwhile.
    waitFor("a reader to go", [&] { return listReaders().size() < before; });
}

void PcscService::sleep(std::chrono::milliseconds time, const std::map<std::string, CardPlug*>& cards)
{
    // The files change while the service stands still, so that it finds the finished result on
    // waking. The old sockets are removed so that the cards below can't connect to them, and the
    // .card file is made before the reader's own, to be there when the reader is back.
    freeze();
    for (const auto& [reader, card] : cards) {
        fs::remove(fileOf(reader, ""));
        fs::remove(socketOf(reader));
        std::ofstream(fileOf(reader, ".card"));
        std::ofstream(fileOf(reader, ""));
    }
    std::this_thread::sleep_for(time);
    thaw();
    // A lambda can't capture structured bindings in C++17, hence the copies under other names.
    for (const auto& [reader, card] : cards)
        waitFor("the reader", [&, name = reader, plug = card] { return plug->insert(socketOf(name)); });
    for (const auto& [reader, card] : cards)
        waitForCard(reader, true);
}

void PcscService::press(const std::string& reader, const std::string& keys)
{
    writeFile(fileOf(reader, ".keys"), keys);
}

bool PcscService::isRunning()
{
    SCARDCONTEXT context;
    return SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) == SCARD_S_SUCCESS &&
           SCardReleaseContext(context) == SCARD_S_SUCCESS;
}

// Empty also when there is no service, no reader, or more text than the buffer holds.
std::vector<std::string> PcscService::listReaders()
{
    SCARDCONTEXT context;
    if (SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) != SCARD_S_SUCCESS)
        return {};
    std::vector<std::string> names;
    char list[4096];
    DWORD size = sizeof list;
    // The names stand one after another, each ended by a zero, and an empty one closes the list.
    // The step is the length of the name just added plus its zero.
    if (SCardListReaders(context, nullptr, list, &size) == SCARD_S_SUCCESS)
        for (const char* name = list; *name != '\0'; name += names.back().size() + 1)
            names.emplace_back(name);
    SCardReleaseContext(context);
    return names;
}
