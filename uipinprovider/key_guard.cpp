#include "uipinprovider/key_guard.h"

#include <algorithm>
#include <utility>

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kReactionTime(300); // Who waits for the dialog doesn't begin to type sooner,
constexpr milliseconds kReadingTime(500);  // nor does who has to read what it says,
constexpr milliseconds kLastTryTime(2000); // and nobody should who has only one try.
constexpr milliseconds kTypingPause(1200); // longer than those between the words of a text
constexpr milliseconds kHesitation(400);   // longer than those between the digits of a number
constexpr milliseconds kDoublePress(700);  // A second press that comes sooner belongs to the first.
constexpr milliseconds kRepeatDelay(1000); // A keyboard begins to repeat a held key sooner.

} // namespace

void CKeyGuard::Appear(time now, bool isLastTry) { Trust(now + (isLastTry ? kLastTryTime : kReactionTime)); }

void CKeyGuard::Refuse(time now, bool isLastTry)
{
    Trust(now + (isLastTry ? kLastTryTime : kReadingTime));
    m_hasRefused = true;
}

void CKeyGuard::HoldPress(time now)
{
    m_isPressHeld = true;
    m_lastPress = now;
}

CKeyGuard::EVerdict CKeyGuard::Judge(EInput input, time now)
{
    if (input == EInput::Press)
        return JudgePress(now);
    const bool isEarly = now < m_countsFrom;
    // After a refusal a step may be the second Enter of a double one.
    if (isEarly && input != EInput::Silent && (input != EInput::Step || !m_hasRefused))
        m_countsFrom = std::max(m_countsFrom, now + kTypingPause);
    switch (input) {
    case EInput::Step:
        return EVerdict::Take;
    case EInput::Text:
        return JudgeText(now, isEarly);
    case EInput::Deletion:
        // Whoever takes back what Enter didn't confirm, or edits it after a pause, sees the dialog.
        if (m_ignoredPress || !isEarly)
            Trust(now);
        return EVerdict::Take;
    case EInput::Stray:
        if (!isEarly && m_isTextEarly)
            return EVerdict::TakeAnew;
        m_countsFrom = now + kTypingPause;
        m_ignoredPress.reset();
        return EVerdict::Take;
    case EInput::Move:
        if (!isEarly)
            Trust(now);
        [[fallthrough]];
    default:
        return isEarly ? EVerdict::Ignore : EVerdict::Take;
    }
}

void CKeyGuard::Trust(time from)
{
    m_countsFrom = from;
    m_ignoredPress.reset();
    m_isTextEarly = false;
    m_isTextMixed = false;
}

CKeyGuard::EVerdict CKeyGuard::JudgeText(time now, bool isEarly)
{
    const bool isAnew = m_isTextEarly && (m_ignoredPress || (m_isTypedInOneGo && !isEarly));
    const bool hasHesitated = m_isTypedInOneGo && m_isTextEarly && now - m_lastText > kHesitation;
    m_isTextMixed = !isAnew && (m_isTextMixed || hasHesitated);
    m_isTextEarly = isEarly;
    m_lastText = now;
    m_ignoredPress.reset();
    return isAnew ? EVerdict::TakeAnew : EVerdict::Take;
}

CKeyGuard::EVerdict CKeyGuard::JudgePress(time now)
{
    const bool isRepeated = m_isPressHeld && now - m_lastPress < kRepeatDelay;
    HoldPress(now);
    if (isRepeated)
        return EVerdict::Ignore;
    const bool isEarly = now < m_countsFrom;
    if (isEarly)
        m_countsFrom = std::max(m_countsFrom, now + kTypingPause);
    if (m_ignoredPress ? now - *m_ignoredPress >= kDoublePress : !isEarly && !m_isTextEarly) {
        Trust(now);
        return EVerdict::Take;
    }
    if (!m_ignoredPress)
        m_ignoredPress = now;
    return std::exchange(m_isTextMixed, false) ? EVerdict::Clear : EVerdict::Ignore;
}
