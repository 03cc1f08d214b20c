/// Gives the PIN of a role a new value: with the current one, with the unblocking PIN, or before its first use.
#include "common/card_records.h"
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/pins/pin_block.h"
#include "md/refusal.h"
#include "pinui/module/ui_pin_manager.h"

namespace {

CSecureBytes GetEnteredValue(const CUIPinManager& manager, uint64_t id)
{
    uint64_t length = 0;
    const uint8_t* value = manager.GetParamBinary(id, &length);
    return value != nullptr ? CSecureBytes(value, value + length) : CSecureBytes();
}

} // namespace

bool CMDWrapper::ChangeRolePin(unsigned long role, const uint8_t* currentPin, uint64_t currentLength,
                               const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft)
{
    LogEnter("CMDWrapper::ChangeRolePin(0x%.8lx,%p,0x%.8lx,%p,0x%.8lx)\n", role, static_cast<const void*>(currentPin),
             currentLength, static_cast<const void*>(newPin), newLength);
    const auto checkArguments = [&] {
        RequirePinArgument({currentPin, currentLength}, "pbCurrentPin", "cbCurrentPin");
        RequirePinArgument({newPin, newLength}, "pbNewPin", "cbNewPin");
    };
    return RunOnPin("ChangeRolePin", role, checkArguments, [&](const c_ias_applet_pin& pin) {
        const uint8_t reference = GetPinReference(role);
        const CMDPinFormat format(reference, pin);
        if (!format.Fits(currentLength) || !format.Fits(newLength))
            Refuse(kScardInvalidChv, "Invalid parameter [cbCurrentPin=0x%.8lx][cbNewPin=0x%.8lx]\n", currentLength,
                   newLength);
        format.RequireBounds({currentLength, newLength});

        const CSecureBytes current = format.MakeBlock({currentPin, currentLength});
        const CSecureBytes changed = format.MakeBlock({newPin, newLength});
        RequirePolicy(m_pinPolicy == nullptr ||
                          m_pinPolicy->CheckChangePin(current.data(), current.size(), changed.data(), changed.size()),
                      triesLeft);
        RestoreSecureChannel();
        RequirePinAccepted(
            Applet().pin_change(reference, current.data(), current.size(), changed.data(), changed.size()), triesLeft);
        if (!Applet().pin_verify(reference, changed.data(), changed.size()))
            LogPrint(LOG_ERROR, "PIN [0x%.8x] is changed, but not verified (0x%.8lx).\n", reference,
                     Applet().get_last_error());
    });
}

bool CMDWrapper::UnblockRolePin(unsigned long role, const uint8_t* unblockingPin, uint64_t unblockingLength,
                                const uint8_t* newPin, uint64_t newLength, uint8_t* triesLeft)
{
    LogEnter("CMDWrapper::UnblockRolePin(0x%.8lx,%p,0x%.8lx,%p,0x%.8lx)\n", role,
             static_cast<const void*>(unblockingPin), unblockingLength, static_cast<const void*>(newPin), newLength);
    const auto checkArguments = [&] {
        RequirePinArgument({unblockingPin, unblockingLength}, "pbUnblockingPin", "cbCurrentPin");
        RequirePinArgument({newPin, newLength}, "pbNewPin", "cbNewPin");
    };
    return RunOnPin("UnblockRolePin", role, checkArguments, [&](const c_ias_applet_pin& pin) {
        const uint8_t reference = GetPinReference(role);
        const CMDPinFormat format(reference, pin);
        const uint8_t unblockingReference = (GetUnblockingMethod(reference, pin) & ~kUnblockable) | kPinReferenceBase;
        format.RequireNewLength(newLength);

        const CSecureBytes changed = format.MakeBlock({newPin, newLength});
        const CSecureBytes unblocking =
            MakeUnblockingBlock(unblockingReference, {unblockingPin, unblockingLength}, triesLeft);
        if (unblocking.empty())
            return;
        RequirePolicy(m_pinPolicy == nullptr || m_pinPolicy->CheckUnblockPin(unblocking.data(), unblocking.size(),
                                                                             changed.data(), changed.size()),
                      triesLeft);
        RestoreSecureChannel();
        RequirePinAccepted(
            Applet().pin_unblock(reference, unblocking.data(), unblocking.size(), changed.data(), changed.size()),
            triesLeft);
    });
}

CSecureBytes CMDWrapper::MakeUnblockingBlock(uint8_t reference, CByteRun value, uint8_t* triesLeft)
{
    c_ias_applet_pin pin;
    ReadPinObject(reference, pin);
    const CMDPinFormat format(reference, pin);
    if (!format.Fits(value.size))
        Refuse(kScardWrongChv, "Invalid parameter [cbUnblockingPin=0x%.8lx]\n", value.size);
    format.RequireBounds({value.size});
    if (!NeedsFirstChange(reference, pin))
        return format.MakeBlock(value);

    const CSecureBytes changed = RunFirstChange(GetPinRole(reference), 0, false, triesLeft);
    return changed.empty() ? changed : format.MakeBlock({changed.data(), changed.size()});
}

CSecureBytes CMDWrapper::RunFirstChange(unsigned long role, unsigned long flags, bool secureMessaging,
                                        uint8_t* triesLeft)
{
    require_ias(m_pinFactory != nullptr, kScardSecurityViolation);
    CUIPinManager manager;
    flags |= MD_PIN_FLAG_FIRST_CHANGE | (IsSignatureRole(role) ? MD_PIN_FLAG_SIGNATURE : 0);
    const unsigned long result = m_pinFactory->ChangeAuthenticator(&manager, role, flags, nullptr, nullptr);
    require_ias(result == 0, result);
    CheckCard();

    const CSecureBytes current = GetEnteredValue(manager, UI_PIN_PP_VALUE_CURRENT);
    CSecureBytes changed = GetEnteredValue(manager, UI_PIN_PP_VALUE_NEW);
    if (current.empty() || changed.empty()) {
        require_ias(manager.GetParamLong(UI_PIN_PP_DEVICE_TYPE) == UI_PIN_PP_DEVICE_PINPAD, kScardUnexpected);
        return {};
    }
    if (secureMessaging)
        PrepareSecureChannel(nullptr);
    require_ias(ChangeRolePin(role, current.data(), current.size(), changed.data(), changed.size(), triesLeft), *this);
    (void)TellOfChangedPin(); // the PIN is changed, whether others learn of it or not
    return changed;
}
