#include "common/edition.h"

const edition_identity kEdition = {
    "talvokscm11",
    "1.14.26.0724",
    "/usr/local/etc/vandor/talvokscm.x64.cfg",
    "Brenk+,a.s.",
    "Talvo+K Seal PKCS#11 library",
};
