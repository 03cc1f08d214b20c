#include "proxy/p11_module.h"

#include "common/threads/thread.h"
#include "pkcs11/api/exported_call.h"

#include <new>

namespace {

constexpr uint64_t kLongWait = 2500; // milliseconds; a module alone at a slow card takes more than a second

} // namespace

class CP11Module::CInitializeThread final : public CTThread
{
public:
    CInitializeThread(CP11Module& module, CK_VOID_PTR pInitArgs) : m_module(module), m_pInitArgs(pInitArgs) {}
    ~CInitializeThread() override { Wait(kWaitForever); }

private:
    uint64_t Entry() override { return m_module.CallInitialize(m_pInitArgs); }

    CP11Module& m_module;
    CK_VOID_PTR m_pInitArgs;
};

CP11Module::CP11Module(const char* path)
    // This line stands before those of the library.
    : m_initialized((LogEnter("CP11Module::CP11Module(%p)\n", static_cast<const void*>(path)), false))
{
    Load(path);
    LogLeave("CP11Module::CP11Module( )\n");
}

CP11Module::~CP11Module()
{
    LogEnter("CP11Module::~CP11Module()\n");
    Unload();
    LogLeave("CP11Module::~CP11Module( )\n");
}

CK_RV CP11Module::Load(const char* path)
{
    LogEnter("CP11Module::Load(%p)\n", static_cast<const void*>(path));
    m_lastResult = m_library.IsLoaded() ? CKR_CRYPTOKI_ALREADY_INITIALIZED : Open(path);
    LogLeave("CP11Module::Load( 0x%.8lx ) [ %s ]\n", m_lastResult, GetCkrName(m_lastResult));
    return m_lastResult;
}

CK_RV CP11Module::Open(const char* path)
{
    if (!m_library.Load(path))
        return CKR_FUNCTION_FAILED;
    auto getFunctionList = reinterpret_cast<CK_C_GetFunctionList>(m_library.GetAddress("C_GetFunctionList"));
    const CK_RV rv = getFunctionList != nullptr ? getFunctionList(&m_functions) : CKR_FUNCTION_FAILED;
    if (rv != CKR_OK) {
        m_library.Unload(false);
        m_functions = nullptr;
        m_initialized = false;
    }
    return rv;
}

CK_RV CP11Module::Unload()
{
    LogEnter("CP11Module::Unload()\n");
    m_lastResult = CKR_OK;
    if (m_library.IsLoaded()) {
        if (m_library.Unload(false)) {
            m_functions = nullptr;
            m_initialized = false;
        } else {
            m_lastResult = CKR_FUNCTION_FAILED;
        }
    }
    LogLeave("CP11Module::Unload( 0x%.8lx ) [ %s ]\n", m_lastResult, GetCkrName(m_lastResult));
    return m_lastResult;
}

void CP11Module::BeginInitialize(CK_VOID_PTR pInitArgs)
{
    if (m_initializing != nullptr)
        return;
    m_initializing.reset(new (std::nothrow) CInitializeThread(*this, pInitArgs));
    if (m_initializing != nullptr && !m_initializing->Start())
        m_initializing.reset();
}

/// An exception would end the program when it left a thread of ours.
CK_RV CP11Module::CallInitialize(CK_VOID_PTR pInitArgs)
{
    m_lastResult = GetResult([&] { return Call(&CK_FUNCTION_LIST::C_Initialize, pInitArgs); });
    return m_lastResult;
}

CK_RV CP11Module::C_Initialize(CK_VOID_PTR pInitArgs, const std::function<void()>& onLongWait)
{
    const auto getResult = [&] {
        BeginInitialize(pInitArgs);
        if (m_initializing == nullptr) // There can be no more threads.
            return CallInitialize(pInitArgs);
        m_initializing->Wait(kLongWait);
        if (m_initializing->IsRunning())
            onLongWait();
        m_initializing.reset(); // when its thread has ended
        return m_lastResult;
    };
    const CK_RV rv = RunLogged("C_Initialize", "C_Initialize", getResult, pInitArgs);
    if (rv == CKR_OK)
        m_initialized = true;
    return rv;
}

CK_RV CP11Module::C_Finalize(CK_VOID_PTR pReserved)
{
    const CK_RV rv = CP11Forwarder::C_Finalize(pReserved);
    if (rv == CKR_OK)
        m_initialized = false;
    return rv;
}

CK_RV CP11Module::C_GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pState, CK_ULONG_PTR pulStateLen)
{
    // The name before the call is what readers of logs know.
    return Forward("C_GetSessionInfo", "C_GetOperationState", &CK_FUNCTION_LIST::C_GetOperationState, hSession, pState,
                   pulStateLen);
}

CK_RV CP11Module::C_WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID_PTR pSlot, CK_VOID_PTR pReserved)
{
    // Polling would fill the log.
    return flags == 0 ? CP11Forwarder::C_WaitForSlotEvent(flags, pSlot, pReserved)
                      : Call(&CK_FUNCTION_LIST::C_WaitForSlotEvent, flags, pSlot, pReserved);
}
