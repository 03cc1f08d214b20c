#include "token_ias/login/token_authenticator.h"

#include "token/card_token.h"
#include "token/pins/pin_protection.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/pin_refusals.h"
#include "token_ias/login/pin_state.h"

namespace {

void RequireRole(unsigned long role, CK_RV code)
{
    Require(IsValidRole(role), code, "Invalid  role (0x%.8lx)\n", role);
}

CK_RV GetVerificationFailure(unsigned long error, bool isSessionPin)
{
    if (error == CKR_FUNCTION_CANCELED && !isSessionPin) // the dialog of a first change
        return CKR_FUNCTION_CANCELED;
    return GetPinRefusal(error).value_or(CKR_GENERAL_ERROR);
}

} // namespace

CTokenAuthenticator::CTokenAuthenticator(CP11CardToken* token, CCardAccess& card) : m_token(token), m_card(&card)
{
    LogEnter("CTokenAuthenticator::CTokenAuthenticator(%p)\n", static_cast<void*>(token));
    LogLeave("CTokenAuthenticator::CTokenAuthenticator( )\n");
}

CTokenAuthenticator::~CTokenAuthenticator()
{
    LogEnter("CTokenAuthenticator::~CTokenAuthenticator()\n");
    Clear();
    LogLeave("CTokenAuthenticator::~CTokenAuthenticator( )\n");
}

bool CTokenAuthenticator::Init(unsigned long role, const uint8_t* pin, size_t length, bool isSessionPin)
{
    LogEnter("CTokenAuthenticator::Init(0x%.8lx,%p,0x%.8lx,%s)\n", role, pin, length, TrueFalse(isSessionPin));
    const CK_RV failure = GetFailureOf([&] {
        RequireRole(role, CKR_ARGUMENTS_BAD);
        Require(pin != nullptr && length != 0, CKR_ARGUMENTS_BAD, "Invalid PIN value (%p,0x%.8lx)\n", pin, length);
        Clear();
        m_encryptedPin = EncryptPin(pin, length);
        Require(HasPin(), CKR_GENERAL_ERROR, "PIN encryption failed!\n");
        m_role = role;
        m_isSessionPin = isSessionPin;
    });
    LogLeave("CTokenAuthenticator::Init( )\n");
    return failure == CKR_OK;
}

void CTokenAuthenticator::Clear()
{
    LogEnter("CTokenAuthenticator::Clear()\n");
    // The card keeps one session PIN for a role. If it refuses this one, there may be another program's by now.
    if (m_isSessionPin && !IsRefused() && m_token != nullptr)
        GetFailureOf([&] { m_card->MakeDialogWrapper().InvalidateRoleSessionPin(m_role); });
    m_role = ROLE_UNDEFINED;
    m_encryptedPin = CSecureBytes();
    m_isSessionPin = false;
    m_refusal = CKR_OK;
    m_pinChangesAtAcceptance.reset();
    LogLeave("CTokenAuthenticator::Clear( )\n");
}

CSecureBytes CTokenAuthenticator::GetPin() const
{
    CSecureBytes pin = DecryptPin(m_encryptedPin.data(), m_encryptedPin.size());
    Require(!pin.empty(), CKR_GENERAL_ERROR, "PIN decryption failed!\n");
    return pin;
}

void CTokenAuthenticator::requireToken() const
{
    Require(m_token != nullptr, CKR_DATA_INVALID, "Invalid token (%p)\n", static_cast<void*>(m_token));
}

void CTokenAuthenticator::NoteAcceptance() { m_pinChangesAtAcceptance = m_card->GetForeignPinChanges(); }

void CTokenAuthenticator::NoteRefusal(CK_RV code)
{
    m_refusal = code;
    if (m_pinChangesAtAcceptance) // The next value is newer than the change that has spoilt this one.
        m_card->ReadForeignPinChanges();
}

void CTokenAuthenticator::RequireNotRefused()
{
    // A session PIN has tries of its own. The card's counter takes commands, so it is read only when there is a doubt.
    if (!IsRefused() && !m_isSessionPin) {
        CMDWrapper wrapper = m_card->MakePlainWrapper();
        const std::optional<pin_state> state = FindPinState(wrapper, m_role);
        if (state && state->MayHaveLostTries()) {
            const unsigned long changes = m_card->ReadForeignPinChanges().value_or(m_card->GetForeignPinChanges());
            const bool wasAccepted = m_pinChangesAtAcceptance.has_value();
            if (wasAccepted && (state->IsOnLastTry() || *m_pinChangesAtAcceptance != changes))
                NoteRefusal(state->triesLeft == 0 ? CKR_PIN_LOCKED : CKR_PIN_INCORRECT);
        }
    }
    Require(!IsRefused(), m_refusal);
}

void CTokenAuthenticator::Authenticate(bool verify)
{
    CLogFrame("CTokenAuthenticator::Authenticate", "%s", verify ? "verify" : "").Run([&] {
        CMDWrapper wrapper = m_card->MakeDialogWrapper();
        requireToken();
        RequireRole(m_role, CKR_DATA_INVALID);
        Require(HasPin(), CKR_DATA_INVALID, "Invalid data (%p,,0x%.8lx)\n", m_encryptedPin.data(),
                m_encryptedPin.size());
        RequireNotRefused();
        if (verify && (wrapper.AuthenticatedStatus(ROLE_USER) || wrapper.AuthenticatedStatus(ROLE_ADMIN)))
            throw CP11Exception(CKR_USER_ALREADY_LOGGED_IN);
        sendPin(wrapper);
    });
}

void CTokenAuthenticator::sendPin(CMDWrapper& wrapper)
{
    const CSecureBytes pin = GetPin();
    const bool secureMessaging = !m_card->HasException(CKF_EX_NO_SM_PIN_VERIFY);
    // The wrapper tells the tries only when the PIN itself was refused. A refused mutual authentication has the same
    // error, and a PIN that is blocked already is not sent at all; neither says anything about the held value.
    constexpr uint8_t kUntold = 0;
    uint8_t tries = kUntold;
    if (m_isSessionPin ? wrapper.AuthenticateRoleSessionPin(m_role, pin.data(), pin.size())
                       : wrapper.AuthenticateRolePin(m_role, pin.data(), pin.size(), &tries, secureMessaging))
        return NoteAcceptance();

    const CK_RV failure = GetVerificationFailure(wrapper.GetLastError(), m_isSessionPin);
    if ((m_isSessionPin || tries != kUntold) && (failure == CKR_PIN_INCORRECT || failure == CKR_PIN_LOCKED))
        NoteRefusal(failure);
    if (failure == CKR_GENERAL_ERROR) // The card may have accepted the PIN, although its answer has not arrived.
        GetFailureOf([&] { DeAuthenticate(false); });
    throw CP11Exception(failure);
}

void CTokenAuthenticator::DeAuthenticate(bool all)
{
    CLogFrame("CTokenAuthenticator::DeAuthenticate", "%s", all ? "all" : "current").Run([&] {
        CMDWrapper wrapper = m_card->MakePlainWrapper();
        requireToken();
        if (all)
            endAllVerifications(wrapper);
        else if (m_role != ROLE_UNDEFINED)
            Require(wrapper.DeauthenticateRolePin(m_role, true), CKR_DEVICE_ERROR);
    });
}

void CTokenAuthenticator::endAllVerifications(CMDWrapper& wrapper)
{
    bool hasEnded = m_token->GetSessions().GetCount() == 0;
    bool isSilent = false;
    for (unsigned long role = ROLE_USER; role <= ROLE_7; ++role) {
        if (wrapper.AuthenticatedStatus(role)) {
            EndVerification(wrapper, role);
        } else if (wrapper.GetLastError() != 0) { // The card doesn't tell, so the PIN may be verified.
            hasEnded = wrapper.DeauthenticateRolePin(role, false) && hasEnded;
            if (wrapper.GetLastError() != kScardCommError)
                continue;
            // A bad contact can cost both answers, and the next PIN may be the one that is verified. But of a card that
            // has fallen silent, each further command may take seconds.
            Require(!isSilent, CKR_DEVICE_ERROR);
            isSilent = true;
        }
    }
    Require(!isSilent, CKR_DEVICE_ERROR);
    if (hasEnded)
        m_token->NoteEndOfWork();
}
