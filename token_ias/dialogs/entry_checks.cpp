/// What an open dialog asks of the card, on threads of its own, and what a signature's dialog leaves there.
#include "common/threads/no_cancel.h"
#include "pinui/ui_pin_params.h"
#include "pkcs11/api/log_frame.h"
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/pin_refusals.h"
#include "token_ias/dialogs/dialog_request.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"

bool CPinDialogs::VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t& triesLeft)
{
    LogEnter("CP11TokenIAS::VerifyPin(%s,%p,0x%.8lx)\n", TrueFalse(user), pin, length);
    return verifyEntry("CP11TokenIAS::VerifyPin", user ? ROLE_USER : ROLE_ADMIN, pin, length, triesLeft);
}

bool CPinDialogs::VerifyPinRole(uint64_t role, const uint8_t* pin, uint64_t length, uint64_t& triesLeft)
{
    LogEnter("CP11TokenIAS::VerifyPinRole(0x%.8lx,%p,0x%.8lx)\n", role, pin, length);
    return verifyEntry("CP11TokenIAS::VerifyPinRole", role, pin, length, triesLeft);
}

bool CPinDialogs::verifyEntry(const char* name, unsigned long role, const uint8_t* pin, uint64_t length,
                              uint64_t& triesLeft)
{
    // The thread is cancelled some seconds after its dialog has ended; that must not leave the card verified.
    const CTNoCancel untilTheCardIsSafe;

    // The dialog confirms a remembered PIN by sending no value.
    CPinCache& cache = m_login.GetPinCache();
    const bool isRemembered = length == 0 && (m_activeOperation & UI_PIN_PP_FLAG_CACHE_VALID);

    const auto verify = [&] {
        Require(IsValidRole(role), CKR_DATA_INVALID);
        if (isRemembered)
            cache.DropRefusedPin(); // wrong entries in this dialog can have left it the last try
        const CSecureBytes value = isRemembered ? cache.GetPin() : CSecureBytes(pin, pin + length);
        if (m_signatureEntry)
            return verifyForSignature(role, value);
        CTokenAuthenticator authenticator(&m_token, m_card);
        static_cast<void>(authenticator.Init(role, value.data(), value.size(), false)); // the worker refuses it then
        const CAuthenticatorWorker verification(authenticator, true);
    };
    const CK_RV failure = GetFailureOf([&] { RunLoggingFailure(name, verify); });
    if (failure != CKR_OK) {
        if (isRemembered)
            cache.clearPinCache();
        CMDWrapper wrapper = m_card.MakePlainWrapper();
        if (const std::optional<pin_state> state = FindPinState(wrapper, role))
            triesLeft = state->triesLeft; // the value may not have been sent at all
    }
    LogLeave("%s( %s )\n", name, TrueFalse(failure == CKR_OK));
    return failure == CKR_OK;
}

/// Leaves the PIN verified. A login's check would undo that, and refuse it while the user's PIN is verified.
void CPinDialogs::verifyForSignature(unsigned long role, const CSecureBytes& pin)
{
    Require(!pin.empty(), CKR_DATA_INVALID);
    CMDWrapper wrapper = m_card.MakePlainWrapper();
    m_signatureEntry->isSent = true;
    m_signatureEntry->isVerified = wrapper.AuthenticateRolePin(role, pin.data(), pin.size(), nullptr, true);
    Require(m_signatureEntry->isVerified, GetPinRefusal(wrapper.GetLastError()).value_or(CKR_GENERAL_ERROR));
}

void CPinDialogs::showForSignature(dialog_request& request)
{
    AttachVerifier(request.manager, request.role);
    m_signatureEntry.emplace();
    const auto undo = [&](CK_RV) {
        if (!m_signatureEntry->isSent)
            return;
        m_login.GetPinCache().clearPinCache();                      // a slip ends it
        request.wrapper.DeauthenticateRolePin(request.role, false); // an answer can have been lost
    };
    RunReported([&] { show(request); }, undo);
}

bool CPinDialogs::IsPresent() { return IsCardPresent(m_card.GetConnection()); }
