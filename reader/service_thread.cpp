/*
 * Stops threads that may hang in the PC/SC library, and keeps those that don't end in time on a
 * global list. The owner and the list each hold one count of such a thread, and the last to let go
 * deletes it. FreeThoseLeftBehind later takes the list, joins and releases the threads that have
 * ended and puts the others back.
 */
#include "reader/service_thread.h"

#include "common/log/log.h"

#include <dlfcn.h>

namespace {

constexpr uint64_t kGraceTime = 200;

// A list without a lock, which a forked child could inherit locked. Whoever looks through it takes it as a whole.
std::atomic<CServiceThread*> g_leftBehind{nullptr};

std::atomic<void*> g_module{nullptr}; // ourselves, while threads need us

void* FindModule()
{
    Dl_info module;
    return dladdr(reinterpret_cast<void*>(&FindModule), &module) != 0 ? dlopen(module.dli_fname, RTLD_NOW | RTLD_NOLOAD)
                                                                      : nullptr;
}

} // namespace

void CServiceThread::End(uint64_t timeout)
{
    if (!IsAtWork())
        return;
    RequestStop();
    Wake();
    Wait(timeout);
    if (!IsRunning())
        return;
    LogPrint(LOG_WARNING, MayWaitForCard() ? "A thread is left behind, it still waits for a card !\n"
                                           : "A thread is left behind, the PC/SC service does not answer !\n");
    m_isLeftBehind = true;
    // Counts for the list, and before the thread is on it: whoever takes the list may release the
    // thread at once.
    ++m_users;
    ListAsLeftBehind();
}

void CServiceThread::ListAsLeftBehind()
{
    m_nextLeftBehind = g_leftBehind;
    // A failed exchange stores the current head in m_nextLeftBehind, so the next try links to that
    // one.
    while (!g_leftBehind.compare_exchange_weak(m_nextLeftBehind, this))
        ;
}

void CServiceThread::Release()
{
    if (--m_users == 0)
        delete this;
}

void CServiceThread::FreeThoseLeftBehind(uint64_t timeout)
{
    bool isModuleNeeded = false;
    CServiceThread* next = g_leftBehind.exchange(nullptr);
    while (CServiceThread* const thread = next) {
        // Read before the thread is deleted or listed again, which overwrites the link.
        next = thread->m_nextLeftBehind;
        const bool isAwaited = !thread->MayWaitForCard();
        thread->Wait(isAwaited ? timeout : 0);
        if (thread->IsRunning()) {
            isModuleNeeded = true;
            // Once the service has used up the time, the rest are only looked at, without a
            // further wait.
            if (isAwaited)
                timeout = 0;
            thread->ListAsLeftBehind();
        } else {
            thread->JoinEnded();
            thread->m_isLeftBehind = false;
            thread->Release();
        }
    }
    if (isModuleNeeded && g_module == nullptr)
        g_module = FindModule();
    else if (!isModuleNeeded && g_module != nullptr)
        dlclose(g_module.exchange(nullptr)); // The caller has loaded us, too.
}

void CServiceThread::CancelThoseLeftBehind()
{
    CServiceThread* next = g_leftBehind.exchange(nullptr);
    while (CServiceThread* const thread = next) {
        next = thread->m_nextLeftBehind;
        thread->Terminate();
        thread->JoinEnded();
        thread->Release();
    }
}

void CServiceThread::Deleter::operator()(CServiceThread* thread) const
{
    thread->End(kGraceTime);
    thread->Release();
}
