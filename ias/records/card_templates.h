/// What the card calls by templates: the parameters of files, who may do what with them, and the keys that commands
/// use.
#pragma once

#include "ias/records/applet_object.h"

/// Of file control parameters.
enum e_ias_fcp_value : uint32_t
{
    kFcpDescriptor = 1,
    kFcpIdentifier = 2,
    kFcpAccessRules = 3, // as c_ias_amb encodes them
    kFcpExtendedAccessRules = 4,
    kFcpName = 5, // of a directory
    kFcpSize = 6,
    kFcpLifeCycle = 7,
};

constexpr uint8_t kDescriptorDirectory = 0x38;
constexpr uint8_t kDescriptorFile = 0x01;
constexpr uint8_t kLifeCycleActive = 0x05;

/// File control parameters: what a new file is made from, and what selecting a file tells of it.
class c_ias_fcp : public c_ias_applet_object
{
public:
    c_ias_fcp();

    bool set_u16(uint32_t id, uint16_t value) { return set_int(id, value); }
    bool get_u16(uint32_t id, uint16_t* value) const;
};
using c_ias_fcp_df = c_ias_fcp;
using c_ias_fcp_ef = c_ias_fcp;

/// Of control reference templates.
enum e_ias_crt_value : uint32_t
{
    kCrtAlgorithm = 200,
    kCrtKeyReference = 203,
    kCrtUsage = 221,
};

constexpr uint8_t kUsageUserAuthentication = 0x08; // also by the administrator's key
constexpr uint8_t kUsageMutualAuthentication = 0xC0;

class c_ias_crt : public c_ias_applet_object
{
protected:
    using c_ias_applet_object::c_ias_applet_object;
};

/// Authentication.
class c_ias_crt_at : public c_ias_crt
{
public:
    c_ias_crt_at();
};

/// Digital signature.
class c_ias_crt_dst : public c_ias_crt
{
public:
    c_ias_crt_dst();
};

/// Confidentiality.
class c_ias_crt_ct : public c_ias_crt
{
public:
    c_ias_crt_ct();
};

enum e_ias_scb_kind
{
    kScbAlways = 1,
    kScbNever = 2,
    kScbSecureMessaging = 3,
    kScbExternalAuthentication = 4,
    kScbUserAuthentication = 5,
};

/// Security condition bytes: what must hold before the card does something.
class c_ias_scb
{
public:
    static uint8_t encode_fixed(int kind) { return kind == kScbNever ? 0xFF : 0x00; }
    /// The kind of authentication by a key that the environment names. 0 for an environment outside 1 to 14; check the
    /// number first, as this byte means "always".
    static uint8_t encode(int kind, uint8_t environment);
    /// One of the two, or with `all` both.
    static uint8_t encode_pair(int first, int second, uint8_t environment, bool all);
    /// The environment in which an authentication of this kind alone fulfils the condition; 0 when none does.
    static uint8_t get_environment(int kind, uint8_t condition);
};

/// What a rule is for: the first three on directories, the others on files.
enum e_ias_access_rule
{
    kRuleDeleteDirectory = 1,
    kRuleCreateDirectory = 2,
    kRuleCreateFile = 3,

    kRuleDelete = 10,
    kRuleActivate = 11,
    kRuleDeactivate = 12,
    kRuleUpdate = 13,
    kRuleRead = 14,
};

/// Access rules in compact form. The card refuses what has no rule.
class c_ias_amb
{
public:
    void clear() { m_mode = 0; }
    /// False for a rule of the other kind of file.
    bool set_rule(int rule, uint8_t condition);
    /// Replaces the contents of `out` by the access mode byte and the condition of each rule, highest bit first.
    bool encode(CBuffer& out) const;
    /// In rules that were encoded so. What has no rule is never allowed.
    static uint8_t find_condition(int rule, const uint8_t* encoded, uint64_t length);

protected:
    explicit c_ias_amb(bool directory) : m_directory(directory) {}

private:
    const bool m_directory;
    uint8_t m_mode = 0;
    uint8_t m_conditions[8] = {}; // by bit of the access mode
};

class c_ias_amb_df : public c_ias_amb
{
public:
    c_ias_amb_df() : c_ias_amb(true) {}
};

class c_ias_amb_ef : public c_ias_amb
{
public:
    c_ias_amb_ef() : c_ias_amb(false) {}
};
