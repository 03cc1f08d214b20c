#include "token_ias/admin/token_initialisation.h"

#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token_ias/admin/pin_administration.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/login/token_authenticator.h"

CTokenInitialisation::CTokenInitialisation(const pin_parts& parts, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
    : CPinOperation(parts, nullptr), adminPin(CopyPinArgument(pPin, ulPinLen)), m_hasGui(dialogs.IsGuiEnabled())
{
    Require(m_hasGui || !adminPin.empty(), CKR_ARGUMENTS_BAD);
}

void CTokenInitialisation::ReadAdminPinState()
{
    isAdminPinSet = IsPinSet(wrapper, ROLE_ADMIN);
    adminPinState = GetPinState(wrapper, ROLE_ADMIN);
}

unsigned long CTokenInitialisation::prepareAdminDialog()
{
    if (!dialogs.HasPinPad())
        dialogs.AttachVerifier(manager, ROLE_ADMIN);
    return PrepareDialog(ROLE_ADMIN);
}

void CTokenInitialisation::AskForAdminPin()
{
    if (!adminPinState.isChanged) {
        Require(m_hasGui, CKR_PIN_EXPIRED);
        adminPin = ChangeInitialPin(*this, wrapper, ROLE_ADMIN, adminPinState.triesLeft);
    } else if (adminPin.empty()) {
        RequireDialog(dialogs.AuthenticateForLogin(manager, ROLE_ADMIN, prepareAdminDialog()));
        adminPin = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
        wrapper.DeauthenticateRolePin(ROLE_ADMIN, true); // a PIN pad leaves it verified
    }
    requireEntry();
}

void CTokenInitialisation::AskForFirstAdminPin(unsigned long flags)
{
    adminPin = AskForNewPin(ROLE_ADMIN, flags | prepareAdminDialog());
    requireEntry();
}

/// Only a PIN pad gives no value, because it has shown the PIN to the card itself.
void CTokenInitialisation::requireEntry() const
{
    Require(!adminPin.empty() || dialogs.HasPinPad(), CKR_FUNCTION_FAILED);
}

void CTokenInitialisation::VerifyAdminPin()
{
    CTokenAuthenticator authenticator(&token, card);
    Require(authenticator.Init(ROLE_ADMIN, adminPin.data(), adminPin.size(), false), CKR_GENERAL_ERROR);
    const CAuthenticatorWorker verification(authenticator, true);
}

void CTokenInitialisation::EstablishAdminPin()
{
    // The card sets a PIN only for somebody who knows the PIN that unblocks it, and this one has none.
    Require(adminPin.empty(), CKR_DEVICE_ERROR);
    card.ReadCacheFile(kAllCacheCounters);
    card.updateTokenMemoryInfo();
}

void CPinAdministration::InitToken(CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen, CK_UTF8CHAR_PTR pLabel)
{
    const auto work = [&] {
        CTokenInitialisation operation(m_parts, pPin, ulPinLen);
        operation.RunToEnd([&] { runTokenInitialisation(operation, pLabel); });
    };
    m_parts.token.runOperation(__func__, work, pPin, ulPinLen, pLabel);
}
