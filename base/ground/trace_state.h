/// What the trace logger keeps for each thread.
#pragma once

#include <cstddef>
#include <cstdint>

namespace linux_log {

struct TraceThreadState
{
    static constexpr size_t kLongestLine = 1020; // without its line end
    static constexpr size_t kScratchSize = 1024;
    static constexpr size_t kScratchCount = 4;

    int depth = 0;
    uint32_t level = 0;       // of the message that is being written
    bool flushPending = true; // a thread's first text goes out at once, with a line end or not
    size_t lineLength = 0;
    char line[kLongestLine + 4] = "";
    char scratch[kScratchCount][kScratchSize] = {};
    size_t scratchIndex = 0;
    TraceThreadState* next = nullptr;
};

/// The calling thread's, made on first use; null when there is no memory. All threads share one while there is no key.
TraceThreadState* GetThreadState();

/// A key of thread-specific data, and no `thread_local`: the first use of one may want the loader's lock, which an
/// unload hook holds while it waits for our threads.
void CreateThreadKey();
/// Frees the states of all threads.
void DeleteThreadKey();

} // namespace linux_log
