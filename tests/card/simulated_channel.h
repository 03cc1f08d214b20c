/// A channel with readers and cards in software, for tests in one process.
#pragma once

#include "tests/card/simulated_reader.h"

#include <deque>
#include <map>
#include <thread>

/// Readers and cards come and go at the test's word, before Open or after it; the manager hears of it on the channel's
/// own thread.
class SimulatedChannel final : public CChannel
{
public:
    SimulatedChannel() : CChannel(CHANNEL_TYPE_PCSC, "PCSC") {}
    ~SimulatedChannel() override { Close(CHANNEL_CLOSE_DEFAULT); }

    void plug(const std::string& reader, PinPadMode pinPad = PinPadMode::None);
    void unplug(const std::string& reader);
    void insert(const std::string& reader, std::shared_ptr<SimulatedCard> card);
    void remove(const std::string& reader);
    PinPad& pinPad(const std::string& reader) { return find(reader)->pinPad(); }

    /// Returns when the manager has heard of everything so far.
    void waitForEvents();

    /// Plays another program, each time before an outermost transaction begins.
    void between(SimulatedReader::Program program) { m_otherProgram = std::move(program); }

    bool Open(unsigned long scope) override;
    bool Close(unsigned long mode) override;
    bool IsOpen() override;
    std::unique_ptr<CCardConnection> Connect(const char* readerName, unsigned long share,
                                             unsigned long protocols) override;
    bool Disconnect(CCardConnection* connection, unsigned long disposition) override;
    bool Reconnect(CCardConnection* connection) override;
    bool BeginExclusive(CCardConnection* connection) override;
    bool EndExclusive(CCardConnection* connection) override;
    bool Transmit(CCardConnection* connection, const CBuffer& command, CBuffer& answer) override;
    bool Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out) override;

private:
    class Connection;

    std::shared_ptr<SimulatedReader> find(const std::string& reader);
    Connection* check(CCardConnection* connection);
    unsigned long afterCommand(const Connection& connection, unsigned long error);
    void tell(const std::string& reader, unsigned long event);
    void deliverEvents();

    std::mutex m_lock;
    std::map<std::string, std::shared_ptr<SimulatedReader>> m_readers;
    std::deque<std::pair<std::string, unsigned long>> m_events; // the first one is being delivered
    std::condition_variable m_eventsChanged;
    std::thread m_thread;
    bool m_isOpen = false;

    SimulatedReader::Program m_otherProgram;
};
