#include "base/token_eid/login/login.h"

#include "base/token_eid/admin/pin_administration.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/login/login_attempt.h"
#include "base/token_eid/login/login_state.h"
#include "pkcs11/slots/session.h"
#include "token/card_token.h"
#include "token/pins/pin_arguments.h"
#include "token/pins/pin_settings.h"
#include "token/require.h"
#include "token/session_rules.h"

namespace eid {

namespace {

/// In milliseconds it still fits a signed number of 32 bits.
constexpr long kLongestTimeout = 2147483;

constexpr login_kind kLoginKinds[] = {
    // user type, officer, session PIN, emulated
    {CKU_USER, false, false, false},
    {CKU_SO, true, false, false},
    {CKU_CUSTOM_USER_SESSION_PIN, false, true, false},
    {CKU_CUSTOM_SO_SESSION_PIN, true, true, false},
    {CKU_CUSTOM_EMULATE_USER, false, false, true},
};

const login_kind* FindLoginKind(CK_USER_TYPE userType)
{
    for (const login_kind& kind : kLoginKinds)
        if (kind.userType == userType)
            return &kind;
    return nullptr;
}

/// For the user types that carry a setting in the place of the PIN, and for those that mean nothing.
void ApplySetting(CP11CardToken& token, CK_USER_TYPE userType, const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    CheckPinArgument(pPin, ulPinLen);
    const auto getText = [&] {
        Require(ulPinLen != 0, CKR_ARGUMENTS_BAD);
        return GetSettingText(pPin, ulPinLen);
    };
    switch (userType) {
    case CKU_CUSTOM_LANGUAGE:
        token.SetString(CKA_EID_TOKEN_LANGUAGE, ReadLanguageSetting(getText()).c_str());
        break;
    case CKU_CUSTOM_DLG_TIMEOUT:
        token.SetULong(CKA_EID_TOKEN_DLGTIMEOUT, ReadTimeoutSetting(getText(), kLongestTimeout));
        break;
    case CKU_CUSTOM_SIGPIN_POLICY:
        token.SetULong(CKA_EID_TOKEN_SIGPINPOLICY, ReadSigPinPolicySetting(getText()));
        break;
    default:
        throw CP11Exception(userType == CKU_CUSTOM_RESERVED ? CKR_ARGUMENTS_BAD : CKR_USER_TYPE_INVALID);
    }
}

} // namespace

void CLogin::Login(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, CK_UTF8CHAR_PTR pPin, CK_ULONG ulPinLen)
{
    const auto work = [&] {
        // C_SetPIN and C_InitPIN take the card themselves.
        if (userType == CKU_CUSTOM_DLG_PUK_CHANGE || userType == CKU_CUSTOM_DLG_PIN_UNBLOCK)
            return runDialogType(hSession, userType, pPin != nullptr || ulPinLen != 0);

        const CCardLock lock = m_parts.card.Lock();
        if (const login_kind* kind = FindLoginKind(userType))
            CLoginAttempt(m_parts, *kind).Run(hSession, pPin, ulPinLen);
        else
            ApplySetting(m_parts.token, userType, pPin, ulPinLen);
    };
    m_parts.token.runOperation(__func__, work, hSession, userType, pPin, ulPinLen);
}

void CLogin::runDialogType(CK_SESSION_HANDLE hSession, CK_USER_TYPE userType, bool hasValue)
{
    const CK_RV failure = GetFailureOf([&] {
        Require(!hasValue, CKR_ARGUMENTS_BAD);
        const CK_STATE state = m_parts.token.GetSession(hSession)->GetULong(SESSION_A_STATE);
        Require(!IsLoggedInState(state), CKR_USER_ALREADY_LOGGED_IN);
        m_parts.card.SetException(CKF_EX_SO_EMULATION, true);
        LogPrint(LOG_INFO, "SO session state emulation activated.\n");
        if (userType == CKU_CUSTOM_DLG_PUK_CHANGE)
            m_administration.SetPIN(hSession, nullptr, 0, nullptr, 0);
        else
            m_administration.InitPIN(hSession, nullptr, 0);
    });
    m_parts.card.SetException(CKF_EX_SO_EMULATION, false);
    LogPrint(LOG_INFO, "SO session state emulation deactivated.\n");
    Require(failure == CKR_OK, failure);
}

void CLogin::Logout(CK_SESSION_HANDLE hSession)
{
    const auto work = [&] {
        const CK_STATE state = m_parts.token.GetSession(hSession)->GetULong(SESSION_A_STATE);
        Require(IsLoggedInState(state), CKR_USER_NOT_LOGGED_IN, kInvalidSessionState, hSession, state);

        CCleanUp cleanUp;
        std::optional<CCardLock> lock;
        cleanUp.Run([&] { lock.emplace(m_parts.card); });
        cleanUp.Run([&] { m_parts.login.EndLogin(); });
        cleanUp.Run([&] { m_parts.login.ShowLoggedOut(); });
        cleanUp.ReportFirstFailure();
    };
    m_parts.token.runOperation(__func__, work, hSession);
}

} // namespace eid
