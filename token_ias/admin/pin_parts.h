/// The parts of the IAS token with which logins and the administration of PINs work.
#pragma once

class CCardAccess;
class CLoginState;
class CObjectStore;
class CP11CardToken;
class CPinDialogs;

struct pin_parts
{
    CP11CardToken& token;
    CCardAccess& card;
    CLoginState& login;
    CPinDialogs& dialogs;
    CObjectStore& store;
};
