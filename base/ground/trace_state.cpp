#include "base/ground/trace_state.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <new>

namespace linux_log {
namespace {

pthread_key_t g_key;
std::atomic<pid_t> g_keyOwner{0}; // the process that made the key; 0 while there is none
TraceThreadState g_sharedState;

std::mutex g_listLock;
TraceThreadState* g_states = nullptr;

/// In a forked child the lock may have an owner that exists no more.
bool OwnsKey() { return g_keyOwner == getpid(); }

void FreeState(void* state)
{
    if (!OwnsKey())
        return;
    const std::lock_guard lock(g_listLock);
    for (TraceThreadState** link = &g_states; *link != nullptr; link = &(*link)->next)
        if (*link == state) {
            *link = (*link)->next;
            delete static_cast<TraceThreadState*>(state);
            return;
        }
}

} // namespace

TraceThreadState* GetThreadState()
{
    if (g_keyOwner == 0)
        return &g_sharedState;
    if (void* known = pthread_getspecific(g_key))
        return static_cast<TraceThreadState*>(known);

    auto* state = OwnsKey() ? new (std::nothrow) TraceThreadState : nullptr;
    if (state == nullptr || pthread_setspecific(g_key, state) != 0) {
        delete state;
        return nullptr;
    }
    const std::lock_guard lock(g_listLock);
    state->next = g_states;
    return g_states = state;
}

void CreateThreadKey()
{
    if (pthread_key_create(&g_key, FreeState) == 0)
        g_keyOwner = getpid();
}

void DeleteThreadKey()
{
    if (g_keyOwner == 0)
        return;
    pthread_key_delete(g_key); // so no thread's end calls into a module that is gone
    if (OwnsKey()) {
        const std::lock_guard lock(g_listLock);
        while (TraceThreadState* state = g_states) {
            g_states = state->next;
            delete state;
        }
    }
    g_states = nullptr;
    g_keyOwner = 0;
}

} // namespace linux_log
