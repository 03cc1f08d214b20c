/// How commands reach the IAS card and answers leave it.
#include "tests/card/ias_card.h"

#include <algorithm>

namespace {

constexpr uint8_t kSecure = 0x0C; // bits of the class byte
constexpr uint8_t kMoreFollows = 0x10;

constexpr uint8_t kSelect = 0xA4;
constexpr uint8_t kGetResponse = 0xC0;
constexpr uint8_t kReadLong = 0xB1;

constexpr size_t kLongestPart = 256;
constexpr size_t kLongestCommand = 4096;

} // namespace

Bytes IasCard::atr() const
{
    if (m_profile.t0)
        return Bytes{0x3B, 0x08} + bytesOf("IASCARD1");
    return Bytes{0x3B, 0x88, 0x01} + bytesOf("IASCARD1") + Bytes{0xF7};
}

void IasCard::power(bool on)
{
    m_hasPower = on;
    if (on)
        increment(m_resets);
    m_applet = Applet::None;
    m_selections.assign(2, 0);
    m_waiting.clear();
    m_pins.forgetSessionPins();
    forgetAll();
}

void IasCard::reset() { power(true); }

void IasCard::forgetSelection()
{
    m_chain.reset();
    m_files.selectMaster();
    m_keys.forgetTemplates();
    m_authentication.forgetSteps();
    m_authentication.endSession();
}

void IasCard::forgetAll()
{
    forgetSelection();
    m_pins.forgetSteps();
    m_access.verifiedPins.clear();
    m_access.administrator = false;
}

Bytes IasCard::answer(const Bytes& frame)
{
    if (!m_hasPower)
        return {};
    std::optional<CardCommand> command = CardCommand::parse(frame);
    if (!command)
        return twoBytes(0x6700);
    if (command->cla == 0 && command->ins == kGetResponse && command->p1p2() == 0)
        return m_waiting.empty() ? twoBytes(0x6985) : nextPart(command->le.value_or(kLongestPart));
    m_waiting.clear();

    const uint8_t secure = command->cla & kSecure;
    if ((command->cla & ~(kSecure | kMoreFollows)) != 0 || (secure != 0 && secure != kSecure))
        return twoBytes(0x6E00);
    if (m_applet != Applet::Ours && !(command->ins == kSelect && command->p1 == 0x04))
        return twoBytes(0x6D00);

    CardAnswer answer;
    try {
        answer = secure ? runProtected(*command) : runPlain(*command);
    } catch (const CardRefusal& refusal) {
        answer.status = refusal.status;
    }
    m_waiting = std::move(answer.data);
    m_waitingStatus = answer.status;
    // With T=0 a command that brings data can't take any: the host asks for the answer.
    return nextPart(m_profile.t0 && frame.size() > 5 ? 0 : kLongestPart);
}

Bytes IasCard::nextPart(size_t size)
{
    size = std::min(size, m_waiting.size());
    const Bytes part = slice(m_waiting, 0, size);
    m_waiting.erase(m_waiting.begin(), m_waiting.begin() + size);
    return part + twoBytes(m_waiting.empty() ? m_waitingStatus : countStatus(0x6100, m_waiting.size()));
}

/// A host that speaks in plain has forgotten the session.
CardAnswer IasCard::runPlain(const CardCommand& command)
{
    m_authentication.endSession();
    CardAnswer answer = collect(command);
    const size_t asked = command.le.value_or(kLongestPart);
    // A long read counts the bytes of the file, not those of the element around them.
    if (asked < kLongestPart && asked < answer.data.size() && command.ins != kReadLong)
        throw CardRefusal(countStatus(0x6C00, answer.data.size()));
    return answer;
}

CardAnswer IasCard::runProtected(CardCommand command)
{
    // A selection or another authentication may end the session, which still protects the answer.
    const std::shared_ptr<IasSession> session = m_authentication.session();
    try {
        demand(session != nullptr, 0x6987);
        session->unwrap(command);
    } catch (const CardRefusal&) {
        m_authentication.endSession();
        throw;
    }

    CardAnswer answer;
    try {
        answer = collect(command);
    } catch (const CardRefusal& refusal) {
        answer.status = refusal.status;
    }
    answer.data = session->wrap(answer, command.ins, spoilsMac());
    return answer;
}

/// Waits for the last link of a chain.
CardAnswer IasCard::collect(const CardCommand& command)
{
    std::optional<CardCommand> chain = std::exchange(m_chain, std::nullopt);
    if (!chain) {
        chain = command;
    } else {
        demand(chain->ins == command.ins && chain->p1p2() == command.p1p2() &&
                   (chain->cla & kSecure) == (command.cla & kSecure),
               0x6883);
        demand(chain->data.size() + command.data.size() <= kLongestCommand, 0x6700);
        chain->data += command.data;
        chain->le = command.le;
    }
    if (command.cla & kMoreFollows) {
        m_chain = std::move(chain);
        return {};
    }
    CardAnswer answer = run(*chain);
    if (!chain->le && !m_profile.t0) // a host that wants data says so
        answer.data.clear();
    return answer;
}
