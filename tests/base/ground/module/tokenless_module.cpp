/// What the older module needs besides its rooms. The settings are in the file that TALVO_TEST_CONFIG names.
#include "common/edition.h"
#include "pkcs11/slots/token_makers.h"

#include <cstdlib>

__attribute__((init_priority(101))) const edition_identity kEdition = {
    "tokenlessp11", "1.2.3.4", getenv("TALVO_TEST_CONFIG"), "Test", "Module without a token",
};

const token_maker kTokenMakers[] = {
    nullptr,
};
