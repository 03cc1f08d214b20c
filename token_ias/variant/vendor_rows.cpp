// The editions with a signature PIN tell of it, and of its cache.

#include "token_ias/variant/vendor_rows.h"

#include "md/pins/pin_roles.h"
#include "token/card_token.h"
#include "token_ias/login/login_state.h"
#include "token_ias/token_attributes.h"

namespace {

// Goes to the application as it stands, so the order and the types of the fields are part of the
// interface.
struct CUSTOM_PIN_CACHE_INFO
{
    CK_USER_TYPE userType;
    CK_ULONG type;
    CK_ULONG limit;
    // Uses or seconds, depending on `type`.
    CK_ULONG remaining;
};

vendor_value ReadPinCacheInfo(const vendor_request& request)
{
    const CP11CardToken& token = request.parts.token;
    const CK_ULONG current = token.GetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT);
    CUSTOM_PIN_CACHE_INFO info = {CKU_CUSTOM_SIG_PIN, token.GetULong(CKA_IAS_PIN_CACHE_TYPE),
                                  token.GetULong(CKA_IAS_PIN_CACHE_VALUE), 0};
    // An unlimited count is passed on whatever the type. By uses, the stored count is what
    // remains; by time, the seconds are worked out at the moment of the query. Any other type
    // leaves the 0.
    if (current == kPinCacheUnlimited || info.type == PIN_CACHE_BY_USES)
        info.remaining = current;
    else if (info.type == PIN_CACHE_BY_TIME)
        info.remaining = request.parts.login.GetPinCache().GetSecondsLeft();
    return MakeVendorValue(info);
}

constexpr vendor_row kRows[] = {
    VENDOR_ROW(CKA_CUSTOM_TOKEN_QPIN_INFO, ReadPinInfo, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_QPIN_STATUS, ReadPinVerified, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_QPIN_INFO_EX, ReadPinInfoEx, ROLE_3),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_PIN_CACHE_INFO, ReadPinCacheInfo),
};

} // namespace

const vendor_row* FindEditionVendorRow(CK_ATTRIBUTE_TYPE type) { return FindVendorRow(kRows, type); }

// With no rows here, a setting that the shared table lacks is refused with
// CKR_ATTRIBUTE_TYPE_INVALID.
const setting_row* FindEditionSettingRow(CK_ATTRIBUTE_TYPE) { return nullptr; }

// A role without a login, such as ROLE_4, is no error, so the PIN records can still be filled for
// it.
CK_USER_TYPE GetUserTypeOfRole(unsigned long role)
{
    switch (role) {
    case ROLE_USER:
        return CKU_USER;
    case ROLE_ADMIN:
        return CKU_SO;
    case ROLE_3:
        return CKU_CUSTOM_SIG_PIN;
    default:
        return kNoUserType;
    }
}
