/// What an edition does about the card's administrator key when work ends. Only editions that log in with that key
/// have anything to do.
#pragma once

class CCardAccess;

enum class EWorkEnd
{
    LogoutOfOnlySession, // C_Logout while exactly one session is open, before the PIN roles are deauthenticated
    LastSessionClosed,   // C_CloseSession, as its last step
    AllSessionsClosed,   // C_CloseAllSessions, and the token's end
};

/// Takes the administrator's right off the card. Never fails.
void endAdminKey(CCardAccess& card, EWorkEnd occasion);

/// Whether the held PIN must be verified to destroy a token object. Asked before the card is locked.
bool isPinNeededForDeletion(CCardAccess& card);
