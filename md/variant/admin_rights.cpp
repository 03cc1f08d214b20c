/// Only PINs open files and containers.
#include "md/variant/admin_rights.h"

#include "md/pins/pin_roles.h"

bool FindUserDirectoryEnvironment(c_ias_card& card, c_ias_applet_env& environment)
{
    return card.env_find_user_auth_pair(GetPinReference(ROLE_USER), GetPinReference(ROLE_ADMIN), environment) ||
           card.env_find_user_auth(GetPinReference(ROLE_USER), environment);
}

bool FindAdminEnvironment(c_ias_card& card, c_ias_applet_env& environment)
{
    return card.env_find_user_auth(GetPinReference(ROLE_ADMIN), environment);
}

uint8_t EncodeAdminCondition(uint8_t environment) { return c_ias_scb::encode(kScbUserAuthentication, environment); }

std::optional<bool> QueryAdminKey(c_ias_applet&) { return std::nullopt; }
