/// One reader of the test driver: its card is a program that connects to the reader's socket.
#pragma once

#include "tests/card/pin_pad.h"

#include <atomic>
#include <chrono>

/// The calls of pcscd come one at a time, but for waitForCardChange.
class Reader
{
public:
    /// The socket's path, which ends in ".sock". Beside it ".pad" names the keypad's mode, ".card" tells that the
    /// reader comes with a card in it, and ".keys" holds what the user presses; the reader takes the last two away.
    explicit Reader(const std::string& socketPath);
    ~Reader();

    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    bool isListening() const { return m_listener >= 0; }
    bool hasCard();
    /// Returns when a card comes or goes, or after the time-out.
    void waitForCardChange(int timeout);

    void powerOff();
    /// The ATR, or nothing when the card doesn't answer.
    std::optional<Bytes> powerOn(bool reset);
    const Bytes& atr() const { return m_atr; }

    /// As pcscd has chosen it from the ATR.
    void setProtocol(unsigned long protocol) { m_protocol = protocol; }
    unsigned long protocol() const { return m_protocol; }

    /// Nothing when the card has gone.
    std::optional<Bytes> transmit(const Bytes& command);
    /// Nothing when the reader doesn't know the code, or the card has gone.
    std::optional<Bytes> control(uint32_t code, const Bytes& in);

private:
    using Clock = std::chrono::steady_clock;

    bool send(const Bytes& frame);
    std::optional<Bytes> exchange(const Bytes& frame);
    std::optional<Bytes> withCard(const std::function<std::optional<Bytes>(const PinPad::Card&)>& request);
    void letUserPress(uint32_t feature, const Bytes& structure);
    void takeKeys();

    const std::string m_path; // without ending
    int m_listener = -1;
    std::atomic<int> m_card{-1};
    std::atomic<int> m_emptyRounds{0}; // before the next card is let in
    Bytes m_atr;
    unsigned long m_protocol = 0;
    PinPad m_pinPad;
    Clock::time_point m_entryEnd; // the user's time is up
};
