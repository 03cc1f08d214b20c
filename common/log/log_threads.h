/// How deep the threads of a process are in the methods that log.
#pragma once

#include <atomic>
#include <cstdint>

/// One depth for each thread, without locks: a thread changes only its own, and must not wait here while another one
/// writes a line. No `thread_local`: its first use may want the loader's lock, which an unload hook holds while it
/// waits for our threads.
class CLogThreads
{
public:
    CLogThreads() = default;
    ~CLogThreads();

    CLogThreads(const CLogThreads&) = delete;
    CLogThreads& operator=(const CLogThreads&) = delete;

    /// The calling thread's depth, made on first use; null when there is no memory.
    int* GetDepth();
    /// Forgets the calling thread; false when it was not known.
    bool Remove();

private:
    struct Record
    {
        std::atomic<uint64_t> thread; // 0: free for the next one
        int depth;
        Record* next;
    };
    Record* Find(uint64_t thread) const;

    std::atomic<Record*> m_first{nullptr}; // records are never freed while the log lives
};
