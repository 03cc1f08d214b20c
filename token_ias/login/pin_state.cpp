#include "token_ias/login/pin_state.h"

#include "md/card_wrapper.h"
#include "token/require.h"

namespace {

void RequireAnswer(bool isAnswered, const CMDWrapper& wrapper, CK_RV ifAbsent)
{
    Require(isAnswered, wrapper.GetLastError() == kNteBadData ? ifAbsent : CKR_DEVICE_ERROR);
}

} // namespace

std::optional<pin_state> FindPinState(CMDWrapper& wrapper, unsigned long role)
{
    uint8_t maxTries = 0, triesLeft = 0, changed = 0;
    if (!wrapper.GetRolePinInfo(role, &maxTries, &triesLeft, nullptr, nullptr, &changed))
        return std::nullopt;
    return pin_state{triesLeft, changed != 0, maxTries};
}

pin_state GetPinState(CMDWrapper& wrapper, unsigned long role, CK_RV ifAbsent)
{
    const std::optional<pin_state> state = FindPinState(wrapper, role);
    RequireAnswer(state.has_value(), wrapper, ifAbsent);
    return *state;
}

bool IsPinSet(CMDWrapper& wrapper, unsigned long role, CK_RV ifAbsent)
{
    bool isSet = false;
    RequireAnswer(wrapper.IsRolePinInitialized(role, &isSet), wrapper, ifAbsent);
    return isSet;
}

unsigned long GetUnblockingRole(CMDWrapper& wrapper, unsigned long role)
{
    int method = 0;
    Require(wrapper.GetRolePinUnblock(role, &method), CKR_DEVICE_ERROR);
    return static_cast<unsigned long>(method & ~kPinReferenceBase); // a card names the PIN with or without that bit
}

bool IsUnblockingPinSet(CMDWrapper& wrapper, unsigned long role)
{
    const unsigned long unblockingRole = GetUnblockingRole(wrapper, role);
    return IsValidRole(unblockingRole) && IsPinSet(wrapper, unblockingRole);
}

void EndVerification(CMDWrapper& wrapper, unsigned long role)
{
    Require(wrapper.DeauthenticateRolePin(role, true) || wrapper.DeauthenticateRolePin(role, true), CKR_DEVICE_ERROR);
}
