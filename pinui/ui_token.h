/// The card side of a PIN dialog.
#pragma once

#include <cstdint>

/// Called on threads of the dialog while the caller of Show waits, holding the module's locks: an implementation takes
/// neither the global mutex nor the slot manager's lock, and doesn't throw. This base refuses everything.
class CUIToken
{
public:
    virtual ~CUIToken() = default;

    /// Checks a value on the card: the user's PIN, or the PUK. After a refusal `triesLeft` is what the card tells, and
    /// stays as it was when the card can't tell.
    virtual bool VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t& triesLeft);
    virtual bool VerifyPinRole(uint64_t role, const uint8_t* pin, uint64_t length, uint64_t& triesLeft);
    /// Asked once a second.
    virtual bool IsPresent();
};
