/// Cards without default PINs and without an administrator key: every PIN is set with the PIN that unblocks it.
#include "token_ias/variant/pin_changes.h"

#include "token_ias/admin/pin_initialisation.h"

void askForFirstPin(CPinInitialisation& operation, unsigned long flags) { operation.AskForFirstPin(flags); }

void writeFirstPin(CPinInitialisation& operation) { unblockPin(operation); }

void unblockPin(CPinInitialisation& operation) { operation.Unblock(operation.GetUnblockingPin()); }

void replaceAdminKey(CPinOperation&, unsigned long, const CSecureBytes&) {}

bool changeDefaultPinOnPinPad(CPinOperation&, unsigned long, unsigned long) { return false; }

void afterPinPadChange(CPinOperation&, unsigned long) {}
