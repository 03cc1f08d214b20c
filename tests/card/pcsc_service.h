/// A real PC/SC service of one's own, with readers that can be plugged in and out.
#pragma once

#include "tests/card/card_plug.h"
#include "tests/card/pin_pad.h"

#include <chrono>
#include <map>
#include <sys/types.h>

/// Programs reach it by the environment that the constructor sets (PCSCLITE_CSOCK_NAME), this process and what it
/// starts. One at a time in a process; any number in different ones. What waits here throws after 10 s.
class PcscService
{
public:
    /// The names of the readers that can be plugged in. The service is running when this returns.
    explicit PcscService(const std::vector<std::string>& readers = {"Test Reader"});
    ~PcscService();

    PcscService(const PcscService&) = delete;
    PcscService& operator=(const PcscService&) = delete;

    void stop();
    /// Readers that were plugged in still are.
    void start();
    /// From then on it takes connections, and never answers.
    void freeze();
    void thaw();

    /// Returns the name that the service gives to the reader, once it is there.
    std::string plug(const std::string& reader = "Test Reader", PinPadMode mode = PinPadMode::None);
    /// Returns when the reader is gone.
    void unplug(const std::string& reader = "Test Reader");
    /// As a laptop's sleep does it: while the service stands still for this time, the readers have been away, and are
    /// back with these cards in them.
    void sleep(std::chrono::milliseconds time, const std::map<std::string, CardPlug*>& cards);

    /// Returns when the service knows of the card.
    void insert(CardPlug& card, const std::string& reader = "Test Reader");
    /// Where a card connects.
    std::string socketOf(const std::string& reader = "Test Reader") const { return fileOf(reader, ".sock"); }

    /// The user's keys for the reader's next entry, as PinPad::press has them. They replace keys not yet taken.
    void press(const std::string& reader, const std::string& keys);

    static bool isRunning();
    static std::vector<std::string> listReaders();

private:
    std::string fileOf(const std::string& reader, const char* ending) const;
    void waitForCard(const std::string& reader, bool present) const;
    void writeDriverList() const;
    [[noreturn]] void runService() const;

    const std::vector<std::string> m_readers;
    const std::string m_folder;
    std::map<std::string, std::string> m_names; // that the service has given
    pid_t m_process = -1;
};
