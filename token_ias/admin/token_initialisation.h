/// The steps of C_InitToken. Their order is the edition's: variant/init_token.cpp.
#pragma once

#include "token_ias/admin/pin_operation.h"
#include "token_ias/login/pin_state.h"

class CTokenInitialisation : public CPinOperation
{
public:
    /// Checks the arguments, and that a missing PIN can be asked for.
    CTokenInitialisation(const pin_parts& parts, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);

    /// Fills `isAdminPinSet` and `adminPinState`.
    void ReadAdminPinState();

    /// For an administrator's PIN that is set: has it changed when that is due, or else asks for it when none was
    /// given.
    void AskForAdminPin();
    /// For one that is not set: asks for its first value, with these MD_PIN_FLAG_ bits besides the usual ones.
    void AskForFirstAdminPin(unsigned long flags = 0);

    /// Has the card check `adminPin`, and undoes the verification at once.
    void VerifyAdminPin();
    /// For a card without an administrator's PIN. Only its PIN pad can have given it one: a value fails.
    void EstablishAdminPin();

    CSecureBytes adminPin; // given or entered; empty after an entry on the PIN pad
    bool isAdminPinSet = true;
    pin_state adminPinState = {};

private:
    unsigned long prepareAdminDialog();
    void requireEntry() const;

    bool m_hasGui = false;
};

/// All of C_InitToken between the test of its PIN argument and the refresh of the PIN flags.
void runTokenInitialisation(CTokenInitialisation& operation, const CK_UTF8CHAR* pLabel);
