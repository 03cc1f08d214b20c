/// The dialog that makes the holder change a PIN that still has the value it came with.
#include "pinui/module/ui_pin_manager.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"

CK_RV CPinDialogs::AskForFirstChange(CUIPinManager& manager, unsigned long role)
{
    const unsigned long signature = role == ROLE_3 ? MD_PIN_FLAG_SIGNATURE : 0;
    return ChangeAuthenticator(&manager, role, MD_PIN_FLAG_FIRST_CHANGE | signature | AttachPinPad(manager), nullptr,
                               nullptr);
}

std::optional<CSecureBytes> CPinDialogs::changeRolePinDialog(unsigned long role)
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    const std::optional<pin_state> state = FindPinState(wrapper, role);
    if (!state || state->triesLeft == 0 || state->isChanged)
        return std::nullopt;
    CUIPinManager manager;
    if (AskForFirstChange(manager, role) != CKR_OK)
        return std::nullopt;

    const CSecureBytes oldPin = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
    const CSecureBytes newPin = GetDialogValue(manager, UI_PIN_PP_VALUE_NEW);
    const bool wasOnPinPad = oldPin.empty() && newPin.empty();
    const bool isChanged =
        wasOnPinPad || wrapper.ChangeRolePin(role, oldPin.data(), oldPin.size(), newPin.data(), newPin.size(), nullptr);
    GetFailureOf([&] { EndVerification(wrapper, role); });
    if (!isChanged)
        return std::nullopt;
    GetFailureOf([&] { m_login.updateTokenPinInfo(); }); // The PIN is changed, whatever fails now.
    return newPin;
}

void CPinDialogs::runApcupPinChange()
{
    if (m_token.GetULong(CKA_IAS_PIN_APCUP) == 0)
        return;
    for (const unsigned long role : {ROLE_USER, ROLE_ADMIN, ROLE_3})
        changeRolePinDialog(role);
}
