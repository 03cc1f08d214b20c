/// The thread that runs a PIN entry: it holds the card, follows the keys, and judges what the card says.
#pragma once

#include "common/threads/thread.h"
#include "reader/pinpad.h"

#include <chrono>

class CPinPad::CPinPadThread final : public CTThread
{
public:
    explicit CPinPadThread(CPinPad& pad) : m_pad(pad) {}

    /// Returns when the thread is at work: 0 or an error number.
    unsigned long Begin(CPinPadProcessHandler* processHandler);

    /// One of PINPAD_RESULT_, of the last entry.
    int GetOutcome() const { return m_outcome; }

private:
    using Clock = std::chrono::steady_clock;

    uint64_t Entry() override;
    void ReadStructure();
    void ChooseFeatures();
    void RunEntries();

    // Each of these tells whether the user shall try again.
    bool RunEntry();
    bool JudgeAnswer(CBuffer& answer, bool aborted);
    bool JudgeStatus(unsigned status);
    bool JudgeTries(unsigned tries);

    void FollowKeys();
    bool TakeKey(uint8_t key);
    bool Call(int feature, const CBuffer& in, CBuffer& answer);
    void Report(unsigned long event, unsigned long value) const;

    CPinPad& m_pad;
    CPinPadProcessHandler* m_processHandler = nullptr;
    CTEvent m_begun{true, false};
    int m_outcome = PINPAD_RESULT_NONE; // Others may read it once the thread has ended.

    // What the structure says.
    std::chrono::seconds m_firstKeyTime{0}, m_nextKeyTime{0};
    unsigned m_shortest = 0, m_longest = 0;
    unsigned m_entries = 0; // PINs that the reader asks for

    int m_startFeature = 0;
    int m_finishFeature = 0; // 0 when the reader does the whole entry by itself

    // How far the user is.
    unsigned m_entriesDone = 0;
    unsigned m_digits = 0;
    Clock::time_point m_keyDeadline;
};
