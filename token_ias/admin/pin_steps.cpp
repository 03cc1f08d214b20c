#include "token_ias/admin/pin_steps.h"

#include "pinui/module/ui_pin_manager.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"
#include "token_ias/store/object_store.h"

namespace {

constexpr CK_ATTRIBUTE_TYPE GetRoleAttribute(unsigned long role) { return CKA_IAS_PIN_ROLE_3 + (role - ROLE_3); }
static_assert(GetRoleAttribute(ROLE_7) == CKA_IAS_PIN_ROLE_7);

} // namespace

void ShowLoggedOut(const pin_parts& parts)
{
    parts.token.updateSessionsState(kNoUserType);
    parts.store.updateObjects(false);
}

void SelectRole(CP11CardToken& token, unsigned long role) { token.SetBool(GetRoleAttribute(role), CK_TRUE); }

unsigned long GetSelectedRole(const CP11CardToken& token)
{
    for (unsigned long role = ROLE_3; role <= ROLE_7; ++role)
        if (token.GetBool(GetRoleAttribute(role)))
            return role;
    return ROLE_UNDEFINED;
}

void ClearSelectedRoles(CP11CardToken& token)
{
    for (unsigned long role = ROLE_3; role <= ROLE_7; ++role)
        token.SetBool(GetRoleAttribute(role), CK_FALSE);
}

void RequireDialog(CK_RV result) { Require(result == CKR_OK, result); }

CK_RV GetPinChangeFailure(unsigned long error, uint8_t triesLeft, uint8_t triesBefore)
{
    if (error == CKR_FUNCTION_CANCELED) // the dialog in which an unblocking PIN gets its first change
        return CKR_FUNCTION_CANCELED;
    if (error == kScardInvalidChv)
        return CKR_PIN_LEN_RANGE;
    if (error == kNteBadData || triesLeft == kRefusedByPolicy) // the card's rules or the wrapper's forbid it
        return CKR_PIN_INVALID;
    if (error == kScardChvBlocked || triesLeft == 0)
        return CKR_PIN_LOCKED;
    return triesLeft < triesBefore ? CKR_PIN_INCORRECT : CKR_DEVICE_ERROR;
}

void ChangePin(CMDWrapper& wrapper, unsigned long role, const CSecureBytes& oldPin, const CSecureBytes& newPin,
               uint8_t triesBefore)
{
    uint8_t triesLeft = kTriesNotReported;
    if (!wrapper.ChangeRolePin(role, oldPin.data(), oldPin.size(), newPin.data(), newPin.size(), &triesLeft))
        throw CP11Exception(GetPinChangeFailure(wrapper.GetLastError(), triesLeft, triesBefore));
}

CSecureBytes ChangeInitialPin(const pin_parts& parts, CMDWrapper& wrapper, unsigned long role, uint8_t triesBefore)
{
    CUIPinManager manager;
    RequireDialog(parts.dialogs.AskForFirstChange(manager, role));
    const CSecureBytes oldPin = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
    CSecureBytes newPin = GetDialogValue(manager, UI_PIN_PP_VALUE_NEW);
    if (!oldPin.empty() && !newPin.empty()) {
        ChangePin(wrapper, role, oldPin, newPin, triesBefore);
        // What fails now is only logged, or the holder would go on with the old PIN.
        GetFailureOf([&] { parts.login.updateTokenPinInfo(); });
        GetFailureOf([&] { EndVerification(wrapper, role); });
    }
    return newPin;
}
