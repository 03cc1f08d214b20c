// Every edition knows the IAS card, and no other.

#include "pkcs11/slots/token_makers.h"

#include "token_ias/token_ias.h"

const token_maker kTokenMakers[] = {
    [](CP11Slot* slot) -> std::unique_ptr<CP11Token> { return std::make_unique<CP11TokenIAS>(slot); },
    nullptr,
};
