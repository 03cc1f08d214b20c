/// What the tests behind the real PC/SC service share: a card that says little, and another program.
#pragma once

#include "reader/channel_pcsc.h"
#include "tests/card/card_plug.h"
#include "tests/card/pcsc_service.h"
#include "tests/reader/event_recorder.h"

#include <gmock/gmock.h>
#include <winscard.h>

/// Answers each command with its own data field and 9000, while it has power.
class EchoCard : public SimulatedCard
{
public:
    explicit EchoCard(char mark = 'A') : m_mark(mark) {}

    Bytes atr() const override { return {0x3B, 0x01, static_cast<uint8_t>(m_mark)}; }
    void power(bool on) override { m_hasPower = on; }
    void reset() override
    {
        m_hasPower = true;
        ++m_resets;
    }
    std::string save() const override { return {}; }

    int resets() const { return m_resets; }

protected:
    Bytes answer(const Bytes& command) override
    {
        if (!m_hasPower)
            return {};
        return (command.size() > 5 ? Bytes(command.begin() + 5, command.end()) : Bytes{}) + Bytes{0x90, 0x00};
    }

private:
    const char m_mark;
    std::atomic<bool> m_hasPower{false};
    std::atomic<int> m_resets{0};
};

/// Another program at the same reader, as far as the service can tell.
class COtherProgram
{
public:
    explicit COtherProgram(const std::string& readerName, unsigned long share = SCARD_SHARE_SHARED)
    {
        EXPECT_EQ(SCARD_S_SUCCESS, SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &m_context));
        EXPECT_EQ(SCARD_S_SUCCESS,
                  SCardConnect(m_context, readerName.c_str(), share, kProtocols, &m_card, &m_protocol));
    }
    ~COtherProgram() { SCardReleaseContext(m_context); }

    COtherProgram(const COtherProgram&) = delete;
    COtherProgram& operator=(const COtherProgram&) = delete;

    void ResetCard()
    {
        EXPECT_EQ(SCARD_S_SUCCESS,
                  SCardReconnect(m_card, SCARD_SHARE_SHARED, kProtocols, SCARD_RESET_CARD, &m_protocol));
    }
    /// Disconnects; the card has no power then.
    void SwitchCardOff()
    {
        long result;
        do
            result = SCardDisconnect(m_card, SCARD_UNPOWER_CARD);
        while (result == SCARD_E_SHARING_VIOLATION); // Another program began a transaction just before.
        EXPECT_EQ(SCARD_S_SUCCESS, result);
    }
    /// As a program does that takes a card without power for one that was reset.
    void ReconnectOnly()
    {
        EXPECT_EQ(SCARD_S_SUCCESS,
                  SCardReconnect(m_card, SCARD_SHARE_SHARED, kProtocols, SCARD_LEAVE_CARD, &m_protocol));
    }
    void Begin() { EXPECT_EQ(SCARD_S_SUCCESS, SCardBeginTransaction(m_card)); }
    void End() { EXPECT_EQ(SCARD_S_SUCCESS, SCardEndTransaction(m_card, SCARD_LEAVE_CARD)); }

private:
    static constexpr DWORD kProtocols = SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1;

    SCARDCONTEXT m_context = 0;
    SCARDHANDLE m_card = 0;
    DWORD m_protocol = 0;
};
