/// Session PINs: what the card gives in place of a PIN that was typed on the reader, and takes in its place later.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/notified_step.h"

namespace {

constexpr int kSessionPinTries = 3; // after so many wrong values the card forgets a session PIN

} // namespace

bool CMDWrapper::DetectSessionPin()
{
    const auto detect = [this] {
        require_ias(CPinPad::CheckPinPad(Applet().get_channel(), Applet().get_channel_connection(), nullptr),
                    kErrorNotFound);
        m_card->set_value_byte(kCardSessionPins, 1);
        c_ias_data_additional_parameters parameters;
        const uint8_t* reference = nullptr;
        uint64_t length = 0;
        require_ias(Applet().get_data(parameters) && parameters.get_item(kSessionPin, &reference, &length) &&
                        length == 1,
                    kErrorNotFound);
        require_ias(m_card->set_value_byte(kCardSessionPinReference, *reference), kScardNoMemory);
    };
    if (m_card != nullptr)
        m_card->set_value_byte(kCardSessionPins, 0);
    return get_error_of([&] { OnCard(detect); }) == 0;
}

bool CMDWrapper::IsSessionPinRole(unsigned long role)
{
    uint8_t supported = 0;
    if (m_card == nullptr || !m_card->get_value_byte(kCardSessionPins, &supported) || supported != 1)
        return false;

    uint8_t signPinState = 0;
    if (!m_card->get_value_byte(kCardSignPinState, &signPinState))
        get_error_of([&] { OnCard([&] { (void)m_card->sign_pin_state_read(&signPinState); }); });
    if (signPinState == kSignPinWithPuk && (role < ROLE_USER || role > ROLE_4)) {
        LogPrint(LOG_ERROR, "Invalid parameter [RoleId=0x%.8lx].\n", role);
        return false;
    }

    uint8_t reference = 0;
    if (!m_card->get_value_byte(kCardSessionPinReference, &reference)) {
        LogPrint(LOG_WARNING, "Session Pin not exists !\n");
        return false;
    }
    return reference != 0 && reference == kPinReferenceBase + role;
}

bool CMDWrapper::AuthenticateRoleSessionPin(unsigned long role, const uint8_t* sessionPin, uint64_t length)
{
    LogEnter("CMDWrapper::AuthenticateRoleSessionPin(0x%.8lx,%p,0x%.8lx)\n", role, static_cast<const void*>(sessionPin),
             length);
    const auto checkArguments = [&] {
        require_ias(IsValidRole(role) && sessionPin != nullptr, kScardInvalidParameter);
    };
    return Run("AuthenticateRoleSessionPin", checkArguments, [&] {
        RestoreSecureChannel();
        CMDNotify notify(m_card);
        require_ias(notify.OnPinVerifyBegin(GetRoleName(role)), notify);
        RunAndTell(notify, &CMDNotify::OnPinVerifyEnd, [&] {
            require_ias(Applet().pin_session_verify(GetPinReference(role), sessionPin, length), Applet());
        });
    });
}

bool CMDWrapper::InvalidateRoleSessionPin(unsigned long role)
{
    LogEnter("CMDWrapper::InvalidateRoleSessionPin(0x%.8lx)\n", role);
    const bool done = Attempt("InvalidateRoleSessionPin", [&] {
        RequireRole(role);
        OnCard([&] {
            CMDNotify notify(m_card);
            require_ias(notify.OnPinUnverifyBegin(GetRoleName(role)), notify);
            const uint8_t wrong[kSessionPinLength] = {};
            for (int i = 0; i < kSessionPinTries; ++i)
                SendEvenInPlain([&] { (void)Applet().pin_session_verify(GetPinReference(role), wrong, sizeof wrong); });
            notify.OnPinUnverifyEnd(0);
        });
    });
    return Leave("InvalidateRoleSessionPinv", done);
}
