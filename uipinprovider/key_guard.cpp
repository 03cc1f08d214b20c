#include "uipinprovider/key_guard.h"

#include <algorithm>
#include <utility>

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kReactionTime(300); // Who waits for the dialog doesn't begin to type sooner,
constexpr milliseconds kLastTryTime(2000); // and nobody should who has only one try.
constexpr milliseconds kTypingPause(1200); // longer than those between the words of a text
constexpr milliseconds kRepeatDelay(700);  // A keyboard begins to repeat a held key sooner,
constexpr milliseconds kRepeatPause(150);  // and goes on sooner.

} // namespace

void CKeyGuard::Appear(time now, bool isLastTry, bool isPressHeld)
{
    m_typingEnd = now + (isLastTry ? kLastTryTime : isPressHeld ? kRepeatDelay : kReactionTime);
}

void CKeyGuard::Type(time now)
{
    if (m_text == EText::None)
        m_text = IsEarly(now) ? EText::Foreign : EText::Meant;
    if (IsEarly(now))
        m_typingEnd = std::max(m_typingEnd, now + kTypingPause);
}

void CKeyGuard::Stray(time now)
{
    m_typingEnd = std::max(m_typingEnd, now + kTypingPause);
    Type(now);
}

CKeyGuard::EVerdict CKeyGuard::Press(time now, bool isBlank)
{
    const clock::duration sinceLast = now - std::exchange(m_lastPress, now);
    if (m_text == EText::Meant)
        return EVerdict::Take;
    if (std::exchange(m_text, EText::None) == EText::Foreign)
        return EVerdict::Clear;
    if (isBlank && IsEarly(now - kTypingPause)) // It may turn the pages of a text.
        return EVerdict::Ignore;
    if (!IsEarly(now) && sinceLast >= kRepeatPause)
        return EVerdict::Take;
    if (sinceLast >= kRepeatDelay) // It may be held from now on.
        m_typingEnd = std::max(m_typingEnd, now + kRepeatDelay);
    return EVerdict::Ignore;
}
