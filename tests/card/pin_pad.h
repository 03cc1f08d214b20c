/// The keypad of a simulated reader: takes PINs and puts them into the card's command (PC/SC part 10).
#pragma once

#include "tests/card/bytes.h"

#include <deque>
#include <functional>
#include <optional>

enum class PinPadMode
{
    None,
    Direct,      // one request for the whole entry
    StartFinish, // the host asks for each key
    Escape,      // as StartFinish, but in commands to the reader instead of controls
};

// "none", "direct", "startfinish" and "escape".
const char* nameOf(PinPadMode mode);
std::optional<PinPadMode> pinPadModeByName(const std::string& name);

class PinPad
{
public:
    /// Sends a command to the card and brings its answer; empty when there is none.
    using Card = std::function<Bytes(const Bytes& command)>;

    explicit PinPad(PinPadMode mode) : m_mode(mode) {}

    /// What the user does: digits, '<' correction, 'C' clear, 'E' enter, 'X' cancel, 'T' nothing until the time is up.
    /// Keys that an entry has left over serve the next one.
    void press(const std::string& keys) { m_keys.insert(m_keys.end(), keys.begin(), keys.end()); }
    bool hasKeys() const { return !m_keys.empty(); }
    void forgetKeys() { m_keys.clear(); }
    bool isWaitingForKey() const { return m_keys.empty() && !m_structure.empty() && m_end == 0; }

    /// As the host sent it for the last entry.
    const Bytes& lastStructure() const { return m_lastStructure; }

    /// Nothing when the reader doesn't know the control code.
    std::optional<Bytes> control(uint32_t code, const Bytes& in, const Card& card);

    /// Some readers keep commands with a class of their own for themselves.
    static bool isEscape(const Bytes& command);
    std::optional<Bytes> escape(const Bytes& command, const Card& card);

private:
    std::vector<uint8_t> features() const;
    std::optional<Bytes> perform(uint8_t feature, const Bytes& in, const Card& card);
    void start(uint8_t feature, const Bytes& structure);
    uint8_t takeKey();
    Bytes finish(const Card& card);
    uint16_t placePins();

    const PinPadMode m_mode;
    std::deque<char> m_keys;
    Bytes m_lastStructure;

    // The running entry.
    bool m_modify = false;
    Bytes m_structure;
    std::vector<std::string> m_entries; // the last one is being typed
    size_t m_entriesWanted = 0;
    uint16_t m_end = 0; // why it ended before its time
};
