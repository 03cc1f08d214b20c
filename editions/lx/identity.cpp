#include "common/edition.h"

const edition_identity kEdition = {
    "talvolxcm11", "1.14.26.0724", "/usr/local/etc/vandor/talvolxcm.x64.cfg", "Brenk+,a.s.", "Talvo+LX PKCS#11 library",
};
