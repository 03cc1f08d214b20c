#include "pinui/module/ui_pin_manager.h"

#include "common/log/log.h"
#include "pinui/generation.h"
#include "pinui/module/ui_token_monitor.h"
#include "pinui/ui_pin_provider.h"

#include <chrono>
#include <new>
#include <thread>

namespace {

constexpr std::chrono::milliseconds kSettleTime(200); // A PIN pad that can't work gives up within this time.

/// A number of the reader's vocabulary and the one of the dialog's, or the other way round.
struct translation
{
    uint64_t from;
    uint64_t to;
};

template <size_t N>
const translation* Find(const translation (&table)[N], uint64_t from)
{
    for (const translation& row : table)
        if (row.from == from)
            return &row;
    return nullptr;
}

constexpr translation kPadOperations[] = {
    {UI_PIN_PP_OP_VERIFY, PINPAD_OP_VERIFY},       {UI_PIN_PP_OP_CHANGE, PINPAD_OP_MODIFY},
    {UI_PIN_PP_OP_FIRST_CHANGE, PINPAD_OP_MODIFY}, {UI_PIN_PP_OP_INITIALIZE, PINPAD_OP_MODIFY_NEW},
    {UI_PIN_PP_OP_UNBLOCK, PINPAD_OP_UNBLOCK},
};

constexpr translation kPadResults[] = {
    {PINPAD_RESULT_OK, UI_PIN_PP_RESULT_OK},
    {PINPAD_RESULT_TIMEOUT, UI_PIN_PP_RESULT_TIMEOUT},
    {PINPAD_RESULT_CANCEL, UI_PIN_PP_RESULT_CANCEL},
    {PINPAD_RESULT_WRONG_PIN, UI_PIN_PP_RESULT_WRONG_PIN},
    {PINPAD_RESULT_WRONG_PIN_ONE_LEFT, UI_PIN_PP_RESULT_WRONG_PIN_ONE_LEFT},
    {PINPAD_RESULT_LOCKED, UI_PIN_PP_RESULT_LOCKED},
};

constexpr translation kPadKeys[] = {
    {PINPAD_KEY_CORRECTION, UI_PIN_PP_EVENT_KEY_BACKSPACE}, {PINPAD_KEY_CLEAR, UI_PIN_PP_EVENT_KEY_CLEAR},
    {PINPAD_KEY_VALIDATION, UI_PIN_PP_EVENT_KEY_ENTER},     {PINPAD_KEY_CANCEL, UI_PIN_PP_EVENT_KEY_CANCEL},
    {PINPAD_KEY_TIMEOUT, UI_PIN_PP_EVENT_KEY_CANCEL},       {PINPAD_KEY_DIGIT, UI_PIN_PP_EVENT_KEY_DIGIT},
};

constexpr translation kPadStatuses[] = {
    {PINPAD_RESULT_NEW_VALUES_DIFFER, UI_PIN_PP_EVENT_NEW_VALUES_DIFFER},
    {PINPAD_RESULT_BAD_LENGTH, UI_PIN_PP_EVENT_BAD_LENGTH},
};

uint64_t ToPadOperation(uint64_t operationWord)
{
    uint64_t result = Find(kPadOperations, operationWord & UI_PIN_PP_OP_MASK)->to;
    if ((operationWord & UI_PIN_PP_TYPE_MASK) == UI_PIN_PP_TYPE_PUK)
        result |= PINPAD_OP_FLAG_PUK;
    if (operationWord & kPinuiGeneration.knownOperationBits & UI_PIN_PP_FLAG_SIGNATURE_PIN)
        result |= PINPAD_OP_FLAG_SIGNATURE_PIN;
    if (IsNoRetry(operationWord))
        result |= PINPAD_OP_FLAG_NO_RETRY;
    return result;
}

} // namespace

CUIPinManager::CUIPinManager(CChannel* channel, CCardConnection* connection, CPinPadDataHandler* dataHandler)
    : m_channel(channel), m_connection(connection), m_dataHandler(dataHandler)
{
    LogPrint(LOG_ENTER, "CUIPinManager::CUIPinManager(%p,%p,%p)\n", channel, connection, dataHandler);
}

CUIPinManager::~CUIPinManager()
{
    if (GetProvider() != nullptr)
        Final(true); // Its threads call this class, so they must end before the base is destroyed.
}

bool CUIPinManager::InitInterface(CChannel* channel, CCardConnection* connection)
{
    LogEnter("CUIPinManager::InitInterface(%p,%p)\n", channel, connection);
    const uint64_t error = GetProvider() != nullptr                      ? kErrorAlreadyInitialized
                           : channel == nullptr || connection == nullptr ? kErrorInvalidParameter
                                                                         : 0;
    if (error == 0) {
        m_channel = channel;
        m_connection = connection;
        LogPrint(LOG_INFO, "Channel = %p\n", channel);
        LogPrint(LOG_INFO, "pConnection = %p\n", connection);
    }
    LogLeave("CUIPinManager::InitInterface( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

bool CUIPinManager::InitInterface(CPinPadDataHandler* dataHandler)
{
    LogEnter("CUIPinManager::InitInterface(%p)\n", dataHandler);
    const uint64_t error = GetProvider() != nullptr ? kErrorAlreadyInitialized
                           : dataHandler == nullptr ? kErrorInvalidParameter
                                                    : 0;
    if (error == 0) {
        m_dataHandler = dataHandler;
        LogPrint(LOG_INFO, "DataHandler = %p\n", dataHandler);
    }
    LogLeave("CUIPinManager::InitInterface( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

uint64_t CUIPinManager::PrepareEntry(uint64_t operationWord)
{
    const bool isPinPad =
        m_channel != nullptr && m_connection != nullptr && CPinPad::CheckPinPad(m_channel, m_connection, nullptr);
    for (uint64_t id : {UI_PIN_PP_DEVICE_HAS_DISPLAY, UI_PIN_PP_DEVICE_CAN_ABORT, UI_PIN_PP_DEVICE_KEY_PRESSED_NOTIFY})
        RemoveParam(id);
    if (!SetParam(UI_PIN_PP_DEVICE_TYPE, isPinPad ? UI_PIN_PP_DEVICE_PINPAD : UI_PIN_PP_DEVICE_DIALOG))
        return GetLastError();
    if (isPinPad)
        return PreparePad(operationWord);

    const uint64_t operation = operationWord & UI_PIN_PP_OP_MASK;
    const uint64_t error =
        PrepareValue(UI_PIN_PP_VALUE_CURRENT, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, operation != UI_PIN_PP_OP_INITIALIZE);
    return error != 0
               ? error
               : PrepareValue(UI_PIN_PP_VALUE_NEW, UI_PIN_PP_VALUE_NEW_MAX_SIZE, operation != UI_PIN_PP_OP_VERIFY);
}

uint64_t CUIPinManager::PreparePad(uint64_t operationWord)
{
    m_pad.reset(new (std::nothrow) CPinPad(m_channel, m_connection));
    if (m_pad == nullptr)
        return kErrorNotEnoughMemory;
    if (!m_pad->Init(ToPadOperation(operationWord), m_dataHandler))
        return m_pad->GetLastError();

    static constexpr translation kCapabilities[] = {
        {PINPAD_CAP_HAS_DISPLAY, UI_PIN_PP_DEVICE_HAS_DISPLAY},
        {PINPAD_CAP_CAN_ABORT, UI_PIN_PP_DEVICE_CAN_ABORT},
        {PINPAD_CAP_KEY_PRESSED_NOTIFY, UI_PIN_PP_DEVICE_KEY_PRESSED_NOTIFY},
    };
    for (const translation& row : kCapabilities)
        if (!SetParam(row.to, uint64_t{m_pad->HasCapability(row.from)}))
            return GetLastError();
    return 0;
}

void CUIPinManager::DropEntry()
{
    std::unique_ptr<CPinPad> pad;
    {
        CTMutexLocker lock(m_padLock);
        pad.swap(m_pad);
    }
    // Its end waits for the entry thread, outside the lock.
}

uint64_t CUIPinManager::RunEntry(CUIPinProvider* provider, int* result)
{
    uint64_t error = m_pad != nullptr && !m_pad->Do(this) ? m_pad->GetLastError() : 0;
    if (error == 0 && m_pad != nullptr) {
        std::this_thread::sleep_for(kSettleTime);
        if (!m_pad->IsActive())
            error = m_pad->GetLastError() != 0 ? m_pad->GetLastError() : kErrorCanNotComplete;
    }
    if (error == 0) {
        CUITokenMonitor monitor(GetToken(), provider);
        if (m_pad == nullptr)
            monitor.Start();
        error = CUIPinManagerCore::RunEntry(provider, result);
    }
    if (m_pad == nullptr)
        return error;

    int outcome;
    if (!m_pad->Final(&outcome, false))
        return m_pad->GetLastError();
    const translation* row = Find(kPadResults, static_cast<uint64_t>(outcome));
    if (result != nullptr)
        *result = row != nullptr ? static_cast<int>(row->to) : UI_PIN_PP_RESULT_UNKNOWN;
    // An entry that was over before the dialog could be shown has its outcome all the same: the PIN may be changed.
    return error == kErrorCanNotComplete && row != nullptr ? 0 : error;
}

bool CUIPinManager::Final(bool force)
{
    DropEntry();
    return CUIPinManagerCore::Final(force);
}

bool CUIPinManager::OnCancel()
{
    LogEnter("CUIPinManager::OnCancel()\n");
    bool accepted = true;
    {
        CTMutexLocker lock(m_padLock);
        if (m_pad != nullptr) {
            if (m_pad->HasCapability(PINPAD_CAP_CAN_ABORT))
                m_pad->Cancel();
            else
                accepted = m_pad->IsActive();
        }
    }
    LogLeave("CUIPinManager::OnCancel( %s )\n", TrueFalse(true));
    return accepted;
}

void CUIPinManager::PinPadProcessEvent(unsigned long event, unsigned long value)
{
    CUIPinProvider* provider = GetProvider();
    if (provider == nullptr)
        return;
    const auto tell = [provider](const translation* row, uint64_t number) {
        if (row != nullptr)
            provider->OnEvent(row->to, number);
    };
    switch (event) {
    case PINPAD_EVENT_START:
        provider->OnEvent(UI_PIN_PP_EVENT_PINPAD_START, value);
        break;
    case PINPAD_EVENT_END:
        provider->OnEvent(UI_PIN_PP_EVENT_PINPAD_FINISH, value);
        break;
    case PINPAD_EVENT_STATUS:
        tell(Find(kPadStatuses, value), 0);
        break;
    case PINPAD_EVENT_RETRIES:
        TellTriesLeft(value);
        break;
    case PINPAD_EVENT_KEY:
        tell(Find(kPadKeys, value & 0xFFFF), (value >> 16) & 0xFFFF);
        break;
    default:
        LogPrint(LOG_WARNING, "Unsupported event [ 0x%.8lx ( 0x%.8lx )]\n", event, event);
    }
}
