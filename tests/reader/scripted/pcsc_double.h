/// Stands in for the PC/SC library in this test program, for what the real service can't be brought to do.
#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <vector>

struct PcscDouble
{
    struct Reader
    {
        std::string name;
        unsigned long state; // event state, with the card counter in its upper half
    };

    /// Forgets what earlier tests have left.
    void reset();
    /// All at once, as far as a caller can see.
    void setReaders(const std::vector<Reader>& all);
    /// What the next calls of this function return; after them it succeeds.
    void answer(const std::string& function, const std::deque<long>& results);
    /// How often a function was called since the last time.
    int takeCalls(const std::string& function);

    // Called by the SCard functions.
    long next(const std::string& function);

    std::mutex lock;
    std::condition_variable changed;
    std::vector<Reader> readers;
    std::map<std::string, std::deque<long>> results;
    std::map<std::string, int> calls;
    long lastContext = 0;
    long cancelled = 0; // the context that shall wait no more
    unsigned long protocol = 1;
    unsigned long answerLength = 1; // of the card; the first byte is the protocol
};
extern PcscDouble g_pcsc;
