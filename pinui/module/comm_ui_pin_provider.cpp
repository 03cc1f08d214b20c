#include "pinui/module/comm_ui_pin_provider.h"

#include "common/log/log.h"
#include "pinui/comm_address.h"
#include "pinui/generation.h"
#include "pinui/ui_pin_manager_core.h"

#include <chrono>
#include <thread>
#include <unistd.h>

namespace {

constexpr int kInitAttempts = 5;
constexpr int kPatience = 7;
constexpr uint32_t kDialogGlance = 100; // ms

using clock = std::chrono::steady_clock;

void Pause(uint32_t milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

} // namespace

CCommUIPinProvider::CCommUIPinProvider(const char* programPath, const pin_program_times& times)
    : CUIPinProvider(false), m_programPath(programPath != nullptr ? programPath : ""), m_times(times)
{
    LogEnter("CCommUIPinProvider::CCommUIPinProvider(%p)\n", programPath);
    LogLeave("CCommUIPinProvider::CCommUIPinProvider( )\n");
}

CCommUIPinProvider::~CCommUIPinProvider()
{
    LogEnter("CCommUIPinProvider::~CCommUIPinProvider()\n");
    if (m_open)
        CCommUIPinProvider::Close(true);
    LogLeave("CCommUIPinProvider::~CCommUIPinProvider( )\n");
}

// --- Opening

bool CCommUIPinProvider::Open(CUIPinManagerCore* manager)
{
    LogEnter("CCommUIPinProvider::Open(%p)\n", manager);
    uint64_t error = manager == nullptr || m_programPath.empty() ? kErrorInvalidParameter
                     : m_open                                    ? kErrorAlreadyInitialized
                                                                 : 0;
    if (error == 0) {
        error = StartConversation(*manager);
        m_open = error == 0;
    }
    LogLeave("CCommUIPinProvider::Open( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

uint64_t CCommUIPinProvider::StartConversation(CUIPinManagerCore& manager)
{
    m_isToldToClose = false;
    m_processId = static_cast<uint32_t>(getpid());
    const std::string caller = std::to_string(m_processId);
    uint64_t error = app_open(m_programPath.c_str(), ("--caller=" + caller).c_str());
    if (error != 0)
        return error;

    // Each channel takes only the started program at its other end, so all of this comes after the start.
    m_eventServer.emplace();
    m_eventServer->SetParamString(COMM_PARAM_SERVER_PATH,
                                  GetCommChannelName(ECommChannel::Event, caller.c_str()).c_str());
    m_eventServer->SetPeerProcess(m_program.GetId());
    const auto prepare = [&](CCommClient& client, ECommChannel channel) {
        client.SetParamString(COMM_PARAM_CLIENT_PATH, GetCommChannelName(channel, caller.c_str()).c_str());
        client.SetPeerProcess(m_program.GetId());
    };
    prepare(m_commandClient, ECommChannel::Command);
    prepare(m_notifyClient, ECommChannel::Notify);

    error = OpenChannels();
    if (error == 0)
        error = SendParameters(manager);
    if (error == 0)
        m_manager = &manager;
    else
        EndConversation(true);
    return error;
}

uint64_t CCommUIPinProvider::OpenChannels()
{
    const auto report = [](const char* step, uint64_t error) {
        LogPrint(LOG_ERROR, "%s ( 0x%.8lx )\n", step, error);
        return error;
    };
    if (!m_eventServer->Initialize()) {
        // Another card module of this application is asking for a PIN. This program would take its channels.
        m_program.Kill();
        return report("ChannelEvent::Initialize", m_eventServer->GetLastError());
    }
    m_eventThread.reset(new (std::nothrow) CCommServerThread("CCommEventThread", *m_eventServer, *this));
    if (m_eventThread == nullptr || !m_eventThread->Start())
        return kErrorNotEnoughMemory;
    m_eventServer->WaitUntilServed(m_times.start);
    m_program.Release();
    if (!ConnectTo(m_notifyClient))
        return report("ChannelNotify::Connect", m_notifyClient.GetLastError());
    if (!ConnectTo(m_commandClient))
        return report("ChannelCmd::Connect", m_commandClient.GetLastError());
    return 0;
}

bool CCommUIPinProvider::ConnectTo(CCommClient& client)
{
    const clock::time_point end = clock::now() + std::chrono::milliseconds(m_times.connect);
    while (!client.Connect())
        if (m_program.HasEnded() || clock::now() >= end)
            return false;
    return true;
}

uint64_t CCommUIPinProvider::SendParameters(const CUIPinManagerCore& manager)
{
    CAttributeStore params;
    if (!manager.GetParamList(params))
        return kErrorNotEnoughMemory;
    m_commandClient.SetReceiveLimit(m_times.initAnswer);
    uint64_t error = 0;
    for (int attempt = 1; attempt <= kInitAttempts; ++attempt) {
        error = Exchange(m_commandClient, COMM_CMD_INIT, &params, nullptr);
        if (error == 0 || m_commandClient.IsExpired())
            break;
        Pause(m_times.retry);
        LogPrint(LOG_WARNING, "Try to do reconnection n. %d\n", attempt);
        m_commandClient.Disconnect();
        if (!ConnectTo(m_commandClient)) {
            error = m_commandClient.GetLastError();
            LogPrint(LOG_ERROR, "ChannelCmd::Connect ( 0x%.8lx )\n", error);
            break; // nobody is there any more
        }
    }
    return error;
}

uint64_t CCommUIPinProvider::app_open(const char* path, const char* arguments)
{
    LogEnter("CCommUIPinProvider::app_open(%s,%s)\n", path, arguments);
    const uint64_t error = m_program.Start(path, arguments, m_times.start);
    LogLeave("CCommUIPinProvider::app_open( 0x%.8lx -> %s )\n", error, TrueFalseCapitals(error == 0));
    return error;
}

// --- Closing

bool CCommUIPinProvider::Close(bool force)
{
    LogEnter("CCommUIPinProvider::Close(%s)\n", TrueFalse(force));
    const uint64_t error = m_open ? 0 : kErrorBrokenPipe;
    if (m_open)
        EndConversation(force);
    m_open = false;
    LogLeave("CCommUIPinProvider::Close( 0x%.8lx -> %s )\n", error, TrueFalseCapitals(error == 0));
    return Report(error);
}

void CCommUIPinProvider::EndConversation(bool force)
{
    m_eventServer->Finalize();
    app_close(force);
    m_commandClient.Disconnect();
    {
        CTMutexLocker lock(m_notifyLock);
        m_notifyClient.Disconnect();
    }
    m_eventThread.reset();
    m_eventServer.reset();
    m_manager = nullptr;
}

void CCommUIPinProvider::app_close(bool force)
{
    LogEnter("CCommUIPinProvider::app_close(%s)\n", TrueFalse(force));
    uint64_t error = m_open ? 0 : kErrorBrokenPipe;
    if (force)
        Announce(UI_PIN_PP_EVENT_FORCE_STOP);
    if (force && kPinuiGeneration.sendsEarlyFinal)
        SendRequest(&m_commandClient, COMM_CMD_FINAL, ++m_sequence, m_processId, nullptr);
    if (m_open) {
        m_commandClient.SetReceiveLimit(m_times.finalAnswer);
        error = Exchange(m_commandClient, COMM_CMD_FINAL, nullptr, nullptr);
        m_program.WaitForEnd(m_times.end);
    }
    Announce(UI_PIN_PP_EVENT_PINPAD_FINISH); // its notify thread waits for a last request
    m_program.Finish(m_times.patience, kPatience);
    LogLeave("CCommUIPinProvider::app_close( 0x%.8lx -> %s )\n", error, TrueFalseCapitals(error == 0));
}

// --- The module's requests

uint64_t CCommUIPinProvider::Exchange(CCommClient& client, uint32_t command, const CAttributeStore* request,
                                      CAttributeStore* response)
{
    const char* name = &client == &m_commandClient ? "ChannelCmd" : "ChannelNotify";
    const uint32_t sequence = ++m_sequence;
    // The channel's own reason, or one that tells which half of the exchange was at fault.
    const auto report = [&](const char* step, uint64_t otherwise) {
        const uint64_t error = client.GetLastError() != 0 ? client.GetLastError() : otherwise;
        LogPrint(LOG_ERROR, "%s::%s ( 0x%.8lx )\n", name, step, error);
        return error;
    };
    if (!SendRequest(&client, command, sequence, m_processId, request))
        return report("SendRequest", kErrorWriteFault);
    if (command == COMM_CMD_SHOW)
        AwaitDialog();
    if (!ReceiveResponse(&client, command | COMM_CMD_RESPONSE_FLAG, sequence, m_processId, response))
        return report("ReceiveResponce", kErrorReadFault);
    return 0;
}

void CCommUIPinProvider::AwaitDialog()
{
    while (!m_isToldToClose)
        if (m_commandClient.WaitForInput(kDialogGlance))
            return;
    const clock::time_point end = clock::now() + std::chrono::milliseconds(kPatience * m_times.patience);
    while (clock::now() < end)
        if (m_commandClient.WaitForInput(kDialogGlance))
            return;
    m_program.Kill();
}

bool CCommUIPinProvider::Exec(int* result)
{
    LogEnter("CCommUIPinProvider::Exec(%p)\n", result);
    uint64_t error = kErrorBrokenPipe;
    if (m_open) {
        CAttributeStore values;
        m_commandClient.SetReceiveLimit(m_times.finalAnswer); // It counts from the first byte of the answer.
        error = Exchange(m_commandClient, COMM_CMD_SHOW, nullptr, &values);
        if (error == 0)
            TakeValues(values, result);
    }
    LogLeave("CCommUIPinProvider::Exec( 0x%.8lx -> %s )\n", error, TrueFalseCapitals(error == 0));
    return Report(error);
}

void CCommUIPinProvider::OnEvent(uint64_t id, uint64_t value)
{
    LogEnter("CCommUIPinProvider::OnEvent(0x%.8lx,0x%.8lx)\n", id, value);
    if (id == UI_PIN_PP_EVENT_FORCE_STOP || id == UI_PIN_PP_EVENT_PINPAD_FINISH)
        m_isToldToClose = true;
    CAttributeStore event;
    event.SetULong(id, value);
    Notify(event);
    LogLeave("CCommUIPinProvider::OnEvent( )\n");
}

void CCommUIPinProvider::OnEvent(uint64_t id, const char* text)
{
    LogEnter("CCommUIPinProvider::OnEvent(0x%.8lx,%p)\n", id, text);
    CAttributeStore event;
    event.SetString(id, text);
    Notify(event);
    LogLeave("CCommUIPinProvider::OnEvent( )\n");
}

void CCommUIPinProvider::OnEvent(uint64_t id, const void* data, uint64_t length)
{
    LogEnter("CCommUIPinProvider::OnEvent(0x%.8lx,%p,0x%.8lx)\n", id, data, length);
    CAttributeStore event;
    event.SetBinary(id, data, length);
    Notify(event);
    LogLeave("CCommUIPinProvider::OnEvent( )\n");
}

void CCommUIPinProvider::Notify(const CAttributeStore& event)
{
    CTMutexLocker lock(m_notifyLock);
    m_notifyClient.SetReceiveLimit(m_times.notifyAnswer);
    const uint64_t error = Exchange(m_notifyClient, COMM_CMD_NOTIFY, &event, nullptr);
    if (error != 0)
        Report(error);
}

void CCommUIPinProvider::Announce(uint64_t event)
{
    CTMutexLocker lock(m_notifyLock);
    SendRequest(&m_notifyClient, static_cast<uint32_t>(event), ++m_sequence, m_processId, nullptr);
}

// --- The program's values and requests

void CCommUIPinProvider::TakeValues(const CAttributeStore& values, int* result)
{
    for (const CAttribute* value : values) {
        const uint64_t id = value->GetId();
        if (result != nullptr && id == UI_PIN_PP_SHOW_RESULT) {
            *result = static_cast<int>(value->GetULong());
        } else if (!m_manager.load()->StoreAttribute(*value)) {
            const ui_pin_param* param = FindUIPinParam(id);
            LogPrint(LOG_WARNING, "Attribute[%s- 0x%.8lx] can not be set!\n", param ? param->name : "", id);
        }
    }
}

bool CCommUIPinProvider::DataReadInit(uint64_t* expected)
{
    *expected = kPrefixSize;
    return true;
}

bool CCommUIPinProvider::DataReadCheck(CCommDataBlob& in, uint64_t received)
{
    LogEnter("CCommUIPinProvider::DataReadCheck(%p,0x%.8lx)\n", &in, received);
    const bool isComplete = CheckFrame(in, received);
    LogLeave("CCommUIPinProvider::DataReadCheck( %s )\n", TrueFalseCapitals(isComplete));
    return isComplete;
}

bool CCommUIPinProvider::DataExecute(CCommDataBlob& in, CCommDataBlob& out)
{
    LogEnter("CCommUIPinProvider::DataExecute(%p,%p)\n", &in, &out);
    const bool isAnswered =
        AnswerRequest(in, out, [this](uint32_t command, CAttributeStore& values) { return Answer(command, values); });
    LogLeave("CCommUIPinProvider::DataReadCheck( %s )\n", TrueFalseCapitals(isAnswered));
    return isAnswered;
}

uint32_t CCommUIPinProvider::Answer(uint32_t command, CAttributeStore& values)
{
    if (command != COMM_CMD_OK && command != COMM_CMD_CANCEL) {
        LogPrint(LOG_WARNING, "Unexpected command : 0x%.8x (%d)\n", command, static_cast<int>(command));
        return COMM_STATUS_UNKNOWN_COMMAND;
    }
    CUIPinManagerCore* manager = m_manager;
    if (manager == nullptr)
        return COMM_STATUS_REFUSED; // no dialog has been asked for yet
    TakeValues(values, nullptr);
    values.RemoveAll();
    const bool accepted = command == COMM_CMD_OK ? manager->OnOK() : manager->OnCancel();
    return accepted ? COMM_STATUS_OK : COMM_STATUS_REFUSED;
}
