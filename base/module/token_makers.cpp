#include "pkcs11/slots/token_makers.h"

const token_maker kTokenMakers[] = {
    nullptr,
};
