/// The vendor attributes through which an application works with the administrator's key.
#include "token_ias/variant/vendor_rows.h"

#include "token/require.h"
#include "token_ias/card/card_access.h"

namespace {

constexpr CK_ULONG kEditionFlag = 0x10000000;

vendor_value ReadChallenge(const vendor_request& request)
{
    vendor_value challenge(kAdminChallengeLength);
    Require(request.parts.card.MakeWrapper().MS3DesChallengeGet(challenge.data(), challenge.size()), CKR_DEVICE_ERROR);
    return challenge;
}

vendor_value ReadKeyStatus(const vendor_request& request)
{
    return MakeVendorValue(CK_BBOOL{request.parts.card.MakeWrapper().MS3DesStatus()});
}

vendor_value ReadEditionFlag(const vendor_request&) { return MakeVendorValue(kEditionFlag); }

void ChangeKey(const pin_parts& parts, const CK_BYTE* key)
{
    const CChannelLocker lock = parts.card.Lock();
    CMDWrapper wrapper = parts.card.MakeWrapper();
    Require(wrapper.MS3DesStatus(), CKR_USER_NOT_LOGGED_IN);
    Require(wrapper.MS3DesKeyChange(key, kAdminKeyLength), CKR_DEVICE_ERROR);
}

constexpr vendor_row kRows[] = {
    VENDOR_ROW(CKA_CUSTOM_TOKEN_ADMIN_KEY_CHALLENGE, ReadChallenge),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_ADMIN_KEY_STATUS, ReadKeyStatus),
    VENDOR_ROW(CKA_CUSTOM_TOKEN_EDITION_FLAG, ReadEditionFlag),
};

constexpr setting_row kSettings[] = {
    VENDOR_ROW(CKA_CUSTOM_TOKEN_ADMIN_KEY_CHANGE, kAdminKeyLength, ChangeKey),
};

} // namespace

const vendor_row* FindEditionVendorRow(CK_ATTRIBUTE_TYPE type) { return FindVendorRow(kRows, type); }

const setting_row* FindEditionSettingRow(CK_ATTRIBUTE_TYPE type) { return FindVendorRow(kSettings, type); }

CK_USER_TYPE GetUserTypeOfRole(unsigned long role)
{
    return role == ROLE_USER ? CKU_USER : role == ROLE_ADMIN ? CKU_SO : kNoUserType;
}
