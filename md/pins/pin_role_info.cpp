/// What the card tells about the PIN of a role.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/optional_output.h"
#include "md/pins/pin_block.h"
#include "md/pins/pin_status.h"

namespace {

constexpr uint8_t kUsualMaxTries = 3; // of the user's and the administrator's PIN, when the card names none
constexpr uint8_t kUnknownLength = 0xFF;

uint8_t GetChangedFlag(uint8_t reference, const c_ias_applet_pin& pin)
{
    const std::optional<uint8_t> changed = GetPinValue(pin, kPinChangedFlag);
    if (!changed)
        LogPrint(LOG_WARNING, "Can not read PIN [0x%.8x] changed flag!\n", reference);
    return changed.value_or(1);
}

uint8_t GetMaxTries(unsigned long role, const c_ias_applet_pin& pin)
{
    const std::optional<uint8_t> maxTries = GetPinValue(pin, kPolicyMaxTries);
    if (!maxTries)
        LogPrint(LOG_WARNING, "Can not read PIN [0x%.8x] max. try limit!\n", GetPinReference(role));
    if (maxTries.value_or(0) == 0)
        return role == ROLE_USER || role == ROLE_ADMIN ? kUsualMaxTries : 0;
    return *maxTries;
}

/// Only for cards that use default PINs.
bool HasDefaultValue(c_ias_card& card, unsigned long role)
{
    uint64_t state = 0;
    require_ias(card.pin_default_state_read(&state), kScardUnexpected);
    return (role == ROLE_USER && (state & kPinDefaultUser)) || (role == ROLE_ADMIN && (state & kPinDefaultAdmin));
}

} // namespace

void CMDWrapper::RequireRole(unsigned long role) { require_ias(IsValidRole(role), kScardInvalidParameter); }

void CMDWrapper::ReadPinObject(uint8_t reference, c_ias_applet_pin& pin)
{
    require_ias(pin.set_byte(kObjectReference, reference), kScardNoMemory);
    require_ias(Applet().get_data(pin), Applet());
}

bool CMDWrapper::NeedsFirstChange(uint8_t reference, const c_ias_applet_pin& pin)
{
    return GetChangedFlag(reference, pin) == 0;
}

bool CMDWrapper::IsRolePinInitialized(unsigned long role, bool* initialized)
{
    LogEnter("CMDWrapper::IsRolePinInitialized(0x%.8lx)\n", role);
    return Run("IsRolePinInitialized", [&] {
        c_ias_applet_pin pin;
        ReadPinObject(GetPinReference(role), pin);
        const std::optional<uint8_t> usageCounter = GetPinValue(pin, kPinUsageCounter);
        require_ias(usageCounter.has_value(), kErrorNotFound);
        Tell(initialized, *usageCounter != 0); // stands when the state of the default PINs can't be read
        if (*usageCounter != 0 && UsesDefaultPins() && HasDefaultValue(*m_card, role))
            Tell(initialized, false);
    });
}

bool CMDWrapper::IsRoleUnblockable(unsigned long role, bool* unblockable)
{
    LogEnter("CMDWrapper::IsRoleUnblockable(0x%.8lx)\n", role);
    Tell(unblockable, false);
    return RunOnPin("IsRoleUnblockable", role, [&](const c_ias_applet_pin& pin) {
        Tell(unblockable, GetPinValue(pin, kPinUnblockingMethod).value_or(0) >= kUnblockable);
    });
}

bool CMDWrapper::GetRolePinUnblock(unsigned long role, int* method)
{
    LogEnter("CMDWrapper::GetRolePinUnblock(0x%.8lx)\n", role);
    Tell(method, 0);
    return RunOnPin("GetRolePinUnblock", role, [&](const c_ias_applet_pin& pin) {
        Tell(method, GetPinValue(pin, kPinUnblockingMethod).value_or(0) & ~kUnblockable);
    });
}

bool CMDWrapper::GetRolePinInfo(unsigned long role, uint8_t* maxTries, uint8_t* triesLeft, uint8_t* usageCounter,
                                uint8_t* unblockingCounter, uint8_t* changed)
{
    LogEnter("CMDWrapper::GetRolePinInfo(0x%.8lx)\n", role);
    return RunOnPin("GetRolePinInfo", role, [&](const c_ias_applet_pin& pin) {
        const std::optional<uint8_t> tries = GetPinValue(pin, kPinTriesLeft);
        const std::optional<uint8_t> usages = GetPinValue(pin, kPinUsageCounter);
        const std::optional<uint8_t> unblockings = GetPinValue(pin, kPinUnblockingCounter);
        require_ias(tries && usages && unblockings, kErrorNotFound);
        Tell(changed, GetChangedFlag(GetPinReference(role), pin));
        Tell(maxTries, GetMaxTries(role, pin));
        Tell(triesLeft, *tries);
        Tell(usageCounter, *usages);
        Tell(unblockingCounter, *unblockings);
    });
}

bool CMDWrapper::GetRolePinInfoSize(unsigned long role, uint8_t* minLength, uint8_t* maxLength)
{
    LogEnter("CMDWrapper::GetRolePinInfoSize(0x%.8lx)\n", role);
    Tell(minLength, kUnknownLength);
    Tell(maxLength, kUnknownLength);
    return RunOnKnownPin("GetRolePinInfoSize", role, [&](const c_ias_applet_pin& pin) {
        const uint8_t blockLength = GetPinValue(pin, kPinLength).value_or(kUnknownLength);
        Tell(maxLength, GetPinValue(pin, kPolicyMaxLength).value_or(blockLength));
        Tell(minLength, GetPinValue(pin, kPolicyMinLength).value_or(0));
    });
}

bool CMDWrapper::GetRolePinPolicyInfo(unsigned long role, uint8_t* maxAdjacentChars, uint8_t* complexity1,
                                      uint8_t* complexity2)
{
    LogEnter("CMDWrapper::GetRolePinPolicyInfo(0x%.8lx)\n", role);
    return RunOnKnownPin("GetRolePinPolicyInfo", role, [&](const c_ias_applet_pin& pin) {
        const CMDPinRules rules = CMDPinRules::Of(pin);
        Tell(maxAdjacentChars, rules.maxAdjacentChars);
        Tell(complexity1, rules.complexity1);
        Tell(complexity2, rules.complexity2);
    });
}

bool CMDWrapper::RunOnPin(const char* name, unsigned long role, const CPinSteps& steps)
{
    return RunOnPin(
        name, role, [] {}, steps);
}

bool CMDWrapper::RunOnPin(const char* name, unsigned long role, const CSteps& checkArguments, const CPinSteps& steps)
{
    const auto checkAll = [&] {
        RequireRole(role);
        checkArguments();
    };
    return Run(name, checkAll, [&] {
        c_ias_applet_pin pin;
        ReadPinObject(GetPinReference(role), pin);
        steps(pin);
    });
}

bool CMDWrapper::RunOnKnownPin(const char* name, unsigned long role, const CPinSteps& steps)
{
    if (m_card != nullptr && IsValidRole(role))
        if (const c_ias_applet_pin* known = m_card->get_pin_list()->find(GetPinReference(role)))
            return RunWithoutCard(name, [&] { steps(*known); });
    return RunOnPin(name, role, [&](const c_ias_applet_pin& pin) {
        if (GetPinValue(pin, kObjectReference) == GetPinReference(role)) // the list goes by what the card has answered
            m_card->get_pin_list()->add(pin);
        steps(pin);
    });
}

bool CMDWrapper::AuthenticatedStatus(unsigned long role, EStatusQuery query)
{
    LogEnter("CMDWrapper::AuthenticatedStatus(0x%.8lx)\n", role);
    bool verified = false;
    const auto ask = [&] {
        if (Applet().pin_verify_status(GetPinReference(role), &verified))
            LogPrint(LOG_INFO, "### ROLE %.X (PIN) %sauthenticated!\n", GetPinReference(role), verified ? "" : "NOT ");
    };
    Attempt("AuthenticatedStatus", [&] {
        RequireRole(role);
        require_ias(m_card != nullptr, kScardInvalidParameter);
        if (query == EStatusQuery::Glance)
            ask();
        else
            OnCard([&] {
                ask();
                // A PIN that is blocked or missing is not verified; after another refusal nobody knows.
                const unsigned long error = Applet().get_last_error();
                require_ias(error == 0 || error == kScardChvBlocked || error == kNteNotFound, error);
            });
    });
    return Leave("AuthenticatedStatus", verified);
}

bool CMDWrapper::AuthenticatedStatus()
{
    LogEnter("CMDWrapper::AuthenticatedStatus()\n");
    bool any = false;
    Attempt("AuthenticatedStatus", [&] {
        OnCard([&] {
            for (unsigned long role = ROLE_USER; role <= ROLE_7; ++role) {
                if (QueryRolePin(Applet(), role).value_or(false)) {
                    LogPrint(LOG_WARNING, "Role (%lu) authenticated.\n", role);
                    any = true;
                }
            }
        });
    });
    return Leave("AuthenticatedStatus", any);
}
