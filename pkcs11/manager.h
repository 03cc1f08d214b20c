/// The module's registry of slots and tokens, kept by what the reader channel reports.
#pragma once

#include "pkcs11/api/cryptoki.h"
#include "pkcs11/api/slot_event_waits.h"
#include "reader/channel.h"

#include <atomic>
#include <memory>
#include <string>

class CP11Slot;
class CP11Token;

// The value that the configuration file has for the name of the calling program.
/// A further C_Initialize is counted, not refused.
constexpr CK_ULONG P11MGR_ALLOW_REINIT = 0x1;
/// Mutex callbacks are accepted beside CKF_OS_LOCKING_OK, though never called, and CKF_LIBRARY_CANT_CREATE_OS_THREADS
/// is let pass.
constexpr CK_ULONG P11MGR_ALLOW_MUTEX_CALLBACKS = 0x2;

/// Slots are made when their reader is first seen and stay until the last finalisation; tokens come and go with their
/// cards. The manager lock guards both. The exported functions take the module's global mutex before it, the monitor
/// thread takes it alone. Failures are thrown as CP11Exception.
class CP11Manager : public CChannelManager
{
public:
    CP11Manager();
    ~CP11Manager() override;

    void SetModuleName(const char* path);
    void SetConfig(const char* path);

    // The bodies of the PKCS#11 functions of these names.
    void Initialize(const void* pInitArgs);
    void Finalize(const void* pReserved, bool force);
    void GetInfo(CK_INFO* pInfo) const;
    void GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* pSlotList, CK_ULONG* pulCount);
    /// Call it without any lock.
    void WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID* pSlot, const void* pReserved);

    // Valid as long as the caller holds the manager lock.
    CP11Slot* GetSlot(CK_SLOT_ID slotID) const;
    CP11Token* GetToken(CK_SLOT_ID slotID) const;

    void BeginShareData();
    void EndSharedData();

    void OnChannelEvent(const CChannelEvent& event) override;

private:
    void ReadProcessFlags();
    void CheckInitArgs(const CK_C_INITIALIZE_ARGS& args) const;
    void OpenChannel();
    bool IsInitialized() const { return m_refCounter != 0; }

    CP11Slot* getSlot(CK_SLOT_ID slotID) const;
    CP11Slot* getSlot(const char* readerName) const;
    CP11Slot* AddSlot(CChannel* channel, const char* readerName);
    CP11Slot* FindOrAddSlot(const CChannelEvent& event);
    bool TakeChangedSlot(CK_SLOT_ID* pSlot);
    void MarkChanged(CP11Slot& slot);

    void HandleReaderDisconnected(CP11Slot& slot);
    void HandleReaderConnected(CP11Slot& slot);
    void HandleCardInserted(CP11Slot& slot);
    void HandleCardRemoved(CP11Slot& slot);

    CP11Token* FindToken(const CP11Slot* slot) const;
    std::unique_ptr<CP11Token> detectToken(CP11Slot* slot);
    /// Out of the list, but not deleted.
    void removeToken(CP11Token* token);
    /// Lets go of every token of the slot; false when there was none.
    bool RemoveTokens(const CP11Slot& slot);
    void RemoveSlotsOf(const CChannel* channel);
    void freeTokens();
    void freeSlots();

    CTMutex m_mutex;
    std::atomic<int> m_waitingEvents{0}; // Events that wait for the lock; calls let them go first.
    CSlotEventWaits m_waits;
    std::string m_moduleName;
    std::string m_configPath;
    CTList<CP11Slot*> m_slots;   // owned
    CTList<CP11Token*> m_tokens; // owned; at most one for each slot
    std::atomic<CK_ULONG> m_refCounter{0};
    long m_lastSlotId = -1;
    CK_ULONG m_flags = 0;
    bool m_closing = false; // the last finalisation lets nothing new in
};

/// Holds the manager lock for the length of a scope.
class CP11ManagerLocker
{
public:
    explicit CP11ManagerLocker(CP11Manager* manager) : m_manager(manager)
    {
        if (m_manager != nullptr)
            m_manager->BeginShareData();
    }
    ~CP11ManagerLocker()
    {
        if (m_manager != nullptr)
            m_manager->EndSharedData();
    }

    CP11ManagerLocker(const CP11ManagerLocker&) = delete;
    CP11ManagerLocker& operator=(const CP11ManagerLocker&) = delete;

private:
    CP11Manager* m_manager;
};
