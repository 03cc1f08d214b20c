/*
 * Plays a reader's PIN pad: it takes keys from m_keys, puts the PINs typed into the host's command
 * and hands that to the card. Requests come in through control() or, in escape mode, escape(), and
 * both lead to perform(). The direct features run start(), takeKey() and finish() in one go, while
 * the others need a request for each step, in this order. Between the steps m_structure keeps the
 * host's structure, m_entries the PINs so far, and m_end the status that ended the entry, 0 if
 * none did.
 */
#include "tests/card/pin_pad.h"

#include <PCSC/reader.h>

#include <algorithm>
#include <cstring>

namespace {

// In the order of PinPadMode, whose values serve as indexes in both directions.
constexpr const char* kModeNames[] = {"none", "direct", "startfinish", "escape"};

constexpr uint32_t kFirstFeature = SCARD_CTL_CODE(3500);
constexpr size_t kCommandHeader = 5;

constexpr uint16_t kTimedOut = 0x6400;
constexpr uint16_t kCancelled = 0x6401;
constexpr uint16_t kNewPinsDiffer = 0x6402;
constexpr uint16_t kBadLength = 0x6403;
constexpr uint16_t kBadPlace = 0x6B80;

constexpr uint8_t kNoKey = 0x00;
constexpr uint8_t kDigit = 0x2B;

// Digits share one code, so the host can count them without learning the PIN.
uint8_t codeOf(char key)
{
    switch (key) {
    case '<':
        return 0x08;
    case 'C':
        return 0x0A;
    case 'E':
        return 0x0D;
    case 'X':
        return 0x1B;
    case 'T':
        return 0x40;
    default:
        return kDigit;
    }
}

/// Of a header that may be cut short.
template <typename Structure>
Structure headerOf(const Bytes& bytes)
{
    Structure header{};
    // A copy, as the bytes needn't be aligned for the structure. Fields that a short input doesn't
    // reach stay 0.
    std::memcpy(static_cast<void*>(&header), bytes.data(), std::min(sizeof header, bytes.size()));
    return header;
}

} // namespace

const char* nameOf(PinPadMode mode) { return kModeNames[static_cast<int>(mode)]; }

std::optional<PinPadMode> pinPadModeByName(const std::string& name)
{
    for (size_t i = 0; i < std::size(kModeNames); ++i)
        if (name == kModeNames[i])
            return static_cast<PinPadMode>(i);
    return std::nullopt;
}

std::vector<uint8_t> PinPad::features() const
{
    switch (m_mode) {
    case PinPadMode::None:
        return {};
    case PinPadMode::Direct:
        return {FEATURE_VERIFY_PIN_DIRECT, FEATURE_MODIFY_PIN_DIRECT};
    default:
        return {FEATURE_VERIFY_PIN_START,      FEATURE_VERIFY_PIN_FINISH, FEATURE_MODIFY_PIN_START,
                FEATURE_MODIFY_PIN_FINISH,     FEATURE_GET_KEY_PRESSED,   FEATURE_ABORT,
                FEATURE_IFD_DISPLAY_PROPERTIES};
    }
}

std::optional<Bytes> PinPad::control(uint32_t code, const Bytes& in, const Card& card)
{
    if (m_mode == PinPadMode::Escape)
        return std::nullopt;
    if (code != CM_IOCTL_GET_FEATURE_REQUEST)
        return perform(static_cast<uint8_t>(code - kFirstFeature), in, card);

    Bytes items;
    for (uint8_t feature : features()) {
        // One element per feature: its number, the length 4 and the control code, highest byte
        // first. With pcsc-lite, feature 06 becomes 06 04 42 00 0D B2; perform() is given the 06
        // again by subtraction.
        const uint32_t control = kFirstFeature + feature;
        items += {feature,
                  4,
                  static_cast<uint8_t>(control >> 24),
                  static_cast<uint8_t>(control >> 16),
                  static_cast<uint8_t>(control >> 8),
                  static_cast<uint8_t>(control)};
    }
    return items;
}

bool PinPad::isEscape(const Bytes& command)
{
    return command.size() >= kCommandHeader && command[0] == 0xFF && command[1] == 0xC2 && command[2] == 0x01;
}

// Expects a command that isEscape() has accepted, so that the header's five bytes are there; the
// fourth names the feature.
std::optional<Bytes> PinPad::escape(const Bytes& command, const Card& card)
{
    if (m_mode != PinPadMode::Escape)
        return twoBytes(0x6E00);
    const uint8_t feature = command[3];
    if (feature == FEATURE_CCID_ESC_COMMAND)
        return bytesOf("Escape pad") + twoBytes(0x9000);
    if (feature == 0)
        return features() + twoBytes(0x9000);
    return perform(feature, slice(command, kCommandHeader, command.size() - kCommandHeader), card)
        .value_or(twoBytes(0x6D00));
}

// Nothing is returned for a feature that the mode doesn't offer, such as a start in direct mode;
// escape() turns that into 6D00.
std::optional<Bytes> PinPad::perform(uint8_t feature, const Bytes& in, const Card& card)
{
    const std::vector<uint8_t> known = features();
    if (std::find(known.begin(), known.end(), feature) == known.end())
        return std::nullopt;

    switch (feature) {
    case FEATURE_VERIFY_PIN_START:
    case FEATURE_MODIFY_PIN_START:
        start(feature, in);
        return Bytes{};
    case FEATURE_GET_KEY_PRESSED:
        return Bytes{takeKey()};
    case FEATURE_VERIFY_PIN_DIRECT:
    case FEATURE_MODIFY_PIN_DIRECT:
        start(feature, in);
        // Stops when the entries are complete, when a key has ended them, or when no keys are
        // left. In the last case finish() reports a timeout.
        while (takeKey() != kNoKey) {
        }
        return finish(card);
    case FEATURE_VERIFY_PIN_FINISH:
    case FEATURE_MODIFY_PIN_FINISH:
        return finish(card);
    case FEATURE_ABORT:
        m_structure.clear();
        // If a key had already ended the entry, the host gets that reason, not the abort.
        return twoBytes(m_end != 0 ? m_end : kCancelled);
    default:
        return Bytes{16, 2, 7, 0}; // of the display: 16 characters, 2 lines
    }
}

void PinPad::start(uint8_t feature, const Bytes& structure)
{
    m_modify = feature == FEATURE_MODIFY_PIN_START || feature == FEATURE_MODIFY_PIN_DIRECT;
    m_structure = m_lastStructure = structure;
    m_entries = {""};
    m_end = 0;
    m_entriesWanted = 1;
    if (m_modify) {
        const uint8_t confirm = headerOf<PIN_MODIFY_STRUCTURE>(structure).bConfirmPIN;
        // Bit 0 asks for the new PIN twice, bit 1 for the current one. A value of 3 thus makes
        // three entries: current, new, new again.
        m_entriesWanted += (confirm & 1) + (confirm >> 1 & 1);
    }
}

/// 0 also when the entry is over.
uint8_t PinPad::takeKey()
{
    // m_entries begins with one empty string and each E adds another, so a single wanted PIN is
    // complete at size 2. Later keys stay in m_keys for the next entry.
    if (m_keys.empty() || m_end != 0 || m_entries.size() > m_entriesWanted)
        return kNoKey;
    const char key = m_keys.front();
    m_keys.pop_front();

    std::string& entry = m_entries.back();
    if (key == 'E')
        m_entries.emplace_back();
    else if (key == 'X')
        m_end = kCancelled;
    else if (key == 'T')
        m_end = kTimedOut;
    else if (key == 'C')
        entry.clear();
    else if (key != '<')
        entry += key;
    else if (!entry.empty())
        entry.pop_back();
    return codeOf(key);
}

Bytes PinPad::finish(const Card& card)
{
    // Finishing before the last E counts as a timeout, and the card sees nothing.
    if (m_end == 0)
        m_end = m_entries.size() > m_entriesWanted ? placePins() : kTimedOut;
    // Leaves m_structure empty, so a second finish() without a new start() can't send the command
    // again: placePins() refuses an empty structure.
    const Bytes command = std::exchange(m_structure, {});
    return m_end != 0 ? twoBytes(m_end) : card(command);
}

/// Leaves the card's command in m_structure; or tells why the card must not see it.
uint16_t PinPad::placePins()
{
    const auto verify = headerOf<PIN_VERIFY_STRUCTURE>(m_structure);
    const auto modify = headerOf<PIN_MODIFY_STRUCTURE>(m_structure);
    const size_t header = m_modify ? sizeof modify : sizeof verify;
    const size_t length = m_modify ? modify.ulDataLength : verify.ulDataLength;
    if (length < kCommandHeader || m_structure.size() != header + length)
        return kBadPlace; // a real reader refuses it, too
    Bytes command(m_structure.begin() + header, m_structure.end());

    // The high byte is the shortest length allowed and the low byte the longest: 0x0408 means 4 to
    // 8 digits.
    const unsigned limits = m_modify ? modify.wPINMaxExtraDigit : verify.wPINMaxExtraDigit;
    // Bits 3 to 6 of the format are an offset in bytes behind the command's header: 0x82 gives
    // position 5, 0x8A position 6. Both structures begin with the same fields, so `verify` serves
    // for a change, too.
    const size_t position = kCommandHeader + (verify.bmFormatString >> 3 & 15);
    const auto place = [&](const std::string& pin, size_t offset) -> uint16_t {
        if (pin.size() < limits >> 8 || pin.size() > (limits & 0xFF))
            return kBadLength;
        // A PIN overwrites bytes that the command already has. It doesn't lengthen the command, so
        // the host's filling stays behind a short PIN.
        if (position + offset + pin.size() > command.size())
            return kBadPlace;
        std::copy(pin.begin(), pin.end(), command.begin() + position + offset);
        return 0;
    };

    uint16_t error = 0;
    if (!m_modify) {
        error = place(m_entries[0], 0);
    } else {
        // Also an index: when the current PIN is asked for, it is entry 0 and the new one is entry
        // 1; otherwise the new one is entry 0.
        const bool asksCurrent = modify.bConfirmPIN & 2;
        const std::string& newPin = m_entries[asksCurrent];
        if (modify.bConfirmPIN & 1 && m_entries[asksCurrent + 1] != newPin)
            return kNewPinsDiffer;
        if (asksCurrent)
            error = place(m_entries[0], modify.bInsertionOffsetOld);
        if (error == 0)
            error = place(newPin, modify.bInsertionOffsetNew);
    }
    m_structure = command;
    return error;
}
