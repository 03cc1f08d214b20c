#include "token_ias/login/login_attempt.h"

#include "pinui/module/ui_pin_manager.h"
#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/pins/pin_flags.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"
#include "token_ias/admin/pin_steps.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"
#include "token_ias/store/object_store.h"
#include "token_ias/variant/seal_signing.h"

#include <utility>

CLoginAttempt::CLoginAttempt(const pin_parts& parts, CK_USER_TYPE userType, const login_kind& kind, CSecureBytes pin)
    : pin_parts(parts), m_userType(userType), m_kind(kind), m_pin(std::move(pin)), m_isPinGiven(!m_pin.empty()),
      m_hasPin(m_isPinGiven || kind.isEmulated), m_wrapper(card.MakeWrapper()), m_signaturePin(&token, card),
      m_authenticator(isSignatureLogin() ? m_signaturePin : login.GetAuthenticator())
{}

void CLoginAttempt::Run(CK_SESSION_HANDLE hSession)
{
    const CK_RV failure = GetFailureOf([&] { logIn(hSession); });
    // A first change can have raised the card's PIN counter, which must not look like another program's doing.
    if (m_wasChangeDue)
        card.ReadCacheFile(MD_OPERATION_CHANGE_CACHE_PIN);
    if (m_signaturePin.IsRefused()) {
        const std::optional<pin_state> state = FindPinState(m_wrapper, m_kind.role);
        login.NoteRefusedSignaturePin(m_pin, state ? state->triesLeft : UINT8_MAX);
    }
    if (isSignatureLogin()) {
        if (failure == CKR_OK)
            login.ForgetRefusedSignaturePins();
        m_signaturePin.Clear();
        m_wrapper.DeactivateSecureMessaging(false); // a SELECT could make the card forget the PIN
    }
    if (failure != CKR_OK) {
        undo(failure);
        throw CP11Exception(failure);
    }
}

void CLoginAttempt::logIn(CK_SESSION_HANDLE hSession)
{
    Require(dialogs.IsGuiEnabled() || m_hasPin || dialogs.HasPinPad(), CKR_ARGUMENTS_BAD);
    CP11Session& session = *token.GetSession(hSession);
    if (const unsigned long held = m_authenticator.GetRole())
        throw CP11Exception(held == m_kind.role ? CKR_USER_ALREADY_LOGGED_IN : CKR_USER_ANOTHER_ALREADY_LOGGED_IN);
    if (isSignatureLogin())
        requireNewValue();
    if (isOfficerLogin())
        session.SetEncryptedPin(nullptr, 0);
    if (!isSignatureLogin())
        CheckPinFlags(token, login, [&](CK_FLAGS flags) { checkTokenFlags(flags); });

    changePinIfDue();
    const bool needsVerification = (m_hasPin || askForPin()) && !m_kind.isEmulated;
    m_hasFilledLogin = !isSignatureLogin();
    if (m_hasPin && !m_kind.isEmulated)
        Require(m_authenticator.Init(m_kind.role, m_pin.data(), m_pin.size(), m_kind.isSessionPin), CKR_GENERAL_ERROR);

    const CAuthenticatorWorker worker(m_authenticator, needsVerification);
    m_hasVerified = needsVerification;
    if (isSignatureLogin())
        showSignatureLogin();
    else
        showLoggedIn(session);
}

/// Programs that take a PIN from a file or a form repeat it for as long as the answer is CKR_PIN_INCORRECT, and would
/// block the signature PIN at once. After any other code they go on, and the signature opens the dialog. A blocked PIN
/// is never sent, and the answer must tell of that.
void CLoginAttempt::requireNewValue()
{
    const uint8_t triesLeft = GetPinState(m_wrapper, m_kind.role).triesLeft;
    Require(triesLeft == 0 || !login.IsRefusedSignaturePin(m_pin, triesLeft), CKR_FUNCTION_REJECTED);
}

void CLoginAttempt::checkTokenFlags(CK_FLAGS flags) const
{
    const auto has = [&](CK_FLAGS ofUser, CK_FLAGS ofOfficer) {
        return flags & (isOfficerLogin() ? ofOfficer : ofUser);
    };
    Require(has(CKF_USER_PIN_INITIALIZED, CKF_TOKEN_INITIALIZED) || !m_kind.needsSetPin, CKR_USER_PIN_NOT_INITIALIZED);
    Require(!has(CKF_USER_PIN_LOCKED, CKF_SO_PIN_LOCKED), CKR_PIN_LOCKED);

    const bool canExpire = m_hasPin && !m_kind.isSessionPin && !(isOfficerLogin() && m_kind.isEmulated);
    if (canExpire && has(CKF_USER_PIN_TO_BE_CHANGED, CKF_SO_PIN_TO_BE_CHANGED))
        Require(token.GetULong(CKA_IAS_PIN_APCUPL) != 0, CKR_PIN_EXPIRED);
}

void CLoginAttempt::setPin(CSecureBytes pin)
{
    m_pin = std::move(pin);
    m_hasPin = !m_pin.empty();
}

void CLoginAttempt::changePinIfDue()
{
    const pin_state state = GetPinState(m_wrapper, m_kind.role);
    m_wasChangeDue = !state.isChanged;
    if (!m_wasChangeDue)
        return;
    if (!m_hasPin) {
        setPin(ChangeInitialPin(*this, m_wrapper, m_kind.role, state.triesLeft));
    } else if (token.GetULong(CKA_IAS_PIN_APCUPL) != 0) {
        std::optional<CSecureBytes> newPin = dialogs.changeRolePinDialog(m_kind.role);
        Require(newPin.has_value(), CKR_PIN_EXPIRED);
        setPin(std::move(*newPin));
    }
}

bool CLoginAttempt::askForPin()
{
    m_kind.isSessionPin = dialogs.HasPinPad() && m_wrapper.IsSessionPinRole(m_kind.role);
    const bool staysOnPad = dialogs.HasPinPad() && !m_kind.isSessionPin && isSignatureLogin();

    CUIPinManager manager;
    unsigned long flags = isSignatureLogin() ? MD_PIN_FLAG_SIGNATURE : 0;
    if (m_kind.isSessionPin || staysOnPad) {
        flags |= dialogs.AttachPinPad(manager);
        flags |= m_kind.isSessionPin ? MD_PIN_FLAG_RETURN_VALUE : 0;
    } else {
        dialogs.AttachVerifier(manager, m_kind.role);
    }
    RequireDialog(dialogs.AuthenticateForLogin(manager, m_kind.role, flags));

    setPin(GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT));
    if (staysOnPad)
        m_authenticator.SetRole(m_kind.role);
    return !staysOnPad;
}

void CLoginAttempt::showLoggedIn(CP11Session& session)
{
    token.updateSessionsState(isOfficerLogin() ? CKU_SO : CKU_USER);
    m_hasChangedStates = true;
    login.DisregardPinChanges();
    login.updateTokenPinInfo(m_hasVerified && !m_wasChangeDue && !m_kind.isSessionPin ? m_kind.role : ROLE_UNDEFINED);
    store.updateObjects(true);

    // For C_InitPIN. A session PIN or the administrator's key unblocks nothing, and would cost the real PIN a try.
    if (isOfficerLogin() && !m_pin.empty() && !m_kind.isSessionPin && !m_kind.isEmulated) {
        const CSecureBytes encrypted = EncryptPin(m_pin.data(), m_pin.size());
        session.SetEncryptedPin(encrypted.data(), encrypted.size());
    }
    if (m_kind.isEmulated) {
        token.SetBool(CKA_CUSTOM_EMULATE_SESSION_USER, CK_TRUE);
        LogPrint(LOG_INFO, "Emulated session as 'CKU_USER' -> SET!\n");
        m_authenticator.SetRole(m_kind.role);
    }
}

void CLoginAttempt::showSignatureLogin()
{
    token.updateSessionsState(CKU_USER);
    login.DisregardPinChanges();
    login.SelectSignaturePin(true);
    if (m_isPinGiven)
        login.GetPinCache().RestartCount();
    // When the wrapper has had the first value changed, the given PIN is no longer the card's and must not be kept.
    if (m_wasChangeDue && m_isPinGiven && token.GetULong(CKA_IAS_PIN_APCUPL) == 0)
        m_signaturePin.Clear();
    afterSignatureLogin(login.GetPinCache(), m_signaturePin);
    m_signaturePin.Clear(); // the worker finds no role to undo: the PIN stays verified for the signature
}

void CLoginAttempt::undo(CK_RV failure)
{
    const bool isStandardType = m_userType == CKU_SO || m_userType == CKU_USER;
    if (isStandardType && m_hasVerified)
        GetFailureOf([&] { m_authenticator.DeAuthenticate(false); });
    if (m_hasFilledLogin)
        login.ForgetLogin();
    if (m_hasChangedStates)
        GetFailureOf([&] { ShowLoggedOut(*this); });

    const bool isLoggedIn = failure == CKR_USER_ALREADY_LOGGED_IN || failure == CKR_USER_ANOTHER_ALREADY_LOGGED_IN;
    if ((isStandardType && !isLoggedIn) || m_hasChangedStates)
        GetFailureOf([&] { login.updateTokenPinInfo(); });
}
