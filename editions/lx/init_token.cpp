/// C_InitToken for cards that an organisation manages. What it does depends on the card and on who calls:
///
///   administrator's key   label      the card's content   security officer's PIN           user's PIN
///   authenticated         any other  is erased            is set                           is the default one again
///   authenticated         "in..."    stays                is set                           stays
///   not authenticated     any        stays                is checked, or set when default  stays
#include "editions/lx/pin_setting.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token/require.h"
#include "token/session_rules.h"
#include "token_ias/admin/token_initialisation.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/login_state.h"
#include "token_ias/store/object_store.h"

#include <cstring>

namespace {

/// Applications ask for this with the label "initSO", of which two letters count.
bool AsksForAdminPinOnly(const CK_UTF8CHAR* pLabel) { return pLabel != nullptr && memcmp(pLabel, "in", 2) == 0; }

// --- the security officer's PIN, when none was given

/// The PIN pad gives the value to the card by itself.
void UnblockOnPinPad(CTokenInitialisation& operation)
{
    const unsigned long flags =
        operation.PrepareDialog(ROLE_ADMIN) | MD_PIN_FLAG_NOT_INITIALIZED | MD_PIN_FLAG_ANY_UNBLOCK_STATE;
    RequireDialog(operation.dialogs.UnblockAuthenticator(&operation.manager, ROLE_ADMIN, flags, nullptr, nullptr));
    NoteDefaultPin(operation.wrapper, ROLE_ADMIN, false);
}

void AskForNewAdminPin(CTokenInitialisation& operation, bool hasKey)
{
    const bool isDefault = HasDefaultPin(operation.wrapper, ROLE_ADMIN);
    const bool isOnPinPad = operation.dialogs.HasPinPad();
    const auto ask = [&] {
        operation.AskForFirstAdminPin((hasKey || isDefault ? MD_PIN_FLAG_NOT_INITIALIZED : 0) |
                                      (hasKey ? MD_PIN_FLAG_ANY_UNBLOCK_STATE : 0));
    };
    if (hasKey && isOnPinPad) {
        if (IsSettableWithAdminKey(operation.wrapper, ROLE_ADMIN))
            UnblockOnPinPad(operation);
    } else if (isDefault && isOnPinPad) {
        LeaveDefaultPinOnPinPad(operation.wrapper, ROLE_ADMIN, ask);
    } else {
        ask();
    }
    operation.isAdminPinSet = isOnPinPad && (hasKey || isDefault);
}

// --- with the administrator's key

/// The card would refuse the PIN only after it has been erased.
void CheckAdminPinLength(CTokenInitialisation& operation)
{
    const size_t length = operation.adminPin.size();
    uint8_t shortest = 0;
    uint8_t longest = 0;
    Require(operation.wrapper.GetRolePinInfoSize(ROLE_ADMIN, &shortest, &longest), CKR_DEVICE_ERROR);
    Require(length == 0 || (length >= shortest && length <= longest), CKR_PIN_LEN_RANGE);
}

/// An interrupted change can leave private data in a file that no list names. It goes only with its directory, unless
/// another program's files keep that, or the card does.
void EraseUnlistedFiles(CTokenInitialisation& operation)
{
    CMDWrapper& wrapper = operation.wrapper;
    if (wrapper.DeleteDirectory(kP11Directory)) {
        Require(wrapper.CreateDirectory(kP11Directory, MD_DIRECTORY_USER), CKR_DEVICE_ERROR);
        return;
    }
    const unsigned long error = wrapper.GetLastError();
    Require(error == kScardDirNotFound || error == kErrorDirNotEmpty || error == kScardSecurityViolation,
            CKR_DEVICE_ERROR);
}

void EraseObjects(CTokenInitialisation& operation)
{
    CObjectStore& store = operation.store;
    // First, because nobody else would notice what an interruption has left.
    Require(operation.card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
    operation.card.ReadCacheFile(kAllCacheCounters);
    Require(operation.wrapper.DestroyAllContainers(), CKR_DEVICE_ERROR);

    // The store destroys what it knows of. Without a session that is nothing, and with one it is the card as it was
    // when the session opened, with the keys that have just gone.
    store.Release();
    CCleanUp cleanUp;
    cleanUp.Run([&] {
        store.Build();
        store.destroyTokenDataObjects();
        store.destroyTokenMSCertStoreObjects();
        EraseUnlistedFiles(operation);
    });
    if (operation.token.GetSessions().GetCount() == 0)
        store.Clear();
    else
        cleanUp.Run([&] { store.updateObjects(operation.login.GetRole() != ROLE_UNDEFINED); });
    cleanUp.ReportFirstFailure();
}

/// Follows the attempt to set the role's PIN. One that nobody can unblock stays as it is, and so does its note.
void NoteResetPin(CMDWrapper& wrapper, unsigned long role, bool isReset)
{
    if (isReset)
        NoteDefaultPin(wrapper, role, role == ROLE_USER);
    else
        Require(!IsSettableWithAdminKey(wrapper, role) && GetUnblockingRole(wrapper, role) == ROLE_UNDEFINED,
                CKR_DEVICE_ERROR);
}

void ResetAdminPin(CMDWrapper& wrapper, const CSecureBytes& chosenPin)
{
    const CSecureBytes pin = chosenPin.empty() ? MakeDefaultPin(wrapper, ROLE_ADMIN) : chosenPin;
    NoteResetPin(wrapper, ROLE_ADMIN, wrapper.MS3DesUnblockRolePin(ROLE_ADMIN, pin.data(), pin.size()));
}

void ResetUserPin(CMDWrapper& wrapper)
{
    const CSecureBytes pin = MakeDefaultPin(wrapper, ROLE_USER);
    std::unique_ptr<CMDPinPolicy> policy = wrapper.SetPinPolicy(nullptr); // it is meant for PINs that people choose
    const bool isReset = wrapper.MS3DesUnblockRolePin(ROLE_USER, pin.data(), pin.size());
    wrapper.SetPinPolicy(std::move(policy));
    NoteResetPin(wrapper, ROLE_USER, isReset);
}

void InitialiseWithKey(CTokenInitialisation& operation, bool hasDefaultPins, bool isAdminPinOnly)
{
    CheckAdminPinLength(operation);
    if (!isAdminPinOnly)
        EraseObjects(operation);
    if (hasDefaultPins && !isAdminPinOnly) {
        if (!operation.isAdminPinSet)
            ResetAdminPin(operation.wrapper, operation.adminPin);
        ResetUserPin(operation.wrapper);
    } else if (!operation.adminPin.empty()) {
        SetPinWithAdminKey(operation.wrapper, ROLE_ADMIN, operation.adminPin);
        if (hasDefaultPins)
            NoteDefaultPin(operation.wrapper, ROLE_ADMIN, false);
    }
    operation.card.TellOfChangedPin();
}

// --- without it

void InitialiseWithoutKey(CTokenInitialisation& operation, bool hasDefaultPins)
{
    CMDWrapper& wrapper = operation.wrapper;
    const CSecureBytes& pin = operation.adminPin;
    if (hasDefaultPins && HasDefaultPin(wrapper, ROLE_ADMIN)) {
        const CSecureBytes defaultPin = MakeDefaultPin(wrapper, ROLE_ADMIN);
        Require(
            wrapper.ChangeRolePin(ROLE_ADMIN, defaultPin.data(), defaultPin.size(), pin.data(), pin.size(), nullptr),
            CKR_DEVICE_ERROR);
        LeaveDefaultPin(wrapper, ROLE_ADMIN);
    } else if (!pin.empty()) {
        operation.VerifyAdminPin();
    }
}

} // namespace

void runTokenInitialisation(CTokenInitialisation& operation, const CK_UTF8CHAR* pLabel)
{
    CMDWrapper& wrapper = operation.wrapper;
    const bool hasDefaultPins = wrapper.CardPinDefaultIsSupported();
    const auto sessions = operation.token.GetSessions().GetCount();
    Require(sessions == 0 || (sessions == 1 && wrapper.MS3DesStatus()), CKR_SESSION_EXISTS);
    const bool hasKey = wrapper.MS3DesStatus();
    LogPrint(LOG_INFO, "MS3DesStatus : %s\n", hasKey ? "ACTIVATED" : "DEACTIVATED");

    operation.ReadAdminPinState();
    if (hasKey)
        operation.isAdminPinSet = false; // the PIN is replaced, so nobody needs to know it
    if (operation.isAdminPinSet)
        operation.AskForAdminPin();
    else if (operation.adminPin.empty())
        AskForNewAdminPin(operation, hasKey);
    if (!operation.isAdminPinSet && !hasDefaultPins && !hasKey)
        return operation.EstablishAdminPin();

    Require(operation.adminPin.size() <= kIasPinBlock, CKR_PIN_LEN_RANGE);
    if (wrapper.MS3DesStatus()) // a dialog may have taken long
        InitialiseWithKey(operation, hasDefaultPins, AsksForAdminPinOnly(pLabel));
    else if (!hasKey)
        InitialiseWithoutKey(operation, hasDefaultPins);
    else
        throw CP11Exception(CKR_DEVICE_ERROR); // the card has lost the right, and nothing is erased
    operation.card.updateTokenMemoryInfo();
}
