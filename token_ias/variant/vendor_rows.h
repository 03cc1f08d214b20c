/// The vendor attributes that only some editions have.
#pragma once

#include "token_ias/vendor/vendor_row.h"

// Null when the edition has no such row. The shared rows are looked at first.
const vendor_row* FindEditionVendorRow(CK_ATTRIBUTE_TYPE type);
const setting_row* FindEditionSettingRow(CK_ATTRIBUTE_TYPE type);

/// With which C_Login presents the role's PIN; kNoUserType when there is none.
CK_USER_TYPE GetUserTypeOfRole(unsigned long role);
