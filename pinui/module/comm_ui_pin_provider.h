/// The PIN dialog that a program of its own shows: starts the program and holds the conversation with it.
#pragma once

#include "common/threads/mutex.h"
#include "pinui/comm_protocol.h"
#include "pinui/comm_server_thread.h"
#include "pinui/module/pin_program_process.h"
#include "pinui/ui_pin_provider.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string>

/// How long the steps of a conversation may take or have to wait, in milliseconds.
struct pin_program_times
{
    uint32_t start = 1000;        // The program starts when the event channel is served, and after this at the latest.
    uint32_t connect = 5000;      // The program serves each of its channels within this time.
    uint32_t initAnswer = 10000;  // When the first request has no answer by then, nothing more is tried.
    uint32_t retry = 500;         // A refused first request is sent again after this pause.
    uint32_t notifyAnswer = 5000; // A notification is answered within this time.
    uint32_t finalAnswer = 5000;  // So is the last request.
    uint32_t end = 500;           // The program may end by itself within this time, before it is told once more.
    uint32_t patience = 1000;     // A program that does not end or close its dialog is killed after seven times this.
};

/// Serves the event channel on a thread of its own: a PIN that the user confirms is checked on the card while the
/// dialog is still open.
class CCommUIPinProvider : public CCommProtocol, public CCommDataProcessor, public CUIPinProvider
{
public:
    explicit CCommUIPinProvider(const char* programPath, const pin_program_times& times = {});
    ~CCommUIPinProvider() override;

    bool Open(CUIPinManagerCore* manager) override;
    bool Close(bool force) override;
    bool Exec(int* result) override;
    void OnEvent(uint64_t id, uint64_t value) override;
    void OnEvent(uint64_t id, const char* text) override;
    void OnEvent(uint64_t id, const void* data, uint64_t length) override;

    bool DataReadInit(uint64_t* expected) override;
    bool DataReadCheck(CCommDataBlob& in, uint64_t received) override;
    bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) override;

private:
    uint64_t StartConversation(CUIPinManagerCore& manager);
    uint64_t OpenChannels();
    /// Tries as long as the program may need to serve the channel, and not after its end.
    bool ConnectTo(CCommClient& client);
    uint64_t SendParameters(const CUIPinManagerCore& manager);
    void EndConversation(bool force);

    uint64_t app_open(const char* path, const char* arguments);
    void app_close(bool force);

    /// One request and its response; 0 or an error number.
    uint64_t Exchange(CCommClient& client, uint32_t command, const CAttributeStore* request, CAttributeStore* response);
    /// Waits as long as the user takes. Kills a program that has been told to close its dialog and does not.
    void AwaitDialog();
    void Notify(const CAttributeStore& event);
    /// Tells something on the notify channel and reads no answer.
    void Announce(uint64_t event);
    void TakeValues(const CAttributeStore& values, int* result);
    uint32_t Answer(uint32_t command, CAttributeStore& values);

    const std::string m_programPath;
    const pin_program_times m_times;
    uint32_t m_processId = 0; // The program knows its caller by this id.
    CPinProgramProcess m_program;

    std::optional<CCommServer> m_eventServer;
    std::unique_ptr<CCommServerThread> m_eventThread;
    CCommClient m_commandClient; // Only the thread that runs the dialog uses it.
    CCommClient m_notifyClient;  // Any thread uses it, under the lock.
    CTMutex m_notifyLock;
    std::atomic<uint32_t> m_sequence{0};
    std::atomic<bool> m_isToldToClose{false};
    bool m_open = false;
};
