#include "base/token_eid/login/login_attempt.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_dialogs.h"
#include "base/token_eid/login/authenticator_worker.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/store/object_store.h"
#include "pinui/ui_pin_params.h"
#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/pin_arguments.h"
#include "token/pins/pin_flags.h"
#include "token/pins/pin_protection.h"
#include "token/pins/pin_settings.h"
#include "token/require.h"

namespace eid {

namespace {

CSecureBytes TakePin(const login_kind& kind, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    CSecureBytes pin = CopyPinArgument(pPin, ulPinLen);
    Require(!kind.isSessionPin || !pin.empty(), CKR_ARGUMENTS_BAD);
    if (kind.isEmulated) {
        const std::string text = GetSettingText(pPin, ulPinLen);
        Require(text.empty() || text == "1", CKR_ARGUMENTS_BAD);
    }
    return pin;
}

} // namespace

void CLoginAttempt::Run(CK_SESSION_HANDLE hSession, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    const bool wasLoggedIn = login.IsLoggedIn();
    const CK_RV failure = GetFailureOf([&] { logIn(hSession, TakePin(m_kind, pPin, ulPinLen)); });
    if (failure != CKR_OK && !wasLoggedIn)
        undo();
    Require(failure == CKR_OK, failure);
}

void CLoginAttempt::logIn(CK_SESSION_HANDLE hSession, CSecureBytes pin)
{
    if (pin.empty() && card.HasException(CKF_EX_NO_GUI)) {
        requireWayToAsk(isPinPadInUse());
        LogPrint(LOG_WARNING, "GUI is not enabled (CKF_EX_NO_GUI)!\n");
    }
    CP11Session& session = *token.GetSession(hSession);
    const uint32_t role = admit();
    if (pin.empty())
        pin = askForPin(role);

    CTokenAuthenticator& authenticator = login.GetAuthenticator();
    if (m_kind.isEmulated)
        authenticator.Clear(); // the PIN pad has left its session PIN there
    else                       // an empty value leaves that, or nothing, which the worker refuses
        authenticator.Init(role, pin.data(), pin.size(),
                           m_kind.isSessionPin ? BKMD_AUTHENTICATION_SESSION_PIN : BKMD_AUTHENTICATION_PIN);
    const CAuthenticatorWorker worker(authenticator, !m_kind.isEmulated, false);
    m_hasVerified = !m_kind.isEmulated;
    showLoggedIn(session, pin);
}

/// All that the token can hold of an entry on the PIN pad is a session PIN.
bool CLoginAttempt::isPinPadInUse() const { return dialogs.HasPinPad() && login.UsesSessionPin(); }

void CLoginAttempt::requireWayToAsk(bool usesPinPad) const
{
    Require(usesPinPad || !card.HasException(CKF_EX_NO_GUI), CKR_ARGUMENTS_BAD,
            "GUI is not enabled (CKF_EX_NO_GUI), reader is not a PinPad!\n");
}

uint32_t CLoginAttempt::admit() const
{
    Require(!m_kind.isOfficer || token.getSessionCount(CKF_SERIAL_SESSION, true) == 0, CKR_SESSION_READ_ONLY_EXISTS);
    const uint32_t adminRole = card.FindAdminRole();
    const uint32_t role = m_kind.isOfficer ? adminRole : BK_MD_ROLE_USER;
    if (login.IsLoggedIn())
        throw CP11Exception(login.GetRole() == role ? CKR_USER_ALREADY_LOGGED_IN : CKR_USER_ANOTHER_ALREADY_LOGGED_IN);

    CheckPinFlags(token, login, [&](CK_FLAGS flags) {
        Require(flags & (m_kind.isOfficer ? CKF_TOKEN_INITIALIZED : CKF_USER_PIN_INITIALIZED),
                CKR_USER_PIN_NOT_INITIALIZED);
        Require(!(flags & (m_kind.isOfficer ? CKF_SO_PIN_LOCKED : CKF_USER_PIN_LOCKED)), CKR_PIN_LOCKED);
    });
    return role;
}

CSecureBytes CLoginAttempt::askForPin(uint32_t role)
{
    const BKMD_PIN_INFO* entry = card.getRoleInfo(role, BK_MD_PIN_TYPE_OWNER_PIN, false);
    Require(entry != nullptr, CKR_DEVICE_ERROR);
    const bool usesPinPad = isPinPadInUse() && entry->sessionPinCapable;
    requireWayToAsk(usesPinPad);
    const uint64_t type = m_kind.isOfficer ? UI_PIN_PP_TYPE_PUK : UI_PIN_PP_TYPE_PIN;
    return dialogs.Ask({UI_PIN_PP_OP_VERIFY | type, entry, nullptr, usesPinPad, !usesPinPad}).current;
}

void CLoginAttempt::showLoggedIn(CP11Session& session, const CSecureBytes& pin)
{
    token.updateSessionsState(m_kind.isOfficer ? CKU_SO : CKU_USER);
    m_hasChangedStates = true;
    login.updateTokenPinInfo();
    store.updateObjects(true);

    if (m_kind.userType == CKU_SO) { // for C_InitPIN
        const CSecureBytes encrypted = EncryptPin(pin.data(), pin.size());
        session.SetEncryptedPin(encrypted.data(), encrypted.size());
    }
    if (m_kind.isEmulated) {
        token.SetBool(CKA_EID_EMULATE_AUTH_SESSION_USER, CK_TRUE);
        LogPrint(LOG_INFO, "Emulated session as 'CKU_USER' -> SET!\n");
    }
}

void CLoginAttempt::undo()
{
    if (m_hasVerified)
        GetFailureOf([&] { login.GetAuthenticator().DeAuthenticate(); });
    login.ForgetLogin();
    if (m_hasChangedStates)
        GetFailureOf([&] { login.MakeSessionsPublic(); });
    GetFailureOf([&] { login.updateTokenPinInfo(); });
}

} // namespace eid
