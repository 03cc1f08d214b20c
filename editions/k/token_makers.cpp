#include "pkcs11/token_makers.h"

const token_maker kTokenMakers[] = {
    nullptr,
};
