#include "tests/card/reader_driver/reader.h"

#include <PCSC/reader.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <thread>

namespace {

/// The service asks for a card in other places, too. To notice a quick swap, the thread that waits for changes must
/// itself have found the reader empty.
constexpr int kEmptyRounds = 2;

/// What hasCard last told this thread. The one that waits for changes would miss a card that another has let in since.
thread_local int t_knownCard = -1;
constexpr int kWaitStep = 50;

PinPadMode readMode(const std::string& path)
{
    std::string name;
    std::ifstream(path) >> name;
    return pinPadModeByName(name).value_or(PinPadMode::None);
}

int listenAt(const std::string& path)
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path)
        return -1;
    std::strcpy(address.sun_path, path.c_str());
    unlink(path.c_str());

    const int fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 && listen(fd, 1) == 0)
        return fd;
    close(fd);
    return -1;
}

constexpr int kCardPatience = 5000;

} // namespace

Reader::Reader(const std::string& socketPath)
    : m_path(socketPath.substr(0, socketPath.rfind('.'))), m_listener(listenAt(socketPath)),
      m_pinPad(readMode(m_path + ".pad"))
{
    std::ofstream(m_path + ".open");
    pollfd card{m_listener, POLLIN, 0};
    if (unlink((m_path + ".card").c_str()) == 0) // The card is in the reader already.
        poll(&card, 1, kCardPatience);
}

Reader::~Reader()
{
    close(m_listener);
    close(m_card);
    unlink((m_path + ".open").c_str());
}

bool Reader::hasCard()
{
    pollfd card{m_card, POLLIN, 0};
    if (m_card >= 0 && poll(&card, 1, 0) != 0) { // a card that speaks unasked has hung up
        close(m_card);
        m_card = -1;
        m_emptyRounds = kEmptyRounds;
    }
    if (m_card < 0 && m_emptyRounds == 0)
        m_card = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
    t_knownCard = m_card;
    return t_knownCard >= 0;
}

void Reader::waitForCardChange(int timeout)
{
    if (m_emptyRounds > 0) {
        --m_emptyRounds;
        return;
    }
    const int card = t_knownCard;
    pollfd change{card >= 0 ? card : m_listener, static_cast<short>(card >= 0 ? POLLRDHUP : POLLIN), 0};
    for (int waited = 0; waited < timeout && m_card == card; waited += kWaitStep)
        if (poll(&change, 1, kWaitStep) != 0)
            break;
}

void Reader::powerOff() { send({0}); }

std::optional<Bytes> Reader::powerOn(bool reset)
{
    if (!send({static_cast<uint8_t>(reset ? 2 : 1)}))
        return std::nullopt;
    const std::optional<Bytes> atr = exchange({4});
    m_atr = atr.value_or(Bytes{});
    return atr;
}

std::optional<Bytes> Reader::transmit(const Bytes& command)
{
    if (!PinPad::isEscape(command))
        return exchange(command);
    letUserPress(command[3], Bytes(command.begin() + 5, command.end()));
    return withCard([&](const PinPad::Card& card) { return m_pinPad.escape(command, card); });
}

std::optional<Bytes> Reader::control(uint32_t code, const Bytes& in)
{
    letUserPress(code - SCARD_CTL_CODE(3500), in);
    return withCard([&](const PinPad::Card& card) { return m_pinPad.control(code, in, card); });
}

/// The keypad's answer; nothing when it needed the card, and the card has gone.
std::optional<Bytes> Reader::withCard(const std::function<std::optional<Bytes>(const PinPad::Card&)>& request)
{
    bool cardAnswers = true;
    const std::optional<Bytes> answer = request([&](const Bytes& command) {
        const std::optional<Bytes> fromCard = exchange(command);
        cardAnswers = fromCard.has_value();
        return fromCard.value_or(Bytes{});
    });
    return cardAnswers ? answer : std::nullopt;
}

/// A request that starts an entry has the time for it in the first byte of its structure.
void Reader::letUserPress(uint32_t feature, const Bytes& structure)
{
    const bool direct = feature == FEATURE_VERIFY_PIN_DIRECT || feature == FEATURE_MODIFY_PIN_DIRECT;
    if (direct || feature == FEATURE_VERIFY_PIN_START || feature == FEATURE_MODIFY_PIN_START)
        m_entryEnd = Clock::now() + std::chrono::seconds(structure.empty() ? 0 : structure[0]);
    takeKeys();
    while (direct && !m_pinPad.hasKeys() && Clock::now() < m_entryEnd) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        takeKeys();
    }
}

/// The file may have been made, and its text be still to come. Moved away, it gets its text all the same, and later
/// keys make a new file.
void Reader::takeKeys()
{
    const std::string taken = m_path + ".taken";
    rename((m_path + ".keys").c_str(), taken.c_str());
    std::string keys;
    if (std::ifstream(taken) >> keys) {
        unlink(taken.c_str());
        m_pinPad.press(keys);
    }
    if (m_pinPad.isWaitingForKey() && Clock::now() > m_entryEnd)
        m_pinPad.press("T");
}

bool Reader::send(const Bytes& frame)
{
    const Bytes all = twoBytes(frame.size()) + frame;
    return m_card >= 0 && frame.size() <= 0xFFFF &&
           ::send(m_card, all.data(), all.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(all.size());
}

std::optional<Bytes> Reader::exchange(const Bytes& frame)
{
    uint8_t length[2];
    if (!send(frame) || recv(m_card, length, sizeof length, MSG_WAITALL) != sizeof length)
        return std::nullopt;
    Bytes answer(static_cast<size_t>(length[0] << 8 | length[1]));
    if (answer.empty() ||
        recv(m_card, answer.data(), answer.size(), MSG_WAITALL) != static_cast<ssize_t>(answer.size()))
        return std::nullopt;
    return answer;
}
