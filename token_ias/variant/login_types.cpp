/// The further login of the editions for card holders: that with the signature PIN.
#include "token_ias/variant/login_types.h"

#include "md/pins/pin_roles.h"
#include "token/vendor/vendor_constants.h"

std::optional<login_kind> resolveFurtherUserType(CMDWrapper&, CK_USER_TYPE userType, const CSecureBytes&)
{
    if (userType == CKU_CUSTOM_SIG_PIN || userType == CKU_CONTEXT_SPECIFIC)
        return login_kind{ROLE_3};
    return std::nullopt;
}
