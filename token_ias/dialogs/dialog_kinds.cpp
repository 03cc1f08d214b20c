/// The three kinds of PIN dialog: what each tells the holder about the PIN, and what it hands back.
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token_ias/dialogs/dialog_request.h"
#include "token_ias/login/login_state.h"
#include "token_ias/login/pin_state.h"

#include <algorithm>

namespace {

/// What a dialog needs to know about a PIN.
struct pin_limits
{
    uint8_t triesLeft = 0;
    uint8_t minLength = 0;
    uint8_t maxLength = 0;
};

// The tries come from the PIN's state and the lengths from its description, which are two separate
// readings. If either fails, no dialog appears with limits of zero.
pin_limits GetLimits(CMDWrapper& wrapper, unsigned long role)
{
    pin_limits limits;
    limits.triesLeft = GetPinState(wrapper, role).triesLeft;
    Require(wrapper.GetRolePinInfoSize(role, &limits.minLength, &limits.maxLength), CKR_DEVICE_ERROR);
    return limits;
}

// For a PIN that exists and is to be entered as it is, so no new lengths are given.
void DescribeCheckedPin(CUIPinManager& manager, const pin_limits& limits)
{
    SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, limits.minLength);
    SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, limits.maxLength);
    SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, limits.triesLeft);
}

/// A PIN pad takes the lengths of all its entries from those of the current PIN, also when there is none.
void DescribeChange(CUIPinManager& manager, const pin_limits& limits, bool isPinSet, bool isOnPinPad)
{
    // Setting a first PIN in a window thus gives the new lengths alone. On a PIN pad the same case
    // gives the current lengths as well, but no number of tries, which would mean nothing for a
    // PIN that does not exist.
    if (isPinSet || isOnPinPad)
        SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_MIN_SIZE, limits.minLength);
    SetDialogParam(manager, UI_PIN_PP_VALUE_NEW_MIN_SIZE, limits.minLength);
    if (isPinSet || isOnPinPad)
        SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_MAX_SIZE, limits.maxLength);
    SetDialogParam(manager, UI_PIN_PP_VALUE_NEW_MAX_SIZE, limits.maxLength);
    if (isPinSet)
        SetDialogParam(manager, UI_PIN_PP_VALUE_CURRENT_ATTAMPTS, limits.triesLeft);
}

// Passes the session PIN on in two ways: to the manager, which must accept it, and to the caller's
// buffer, which is optional. An empty PIN leaves both as they were.
void HandOverSessionPin(const CSecureBytes& sessionPin, CUIPinManager& manager, uint8_t* data, unsigned long* length)
{
    if (sessionPin.empty())
        return;
    if (!manager.SetParam(UI_PIN_PP_VALUE_CURRENT, sessionPin.data(), sessionPin.size())) {
        LogRefusedDialogParam(UI_PIN_PP_VALUE_CURRENT);
        throw CP11Exception(CKR_GENERAL_ERROR);
    }
    // A buffer that is missing or too small is passed over without an error. With 8 bytes of PIN
    // and a length of 4, nothing is copied and the length stays 4; otherwise it becomes the PIN's
    // size.
    if (data != nullptr && length != nullptr && *length >= sessionPin.size()) {
        std::copy(sessionPin.begin(), sessionPin.end(), data);
        *length = sessionPin.size();
    }
}

} // namespace

// Two PINs take part: the one that unblocks is described as the current PIN, and the blocked one
// gives the lengths of the new PIN.
unsigned long CPinDialogs::UnblockAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags,
                                                uint8_t* data, unsigned long* length)
{
    return runDialog(__func__, manager, role, flags, data, length, [&](dialog_request& request) {
        setLanguageAndTimeout(request);
        chooseProvider(request);

        // Called for its exception alone; the answer does not matter here.
        IsPinSet(request.wrapper, role); // fails for a PIN that the card does not have
        const unsigned long unblockingRole = GetUnblockingRole(request.wrapper, role);
        // Starts as false, so that a state that can't be read, where the flag allows this, does
        // not by itself lead to a description of the unblocking PIN.
        bool isUnblockingPinSet = false;
        if (!request.wrapper.IsRolePinInitialized(unblockingRole, &isUnblockingPinSet))
            Require(request.Has(MD_PIN_FLAG_ANY_UNBLOCK_STATE), CKR_DEVICE_ERROR);
        if (request.Has(MD_PIN_FLAG_PINPAD)) // the administrator's key also sets a PIN that no other PIN unblocks
            usePinPad(request, unblockingRole != ROLE_UNDEFINED ? std::optional(unblockingRole) : std::nullopt);

        setOperation(request, UI_PIN_PP_OP_UNBLOCK);
        // The tries shown are those of the unblocking PIN, since that is the counter a wrong entry
        // uses up.
        if (isUnblockingPinSet)
            DescribeCheckedPin(*manager, GetLimits(request.wrapper, unblockingRole));
        const pin_limits limits = GetLimits(request.wrapper, role);
        SetDialogParam(*manager, UI_PIN_PP_VALUE_NEW_MIN_SIZE, limits.minLength);
        SetDialogParam(*manager, UI_PIN_PP_VALUE_NEW_MAX_SIZE, limits.maxLength);
        show(request);
    });
}

// Serves for changing a PIN and for setting the first one, depending on whether the PIN exists.
// The buffer and its length are merely logged, as no PIN is handed back.
unsigned long CPinDialogs::ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags,
                                               uint8_t* data, unsigned long* length)
{
    return runDialog(__func__, manager, role, flags, data, length, [&](dialog_request& request) {
        setLanguageAndTimeout(request);
        if (request.Has(MD_PIN_FLAG_PINPAD))
            usePinPad(request);
        chooseProvider(request);

        const pin_limits limits = GetLimits(request.wrapper, role);
        // The flag overrules the card: a caller that declares the PIN not initialized gets the
        // dialog for a first PIN, even if the card has one set.
        const bool isPinSet = IsPinSet(request.wrapper, role) && !request.Has(MD_PIN_FLAG_NOT_INITIALIZED);
        const uint64_t operation = isPinSet ? UI_PIN_PP_OP_CHANGE : UI_PIN_PP_OP_INITIALIZE;
        // A forced first change takes precedence over both. The description below still depends on
        // whether a PIN is set.
        setOperation(request, request.Has(MD_PIN_FLAG_FIRST_CHANGE) ? UI_PIN_PP_OP_FIRST_CHANGE : operation);
        DescribeChange(*manager, limits, isPinSet, request.Has(MD_PIN_FLAG_PINPAD));
        show(request);
    });
}

// Asks for an existing PIN and may hand back a session PIN or feed the PIN cache. The order
// matters at both ends: the flags are settled before the provider is chosen, and the results are
// fetched while the request still exists.
unsigned long CPinDialogs::authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                        unsigned long* length, EVerification verification)
{
    return runDialog("Authenticate", manager, role, flags, data, length, [&](dialog_request& request) {
        uint64_t operation = UI_PIN_PP_OP_VERIFY;
        if (!HasPinPad()) {
            // Without a PIN pad the flag must go, or the steps below would prepare for a device
            // that is not there.
            request.flags &= ~MD_PIN_FLAG_PINPAD;
            if (request.Has(MD_PIN_FLAG_SIGNATURE)) {
                m_login.GetPinCache().setPinCacheParams(*manager);
                // setOperation writes this parameter anew, so the bits that stand in it after the
                // cache's settings are collected first and would otherwise be lost.
                operation |= manager->GetParamLong(UI_PIN_PP_OPERATION);
            }
        }
        setLanguageAndTimeout(request);
        if (request.Has(MD_PIN_FLAG_PINPAD | MD_PIN_FLAG_RETURN_VALUE))
            usePinPad(request);
        chooseProvider(request);

        const pin_limits limits = GetLimits(request.wrapper, role);
        // A first change replaces the whole operation, including the bits collected for the cache.
        setOperation(request, request.Has(MD_PIN_FLAG_FIRST_CHANGE) ? UI_PIN_PP_OP_FIRST_CHANGE : operation);
        DescribeCheckedPin(*manager, limits);
        const bool isTyped = !request.Has(MD_PIN_FLAG_PINPAD | MD_PIN_FLAG_RETURN_VALUE);
        // A verification that is to stay takes its own course, but just for a PIN typed on the
        // computer.
        if (isTyped && verification == EVerification::Stays)
            showForSignature(request);
        else
            show(request);

        // A caller that wants the value back gets the session PIN, and the cache is then left
        // alone. The cache takes its result only for a signature PIN that was not entered on a PIN
        // pad.
        if (request.Has(MD_PIN_FLAG_RETURN_VALUE))
            HandOverSessionPin(readSessionPin(), *manager, data, length);
        else if (request.Has(MD_PIN_FLAG_SIGNATURE) && !request.Has(MD_PIN_FLAG_PINPAD))
            m_login.GetPinCache().getPinCacheResult(*manager, m_activeOperation);
        // Has to happen inside the steps, because the request's destructor discards
        // m_signatureEntry.
        if (m_signatureEntry && m_signatureEntry->isVerified)
            manager->SetParam(UI_PIN_PP_VALUE_CURRENT, nullptr, 0); // the wrapper would send it a second time
    });
}
