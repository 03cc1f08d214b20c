/*
 * Translates between the access kinds that programs name and the access rules that the card
 * enforces. For a new file or directory it looks up a security environment on the card, encodes
 * its number as a condition and puts that condition into the rules, which are then encoded into
 * the file parameters. For an existing file it goes the other way: it takes the condition out of
 * the parameters, reads the environment it names and asks whether one of its PINs is verified now.
 * Both directions depend on telling the open condition apart from one that needs a PIN.
 */
#include "md/files/access_rules.h"

#include "common/log/log.h"
#include "md/card_file_names.h"
#include "md/pins/pin_status.h"
#include "md/variant/admin_rights.h"

#include <algorithm>

namespace {

// What one access kind means: who owns the file, and whether reading is open. Both BuildFileAccess
// and RequireFileCreator work from this table, so the rules and the check on the creator agree
// about the owner.
struct file_access
{
    unsigned long access;
    unsigned long owner; // the role that writes and deletes
    bool everyoneReads;
};

constexpr file_access kFileAccesses[] = {
    {MD_FILE_EVERYONE_READ_USER_WRITE, ROLE_USER, true},   {MD_FILE_USER_WRITE_EXECUTE, ROLE_USER, false},
    {MD_FILE_EVERYONE_READ_ADMIN_WRITE, ROLE_ADMIN, true}, {MD_FILE_USER_READ_WRITE, ROLE_USER, false},
    {MD_FILE_ADMIN_READ_WRITE, ROLE_ADMIN, false},
};

const file_access* FindFileAccess(unsigned long access)
{
    for (const file_access& row : kFileAccesses)
        if (row.access == access)
            return &row;
    return nullptr;
}

// Picks the environment that will guard a user's file. The choice depends on whether the card has
// a signature PIN, and a state that can't be read counts as nothing found.
bool FindUserFileEnvironment(c_ias_card& card, c_ias_applet_env& environment)
{
    uint8_t state = 0;
    if (!card.sign_pin_state_read(&state))
        return false;
    // Any state other than kSignPinNone leads to the PIN of ROLE_3, with no fallback to the user's
    // PIN.
    if (state != kSignPinNone)
        return card.env_find_user_auth(GetPinReference(ROLE_3), environment);
    const uint8_t user = GetPinReference(ROLE_USER);
    // The first match wins: an environment for the pair of user and administrator, then the other
    // combined lookup, and the user's PIN alone only when neither exists.
    return card.env_find_user_auth_pair(user, GetPinReference(ROLE_ADMIN), environment) ||
           card.env_find_user_and_admin_auth(user, environment) || card.env_find_user_auth(user, environment);
}

/// An environment whose number can't be encoded gives this condition too, and would leave the file open to everybody.
bool IsAlways(uint8_t condition) { return condition == c_ias_scb::encode_fixed(kScbAlways); }

// A query without an answer counts as not verified.
bool IsVerified(c_ias_applet& applet, unsigned long role) { return QueryRolePin(applet, role).value_or(false); }

bool IsAnybodyAuthenticated(c_ias_applet& applet)
{
    const auto tell = [](bool authenticated, const char* who) {
        if (authenticated)
            LogPrint(LOG_ERROR, "%s authenticated.\n", who);
        return authenticated;
    };
    // All three are asked before they are combined, so that each authenticated party gets its log
    // line; joining the calls with || would stop at the first.
    const bool user = tell(IsVerified(applet, ROLE_USER), "User");
    const bool admin = tell(IsVerified(applet, ROLE_ADMIN), "Admin");
    const bool adminKey = tell(QueryAdminKey(applet).value_or(false), "Admin key");
    return user || admin || adminKey;
}

/// The administrator's key stands in for that PIN.
bool IsAuthenticated(c_ias_applet& applet, unsigned long role)
{
    // The key is queried only for the administrator's role. For the others the first half is false
    // at once and the PIN alone decides.
    return (role == ROLE_ADMIN && QueryAdminKey(applet).value_or(false)) || IsVerified(applet, role);
}

bool IsOwnerAuthenticated(c_ias_applet& applet, unsigned long owner)
{
    if (IsAuthenticated(applet, owner))
        return true;
    LogPrint(LOG_ERROR, "%s not authenticated.\n", owner == ROLE_ADMIN ? "Admin" : "User");
    return false;
}

/// By any one of the PINs that the condition's environment names.
bool IsFulfilled(c_ias_card& card, uint8_t condition)
{
    const uint8_t number = c_ias_scb::get_environment(kScbUserAuthentication, condition);
    c_ias_applet_env environment;
    // Number 0 means that the condition names no environment to authenticate with. Then, and when
    // the environment can't be read, the condition holds only if it is the open one.
    if (number == 0 || !card.env_read(number, environment))
        return IsAlways(condition);
    const s_ias_authentications named = get_authentications(environment);
    return std::any_of(named.begin(), named.end(), [&](const s_ias_authentication& one) {
        // The comparison with by_pin passes over entries that authenticate by other means than a
        // PIN. An environment that names no PIN is therefore not fulfilled.
        return one == by_pin(one.reference) && IsAuthenticated(*card.get_applet(), GetPinRole(one.reference));
    });
}

} // namespace

// The rules are cleared first, so nothing from an earlier use remains. They are usable only when
// this returns true: a failure at the second rule leaves the first one set.
bool BuildDirectoryAccess(c_ias_card& card, unsigned long role, c_ias_amb_df& rules)
{
    rules.clear();
    c_ias_applet_env environment;
    uint8_t number = 0;
    // A role that is neither of the two makes found false, and no rules are built.
    const bool found = role == MD_DIRECTORY_USER
                           ? FindUserDirectoryEnvironment(card, environment)
                           : role == MD_DIRECTORY_ADMIN && FindAdminEnvironment(card, environment);
    if (!found || !environment.get_byte(kObjectReference, &number))
        return false;
    const uint8_t condition = EncodeAdminCondition(number);
    // The check stands before the first set_rule, so a condition that came out as open is not
    // written. The same condition guards creating files and deleting the directory.
    return !IsAlways(condition) && rules.set_rule(kRuleCreateFile, condition) &&
           rules.set_rule(kRuleDeleteDirectory, condition);
}

// Deleting and updating get the owner's condition; reading gets either that one or the open one.
// For MD_FILE_EVERYONE_READ_USER_WRITE the read rule is open and the other two ask for the user's
// environment.
bool BuildFileAccess(c_ias_card& card, unsigned long access, c_ias_amb_ef& rules)
{
    rules.clear();
    const file_access* row = FindFileAccess(access);
    if (row == nullptr)
        return false;
    const bool isAdmins = row->owner == ROLE_ADMIN;
    c_ias_applet_env environment;
    uint8_t number = 0;
    const bool found = isAdmins ? FindAdminEnvironment(card, environment) : FindUserFileEnvironment(card, environment);
    if (!found || !environment.get_byte(kObjectReference, &number))
        return false;
    const uint8_t condition =
        isAdmins ? EncodeAdminCondition(number) : c_ias_scb::encode(kScbUserAuthentication, number);
    // Only the condition for writing is tested for being open. Reading may be open on purpose, so
    // it takes its own value from the row.
    return !IsAlways(condition) &&
           rules.set_rule(kRuleRead, row->everyoneReads ? c_ias_scb::encode_fixed(kScbAlways) : condition) &&
           rules.set_rule(kRuleDelete, condition) && rules.set_rule(kRuleUpdate, condition);
}

bool IsKnownFileAccess(unsigned long access) { return FindFileAccess(access) != nullptr; }

bool MayWriteAndDelete(c_ias_card& card, const c_ias_fcp& fcp)
{
    const uint8_t* rules = nullptr;
    uint64_t length = 0;
    // Both conditions must hold, and they may name different environments. Parameters without
    // access rules give false.
    return fcp.get_bytes(kFcpAccessRules, &rules, &length) &&
           IsFulfilled(card, c_ias_amb::find_condition(kRuleUpdate, rules, length)) &&
           IsFulfilled(card, c_ias_amb::find_condition(kRuleDelete, rules, length));
}

bool MayEveryoneRead(const c_ias_fcp& fcp)
{
    const uint8_t* rules = nullptr;
    uint64_t length = 0;
    return fcp.get_bytes(kFcpAccessRules, &rules, &length) &&
           IsAlways(c_ias_amb::find_condition(kRuleRead, rules, length));
}

void RequireFileCreator(c_ias_applet& applet, unsigned long access)
{
    const file_access* row = FindFileAccess(access);
    require_ias(row != nullptr, kScardInvalidParameter);
    // A file that everyone reads and the user writes may be created by whoever is authenticated:
    // user, administrator or administrator's key. The other kinds ask for the owner named in the
    // table.
    require_ias(access == MD_FILE_EVERYONE_READ_USER_WRITE ? IsAnybodyAuthenticated(applet)
                                                           : IsOwnerAuthenticated(applet, row->owner),
                kScardSecurityViolation);
}

void SetAccessRules(c_ias_fcp& fcp, const c_ias_amb& rules)
{
    CBuffer encoded;
    require_ias(rules.encode(encoded), kErrorInvalidData);
    require_ias(fcp.set_bytes(kFcpAccessRules, encoded.GetData(), encoded.GetLength()), kErrorNotEnoughMemory);
}
