#include "base/token_eid/dialogs/pin_dialogs.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/dialogs/pin_lengths.h"
#include "base/token_eid/login/authenticator_worker.h"
#include "base/token_eid/login/token_authenticator.h"
#include "common/threads/no_cancel.h"
#include "pinui/module/ui_pin_manager.h"
#include "pkcs11/slots/token_ui_configurator.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/pins/pin_program.h"
#include "token/pins/pin_provider.h"
#include "token/require.h"

#include <algorithm>

namespace eid {

namespace {

std::string GetLocalSignature(const std::string& path)
{
    return path.substr(0, path.size() - GetExtensionOf(path).size()) + ".sig";
}

constexpr pin_provider_rules kProviderRules = {CKA_EID_TOKEN_PIN_PROVIDER, GetLocalSignature, false};

void Configure(CUIPinManager& manager, const CP11CardToken& token)
{
    CP11TokenUIConfigurator(&token).Configure(&manager);
    const char* language = token.GetString(CKA_EID_TOKEN_LANGUAGE);
    if (language != nullptr && !manager.SetParam(UI_PIN_PP_LANGUAGE, language)) {
        LogRefusedDialogParam(UI_PIN_PP_LANGUAGE);
        throw CP11Exception(CKR_GENERAL_ERROR);
    }
    // Numbers travel to the PIN program in 32 bits, in which a very long time would become a short one.
    SetDialogParam(manager, UI_PIN_PP_TIMEOUT,
                   std::min<uint64_t>(token.GetULong(CKA_EID_TOKEN_DLGTIMEOUT), UINT32_MAX));
}

void SetLimits(CUIPinManager& manager, const CP11CardToken& token, const pin_question& question)
{
    const pin_lengths current = GetPinLengths(token, question.current);
    const pin_lengths fresh = GetPinLengths(token, question.fresh);
    const auto set = [&](const BKMD_PIN_INFO* entry, uint64_t id, uint64_t value) {
        if (entry != nullptr)
            SetDialogParam(manager, id, value);
    };
    const uint64_t tries = question.current != nullptr ? question.current->triesLeft : 0;
    set(question.current, UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, current.shortest);
    if ((question.operation & UI_PIN_PP_OP_MASK) == UI_PIN_PP_OP_CHANGE) { // its parameters travel in another order
        set(question.fresh, UI_PIN_PP_VALUE_NEW_MIN_SIZE, fresh.shortest);
        set(question.current, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, current.longest);
        set(question.fresh, UI_PIN_PP_VALUE_NEW_MAX_SIZE, fresh.longest);
        set(question.current, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
    } else {
        set(question.current, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, current.longest);
        set(question.current, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, tries);
        set(question.fresh, UI_PIN_PP_VALUE_NEW_MIN_SIZE, fresh.shortest);
        set(question.fresh, UI_PIN_PP_VALUE_NEW_MAX_SIZE, fresh.longest);
    }
}

/// The result is an EUIPinResult.
int Show(CUIPinManager& manager, CUIPinProvider* provider)
{
    Require(manager.Init(provider), CKR_FUNCTION_FAILED);
    int result = UI_PIN_PP_RESULT_UNKNOWN; // a silent provider leaves it
    const bool isShown = manager.Show(&result);
    manager.Final(false);
    Require(isShown, CKR_GENERAL_ERROR);
    return result;
}

/// The manager makes room for a value with zeros, which are no entry.
CSecureBytes TakeValue(const CUIPinManager& manager, uint64_t id)
{
    CSecureBytes value = GetDialogValue(manager, id);
    const bool isEntered = std::any_of(value.begin(), value.end(), [](uint8_t byte) { return byte != 0; });
    return isEntered ? value : CSecureBytes();
}

} // namespace

bool CPinDialogs::HasPinPad() const
{
    return (m_token.GetULong(TOKEN_A_PKCS11_FLAGS) & CKF_PROTECTED_AUTHENTICATION_PATH) != 0;
}

pin_answer CPinDialogs::Ask(const pin_question& question)
{
    std::unique_ptr<CUIPinProvider> provider; // it outlives the manager, which may have to close it
    CUIPinManager manager(static_cast<CUIToken*>(this));
    Configure(manager, m_token);
    if (question.usesPinPad) {
        manager.InitInterface(m_card.GetChannel(), m_card.GetConnection());
        manager.InitInterface(static_cast<CPinPadDataHandler*>(this));
    }
    // Even to show nothing, the program would need a screen.
    const bool mayUseProgram = question.needsWindow || !m_card.HasException(CKF_EX_NO_GUI);
    provider = createPinProvider(m_token, kProviderRules, !question.needsWindow, mayUseProgram);

    const uint64_t noRetry = m_card.HasException(CKF_EX_PINPAD_NO_RETRY) ? UI_PIN_PP_FLAG_NO_RETRY : 0;
    SetDialogParam(manager, UI_PIN_PP_OPERATION, question.operation | noRetry);
    SetLimits(manager, m_token, question);

    const CK_RV code = GetDialogResultCode(Show(manager, provider.get()), *this);
    Require(code == CKR_OK, code);
    pin_answer answer{TakeValue(manager, UI_PIN_PP_VALUE_CURRENT), TakeValue(manager, UI_PIN_PP_VALUE_NEW)};
    // Without this test a missing value would pass for one that the PIN pad has shown to the card.
    const bool isComplete = (question.current == nullptr || !answer.current.empty()) &&
                            (question.fresh == nullptr || !answer.fresh.empty());
    Require(isComplete || question.usesPinPad, CKR_FUNCTION_FAILED);
    return answer;
}

bool CPinDialogs::VerifyPin(bool user, const uint8_t* pin, uint64_t length, uint64_t& triesLeft)
{
    // The thread is cancelled some seconds after its dialog has ended; that must not leave the card authenticated.
    const CTNoCancel untilTheCardIsSafe;
    LogEnter("CP11Token_eiD::VerifyPin(%s,%p,0x%.8lx)\n", TrueFalse(user), pin, length);
    const uint32_t role = user ? BK_MD_ROLE_USER : m_card.FindAdminRole();
    const auto verify = [&] {
        CTokenAuthenticator authenticator(&m_token, m_card);
        authenticator.Init(role, pin, length);
        const CAuthenticatorWorker verification(authenticator, true, false);
    };
    const bool isAccepted = GetFailureOf([&] { RunLoggingFailure("CP11Token_eiD::VerifyPin", verify); }) == CKR_OK;
    if (!isAccepted)
        GetFailureOf([&] {
            if (const BKMD_PIN_INFO* entry = m_card.getRoleInfo(role, BK_MD_PIN_TYPE_OWNER_PIN, true))
                triesLeft = entry->triesLeft; // the value may not have been sent at all
        });
    LogLeave("CP11Token_eiD::VerifyPin( %s )\n", TrueFalse(isAccepted));
    return isAccepted;
}

bool CPinDialogs::IsPresent() { return IsCardPresent(m_card.GetConnection()); }

} // namespace eid
