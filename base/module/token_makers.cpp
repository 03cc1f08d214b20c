// The older module knows the eiD card, and no other.

#include "pkcs11/slots/token_makers.h"

#include "base/token_eid/token_eid.h"

const token_maker kTokenMakers[] = {
    [](CP11Slot* slot) -> std::unique_ptr<CP11Token> { return std::make_unique<CP11Token_eiD>(slot); },
    nullptr,
};
