/// Verifies the PIN of a role, and takes the verification back.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/pins/pin_block.h"
#include "md/refusal.h"

namespace {

constexpr uint16_t kStatusPolicyViolated = 0x6A80;

void LogPinPolicyError(c_ias_applet& applet)
{
    c_ias_data_pin_policy_error reason;
    const uint8_t* code = nullptr;
    uint64_t length = 0;
    if (applet.get_data(reason) && reason.get_item(kPinPolicyError, &code, &length) && length > 0)
        LogPrint(LOG_ERROR, "Pin policy error code : 0x%.8x]\n", code[0]);
}

/// Only a PIN that has tries left, and whose block the card describes, is worth sending.
uint8_t RequireVerifiable(unsigned long role, const c_ias_applet_pin& pin)
{
    const std::optional<uint8_t> tries = GetPinValue(pin, kPinTriesLeft);
    require_ias(tries.has_value(), kScardUnexpected);
    if (*tries == 0)
        Refuse(kScardChvBlocked, "PIN [%lu] locked !\n", role);
    if (!GetPinValue(pin, kPinLength))
        Refuse(kScardUnexpected, "Can not read PIN [%lu] length!\n", role);
    return *tries;
}

} // namespace

bool CMDWrapper::AuthenticateRolePin(unsigned long role, const uint8_t* pin, uint64_t length, uint8_t* triesLeft,
                                     bool secureMessaging)
{
    LogEnter("CMDWrapper::AuthenticateRolePin(0x%.8lx,%p,0x%.8lx,%s)\n", role, static_cast<const void*>(pin), length,
             TrueFalse(secureMessaging));
    const auto checkArguments = [&] { require_ias(pin != nullptr, kScardInvalidParameter); };
    return RunOnPin("AuthenticateRolePin", role, checkArguments, [&](const c_ias_applet_pin& object) {
        const uint8_t triesBefore = RequireVerifiable(role, object);
        const CMDPinFormat format(GetPinReference(role), object);
        const bool needsChange = NeedsFirstChange(GetPinReference(role), object);
        require_ias(format.Fits(length), kScardInvalidChv);
        format.RequireBounds({length});

        const bool protect = secureMessaging && Applet().get_sm_provider() != nullptr;
        const CSecureBytes value = needsChange ? RunFirstChange(role, 0, protect) : CSecureBytes(pin, pin + length);
        CMDNotify notify(m_card);
        if (protect)
            PrepareSecureChannel(&notify);
        const bool doneOnPinPad = needsChange && value.empty();
        if (!doneOnPinPad)
            VerifyPinBlock(role, format.MakeBlock({value.data(), value.size()}), triesBefore, triesLeft);
    });
}

void CMDWrapper::VerifyPinBlock(unsigned long role, const CSecureBytes& block, uint8_t triesBefore, uint8_t* triesLeft)
{
    RestoreSecureChannel();
    CMDNotify notify(m_card);
    require_ias(notify.OnPinVerifyBegin(GetRoleName(role)), notify);
    RequirePolicy(m_pinPolicy == nullptr || m_pinPolicy->CheckVerifyPin(block.data(), block.size()), triesLeft);

    const bool verified = Applet().pin_verify(GetPinReference(role), block.data(), block.size());
    notify.OnPinVerifyEnd(Applet().get_last_error());
    if (!verified && triesLeft != nullptr)
        *triesLeft = triesBefore;
    RequirePinAccepted(verified, nullptr);
}

void CMDWrapper::RequirePolicy(bool accepted, uint8_t* triesLeft)
{
    if (!accepted && triesLeft != nullptr)
        *triesLeft = kRefusedByPolicy;
    require_ias(accepted, kScardWrongChv);
}

void CMDWrapper::RequirePinAccepted(bool accepted, uint8_t* triesLeft)
{
    if (accepted)
        return;
    const unsigned long error = Applet().get_last_error();
    const uint16_t status = Applet().get_last_sw();
    if (triesLeft != nullptr && get_tries_left(status) >= 0)
        *triesLeft = static_cast<uint8_t>(get_tries_left(status));
    if (status == kStatusPolicyViolated)
        LogPinPolicyError(Applet());
    throw c_ias_exception(error);
}

bool CMDWrapper::DeauthenticateRolePin(unsigned long role, bool mayEndSecureMessaging)
{
    LogEnter("CMDWrapper::DeauthenticateRolePin(0x%.8lx,%s)\n", role, TrueFalse(mayEndSecureMessaging));
    const auto checkArguments = [role] { RequireRole(role); };
    return Run("DeauthenticateRolePin", checkArguments, [&] {
        CMDNotify notify(m_card);
        require_ias(notify.OnPinUnverifyBegin(GetRoleName(role)), notify);
        const unsigned long error = Applet().pin_unverify(GetPinReference(role)) ? 0 : Applet().get_last_error();
        notify.OnPinUnverifyEnd(error);

        if (mayEndSecureMessaging && Applet().get_sm_provider() != nullptr && !AuthenticatedStatus())
            DeactivateSecureMessaging(true);
        require_ias(error == 0, error);
    });
}
