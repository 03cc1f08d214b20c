/// The administrator's key opens the files and containers that the administrator's PIN opens.
#include "md/variant/admin_rights.h"

#include "md/pins/pin_roles.h"

bool FindUserDirectoryEnvironment(c_ias_card& card, c_ias_applet_env& environment)
{
    const uint8_t user = GetPinReference(ROLE_USER);
    return card.env_find_user_auth_pair(user, GetPinReference(ROLE_ADMIN), environment) ||
           card.env_find_user_and_admin_auth(user, environment) || card.env_find_user_auth(user, environment);
}

bool FindAdminEnvironment(c_ias_card& card, c_ias_applet_env& environment)
{
    return card.env_find_user_and_admin_auth(GetPinReference(ROLE_ADMIN), environment);
}

uint8_t EncodeAdminCondition(uint8_t environment)
{
    return c_ias_scb::encode_pair(kScbUserAuthentication, kScbExternalAuthentication, environment, false);
}

std::optional<bool> QueryAdminKey(c_ias_applet& applet)
{
    bool isAuthenticated = false;
    return applet.ms_3des3_authenticate_status(&isAuthenticated) ? std::optional(isAuthenticated) : std::nullopt;
}
