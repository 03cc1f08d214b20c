/*
 * Describes file control parameters and control reference templates as schemas for the common
 * object codec, and packs the access rules of files into bytes. c_ias_scb makes the byte of one
 * condition; c_ias_amb gathers such bytes by rule and writes them behind a mode byte.
 * find_condition and get_environment lead back from there to the environment that a rule asks for.
 */
#include "ias/records/card_templates.h"

#include "common/bytes/byte_buffer.h"
#include "ias/records/object_schema.h"

#include <bitset>

namespace {

constexpr uint8_t kApplicationClass = 0x40;
constexpr uint8_t kContextClass = 0x80;
constexpr uint8_t kConstructed = 0x20;

constexpr s_ias_value_row kFcpValues[] = {
    {kFcpDescriptor, 0x82, 0, "descriptor"},
    {kFcpIdentifier, 0x83, 2, "identifier"},
    {kFcpAccessRules, 0x8C, 0, "access rules"},
    {kFcpExtendedAccessRules, 0x9C, 0, "extended access rules"},
    {kFcpName, 0x84, 0, "name"},
    {kFcpSize, 0x81, 2, "size"},
    {kFcpLifeCycle, 0x8A, 1, "life cycle"},
};

// The three templates share these rows and differ only in the outer tag: A4, B6 and B8.
constexpr s_ias_value_row kCrtValues[] = {
    {kCrtAlgorithm, 0x80, 1, "algorithm"},
    {kCrtKeyReference, 0x83, 1, "key reference"},
    {kCrtUsage, 0x95, 1, "usage"},
};

constexpr s_ias_applet_schema kFcp{{kApplicationClass, kConstructed, 0x02}, kFcpValues};
constexpr s_ias_applet_schema kAt{{kContextClass, kConstructed, 0x04}, kCrtValues};
constexpr s_ias_applet_schema kDst{{kContextClass, kConstructed, 0x16}, kCrtValues};
constexpr s_ias_applet_schema kCt{{kContextClass, kConstructed, 0x18}, kCrtValues};

struct rule_row
{
    int rule;
    bool directory;
    uint8_t bit; // of the access mode byte
};

// The same bit means different things: bit 1 is creating a file for a directory, but updating for
// a file.
constexpr rule_row kRules[] = {
    {kRuleDeleteDirectory, true, 6}, {kRuleCreateDirectory, true, 2}, {kRuleCreateFile, true, 1},
    {kRuleDelete, false, 6},         {kRuleActivate, false, 4},       {kRuleDeactivate, false, 3},
    {kRuleUpdate, false, 1},         {kRuleRead, false, 0},
};

constexpr uint8_t kLastEnvironment = 14;
constexpr uint8_t kEnvironmentBits = 0x0F;
constexpr uint8_t kAllConditions = 0x80;

} // namespace

c_ias_fcp::c_ias_fcp() : c_ias_applet_object(kFcp) {}
c_ias_crt_at::c_ias_crt_at() : c_ias_crt(kAt) {}
c_ias_crt_dst::c_ias_crt_dst() : c_ias_crt(kDst) {}
c_ias_crt_ct::c_ias_crt_ct() : c_ias_crt(kCt) {}

bool c_ias_fcp::get_u16(uint32_t id, uint16_t* value) const
{
    uint32_t number = 0;
    // get_int takes up to four bytes, and the descriptor has no fixed length, so the range is
    // tested before the cast.
    if (value == nullptr || !get_int(id, &number) || number > 0xFFFF)
        return false;
    *value = static_cast<uint16_t>(number);
    return true;
}

uint8_t c_ias_scb::encode(int kind, uint8_t environment)
{
    // 0 means that there is no such condition. Always and never give it too, since they name no
    // environment.
    if (environment == 0 || environment > kLastEnvironment)
        return 0;
    switch (kind) {
    case kScbAlways:
    case kScbNever:
        return 0;
    case kScbSecureMessaging:
        return 0x40 | environment;
    case kScbExternalAuthentication:
        return 0x20 | environment;
    case kScbUserAuthentication:
        return 0x10 | environment;
    default:
        return environment;
    }
}

uint8_t c_ias_scb::encode_pair(int first, int second, uint8_t environment, bool all)
{
    const uint8_t one = encode(first, environment);
    const uint8_t other = encode(second, environment);
    // Both bytes carry the same environment, so joining them keeps it: 0x13 and 0x43 give 0x53, or
    // 0xD3 when both are required.
    return one == 0 || other == 0 ? 0 : one | other | (all ? kAllConditions : 0);
}

uint8_t c_ias_scb::get_environment(int kind, uint8_t condition)
{
    const uint8_t environment = condition & kEnvironmentBits;
    const uint8_t sufficient = encode(kind, environment);
    // The kind must be enough by itself. For user authentication, 0x53 masked with 0x93 is 0x13
    // and gives environment 3; 0xD3 leaves 0x93 and gives 0.
    return sufficient != 0 && (condition & (sufficient | kAllConditions)) == sufficient ? environment : 0;
}

bool c_ias_amb::set_rule(int rule, uint8_t condition)
{
    for (const rule_row& row : kRules)
        if (row.rule == rule && row.directory == m_directory) {
            m_mode |= 1 << row.bit;
            // Setting a rule again replaces its condition.
            m_conditions[row.bit] = condition;
            return true;
        }
    return false;
}

bool c_ias_amb::encode(CBuffer& out) const
{
    CBuffer rules(m_mode, false);
    // From the highest bit down, the order that find_condition counts on.
    for (int bit = 7; bit >= 0; --bit)
        if (m_mode & 1 << bit)
            rules.AppendByte(m_conditions[bit]);
    return out.Set(rules);
}

uint8_t c_ias_amb::find_condition(int rule, const uint8_t* encoded, uint64_t length)
{
    const uint8_t mode = length > 0 ? encoded[0] : 0;
    for (const rule_row& row : kRules) {
        // In front of a condition come the mode byte and the conditions of the higher bits that
        // are set. With a mode of 0x03, update (bit 1) is at 1 and read (bit 0) at 2.
        const uint64_t place = 1 + std::bitset<8>(mode >> row.bit >> 1).count();
        if (row.rule == rule && mode & 1 << row.bit && place < length)
            return encoded[place];
    }
    // A rule that is absent or cut off counts as never, so incomplete data grants nothing.
    return c_ias_scb::encode_fixed(kScbNever);
}
