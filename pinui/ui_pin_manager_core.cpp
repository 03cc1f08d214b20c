#include "pinui/ui_pin_manager_core.h"

#include "common/log/log.h"
#include "pinui/generation.h"
#include "pinui/ui_pin_provider.h"
#include "pinui/ui_token.h"

namespace {

/// A failure always has a reason, also when the provider names none.
uint64_t GetReason(const CUIPinProvider& provider)
{
    const uint64_t error = provider.GetLastError();
    return error != 0 ? error : kErrorCanNotComplete;
}

void LogProvider(const CUIPinProvider* provider, bool isRefusal)
{
    if (!isRefusal || kLogsProviderOfRefusal)
        LogPrint(LOG_INFO, "Current provider : %p\n", provider);
}

} // namespace

CUIPinManagerCore::CUIPinManagerCore()
{
    LogEnter("CUIPinManager::CUIPinManager()\n");
    LogLeave("CUIPinManager::CUIPinManager( )\n");
}

CUIPinManagerCore::CUIPinManagerCore(CUIToken* token) : m_token(token)
{
    LogEnter("CUIPinManager::CUIPinManager(%p)\n", token);
    LogLeave("CUIPinManager::CUIPinManager( )\n");
}

CUIPinManagerCore::~CUIPinManagerCore()
{
    LogEnter("CUIPinManager::~CUIPinManager()\n");
    CUIPinManagerCore::Final(true);
    Clear();
    LogLeave("CUIPinManager::~CUIPinManager( )\n");
}

// --- Bindings

bool CUIPinManagerCore::InitInterface(CUIToken* token)
{
    LogEnter("CUIPinManager::InitInterface(%p)\n", token);
    uint64_t error = GetProvider() != nullptr ? kErrorAlreadyInitialized : 0;
    if (error == 0) {
        m_role = 0;
        if (token == nullptr) {
            error = kErrorInvalidParameter;
        } else {
            m_token = token;
            LogPrint(LOG_INFO, "Token = %p\n", token);
        }
    }
    LogLeave("CUIPinManager::InitInterface( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

bool CUIPinManagerCore::InitInterface(CUIToken* token, uint64_t role)
{
    LogEnter("CUIPinManager::InitInterface(%p,0x%.8lx)\n", token, role);
    const uint64_t error = GetProvider() != nullptr ? kErrorAlreadyInitialized
                           : token == nullptr       ? kErrorInvalidParameter
                                                    : 0;
    if (error == 0) {
        m_token = token;
        m_role = role;
        LogPrint(LOG_INFO, "Token = %p\n", token);
        LogPrint(LOG_INFO, "Role  = 0x%.8lx\n", role);
    }
    LogLeave("CUIPinManager::InitInterface( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

// --- The course of a dialog

bool CUIPinManagerCore::Init(CUIPinProvider* provider)
{
    LogEnter("CUIPinManager::Init(%p)\n", provider);
    uint64_t error = kErrorInvalidParameter;
    if (provider != nullptr) {
        LogProvider(GetProvider(), GetProvider() != nullptr);
        error = GetProvider() != nullptr ? kErrorAlreadyInitialized : Bind(provider);
    }
    LogLeave("CUIPinManager::Init( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

uint64_t CUIPinManagerCore::Bind(CUIPinProvider* provider)
{
    const uint64_t operationWord = GetParamLong(UI_PIN_PP_OPERATION);
    uint64_t error = CheckOperation(operationWord);
    if (error == 0)
        error = PrepareEntry(operationWord);
    if (error == 0 && !provider->Open(this))
        error = GetReason(*provider);
    if (error == 0)
        m_provider = provider;
    else
        DropEntry();
    return error;
}

uint64_t CUIPinManagerCore::CheckOperation(uint64_t operationWord) const
{
    const uint64_t kind = operationWord & UI_PIN_PP_TYPE_MASK;
    if (kind != UI_PIN_PP_TYPE_PIN && kind != UI_PIN_PP_TYPE_PUK) {
        LogPrint(LOG_ERROR, "Invalid PIN type ( 0x%.8lx ).\n", kind);
        return kErrorInvalidData;
    }
    const uint64_t operation = operationWord & UI_PIN_PP_OP_MASK;
    switch ((operation & ~kPinuiGeneration.knownOperationBits) == 0 ? operation : 0) {
    case UI_PIN_PP_OP_VERIFY:
    case UI_PIN_PP_OP_CHANGE:
    case UI_PIN_PP_OP_FIRST_CHANGE:
    case UI_PIN_PP_OP_INITIALIZE:
    case UI_PIN_PP_OP_UNBLOCK:
        return 0;
    default:
        LogPrint(LOG_ERROR, "Invalid operation type ( 0x%.8lx ).\n", operation);
        return kErrorInvalidData;
    }
}

uint64_t CUIPinManagerCore::PrepareEntry(uint64_t)
{
    const uint64_t error = PrepareValue(UI_PIN_PP_VALUE_CURRENT, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, false);
    return error != 0 ? error : PrepareValue(UI_PIN_PP_VALUE_NEW, UI_PIN_PP_VALUE_NEW_MAX_SIZE, false);
}

uint64_t CUIPinManagerCore::PrepareValue(uint64_t id, uint64_t maxSizeId, bool required)
{
    uint64_t size;
    GetParamBinary(id, &size);
    const uint64_t maxSize = GetParamLong(maxSizeId);
    if (size == 0 && maxSize == 0) {
        if (!required)
            return 0;
        LogPrint(LOG_ERROR, "Invalid attribute value ( %s ).\n", FindUIPinParam(id)->name);
        return kErrorInvalidData;
    }
    return size >= maxSize || SetParam(id, nullptr, maxSize) ? 0 : GetLastError();
}

bool CUIPinManagerCore::Show(int* result)
{
    LogEnter("CUIPinManager::Show(%p)\n", result);
    CUIPinProvider* provider = GetProvider();
    LogProvider(provider, provider == nullptr);
    const uint64_t error = provider != nullptr ? RunEntry(provider, result) : kErrorInvalidOperation;
    LogLeave("CUIPinManager::Show( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

uint64_t CUIPinManagerCore::RunEntry(CUIPinProvider* provider, int* result)
{
    return provider->IsSilent() || provider->Exec(result) ? 0 : GetReason(*provider);
}

bool CUIPinManagerCore::Final(bool force)
{
    LogEnter("CUIPinManager::Final(%s)\n", TrueFalse(force));
    CUIPinProvider* provider = GetProvider();
    LogProvider(provider, provider == nullptr);
    uint64_t error = kErrorInvalidOperation;
    if (provider != nullptr) {
        error = provider->Close(force) ? 0 : GetReason(*provider);
        if (error == 0)
            m_provider = nullptr;
    }
    LogLeave("CUIPinManager::Final( %s )\n", TrueFalse(error == 0));
    return Report(error);
}

// --- The user's decisions

bool CUIPinManagerCore::OnOK()
{
    LogEnter("CUIPinManager::OnOK()\n");
    CUIToken* token = m_token;
    const bool accepted = token == nullptr || VerifyValue(*token);
    LogLeave("CUIPinManager::OnOK( %s )\n", TrueFalse(accepted));
    return accepted;
}

bool CUIPinManagerCore::VerifyValue(CUIToken& token)
{
    bool hasOperation;
    const uint64_t operationWord = GetParamLong(UI_PIN_PP_OPERATION, &hasOperation);
    const uint64_t operation = operationWord & UI_PIN_PP_OP_MASK;
    CAttributeStore entered; // a copy: the card takes its time
    const bool isEntered = CopyParam(UI_PIN_PP_VALUE_CURRENT, entered);
    uint64_t size = 0;
    const uint8_t* value = entered.GetBinary(UI_PIN_PP_VALUE_CURRENT, &size);
    if (operation == UI_PIN_PP_OP_INITIALIZE && size == 0)
        return hasOperation;
    if (!isEntered)
        return false;

    const uint64_t role = m_role;
    const bool isUser =
        (operationWord & UI_PIN_PP_TYPE_MASK) == UI_PIN_PP_TYPE_PIN && operation != UI_PIN_PP_OP_UNBLOCK;
    bool areTriesKnown;
    uint64_t tries = GetParamLong(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, &areTriesKnown);
    if (role != 0 ? token.VerifyPinRole(role, value, size, tries) : token.VerifyPin(isUser, value, size, tries))
        return true;
    if (areTriesKnown)
        TellTriesLeft(tries);
    return false;
}

void CUIPinManagerCore::TellTriesLeft(uint64_t tries)
{
    SetParam(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
    if (CUIPinProvider* provider = GetProvider())
        provider->OnEvent(UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
}

bool CUIPinManagerCore::OnCancel()
{
    LogEnter("CUIPinManager::OnCancel()\n");
    LogLeave("CUIPinManager::OnCancel( %s )\n", TrueFalse(true));
    return true;
}
