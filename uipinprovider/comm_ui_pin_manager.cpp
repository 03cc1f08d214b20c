#include "uipinprovider/comm_ui_pin_manager.h"

#include "common/bytes/number_text.h"
#include "common/log/log.h"
#include "pinui/comm_address.h"
#include "pinui/generation.h"
#include "pinui/ui_pin_provider.h"
#include "uipinprovider/caller_watch.h"

namespace {

constexpr uint64_t kConnectTime = 5000; // ms

void LogAttribute(const CAttribute& attribute, bool isSupported = true)
{
    static constexpr const char* kTypes[] = {"Unsupported", "Byte", "Long", "String", "Binary"};
    const uint32_t type = attribute.GetType();
    LogPrint(LOG_INFO, "Attribute[0x%.8lx (%ld) : %s]\n", attribute.GetId(), static_cast<long>(attribute.GetId()),
             kTypes[isSupported && type <= ATTR_TYPE_BINARY ? type : 0]);
}

} // namespace

CCommUIPinManager::CCommUIPinManager()
{
    LogEnter("CCommUIPinManager::CCommUIPinManager()\n");
    LogLeave("CCommUIPinManager::CCommUIPinManager( )\n");
}

CCommUIPinManager::~CCommUIPinManager()
{
    LogEnter("CCommUIPinManager::~CCCommUIPinManager()\n");
    LogLeave("CCommUIPinManager::~CCCommUIPinManager( )\n");
}

bool CCommUIPinManager::SetParam(uint64_t id, const char* text)
{
    LogEnter("CCommUIPinManager::SetParam(0x%.8lx,%p)\n", id, text);
    const bool stored = id == COMM_PROVIDER_PARAM_CALLER_ID  ? StoreString(id, "COMM_PROVIDER_PARAM_CALLER_ID", text)
                        : id == COMM_PROVIDER_PARAM_CUSTOMER ? StoreString(id, "COMM_PROVIDER_PARAM_CUSTOMER", text)
                                                             : CUIPinManagerCore::SetParam(id, text);
    LogLeave("CCommUIPinManager::SetParam( %s )\n", TrueFalse(stored));
    return stored;
}

// --- The conversation

bool CCommUIPinManager::Run(CUIPinProvider* dialog)
{
    LogEnter("CCommUIPinManager::Run(%p)\n", dialog);
    uint64_t error = kErrorInvalidParameter;
    if (dialog != nullptr) {
        m_dialog = dialog;
        const char* caller = GetParamString(COMM_PROVIDER_PARAM_CALLER_ID);
        uint64_t process;
        // Process 0 would let everybody in.
        if (caller != nullptr && ParseNumber(caller, &process) && process >= 1 && process <= INT32_MAX) {
            m_caller = static_cast<uint32_t>(process);
            error = HoldConversation(caller);
        }
    }
    LogLeave("CCommUIPinManager::Run( 0x%.8lx -> %s )\n", error, TrueFalseCapitals(error == 0));
    return Report(error);
}

uint64_t CCommUIPinManager::HoldConversation(const char* caller)
{
    LogPrint(LOG_INFO, "caller   : %s\n", caller);
    const char* customer = GetParamString(COMM_PROVIDER_PARAM_CUSTOMER);
    LogPrint(LOG_INFO, "customer : %s\n", customer != nullptr ? customer : "");

    const auto prepare = [&](auto& channel, uint64_t nameParam, ECommChannel which) {
        const std::string name = GetCommChannelName(which, caller, customer != nullptr ? customer : kCommBaseName);
        channel.SetParamString(nameParam, name.c_str());
        channel.SetPeerProcess(static_cast<pid_t>(m_caller));
    };
    prepare(m_notifyServer, COMM_PARAM_SERVER_PATH, ECommChannel::Notify);
    prepare(m_commandServer, COMM_PARAM_SERVER_PATH, ECommChannel::Command);
    prepare(m_eventClient, COMM_PARAM_CLIENT_PATH, ECommChannel::Event);
    m_eventClient.SetParamLong(COMM_PARAM_CLIENT_TIMEOUT, kConnectTime);

    if (!m_notifyServer.Initialize())
        return m_notifyServer.GetLastError();
    CCommServerThread notifyThread("CCommNotifyThread", m_notifyServer, *this);
    const uint64_t error = notifyThread.Start() ? ServeCaller() : kErrorNotEnoughMemory;
    EndConversation();
    return error;
}

uint64_t CCommUIPinManager::ServeCaller()
{
    if (!m_eventClient.Connect())
        return m_eventClient.GetLastError();
    if (!m_commandServer.Initialize())
        return m_commandServer.GetLastError();
    CCallerWatch watch(static_cast<pid_t>(m_caller), [this] { OnCallerGone(); });
    watch.Start();
    if (!m_commandServer.Listen(this))
        LogPrint(LOG_ERROR, kPinuiGeneration.listenFailure, m_commandServer.GetLastError(),
                 static_cast<int>(m_commandServer.GetLastError()));
    return 0;
}

void CCommUIPinManager::OnCallerGone()
{
    m_hasEnded = true;
    HandOn(CAttribute(UI_PIN_PP_EVENT_FORCE_STOP, uint64_t{0}, nullptr));
    m_notifyServer.Finalize();
    m_commandServer.Finalize();
}

void CCommUIPinManager::EndConversation()
{
    LogPrint(LOG_INFO, "Try to finalize Notify channel [%p].\n", &m_notifyServer);
    m_notifyServer.Finalize();
    if (m_commandServer.IsInitialized()) {
        LogPrint(LOG_INFO, "Try to finalize Command channel [%p].\n", &m_commandServer);
        m_commandServer.Finalize();
    }
    if (m_eventClient.IsConnected()) {
        LogPrint(LOG_INFO, "Try to disconnect Event channel [%p].\n", &m_eventClient);
        m_eventClient.Disconnect();
    }
    LogPrint(LOG_INFO, "Try to wait for notification thread.\n");
}

// --- The card module's requests

bool CCommUIPinManager::DataReadInit(uint64_t* expected)
{
    LogEnter("CCommUIPinManager::DataReadInit(%p)\n", expected);
    *expected = kPrefixSize;
    const bool goesOn = !m_hasEnded;
    LogLeave("CCommUIPinManager::DataReadInit( %s )\n", TrueFalseCapitals(goesOn));
    return goesOn;
}

bool CCommUIPinManager::DataReadCheck(CCommDataBlob& in, uint64_t received)
{
    LogEnter("CCommUIPinManager::DataReadCheck(%p,0x%.8lx)\n", &in, received);
    const bool isComplete = CheckFrame(in, received);
    LogLeave("CCommUIPinManager::DataReadCheck( %s )\n", TrueFalseCapitals(isComplete));
    return isComplete;
}

bool CCommUIPinManager::DataExecute(CCommDataBlob& in, CCommDataBlob& out)
{
    LogEnter("CCommUIPinManager::DataExecute(%p,%p)\n", &in, &out);
    const bool isAnswered =
        AnswerRequest(in, out, [this](uint32_t command, CAttributeStore& list) { return Execute(command, list); });
    LogLeave("CCommUIPinManager::DataReadCheck( %s )\n", TrueFalseCapitals(isAnswered));
    return isAnswered;
}

std::optional<uint32_t> CCommUIPinManager::Execute(uint32_t command, CAttributeStore& list)
{
    uint32_t status = COMM_STATUS_UNKNOWN_COMMAND;
    switch (command) {
    case COMM_CMD_INIT:
        status = cmd_init(list);
        break;
    case COMM_CMD_SHOW:
        if (list.GetCount() > 0)
            return {};
        return cmd_show(list);
    case COMM_CMD_FINAL:
        if (list.GetCount() > 0)
            return {};
        status = cmd_final(list);
        m_hasEnded = true;
        break;
    case COMM_CMD_NOTIFY:
        status = cmd_notify(list);
        break;
    default: // among them what a closing module sends on the notify channel
        LogPrint(LOG_WARNING, "Unexpected command : 0x%.8x (%d)\n", command, static_cast<int>(command));
    }
    list.RemoveAll();
    return status;
}

uint32_t CCommUIPinManager::cmd_init(const CAttributeStore& list)
{
    LogEnter("CCommUIPinManager::cmd_init(%p)\n", &list);
    uint32_t status = COMM_STATUS_OK;
    for (const CAttribute* attribute : list) {
        LogAttribute(*attribute);
        if (!StoreAttribute(*attribute))
            status = COMM_STATUS_BAD_PARAMETER;
    }
    if (status == COMM_STATUS_OK && !Init(m_dialog))
        status = GetFailure();
    LogLeave("CCommUIPinManager::cmd_init( 0x%.8x -> %s )\n", status, TrueFalseCapitals(status == COMM_STATUS_OK));
    return status;
}

uint32_t CCommUIPinManager::cmd_show(CAttributeStore& list)
{
    LogEnter("CCommUIPinManager::cmd_show(%p)\n", &list);
    uint32_t status = COMM_STATUS_OK;
    int result = UI_PIN_PP_RESULT_CANCEL;
    if (!Show(&result)) {
        status = GetFailure();
    } else {
        // A response without its values would pass for empty ones.
        bool isWhole = list.SetULong(UI_PIN_PP_SHOW_RESULT, static_cast<uint32_t>(result));
        if (result == UI_PIN_PP_RESULT_OK && GetParamLong(UI_PIN_PP_DEVICE_TYPE) != UI_PIN_PP_DEVICE_PINPAD)
            for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT, UI_PIN_PP_VALUE_NEW})
                isWhole = isWhole && (FindParam(id) == nullptr || CopyParam(id, list));
        if (!isWhole)
            status = COMM_STATUS_NO_MEMORY;
    }
    LogLeave("CCommUIPinManager::cmd_show( 0x%.8x -> %s )\n", status, TrueFalseCapitals(status == COMM_STATUS_OK));
    return status;
}

uint32_t CCommUIPinManager::cmd_final(const CAttributeStore& list)
{
    LogEnter("CCommUIPinManager::cmd_final(%p)\n", &list);
    const uint32_t status = Final(false) ? COMM_STATUS_OK : GetFailure();
    LogLeave("CCommUIPinManager::cmd_final( 0x%.8x -> %s )\n", status, TrueFalseCapitals(status == COMM_STATUS_OK));
    return status;
}

uint32_t CCommUIPinManager::cmd_notify(const CAttributeStore& list)
{
    LogEnter("CCommUIPinManager::cmd_notify(%p)\n", &list);
    for (const CAttribute* attribute : list) {
        const bool isSupported = attribute->GetType() != ATTR_TYPE_BYTE;
        LogAttribute(*attribute, isSupported);
        if (!isSupported)
            continue;
        if (FindUIPinParam(attribute->GetId()) != nullptr)
            StoreAttribute(*attribute);
        HandOn(*attribute);
    }
    LogLeave("CCommUIPinManager::cmd_notify( 0x%.8x -> %s )\n", COMM_STATUS_OK, TrueFalseCapitals(true));
    return COMM_STATUS_OK;
}

uint32_t CCommUIPinManager::GetFailure() const
{
    const uint64_t error = GetLastError();
    return error != 0 ? static_cast<uint32_t>(error) : COMM_STATUS_REFUSED;
}

// --- Events for the dialog

void CCommUIPinManager::HandOn(const CAttribute& event)
{
    CTMutexLocker lock(m_eventLock);
    if (m_isAsking)
        m_heldEvents.push_back(event);
    else
        Deliver(event);
}

void CCommUIPinManager::Deliver(const CAttribute& event)
{
    CUIPinProvider* dialog = GetProvider();
    if (dialog == nullptr)
        return;
    switch (event.GetType()) {
    case ATTR_TYPE_ULONG:
        dialog->OnEvent(event.GetId(), event.GetULong());
        break;
    case ATTR_TYPE_STRING:
        dialog->OnEvent(event.GetId(), event.GetString());
        break;
    case ATTR_TYPE_BINARY:
        dialog->OnEvent(event.GetId(), event.GetValue(), event.GetSize());
        break;
    }
}

void CCommUIPinManager::ReleaseEvents()
{
    CTMutexLocker lock(m_eventLock);
    for (const CAttribute& event : m_heldEvents)
        Deliver(event);
    m_heldEvents.clear();
    m_isAsking = false;
}

// --- The user's decisions

bool CCommUIPinManager::OnOK()
{
    LogEnter("CCommUIPinManager::OnOK()\n");
    CAttributeStore values;
    for (uint64_t id : {UI_PIN_PP_VALUE_CURRENT, UI_PIN_PP_VALUE_NEW, UI_CACHE_PIN_PP_ACTIVE})
        CopyParam(id, values);
    {
        CTMutexLocker lock(m_eventLock);
        m_isAsking = true;
    }
    const bool accepted = m_eventClient.IsConnected() && Ask(COMM_CMD_OK, &values);
    ReleaseEvents();
    LogLeave("CCommUIPinManager::OnOK( %s )\n", TrueFalseCapitals(accepted));
    return accepted;
}

bool CCommUIPinManager::OnCancel()
{
    LogEnter("CCommUIPinManager::OnCancel()\n");
    const bool accepted = !m_eventClient.IsConnected() || Ask(COMM_CMD_CANCEL, nullptr);
    LogLeave("CCommUIPinManager::OnCancel( %s )\n", TrueFalseCapitals(accepted));
    return accepted;
}

bool CCommUIPinManager::Ask(uint32_t command, const CAttributeStore* values)
{
    ++m_sequence;
    if (!SendRequest(&m_eventClient, command, m_sequence, m_caller, values))
        return Report(kErrorWriteFault);
    // The notify thread changes the last error too: the answer is this exchange's own.
    return Report(ReceiveResponse(&m_eventClient, command | COMM_CMD_RESPONSE_FLAG, m_sequence, m_caller, nullptr)
                      ? 0
                      : kErrorReadFault);
}
