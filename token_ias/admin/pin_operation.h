/// What C_InitToken, C_InitPIN and C_SetPIN work with while they run.
#pragma once

#include "md/card_wrapper.h"
#include "pinui/module/ui_pin_manager.h"
#include "token_ias/admin/pin_steps.h"

#include <functional>

/// Holds the card from its construction to its end, dialogs included, so that the state of a PIN that was read at the
/// start is the state that the change meets. Failures are thrown as CP11Exception.
class CPinOperation : public pin_parts
{
public:
    /// Ends a verification of the signature PIN. `verifier` checks entries while a dialog is open, and may be null.
    CPinOperation(const pin_parts& parts, CUIToken* verifier);

    /// Refreshes the token's PIN flags after the steps, also when these fail: that can have cost a try. The result is
    /// that of the steps. A success forgets what was entered.
    void RunToEnd(const std::function<void()>& steps);

    /// The session's state, in which the emulation of an SO login counts.
    CK_STATE GetSessionState(CK_SESSION_HANDLE hSession) const;

    /// The MD_PIN_FLAG_ bits for a dialog about this role. Gives the manager the PIN pad when there is one.
    unsigned long PrepareDialog(unsigned long role);
    /// Runs the dialog that changes or sets a PIN, and gives the new value; nothing after an entry on the PIN pad.
    CSecureBytes AskForNewPin(unsigned long role, unsigned long flags);

    /// Ends the login, also when the card fails. With `hadLoggedInSessions` they and the objects become public.
    void EndLogin(bool hadLoggedInSessions);

    /// What the token remembers of the signature PIN is of no use once the role has a new one.
    void NoteNewPin(unsigned long role);

    CUIPinManager manager;
    CMDWrapper wrapper; // may open dialogs of its own

private:
    const CChannelLocker m_lock;
};
