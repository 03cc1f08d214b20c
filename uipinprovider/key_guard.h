/// Keeps from the card what somebody types into another window while the PIN dialog comes up.
#pragma once

#include <chrono>
#include <optional>

/// Only the time of the keys tells it. What is typed before anybody can have seen the dialog, and all that follows
/// without a pause, fills the fields like any other value, but has to be confirmed once more: whoever means the dialog
/// sees it waiting there.
class CKeyGuard
{
public:
    using clock = std::chrono::steady_clock;
    using time = clock::time_point;

    enum class EInput
    {
        Text,     // typed or pasted into a field
        Deletion, // of what is in a field
        Press,    // Enter or a blank, where it confirms or cancels something
        Step,     // Enter, a blank or Tab, where it doesn't: nothing is lost by taking it
        Stray,    // a character where no field is: nobody means that for the dialog
        Move,     // to another place
        Silent,   // pressed also by somebody who doesn't write
    };
    enum class EVerdict
    {
        Ignore,
        Take,
        TakeAnew, // in the place of what is in the field, which was meant for another window or is being retyped
        Clear,    // only empty the field: it may hold more than what was meant for it
    };

    /// A PIN that is asked for alone is typed in one go. A PUK is read from a letter, and a new PIN is thought about.
    explicit CKeyGuard(bool isTypedInOneGo = true) : m_isTypedInOneGo(isTypedInOneGo) {}

    /// The dialog comes up. With only one try left it has more to read, and more to lose.
    void Appear(time now, bool isLastTry);
    /// It has refused what was confirmed, and emptied its fields.
    void Refuse(time now, bool isLastTry);
    /// Enter or a blank is held, maybe from before.
    void HoldPress(time now);
    void ReleasePress() { m_isPressHeld = false; }

    [[nodiscard]] EVerdict Judge(EInput input, time now);

private:
    /// What is pressed from then on is meant for the dialog, and so is what is in the field.
    void Trust(time from);
    EVerdict JudgeText(time now, bool isEarly);
    EVerdict JudgePress(time now);

    time m_countsFrom; // Nobody can have meant an earlier key for what the dialog shows.
    time m_lastText;
    time m_lastPress;
    std::optional<time> m_ignoredPress; // since which nothing was typed
    bool m_isTextEarly = false;         // what is in the field
    bool m_isTextMixed = false;         // Its writer has hesitated, maybe because the dialog came in sight.
    bool m_isPressHeld = false;
    bool m_hasRefused = false;
    bool m_isTypedInOneGo;
};
