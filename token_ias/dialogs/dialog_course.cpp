/// The course that all PIN dialogs of the token share.
#include "common/threads/no_cancel.h"
#include "pkcs11/slots/token_ui_configurator.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/dialog_request.h"
#include "token_ias/dialogs/transaction_loop.h"

#include <algorithm>

// The card gets a plain pointer to this object as its PIN factory, so the object must not go away
// while the card may still ask it for a PIN.
CPinDialogs::CPinDialogs(CP11CardToken& token, CCardAccess& card, CLoginState& login)
    : m_token(token), m_card(card), m_login(login)
{
    card.SetPinFactory(this);
}

// Logs a warning at each call that finds the GUI disabled. A dialog_request asks once and keeps
// the answer in hasGui.
bool CPinDialogs::IsGuiEnabled() const
{
    const bool isEnabled = !m_card.HasException(CKF_EX_NO_GUI);
    if (!isEnabled)
        LogPrint(LOG_WARNING, "GUI is not enabled (CKF_EX_NO_GUI)!\n");
    return isEnabled;
}

bool CPinDialogs::HasPinPad() const
{
    return (m_token.GetULong(TOKEN_A_PKCS11_FLAGS) & CKF_PROTECTED_AUTHENTICATION_PATH) != 0;
}

// Returns the flag that tells of a PIN pad, or 0 when the token has none and the manager is left
// untouched.
unsigned long CPinDialogs::AttachPinPad(CUIPinManager& manager)
{
    if (!HasPinPad())
        return 0;
    manager.InitInterface(static_cast<CPinPadDataHandler*>(this));
    return MD_PIN_FLAG_PINPAD;
}

void CPinDialogs::AttachVerifier(CUIPinManager& manager, unsigned long role)
{
    // The manager tells the user's PIN from the administrator's by the dialog's operation.
    if (role == ROLE_USER || role == ROLE_ADMIN)
        manager.InitInterface(static_cast<CUIToken*>(this));
    else
        manager.InitInterface(static_cast<CUIToken*>(this), role);
}

// Carries out the steps of a dialog between a common beginning and end. Exceptions become return
// codes here, and the request's destructor cleans up however the steps end.
CK_RV CPinDialogs::runDialog(const char* name, CUIPinManager* manager, unsigned long role, unsigned long flags,
                             const uint8_t* data, const unsigned long* length,
                             const std::function<void(dialog_request&)>& steps)
{
    LogEnter("CP11TokenIAS::%s(%p,0x%.8lx,0x%.8lx,%p,%p)\n", name, static_cast<void*>(manager), role, flags, data,
             static_cast<const void*>(length));
    const CK_RV result = GetFailureOf([&] {
        // A second PIN program would want the sockets of the first.
        Require(m_activePinManager == nullptr, CKR_FUNCTION_FAILED);
        ReleasePinPadContext();
        Require(manager != nullptr, CKR_ARGUMENTS_BAD);
        // Lives until the steps are over or have thrown, so everything is released before the
        // result is logged.
        dialog_request request(*this, *manager, role, flags);
        steps(request);
    });
    if (result != CKR_OK)
        LogPrint(LOG_EXCEPTION, "CP11TokenIAS::%s( 0x%.8lx )\n", name, result);
    LogLeave("CP11TokenIAS::%s( %s )\n", name, TrueFalse(result == CKR_OK));
    return result;
}

CPinDialogs::dialog_request::dialog_request(CPinDialogs& dialogs, CUIPinManager& dialogManager, unsigned long pinRole,
                                            unsigned long requestFlags)
    : manager(dialogManager), role(pinRole), flags(requestFlags), wrapper(dialogs.m_card.MakeWrapper()),
      hasGui(dialogs.IsGuiEnabled()), m_dialogs(dialogs)
{
    CP11TokenUIConfigurator(&dialogs.m_token).Configure(&manager);
    // Comes last in the constructor. If something before it throws, no destructor runs, and a
    // pointer set earlier would make every later dialog fail as if one were still open.
    dialogs.m_activePinManager = &manager;
}

// Undoes what the dialog has set up, in an order that matters: the manager lets go of the provider
// before the provider is destroyed, and the dialog counts as over when nothing of it is left in
// use.
CPinDialogs::dialog_request::~dialog_request()
{
    // Keeps the thread from being cancelled halfway through, which would leave the token with a
    // dialog that never ends.
    const CTNoCancel untilTheDialogIsGone;
    // Still bound means that show was left early, or that its own attempt to close the manager
    // failed.
    if (isBound)
        manager.Final(true); // it outlives its provider
    m_dialogs.ReleasePinPadContext();
    provider.reset();
    m_dialogs.m_activePinManager = nullptr;
    m_dialogs.m_activeOperation = 0;
    m_dialogs.m_signatureEntry.reset();
}

// Both settings are a convenience: if the manager refuses one, that is logged and the dialog goes
// on. A token without a language leaves the manager's own.
void CPinDialogs::setLanguageAndTimeout(dialog_request& request) const
{
    const char* language = m_token.GetString(CKA_CUSTOM_TOKEN_LANGUAGE);
    if (language != nullptr && !request.manager.SetParam(UI_PIN_PP_LANGUAGE, language))
        LogRefusedDialogParam(UI_PIN_PP_LANGUAGE);
    // Numbers travel to the PIN program in 32 bits, in which a very long time would become a short one.
    const uint64_t timeout = std::min<uint64_t>(m_token.GetULong(CKA_ICUSTOM_TOKEN_DLGTIMEOUT), UINT32_MAX);
    if (!request.manager.SetParam(UI_PIN_PP_TIMEOUT, timeout))
        LogRefusedDialogParam(UI_PIN_PP_TIMEOUT);
}

// The role that unblocks is passed on for an unblocking dialog. Otherwise it stays empty.
void CPinDialogs::usePinPad(dialog_request& request, std::optional<unsigned long> unblockRole)
{
    request.manager.InitInterface(m_card.GetChannel(), m_card.GetConnection());
    request.manager.InitInterface(static_cast<CPinPadDataHandler*>(this));
    CreatePinPadContext(request.role, request.flags, unblockRole);
}

// The flags must be final by now, since the PIN pad flag decides here. With the GUI disabled, the
// program is ruled out for entry on a PIN pad but stays allowed for a PIN that has to be typed, as
// there is no other way to get it.
void CPinDialogs::chooseProvider(dialog_request& request) const
{
    // Even to show nothing, the program would need a screen.
    const bool mayUseProgram = request.hasGui || !request.Has(MD_PIN_FLAG_PINPAD);
    request.provider = createPinProvider(!request.hasGui || HasPinPad(), mayUseProgram);
}

// Adds to the bare operation whose PIN it is and how it is handled. The sum is also kept in
// m_activeOperation, because the PIN cache needs it once the dialog has closed.
void CPinDialogs::setOperation(dialog_request& request, uint64_t operation)
{
    operation |= request.role == ROLE_ADMIN ? UI_PIN_PP_TYPE_PUK : UI_PIN_PP_TYPE_PIN;
    if (request.Has(MD_PIN_FLAG_SIGNATURE))
        operation |= UI_PIN_PP_FLAG_SIGNATURE_PIN;
    if (m_card.HasException(CKF_EX_PINPAD_NO_RETRY))
        operation |= UI_PIN_PP_FLAG_NO_RETRY;
    SetDialogParam(request.manager, UI_PIN_PP_OPERATION, operation);
    m_activeOperation = operation;
}

// Expects a request whose provider, operation and limits are set. Returns normally only if the
// dialog was shown and its result counts as CKR_OK.
void CPinDialogs::show(dialog_request& request)
{
    request.isBound = request.manager.Init(request.provider.get());
    Require(request.isBound, CKR_FUNCTION_FAILED);

    int result = UI_PIN_PP_RESULT_UNKNOWN; // a silent provider leaves it
    bool isShown = false;
    {
        // The loop runs just as long as the dialog is open. The block ends it before the manager
        // is closed.
        CTokenTransactionLoop loop(m_card.GetConnection());
        loop.Start();
        isShown = request.manager.Show(&result);
    }
    // Closing comes before the result is judged, so it also happens for a dialog that failed. If
    // it does not succeed, isBound stays true and the request's destructor tries again.
    request.isBound = !request.manager.Final(false);
    Require(isShown, CKR_GENERAL_ERROR);
    const CK_RV code = GetDialogResultCode(result, *this);
    Require(code == CKR_OK, code);
}
