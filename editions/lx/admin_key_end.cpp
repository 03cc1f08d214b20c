/// The administrator's right stays on the card until it is taken off, and any program could use it meanwhile.
#include "token_ias/variant/admin_key_end.h"

#include "token_ias/card/card_access.h"

void endAdminKey(CCardAccess& card, EWorkEnd occasion)
{
    CMDWrapper wrapper = card.MakeWrapper();
    if (occasion == EWorkEnd::LastSessionClosed || wrapper.MS3DesStatus())
        wrapper.MS3DesDeauthenticate();
}

bool isPinNeededForDeletion(CCardAccess& card) { return !card.MakeWrapper().MS3DesStatus(); }
