#include "common/edition.h"

const edition_identity kEdition = {
    "talvokcm11", "1.14.26.0724", "/usr/local/etc/vandor/talvokcm.x64.cfg", "Brenk+,a.s.", "Talvo+K PKCS#11 library",
};
