#include "editions/lx/pin_setting.h"

#include "md/card_wrapper.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/admin/pin_steps.h"
#include "token_ias/card/pin_refusals.h"
#include "token_ias/login/pin_state.h"

#include <iterator>

bool HasDefaultPin(CMDWrapper& wrapper, unsigned long role)
{
    unsigned long roles = 0;
    Require(wrapper.CardPinDefaultStateGet(&roles), CKR_DEVICE_ERROR);
    return (roles & 1ul << role) != 0;
}

void NoteDefaultPin(CMDWrapper& wrapper, unsigned long role, bool isDefault)
{
    if (wrapper.CardPinDefaultStateSet(role, !isDefault))
        return;
    Require(wrapper.GetLastError() == kScardUnexpected, CKR_DEVICE_ERROR);
    // A card without default PINs gives this error, but so does one that refuses the write. A wrong note would keep the
    // holder from logging in, or pass a PIN that everybody can work out for a secret one.
    Require(HasDefaultPin(wrapper, role) == isDefault, CKR_DEVICE_ERROR);
}

CSecureBytes MakeDefaultPin(CMDWrapper& wrapper, unsigned long role)
{
    uint8_t block[kIasPinBlock];
    const CScopedWipe wipe(block, sizeof block);
    Require(wrapper.CardPinDefaultConstruct(role, block), CKR_FUNCTION_FAILED);
    return CSecureBytes(std::begin(block), std::end(block));
}

void LeaveDefaultPin(CMDWrapper& wrapper, unsigned long role)
{
    CCleanUp cleanUp;
    cleanUp.Run([&] { NoteDefaultPin(wrapper, role, false); });
    // To end secure messaging would select the applet again, with which some cards forget the administrator's key.
    wrapper.DeauthenticateRolePin(role, false);
    cleanUp.ReportFirstFailure();
}

void LeaveDefaultPinOnPinPad(CMDWrapper& wrapper, unsigned long role, const std::function<void()>& entry)
{
    // Only somebody who is authenticated may write the note, and after the entry the new PIN is not ours to verify.
    const auto verifyAndEnter = [&] {
        if (!wrapper.MS3DesStatus() && !wrapper.CardPinDefaultVerify(role))
            throw CP11Exception(GetPinRefusal(wrapper.GetLastError()).value_or(CKR_DEVICE_ERROR));
        entry();
    };
    RunReported(verifyAndEnter, [&](CK_RV) { wrapper.DeauthenticateRolePin(role, false); });
    LeaveDefaultPin(wrapper, role);
}

void SetPinWithAdminKey(CMDWrapper& wrapper, unsigned long role, const CSecureBytes& pin)
{
    uint8_t triesLeft = kTriesNotReported;
    if (wrapper.MS3DesUnblockRolePin(role, pin.data(), pin.size(), &triesLeft))
        return;
    const unsigned long error = wrapper.GetLastError();
    const std::optional<pin_state> state = FindPinState(wrapper, role);
    if (state && triesLeft != kRefusedByPolicy)
        triesLeft = state->triesLeft;
    throw CP11Exception(GetPinChangeFailure(error, triesLeft, 0));
}

bool IsSettableWithAdminKey(CMDWrapper& wrapper, unsigned long role)
{
    bool isUnblockable = false;
    Require(wrapper.IsRoleUnblockable(role, &isUnblockable), CKR_DEVICE_ERROR);
    return isUnblockable;
}
