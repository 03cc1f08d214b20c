/// How commands reach the eiD card's parts, and answers leave it.
#include "tests/card/eid/eid_card.h"

#include "tests/card/eid/eid_status.h"
#include "tests/card/test_keys.h"

#include <algorithm>

using namespace eid_status;

namespace {

constexpr uint8_t kIsoClass = 0x00;
constexpr uint8_t kPlainClass = 0xB0;
constexpr uint8_t kProtectedClass = 0xB4;

enum Instruction : uint8_t
{
    kGetInformation = 0x10,
    kCleanUp = 0x1C,
    kVerify = 0x20,
    kChallenge = 0x22,
    kChangePin = 0x24,
    kDeauthenticate = 0x26,
    kBeginSession = 0x50,
    kAuthenticateHost = 0x52,
    kEndSession = 0x54,
    kCreateKeyOld = 0x70,
    kCreateKey = 0x71,
    kDeleteContainer = 0x72,
    kReadKey = 0x74,
    kImportKey = 0x76,
    kSign = 0x78,
    kDecipher = 0x7A,
    kCreateFile = 0xA0,
    kWriteFile = 0xA2,
    kReadFile = 0xA4,
    kSelect = 0xA4, // with the ISO class
    kDeleteFile = 0xA8,
    kDescribeFile = 0xAA,
    kGetResponse = 0xC0,
};

constexpr size_t kLongestPart = 256;
constexpr uint8_t kAllRoles = 0xFF;
constexpr uint8_t kAnswerIsFetchedLater = 0x80; // in P1 of a verification on a PIN pad

void demandLevel(uint8_t level, uint8_t needed) { demand((level & needed) == needed, kNotAllowed); }

} // namespace

Bytes EidCard::atr() const { return Bytes{0x3B, 0x07} + bytesOf("EIDCARD"); }

Bytes EidCard::applicationId() const
{
    return {0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x30, 0x01, uint8_t(m_profile.oldAid ? 0x01 : 0xFF)};
}

void EidCard::power(bool on)
{
    m_hasPower = on;
    forgetAll();
}

void EidCard::reset() { power(true); }

void EidCard::forgetAll()
{
    m_isSelected = false;
    m_session.reset();
    m_waiting.clear();
    m_pins.forget();
    m_files.forget();
    m_keys.forget();
}

Bytes EidCard::answer(const Bytes& frame)
{
    if (!m_hasPower)
        return {};
    const std::optional<CardCommand> command = CardCommand::parse(frame);
    if (!command)
        return twoBytes(kWrongLength);
    if (command->cla == kIsoClass && command->ins == kGetResponse)
        return getResponse(command->le.value_or(kLongestPart));

    m_waiting.clear();
    try {
        if (command->cla == kIsoClass) {
            m_waiting = select(*command).data;
        } else {
            demand(command->cla == kPlainClass || command->cla == kProtectedClass, kUnknownClass);
            demand(m_isSelected, kUnknownInstruction);
            m_waiting = (command->cla == kPlainClass ? run(*command, 0) : runProtected(*command)).data;
        }
    } catch (const CardRefusal& refusal) {
        return twoBytes(refusal.status);
    }
    if (command->ins == kVerify && (command->p1 & kAnswerIsFetchedLater))
        return nextPart(0, false);
    // The host knows from a file's length how much of it is left.
    return nextPart(kLongestPart, command->ins != kReadFile);
}

Bytes EidCard::getResponse(size_t size)
{
    if (m_waiting.empty())
        return twoBytes(kNotAllowed);
    if (size > m_waiting.size())
        return twoBytes(countStatus(0x6C00, m_waiting.size()));
    return nextPart(size, true);
}

Bytes EidCard::nextPart(size_t size, bool announcesRest)
{
    const Bytes part = slice(m_waiting, 0, std::min(size, m_waiting.size()));
    m_waiting = tail(m_waiting, part.size());
    return part + twoBytes(announcesRest && !m_waiting.empty() ? countStatus(0x6100, m_waiting.size()) : 0x9000);
}

/// A command that fails its check ends the session.
CardAnswer EidCard::runProtected(CardCommand command)
{
    try {
        demand(m_session.has_value(), kNotAllowed);
        if (command.ins == kAuthenticateHost) {
            m_session->authenticate(command);
            return {};
        }
        m_session->unwrap(command);
    } catch (const CardRefusal&) {
        m_session.reset();
        throw;
    }
    const CardAnswer answer = run(command, m_session->level());
    return m_session ? m_session->wrap(answer.data, spoilsMac()) : answer;
}

CardAnswer EidCard::run(const CardCommand& command, uint8_t level)
{
    switch (command.ins) {
    case kGetInformation:
        return getInformation(command);
    case kCleanUp:
        return recycle(command);

    case kVerify:
        return m_pins.verify(command);
    case kChallenge:
        return m_pins.challenge(command);
    case kChangePin:
        return m_pins.change(command);
    case kDeauthenticate:
        if (command.p1 == kAllRoles)
            m_files.setRecycling(false);
        return m_pins.deauthenticate(command);

    case kBeginSession:
        return beginSession(command);
    case kAuthenticateHost: // without a MAC
        throw CardRefusal(kNotAllowed);
    case kEndSession:
        m_session.reset();
        return {};

    case kCreateKeyOld:
    case kCreateKey:
        demand((command.ins == kCreateKeyOld) == m_profile.oldCreateCommand, kUnknownInstruction);
        return m_keys.create(command);
    case kDeleteContainer:
        return m_keys.remove(command);
    case kReadKey:
        return m_keys.read(command);
    case kImportKey:
        demandLevel(level, EidSession::kCommandMac | EidSession::kCommandEncryption);
        return m_keys.importComponent(command);
    case kSign:
    case kDecipher:
        demandLevel(level, EidSession::kCommandMac | EidSession::kAnswerMac);
        return spoilResult(m_keys.applyPrivateKey(command).data);

    case kCreateFile:
        return m_files.create(command);
    case kWriteFile:
        return m_files.write(command);
    case kReadFile:
        return m_files.read(command);
    case kDeleteFile:
        return m_files.remove(command);
    case kDescribeFile:
        return m_files.describe(command);
    default:
        throw CardRefusal(kUnknownInstruction);
    }
}

/// A selection that fails leaves the applet as it is, selected or not.
CardAnswer EidCard::select(const CardCommand& command)
{
    constexpr uint8_t kByName = 0x04;
    demand(command.ins == kSelect, kUnknownInstruction);
    demand(command.p1 == kByName && command.data == applicationId(), kNoApplet);
    m_isSelected = true;
    return {};
}

CardAnswer EidCard::beginSession(const CardCommand& command)
{
    m_session.reset();
    demand(command.data.size() == 8, kWrongLength);
    increment(m_sequenceCounter);
    m_session.emplace(test_keys::eidStaticKey(), command.data, m_sequenceCounter + m_random.draw(6));
    return m_session->greeting();
}

/// Deletes the keys and the PINs; the host then deletes the files.
CardAnswer EidCard::recycle(const CardCommand& command)
{
    constexpr uint16_t kWithoutAuthentication = 0x02FF;
    demand(m_profile.recyclable && command.p1p2() == kWithoutAuthentication, kUnknownInstruction);
    m_keys.erase();
    m_pins.erase();
    m_files.setRecycling(true);
    return {};
}
