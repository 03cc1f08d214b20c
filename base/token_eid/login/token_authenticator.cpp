#include "base/token_eid/login/token_authenticator.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/login/login_state.h"
#include "base/token_eid/login/pin_tries.h"
#include "pkcs11/api/log_frame.h"
#include "token/pins/last_try.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"

namespace eid {

namespace {

constexpr char kAuthenticate[] = "CP11Token_eiD::CTokenAuthenticator::Authenticate";

void RequireCall(BKMD_RESULT result, const char* function, CK_RV failure = CKR_DEVICE_ERROR)
{
    Require(result == 0, failure, "%s function call failed (0x%.8x).\n", function, static_cast<uint32_t>(result));
}

void ReadAuthenticatedRoles(CCardAccess& card)
{
    RequireCall(card.AskInfo(BK_MD_INFO_TYPE_VARIABLE_INFO), "BKMD_GetInfo(BK_MD_INFO_TYPE_VARIABLE_INFO)");
}

} // namespace

void CTokenAuthenticator::logToken() const
{
    LogPrint(m_token != nullptr ? LOG_DEBUG : LOG_ERROR, "Token : %p\n", static_cast<const void*>(m_token));
}

bool CTokenAuthenticator::Init(uint32_t role, const uint8_t* value, size_t length, BKMD_AUTHENTICATION kind)
{
    const auto hold = [&] {
        logToken();
        if (m_token == nullptr || value == nullptr || length == 0)
            return false;
        Clear();
        m_encryptedValue = EncryptPin(value, length);
        if (m_encryptedValue.empty()) {
            LogPrint(LOG_ERROR, "PIN encryption has failed!\n");
            return false;
        }
        m_role = role;
        m_kind = kind;
        return true;
    };
    return CLogFrame("CP11Token_eiD::CTokenAuthenticator::Init", "0x%.8x,%p,0x%.8lx", role, value, length)
        .NamesResultBy(TrueFalseCapitals)
        .Run(hold);
}

void CTokenAuthenticator::Clear()
{
    m_role = BK_MD_ROLE_NONE;
    m_encryptedValue = CSecureBytes();
    m_kind = BKMD_AUTHENTICATION_PIN;
}

bool CTokenAuthenticator::Authenticate(bool checkLogged)
{
    return CLogFrame(kAuthenticate, "%s", TrueFalse(checkLogged)).NamesResultBy(TrueFalseCapitals).Run([&] {
        Require(m_token != nullptr && !m_encryptedValue.empty(), CKR_DATA_INVALID, "Invalid data.\n");
        const BKMD_PIN_INFO& entry = readRole();
        const bool isSessionPinValid = entry.sessionPinInfo[0] != 0;
        const uint32_t authenticated = m_card->GetInfo().authenticatedRoles;

        // A value that the holder has just given is none the worse for an earlier change.
        if (hasPinCounterMoved() && checkLogged)
            failAsChanged();
        if (checkLogged && authenticated != BK_MD_ROLE_NONE) {
            LogPrint(LOG_WARNING, "Logged role ( %u )!\n", authenticated);
            return false;
        }
        if (checkLogged)
            requireSpareTry(entry);

        const CSecureBytes value = DecryptPin(m_encryptedValue.data(), m_encryptedValue.size());
        Require(!value.empty(), CKR_GENERAL_ERROR, "PIN decryption has failed!\n");
        if (m_usesSessionPin && m_kind == BKMD_AUTHENTICATION_PIN)
            return tradeForSessionPin(value, checkLogged);
        if (m_kind == BKMD_AUTHENTICATION_SESSION_PIN && !isSessionPinValid) {
            LogPrint(LOG_WARNING, "Session PIN is not valid !\n");
            endStaleLogin();
            throw CP11Exception(CKR_USER_NOT_LOGGED_IN);
        }
        verify(m_kind, value.data(), value.size(), nullptr, "BKMD_Authenticate", checkLogged);
        return true;
    });
}

void CTokenAuthenticator::RequireNoPinChange(const BKMD_PIN_INFO& entry)
{
    if (hasPinCounterMoved())
        failAsChanged();
    requireSpareTry(entry);
}

void CTokenAuthenticator::requireSpareTry(const BKMD_PIN_INFO& entry)
{
    RequireCall(m_card->AskInfo(BK_MD_INFO_TYPE_VARIABLE_PIN_INFO), "BKMD_GetInfo(BK_MD_INFO_TYPE_VARIABLE_PIN_INFO)");
    if (!IsOnLastTry(entry.triesLeft, entry.triesMaximum))
        return;
    LogPrint(LOG_WARNING, "The last try is left to the holder.\n");
    endStaleLogin();
    throw CP11Exception(CKR_PIN_INCORRECT);
}

bool CTokenAuthenticator::hasPinCounterMoved()
{
    // Only the login may take the counter over: whoever checks another value would hide the change from it.
    const CK_ULONG adopted = m_login != nullptr ? BK_MD_OPERATION_CHANGE_CACHE_PIN : 0;
    return (m_card->tokenCacheSynchronize(adopted) & BK_MD_OPERATION_CHANGE_CACHE_PIN) != 0;
}

/// The value is probably an old one, and sending it would cost the PIN a try for each program that holds it.
void CTokenAuthenticator::failAsChanged()
{
    LogPrint(LOG_ERROR, "PIN changed!\n");
    endStaleLogin();
    throw CP11Exception(CKR_USER_NOT_LOGGED_IN);
}

/// The entry of the held role, with what the card now tells about its session PIN and about authenticated roles.
const BKMD_PIN_INFO& CTokenAuthenticator::readRole()
{
    // A session PIN can come from the application or the PIN pad although the token makes none itself.
    const bool holdsSessionPin = m_kind == BKMD_AUTHENTICATION_SESSION_PIN && OffersSessionPins(m_card->GetInfo());
    if (m_usesSessionPin || holdsSessionPin)
        RequireCall(m_card->AskInfo(BK_MD_INFO_TYPE_SESSION_PIN_INFO),
                    "BKMD_GetInfo(BK_MD_INFO_TYPE_SESSION_PIN_INFO)");
    ReadAuthenticatedRoles(*m_card);

    const uint32_t adminRole = m_card->FindAdminRole();
    Require(m_role != BK_MD_ROLE_NONE && (m_role == BK_MD_ROLE_USER || m_role == adminRole), CKR_DATA_INVALID,
            "Invalid role.\n");
    const BKMD_PIN_INFO* entry = m_card->getRoleInfo(m_role, BK_MD_PIN_TYPE_OWNER_PIN, false);
    Require(entry != nullptr, CKR_DEVICE_ERROR);
    if (m_usesSessionPin && m_kind == BKMD_AUTHENTICATION_PIN && !entry->sessionPinCapable) {
        LogPrint(LOG_WARNING, "Requested role does not support session PIN !\n");
        m_usesSessionPin = false;
    }
    return *entry;
}

bool CTokenAuthenticator::tradeForSessionPin(const CSecureBytes& pin, bool checkLogged)
{
    CCardBuffer sessionPin;
    verify(BKMD_AUTHENTICATION_PIN_GENERATE_SESSION, pin.data(), pin.size(), &sessionPin,
           "BKMD_Authenticate[BKMD_AUTHENTICATION_PIN_GENERATE_SESSION]", checkLogged);
    CSecureBytes encrypted = EncryptPin(sessionPin.GetData(), sessionPin.GetLength());
    if (encrypted.empty()) {
        LogPrint(LOG_ERROR, "Session PIN encryption has failed!\n");
        return false;
    }
    m_encryptedValue = std::move(encrypted);
    m_kind = BKMD_AUTHENTICATION_SESSION_PIN;
    verify(m_kind, sessionPin.GetData(), sessionPin.GetLength(), nullptr,
           "BKMD_Authenticate[BKMD_AUTHENTICATION_SESSION_PIN]", checkLogged);
    return true;
}

void CTokenAuthenticator::verify(BKMD_AUTHENTICATION kind, const uint8_t* value, size_t length, CCardBuffer* sessionPin,
                                 const char* function, bool checkLogged)
{
    int tries = kTriesNotReported;
    const BKMD_RESULT result =
        BKMD_Authenticate(m_card->GetContext(), m_role, kind, value, length, sessionPin, &tries, false);
    const CK_RV failure = GetFailureOf([&] { RequireCall(result, function, GetVerificationFailure(result, tries)); });
    if (failure == CKR_OK)
        return;
    if (!IsPinRefusal(failure))
        GetFailureOf([&] { DeAuthenticate(); }); // the card can have accepted the value although its answer was lost
    else if (checkLogged)
        endStaleLogin(); // sent again and again, the value would block the PIN
    throw CP11Exception(failure);
}

void CTokenAuthenticator::endStaleLogin()
{
    Clear();
    if (m_login == nullptr)
        return;
    m_login->ForgetLogin();
    GetFailureOf([&] { RunLoggingFailure(kAuthenticate, [&] { m_login->ShowLoggedOut(); }); });
}

void CTokenAuthenticator::DeAuthenticate()
{
    CLogFrame("CP11Token_eiD::CTokenAuthenticator::DeAuthenticate").Run([&] {
        logToken();
        if (m_token == nullptr || !m_card->IsOpen())
            return;
        ReadAuthenticatedRoles(*m_card);
        const uint32_t authenticated = m_card->GetInfo().authenticatedRoles;
        LogPrint(LOG_DEBUG, "Current auth. role : ( %u ).\n", authenticated);
        if (authenticated == BK_MD_ROLE_NONE)
            return;
        const uint32_t role = m_role != BK_MD_ROLE_NONE ? m_role : authenticated;
        RequireCall(BKMD_Deauthenticate(m_card->GetContext(), role), "BKMD_Deauthenticate");
    });
}

} // namespace eid
