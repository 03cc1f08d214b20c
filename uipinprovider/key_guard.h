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
        Begin,    // the first character in empty fields
        Text,     // a further one
        Deletion, // of some of them
        Emptied,  // No field has a character left.
        Enter,    // where it confirms or cancels something
        Blank,    // likewise, on a button
        Step,     // Enter, a blank or Tab where they don't, as between the fields
        Stray,    // a character on a button, where nobody means it
        Move,     // an arrow key, for example
        Silent,   // Control, for example, or Escape: they don't show that somebody is writing
    };
    enum class EVerdict
    {
        Ignore,
        Take,
        TakeAnew, // in the place of what is in the field
        Clear,    // Only empty the fields: they may hold more than was meant for them.
    };

    /// The dialog comes up. Keys can come sooner.
    void Appear(time now, bool isLastTry);
    /// It has refused what was confirmed, and emptied its fields.
    void Refuse(time now, bool isLastTry);
    /// For each key-down event of Enter and the blank key. True when the key is only being held, maybe from before.
    bool HoldPress(int key, time now);
    void ReleasePress(int key);
    /// The dialog has emptied its fields.
    void ForgetText();
    /// Whether what is in the fields may have been meant for another window.
    bool IsTextEarly() const { return m_isTextEarly; }

    [[nodiscard]] EVerdict Judge(EInput input, time now);

private:
    bool IsEarly(EInput input, time now) const;
    EVerdict JudgeText(time now, bool isEarly);
    EVerdict JudgePress(time now, bool isEarly);

    std::optional<time> m_shown; // when the dialog came up, or refused something
    time m_typingEnd;            // Until then what is typed belongs to what was typed before.
    time m_lastText;
    time m_lastPress;
    std::optional<time> m_ignoredPress; // since which nothing was typed
    bool m_isTextEarly = false;         // at least its beginning
    bool m_isTextMixed = false; // Its writer has hesitated, maybe because the dialog came in sight, and gone on.
    bool m_isElsewhere = false; // Somebody has typed on behind an Enter that has confirmed nothing.
    bool m_isLastTry = false;
    bool m_hasRefused = false;
    bool m_hasCleared = false; // since the last refusal
    int m_heldKey = 0;         // Enter or the blank key
};
