/// One card module behind the proxy.
#pragma once

#include "common/bytes/path_text.h"
#include "proxy/dynamic_library.h"
#include "proxy/p11_forwarder.h"

#include <functional>
#include <memory>

constexpr CK_SLOT_ID kNoSlot = ~0UL;

class CP11Module final : public CP11Forwarder
{
public:
    explicit CP11Module(const char* path);
    ~CP11Module();

    CK_RV Load(const char* path);
    /// Does not finalise the module.
    CK_RV Unload();

    /// Lets the module initialise on a thread of its own. C_Initialize must follow, and waits for the result.
    void BeginInitialize(CK_VOID_PTR pInitArgs);

    // These differ a little from the others.
    /// Tells when it takes long, and goes on waiting.
    CK_RV C_Initialize(CK_VOID_PTR pInitArgs, const std::function<void()>& onLongWait);
    CK_RV C_Finalize(CK_VOID_PTR pReserved);
    CK_RV C_GetOperationState(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pState, CK_ULONG_PTR pulStateLen);
    CK_RV C_WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID_PTR pSlot, CK_VOID_PTR pReserved);

    /// Null without a path.
    const char* GetPath() const { return m_library.GetName(); }
    /// What the log calls it.
    const char* GetName() const { return GetFileName(GetPath()); }
    bool IsInitialized() const { return m_initialized; }
    /// One file under two names is one library.
    bool IsSameLibrary(const CP11Module& other) const { return m_functions == other.m_functions; }

    /// The slot of the latest event that nobody has asked for yet; kNoSlot without one.
    CK_SLOT_ID GetEventSlot() const { return m_eventSlot; }
    void SetEventSlot(CK_SLOT_ID slot) { m_eventSlot = slot; }

private:
    class CInitializeThread;

    CK_RV Open(const char* path);
    CK_RV CallInitialize(CK_VOID_PTR pInitArgs);

    bool m_initialized;
    CK_SLOT_ID m_eventSlot = kNoSlot;
    CDynamicLibrary m_library;
    std::unique_ptr<CInitializeThread> m_initializing;
};
