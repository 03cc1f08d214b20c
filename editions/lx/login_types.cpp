/// The two logins with the administrator's key. There is none with the signature PIN.
#include "token_ias/variant/login_types.h"

#include "md/card_wrapper.h"
#include "token/require.h"
#include "token/vendor/vendor_constants.h"

std::optional<login_kind> resolveFurtherUserType(CMDWrapper& wrapper, CK_USER_TYPE userType, const CSecureBytes& pin)
{
    if (userType == CKU_CUSTOM_ADMIN_RESPONSE) {
        Require(pin.size() == kAdminChallengeLength, CKR_ARGUMENTS_BAD);
        Require(wrapper.MS3DesResponseAuthenticate(pin.data(), pin.size()), CKR_DEVICE_ERROR);
    } else if (userType == CKU_CUSTOM_ADMIN_KEY) {
        Require(pin.size() == kAdminKeyLength, CKR_ARGUMENTS_BAD);
        Require(wrapper.MS3DesKeyAuthenticate(pin.data(), pin.size()), CKR_DEVICE_ERROR);
    } else {
        return std::nullopt;
    }
    // The card keeps the right from here on, and the security officer's PIN need not even exist.
    login_kind officer{ROLE_ADMIN};
    officer.isEmulated = true;
    officer.needsSetPin = false;
    return officer;
}
