/// The parts of the eiD token with which logins and the administration of PINs work.
#pragma once

class CP11CardToken;

namespace eid {

class CCardAccess;
class CLoginState;
class CObjectStore;
class CPinDialogs;

struct pin_parts
{
    CP11CardToken& token;
    CCardAccess& card;
    CLoginState& login;
    CPinDialogs& dialogs;
    CObjectStore& store;
};

} // namespace eid
