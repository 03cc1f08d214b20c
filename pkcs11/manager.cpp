#include "pkcs11/manager.h"

#include "common/configurator.h"
#include "common/edition.h"
#include "common/linux/process_info.h"
#include "common/threads/no_cancel.h"
#include "pkcs11/api/init_args.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/api/padded_text.h"
#include "pkcs11/generation.h"
#include "pkcs11/reader_channel.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

#include <unistd.h>

namespace {

constexpr CK_VERSION kCryptokiVersion = {2, 20};
constexpr uint64_t kWaitStep = 1000;
constexpr int kLongestStepAside = 20; // milliseconds

} // namespace

CP11Manager::CP11Manager()
{
    CLogFrame("CP11Manager::CP11Manager").Run([] {});
}

CP11Manager::~CP11Manager()
{
    try {
        CLogFrame("CP11Manager::~CP11Manager").Run([&] {
            if (IsInitialized())
                Finalize(nullptr, true);
        });
    } catch (const CP11Exception&) {
        // The failure has been logged, and a destructor must not throw.
    }
}

void CP11Manager::SetModuleName(const char* path)
{
    CLogFrame("CP11Manager::SetModuleName", "%s", path).Run([&] {
        if (path != nullptr)
            LogPrint(LOG_INFO, "Module : %s\n", path);
        m_moduleName = path != nullptr ? path : "";
    });
}

void CP11Manager::SetConfig(const char* path)
{
    CLogFrame("CP11Manager::SetConfig", "%s", path).Run([&] {
        if (path != nullptr)
            LogPrint(LOG_INFO, "Config : %s\n", path);
        m_configPath = path != nullptr ? path : "";
    });
}

void CP11Manager::ReadProcessFlags()
{
    m_flags = 0;
    char program[8192];
    if (!GetExecutablePath(false, program, sizeof program))
        return;
    CConfigurator config(m_configPath.c_str());
    uint64_t flags = 0;
    if (config.IsOpen() && config.GetNumber(program, &flags))
        m_flags = flags;
    LogPrint(LOG_INFO, "Process name : %s [0x%.8lx]\n", program, m_flags);
}

void CP11Manager::CheckInitArgs(const CK_C_INITIALIZE_ARGS& args) const
{
    LogInitArgs(args);
    if (args.pReserved != nullptr)
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    const int given = (args.CreateMutex != nullptr) + (args.DestroyMutex != nullptr) + (args.LockMutex != nullptr) +
                      (args.UnlockMutex != nullptr);
    // The reader monitor is a thread. NSS forbids threads without meaning it: when it is refused, it initialises the
    // module without arguments, puts it under one lock, and takes that lock twice for a key with a signature PIN.
    const bool isNss = given == 4 && args.flags == (CKF_LIBRARY_CANT_CREATE_OS_THREADS | CKF_OS_LOCKING_OK);
    const bool isExempt = isNss || (m_flags & P11MGR_ALLOW_MUTEX_CALLBACKS) != 0;
    if ((args.flags & CKF_LIBRARY_CANT_CREATE_OS_THREADS) != 0 && !isExempt)
        throw CP11Exception(CKR_NEED_TO_CREATE_THREADS);

    if (given == 0)
        return;
    if ((args.flags & CKF_OS_LOCKING_OK) == 0)
        throw CP11Exception(given == 4 ? CKR_CANT_LOCK : CKR_ARGUMENTS_BAD);
    if (!isExempt)
        throw CP11Exception(CKR_CANT_LOCK);
}

/// Without the manager lock: the first reports arrive while Open still waits for them.
void CP11Manager::OpenChannel()
{
    std::unique_ptr<CChannel> channel = CreateReaderChannel();
    if (!channel)
        throw CP11Exception(CKR_HOST_MEMORY);
    if (!RegisterChannel(channel.get(), true))
        throw CP11Exception(CKR_GENERAL_ERROR);
    if (!channel->Open(CHANNEL_SCOPE_USER)) {
        UnregisterChannel(channel.get());
        const bool closed = !channel->IsOpen() || channel->Close(CHANNEL_CLOSE_DEFAULT);
        RemoveSlotsOf(channel.get()); // It may have reported readers before it failed.
        if (!closed)
            LeaveAlone(channel.release());
        throw CP11Exception(CKR_GENERAL_ERROR);
    }
    channel.release();
}

void CP11Manager::Initialize(const void* pInitArgs)
{
    CLogFrame("CP11Manager::Initialize", "%p", pInitArgs).FailsAs("P11Manager::Initialize").Run([&] {
        ReadProcessFlags();
        LogPrint(LOG_DEBUG, "RefCounter = %d\n", static_cast<int>(m_refCounter));
        if (IsInitialized() && (m_flags & P11MGR_ALLOW_REINIT) == 0)
            throw CP11Exception(CKR_CRYPTOKI_ALREADY_INITIALIZED);
        if (!IsInitialized() && pInitArgs != nullptr)
            CheckInitArgs(*static_cast<const CK_C_INITIALIZE_ARGS*>(pInitArgs));
        if (m_channels.GetCount() == 0) // Further initialisations share the channel of the first.
            OpenChannel();

        // What was there from the beginning is no event.
        CTMutexLocker lock(m_mutex);
        for (CP11Slot* slot : m_slots)
            slot->SetBool(SLOT_A_CHANGED, CK_FALSE);
        ++m_refCounter;
    });
}

void CP11Manager::Finalize(const void* pReserved, bool force)
{
    CTNoCancel untilAllIsDone; // half a finalisation would be worse than a late end of the thread
    CLogFrame("CP11Manager::Finalize", "%p,%s", pReserved, force ? "FORCE" : "DEFAULT").Run([&] {
        if (force) {
            LogPrint(LOG_DEBUG, "RefCounter = %d\n", static_cast<int>(m_refCounter));
            if (!IsInitialized())
                return;
            m_refCounter = 1;
            LogPrint(LOG_DEBUG, "RefCounter set to 1 !\n");
        }
        if (!IsInitialized())
            throw CP11Exception(CKR_CRYPTOKI_NOT_INITIALIZED);
        if (pReserved != nullptr && !force)
            throw CP11Exception(CKR_ARGUMENTS_BAD);
        if (m_refCounter > 1) {
            --m_refCounter;
            LogPrint(LOG_DEBUG, "RefCounter decremented to %d\n", static_cast<int>(m_refCounter));
            return;
        }

        {
            CTMutexLocker lock(m_mutex);
            m_closing = true;
            freeTokens();
            freeSlots();
        }
        // Without the lock: the monitor may be waiting for it, and this waits for the monitor.
        bool released = freeChannels(force ? CHANNEL_CLOSE_FORCE : CHANNEL_CLOSE_DEFAULT);

        {
            CTMutexLocker lock(m_mutex);
            m_closing = false;
            m_lastSlotId = -1;
            if (!released && !force)
                throw CP11Exception(CKR_GENERAL_ERROR);
            m_refCounter = 0;
        }
        m_waits.Finish();
        m_waits.Reopen();
    });
}

void CP11Manager::GetInfo(CK_INFO* pInfo) const
{
    CLogFrame("CP11Manager::GetInfo", "%p", static_cast<void*>(pInfo)).Run([&] {
        LogPrint(LOG_DEBUG, "RefCounter = %d\n", static_cast<int>(m_refCounter));
        if (!IsInitialized())
            throw CP11Exception(CKR_CRYPTOKI_NOT_INITIALIZED);
        if (pInfo == nullptr)
            throw CP11Exception(CKR_ARGUMENTS_BAD);
        pInfo->cryptokiVersion = kCryptokiVersion;
        SetPaddedText(pInfo->manufacturerID, kEdition.manufacturer);
        pInfo->flags = 0;
        SetPaddedText(pInfo->libraryDescription, kEdition.libraryDescription);
        pInfo->libraryVersion = kPkcs11Generation.libraryVersion;
    });
}

void CP11Manager::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* pSlotList, CK_ULONG* pulCount)
{
    CLogFrame("CP11Manager::GetSlotList", "CK_%s,%p,%p", TrueFalseCapitals(tokenPresent), static_cast<void*>(pSlotList),
              static_cast<void*>(pulCount))
        .Run([&] {
            CTMutexLocker lock(m_mutex);
            if (!IsInitialized())
                throw CP11Exception(CKR_CRYPTOKI_NOT_INITIALIZED);
            if (pulCount == nullptr)
                throw CP11Exception(CKR_ARGUMENTS_BAD);

            auto isListed = [&](const CP11Slot* slot) {
                return slot->GetBool(SLOT_A_PLUGGEN_IN) &&
                       (tokenPresent != CK_TRUE || slot->GetBool(SLOT_A_CARD_INSERTED));
            };
            CK_ULONG room = *pulCount;
            CK_ULONG count = 0;
            for (CP11Slot* slot : m_slots)
                count += isListed(slot);
            *pulCount = count;
            if (pSlotList == nullptr)
                return;
            if (room < count) {
                LogPrint(LOG_ERROR, "Small buffer ( 0x%.8lx / 0x%.8lx )!\n", room, count);
                throw CP11Exception(CKR_BUFFER_TOO_SMALL);
            }
            for (CP11Slot* slot : m_slots)
                if (isListed(slot))
                    *pSlotList++ = slot->GetULong(SLOT_A_ID);
        });
}

bool CP11Manager::TakeChangedSlot(CK_SLOT_ID* pSlot)
{
    for (CP11Slot* slot : m_slots)
        if (slot->GetBool(SLOT_A_CHANGED)) {
            *pSlot = slot->GetULong(SLOT_A_ID);
            slot->SetBool(SLOT_A_CHANGED, CK_FALSE);
            return true;
        }
    return false;
}

void CP11Manager::WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID* pSlot, const void* pReserved)
{
    // Whoever polls would fill the log, so only blocking calls and real failures are written.
    const bool dontBlock = (flags & CKF_DONT_BLOCK) != 0;
    if (flags == 0)
        LogEnter("CP11Manager::WaitForSlotEvent(0x%.8lx,%p,%p)\n", flags, static_cast<void*>(pSlot), pReserved);
    auto fail = [&](CK_RV code) {
        if (flags == 0)
            LogLeaveAt(LOG_EXCEPTION, "CP11Manager::WaitForSlotEvent( 0x%.8lx [ %s ] )\n", code, GetCkrName(code));
        else if (code != CKR_NO_EVENT)
            LogPrint(LOG_EXCEPTION, "CP11Manager::WaitForSlotEvent( 0x%.8lx [ %s ] )\n", code, GetCkrName(code));
        throw CP11Exception(code);
    };

    if (pSlot == nullptr || pReserved != nullptr)
        fail(CKR_ARGUMENTS_BAD);
    CSlotEventWaits::CVisit visit(m_waits);
    if (!IsInitialized())
        fail(CKR_CRYPTOKI_NOT_INITIALIZED);

    for (;;) {
        {
            CTMutexLocker lock(m_mutex);
            if (visit.IsOver())
                fail(dontBlock ? CKR_NO_EVENT : CKR_CRYPTOKI_NOT_INITIALIZED);
            if (TakeChangedSlot(pSlot))
                break;
        }
        if (dontBlock)
            fail(CKR_NO_EVENT);
        // One signal wakes one waiter; the others look again by themselves.
        visit.Wait(kWaitStep);
    }
    if (flags == 0)
        LogLeave("CP11Manager::WaitForSlotEvent( )\n");
}

CP11Slot* CP11Manager::GetSlot(CK_SLOT_ID slotID) const
{
    return CLogFrame("CP11Manager::GetSlot", "0x%.8lx", slotID).Run([&] {
        if (!IsInitialized())
            throw CP11Exception(CKR_CRYPTOKI_NOT_INITIALIZED);
        CP11Slot* slot = getSlot(slotID);
        if (slot == nullptr || !slot->GetBool(SLOT_A_PLUGGEN_IN))
            throw CP11Exception(CKR_SLOT_ID_INVALID);
        return slot;
    });
}

CP11Token* CP11Manager::GetToken(CK_SLOT_ID slotID) const
{
    return CLogFrame("CP11Manager::GetToken", "0x%.8lx", slotID).Run([&] {
        CP11Token* token = FindToken(GetSlot(slotID));
        if (token == nullptr)
            throw CP11Exception(CKR_TOKEN_NOT_PRESENT);
        return token;
    });
}

void CP11Manager::BeginShareData()
{
    LogEnter("CP11Manager::BeginShareData()\n");
    // A program that calls without a pause would keep news of cards out. Not for long: the caller may hold the lock.
    for (int i = 0; i < kLongestStepAside && m_waitingEvents > 0; ++i)
        usleep(1000);
    m_mutex.Lock();
    LogPrint(LOG_DEBUG, "### CP11Manager LOCKED ###\n");
    LogLeave("CP11Manager::BeginShareData( )\n");
}

void CP11Manager::EndSharedData()
{
    LogEnter("CP11Manager::EndSharedData()\n");
    m_mutex.Unlock();
    LogPrint(LOG_DEBUG, "### CP11Manager UNLOCKED ###\n");
    LogLeave("CP11Manager::EndSharedData( )\n");
}

CP11Slot* CP11Manager::getSlot(CK_SLOT_ID slotID) const
{
    return CLogFrame("CP11Manager::getSlot", "0x%.8lx", slotID).Run([&]() -> CP11Slot* {
        for (CP11Slot* slot : m_slots)
            if (slot->GetULong(SLOT_A_ID) == slotID)
                return slot;
        return nullptr;
    });
}

CP11Slot* CP11Manager::getSlot(const char* readerName) const
{
    return CLogFrame("CP11Manager::getSlot", "%s", readerName).Run([&]() -> CP11Slot* {
        for (CP11Slot* slot : m_slots)
            if (strcmp(slot->GetString(SLOT_A_NAME), readerName) == 0)
                return slot;
        return nullptr;
    });
}

CP11Token* CP11Manager::FindToken(const CP11Slot* slot) const
{
    for (CP11Token* token : m_tokens)
        if (token->GetSlot() == slot)
            return token;
    return nullptr;
}

void CP11Manager::freeTokens()
{
    CLogFrame("CP11Manager::freeTokens").Run([&] {
        for (CP11Token* token : m_tokens)
            delete token;
        m_tokens.RemoveAll();
    });
}

void CP11Manager::freeSlots()
{
    CLogFrame("CP11Manager::freeSlots").Run([&] {
        for (CP11Slot* slot : m_slots)
            delete slot;
        m_slots.RemoveAll();
    });
}
