/// The steps of C_InitPIN. Those in which the editions differ are called through variant/pin_changes.h.
#pragma once

#include "token_ias/admin/pin_operation.h"
#include "token_ias/login/pin_state.h"

class CPinInitialisation : public CPinOperation
{
public:
    CPinInitialisation(const pin_parts& parts, CK_SESSION_HANDLE hSession, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);

    void Run();

    /// Fills `newPin` for a PIN that is not set, in a dialog with these MD_PIN_FLAG_ bits. A PIN pad sets it at once.
    void AskForFirstPin(unsigned long flags);

    /// What was entered as the unblocking PIN, or else the security officer's PIN of the login; empty when there is
    /// none that serves. Repeats the card's refusal of the latter.
    [[nodiscard]] CSecureBytes GetUnblockingPin();
    /// Gives the role `newPin`. CKR_USER_NOT_LOGGED_IN without an unblocking PIN.
    void Unblock(const CSecureBytes& unblockingPin);

    const CK_SESSION_HANDLE session;
    const unsigned long role;
    CSecureBytes newPin; // given or entered; empty after an entry on the PIN pad
    bool isAdminPinSet = false;
    pin_state adminPinState = {};

private:
    void checkRight(CK_STATE state);
    void askForUnblocking();
    void attachUnblockingVerifier();
    void tellOtherPrograms(const CSecureBytes& unblockingPin);
    void cleanUpAfterFirstChange();

    std::optional<CSecureBytes> m_enteredUnblockingPin;
};
