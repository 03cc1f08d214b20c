/// C_InitToken for cards that have no administrator key: it checks the administrator's PIN, and erases nothing.
#include "token/card_token.h"
#include "token/require.h"
#include "token_ias/admin/token_initialisation.h"
#include "token_ias/card/card_access.h"
#include "token_ias/login/login_state.h"

void runTokenInitialisation(CTokenInitialisation& operation, const CK_UTF8CHAR*)
{
    // Open sessions block the call unless the card has the CKF_EX_INIT_WITH_SESSIONS exception.
    Require(operation.token.GetSessions().GetCount() == 0 || operation.card.HasException(CKF_EX_INIT_WITH_SESSIONS),
            CKR_SESSION_EXISTS);
    // Has to run before isAdminPinSet is tested.
    operation.ReadAdminPinState();
    if (!operation.isAdminPinSet) {
        // A PIN that the caller has passed is used without asking.
        if (operation.adminPin.empty())
            operation.AskForFirstAdminPin();
        operation.EstablishAdminPin();
        return;
    }
    operation.AskForAdminPin();
    // Still empty after the question means that there is no PIN to verify here. The result then
    // depends on whether some role is logged in.
    if (!operation.adminPin.empty())
        operation.VerifyAdminPin();
    else
        operation.EndLogin(operation.login.GetRole() != ROLE_UNDEFINED);
}
