#include "token_ias/login/login.h"

#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/pin_settings.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/admin/pin_administration.h"
#include "token_ias/admin/pin_steps.h"
#include "token_ias/card/card_access.h"
#include "token_ias/login/login_attempt.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"
#include "token_ias/store/object_store.h"
#include "token_ias/variant/admin_key_end.h"

namespace {

/// The arguments of C_Login.
struct login_call
{
    CK_SESSION_HANDLE hSession;
    CK_USER_TYPE userType;
    CK_UTF8CHAR_PTR pPin;
    CK_ULONG ulPinLen;
};

// --- user types that open a dialog

struct dialog_type
{
    CK_USER_TYPE userType;
    unsigned long selectedRole; // ROLE_UNDEFINED: the one that the operation takes by itself
    bool unblocks;              // in a session of any state; a change only in a public one
    bool emulatesOfficer;
};

constexpr dialog_type kDialogTypes[] = {
    {CKU_CUSTOM_DLG_PUK_CHANGE, ROLE_UNDEFINED, false, true}, {CKU_CUSTOM_DLG_PIN_UNBLOCK, ROLE_UNDEFINED, true, true},
    {CKU_CUSTOM_DLG_QPIN_CHANGE, ROLE_3, false, false},       {CKU_CUSTOM_DLG_QPIN_UNBLOCK, ROLE_3, true, true},
    {CKU_CUSTOM_DLG_QPUK_CHANGE, ROLE_4, false, false},
};

const dialog_type* FindDialogType(CK_USER_TYPE userType)
{
    for (const dialog_type& type : kDialogTypes)
        if (type.userType == userType)
            return &type;
    return nullptr;
}

void OpenDialog(const pin_parts& parts, CPinAdministration& administration, const dialog_type& type,
                const login_call& call)
{
    CheckPinArgument(call.pPin, call.ulPinLen);
    Require(call.ulPinLen == 0 || type.selectedRole != ROLE_UNDEFINED, CKR_ARGUMENTS_BAD);
    const CK_STATE state = parts.token.GetSession(call.hSession)->GetULong(SESSION_A_STATE);
    Require(type.unblocks || !IsLoggedInState(state), CKR_USER_ALREADY_LOGGED_IN);

    if (type.emulatesOfficer && state != CKS_RW_SO_FUNCTIONS && call.ulPinLen == 0)
        parts.card.SetException(CKF_EX_SO_EMULATION, true);
    LogPrint(LOG_INFO, "SO session state emulation activated.\n");
    if (type.selectedRole != ROLE_UNDEFINED) {
        ClearSelectedRoles(parts.token); // A signature login leaves role 3 selected, which would come first.
        SelectRole(parts.token, type.selectedRole);
    }

    if (type.unblocks)
        administration.InitPIN(call.hSession, nullptr, 0);
    else
        administration.SetPIN(call.hSession, nullptr, 0, nullptr, 0);
}

void RunDialogType(const pin_parts& parts, CPinAdministration& administration, const dialog_type& type,
                   const login_call& call)
{
    const CK_RV failure = GetFailureOf([&] { OpenDialog(parts, administration, type, call); });
    if (type.emulatesOfficer) {
        parts.card.SetException(CKF_EX_SO_EMULATION, false);
        LogPrint(LOG_INFO, "SO session state emulation deactivated.\n");
    }
    if (type.selectedRole != ROLE_UNDEFINED)
        ClearSelectedRoles(parts.token);
    Require(failure == CKR_OK, failure);
}

// --- user types that set something

/// For the types that are there only to put a PIN into service.
void RequireUnchangedPin(CCardAccess& card, const login_call& call, unsigned long role, CK_RV ifAbsent)
{
    Require(call.pPin == nullptr, CKR_ARGUMENTS_BAD);
    CMDWrapper wrapper = card.MakeWrapper();
    Require(!GetPinState(wrapper, role, ifAbsent).isChanged, CKR_USER_TYPE_INVALID);
}

/// False when the user type is no setting.
bool ApplySetting(const pin_parts& parts, const login_call& call)
{
    const auto getText = [&] {
        Require(call.ulPinLen != 0, CKR_ARGUMENTS_BAD);
        return GetSettingText(call.pPin, call.ulPinLen);
    };
    switch (call.userType) {
    case CKU_CUSTOM_LANGUAGE:
        parts.token.SetString(CKA_CUSTOM_TOKEN_LANGUAGE, ReadLanguageSetting(getText()).c_str());
        return true;
    case CKU_CUSTOM_DLG_TIMEOUT:
        parts.token.SetULong(CKA_ICUSTOM_TOKEN_DLGTIMEOUT, ReadTimeoutSetting(getText()));
        return true;
    case CKU_CUSTOM_SIGPIN_POLICY:
        ReadSigPinPolicySetting(getText()); // this card's keys decide for themselves when they need the PIN
        return true;
    case CKU_CUSTOM_RESERVED:
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    case CKU_CUSTOM_QPIN_ENABLE:
        RequireUnchangedPin(parts.card, call, ROLE_3, CKR_USER_TYPE_INVALID);
        parts.login.SelectSignaturePin(false);
        return true;
    default:
        return false;
    }
}

// --- user types that log in

login_kind ResolveUserType(CCardAccess& card, const login_call& call, const CSecureBytes& pin)
{
    login_kind kind{ROLE_USER};
    switch (call.userType) {
    case CKU_USER:
        return kind;
    case CKU_SO:
        return {ROLE_ADMIN};
    case CKU_CUSTOM_USER_SESSION_PIN:
        Require(!pin.empty(), CKR_ARGUMENTS_BAD);
        kind.isSessionPin = true;
        return kind;
    case CKU_CUSTOM_EMULATE_USER:
        Require(GetSettingText(call.pPin, call.ulPinLen) == "1", CKR_ARGUMENTS_BAD);
        kind.isEmulated = true;
        return kind;
    case CKU_CUSTOM_EMULATE_SO:
        RequireUnchangedPin(card, call, ROLE_ADMIN, CKR_DEVICE_ERROR);
        kind.role = ROLE_ADMIN;
        kind.isEmulated = true;
        return kind;
    default:
        CMDWrapper wrapper = card.MakeWrapper();
        const std::optional<login_kind> further = resolveFurtherUserType(wrapper, call.userType, pin);
        Require(further.has_value(), CKR_USER_TYPE_INVALID);
        return *further;
    }
}

} // namespace

CLogin::CLogin(CP11CardToken& token, CCardAccess& card, CLoginState& state, CPinDialogs& dialogs,
               CPinAdministration& administration, CObjectStore& store)
    : m_parts{token, card, state, dialogs, store}, m_administration(administration)
{}

void CLogin::Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    const login_call call{hSession, userType, pPin, ulPinLen};
    const auto work = [&] {
        // C_InitPIN and C_SetPIN take the card themselves.
        if (const dialog_type* type = FindDialogType(userType))
            return RunDialogType(m_parts, m_administration, *type, call);
        CheckPinArgument(pPin, ulPinLen);
        if (userType == CKU_CUSTOM_QPIN_UNBLOCK) {
            const bool wasSelected = m_parts.token.GetBool(CKA_IAS_PIN_ROLE_3);
            m_parts.login.SelectSignaturePin(true);
            const CK_RV failure = GetFailureOf([&] { m_administration.InitPIN(hSession, pPin, ulPinLen); });
            if (failure == CKR_USER_NOT_LOGGED_IN && !wasSelected)
                m_parts.login.EndSelection(); // else the next C_SetPIN would try the user's PIN on it
            return Require(failure == CKR_OK, failure);
        }

        const CChannelLocker lock = m_parts.card.Lock();
        if (ApplySetting(m_parts, call))
            return;
        const CSecureBytes pin = CopyPinArgument(pPin, ulPinLen);
        CLoginAttempt(m_parts, userType, ResolveUserType(m_parts.card, call, pin), pin).Run(hSession);
    };
    m_parts.token.runOperation(__func__, work, hSession, userType, pPin, ulPinLen);
}

void CLogin::Logout(CK_SESSION_HANDLE hSession)
{
    CP11CardToken& token = m_parts.token;
    const auto work = [&] {
        const CChannelLocker lock = m_parts.card.Lock();
        const CK_STATE state = token.GetSession(hSession)->GetULong(SESSION_A_STATE);
        Require(IsLoggedInState(state), CKR_USER_NOT_LOGGED_IN, kInvalidSessionState, hSession, state);
        if (token.GetSessions().GetCount() == 1)
            endAdminKey(m_parts.card, EWorkEnd::LogoutOfOnlySession);

        CCleanUp cleanUp;
        cleanUp.Run([&] { m_parts.login.EndLogin(); });
        cleanUp.Run([&] { token.logoutSessions(); });
        cleanUp.Run([&] { token.updateSessionsState(kNoUserType); });
        cleanUp.Run([&] { m_parts.login.updateTokenPinInfo(); });
        cleanUp.Run([&] { m_parts.store.updateObjects(false); });
        cleanUp.ReportFirstFailure();
    };
    token.runOperation(__func__, work, hSession);
}
