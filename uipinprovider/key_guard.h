/// Keeps from the card what somebody types into another window while the PIN dialog comes up.
#pragma once

#include <chrono>

/// Only the time of the keys tells it. What is begun before anybody can have seen the dialog, or follows such typing
/// without a pause, never reaches the card: Enter only empties the fields. Enter alone, as for a remembered PIN, counts
/// unless it may be held from before; a blank alone counts later, because people turn pages with it.
class CKeyGuard
{
public:
    using clock = std::chrono::steady_clock;
    using time = clock::time_point;

    enum class EVerdict
    {
        Ignore,
        Take,
        Clear, // Only empty the fields.
    };

    /// The dialog comes up, or has refused a value. Keys can come sooner. `isPressHeld`: Enter is down.
    void Appear(time now, bool isLastTry, bool isPressHeld = false);
    /// What is in the fields has changed.
    void Type(time now);
    /// Something was typed on a button, where nobody means it.
    void Stray(time now);
    /// Nothing is left in the fields.
    void ForgetText() { m_text = EText::None; }
    /// Enter or a blank, where it confirms or cancels something.
    [[nodiscard]] EVerdict Press(time now, bool isBlank = false);

private:
    enum class EText
    {
        None,
        Meant, // for the dialog
        Foreign,
    };

    bool IsEarly(time now) const { return now < m_typingEnd; }

    time m_typingEnd = time::max(); // What is begun sooner belongs to what was typed before.
    time m_lastPress;
    EText m_text = EText::None;
};
