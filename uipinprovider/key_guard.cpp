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
constexpr milliseconds kSecondPress(1000); // One that comes sooner belongs to the first.
constexpr milliseconds kRepeatDelay(1000); // A keyboard begins to repeat a held key sooner.

} // namespace

void CKeyGuard::Appear(time now, bool isLastTry)
{
    m_shown = now;
    m_isLastTry = isLastTry;
}

void CKeyGuard::Refuse(time now, bool isLastTry)
{
    Appear(now, isLastTry);
    m_hasRefused = true;
    m_hasCleared = false;
    m_isElsewhere = false;
    m_typingEnd = now;
    m_ignoredPress.reset();
    ForgetText();
}

void CKeyGuard::ForgetText()
{
    m_isTextEarly = false;
    m_isTextMixed = false;
}

bool CKeyGuard::HoldPress(int key, time now)
{
    const clock::duration sinceLast = now - std::exchange(m_lastPress, now);
    return std::exchange(m_heldKey, key) == key && sinceLast < kRepeatDelay;
}

void CKeyGuard::ReleasePress(int key)
{
    if (m_heldKey == key)
        m_heldKey = 0;
}

bool CKeyGuard::IsEarly(EInput input, time now) const
{
    const bool isEntry =
        input == EInput::Begin || input == EInput::Text || input == EInput::Enter || input == EInput::Blank;
    milliseconds patience = m_hasRefused ? kReadingTime : kReactionTime;
    if (isEntry && m_isLastTry)
        patience = kLastTryTime;
    if (input == EInput::Blank) // It may be the next key of a text.
        patience = std::max(patience, kTypingPause);
    return !m_shown || now < *m_shown + patience || now < m_typingEnd;
}

CKeyGuard::EVerdict CKeyGuard::Judge(EInput input, time now)
{
    const bool isEarly = IsEarly(input, now);
    // After a refusal a step may be the second Enter of a double one.
    if (isEarly && input != EInput::Silent && (input != EInput::Step || !m_hasRefused))
        m_typingEnd = now + kTypingPause;
    switch (input) {
    case EInput::Begin:
        ForgetText();
        return JudgeText(now, isEarly);
    case EInput::Text:
        return JudgeText(now, isEarly);
    case EInput::Emptied:
        ForgetText();
        [[fallthrough]];
    case EInput::Deletion:
        if (m_ignoredPress || !isEarly) // Who takes back what Enter didn't confirm sees the dialog.
            m_typingEnd = now;
        m_ignoredPress.reset(); // What follows belongs to the rest.
        m_lastText = now;
        return EVerdict::Take;
    case EInput::Enter:
    case EInput::Blank:
        return JudgePress(now, isEarly);
    case EInput::Step:
        return EVerdict::Take;
    case EInput::Stray:
        if (!isEarly && m_isTextEarly)
            return EVerdict::TakeAnew;
        m_typingEnd = now + kTypingPause;
        m_ignoredPress.reset();
        return EVerdict::Take;
    case EInput::Move:
        if (isEarly)
            m_ignoredPress.reset();
        break;
    case EInput::Silent:
        break;
    }
    return isEarly ? EVerdict::Ignore : EVerdict::Take;
}

CKeyGuard::EVerdict CKeyGuard::JudgeText(time now, bool isEarly)
{
    const bool isRetyped = m_isTextEarly && m_ignoredPress;
    m_isElsewhere |= isRetyped && now - *m_ignoredPress < kReadingTime; // too soon to have seen that Enter did nothing
    const bool isAnew = isRetyped || (m_isTextEarly && !isEarly && m_isElsewhere);
    if (isAnew)
        ForgetText();
    // Slow writers always hesitate, so that alone empties the fields only once.
    const bool hasHesitated = now - m_lastText > (m_hasCleared ? kTypingPause : kHesitation);
    m_isTextMixed |= m_isTextEarly && hasHesitated;
    m_isTextEarly |= isEarly;
    m_lastText = now;
    m_ignoredPress.reset();
    return isAnew ? EVerdict::TakeAnew : EVerdict::Take;
}

CKeyGuard::EVerdict CKeyGuard::JudgePress(time now, bool isEarly)
{
    if (m_isTextMixed) {
        m_hasCleared = true;
        return EVerdict::Clear;
    }
    if (m_ignoredPress ? now - *m_ignoredPress >= kSecondPress : !isEarly && !m_isTextEarly) {
        m_typingEnd = now;
        m_ignoredPress.reset();
        return EVerdict::Take;
    }
    if (!m_ignoredPress)
        m_ignoredPress = now;
    return EVerdict::Ignore;
}
