#include "common/edition.h"

const edition_identity kEdition = {
    "talvocm11", "2.1.20.26281", "/usr/local/etc/vandor/talvocm.x64.cfg", "Brenk+,a.s.", "Talvo+ PKCS#11 library",
};
