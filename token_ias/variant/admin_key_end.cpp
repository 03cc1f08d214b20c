/*
 * Leaves the card untouched when work ends, and wants the PIN verified for every deletion.
 */
#include "token_ias/variant/admin_key_end.h"

void endAdminKey(CCardAccess&, EWorkEnd) {}

bool isPinNeededForDeletion(CCardAccess&) { return true; }
