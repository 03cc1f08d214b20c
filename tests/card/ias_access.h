/// Who has proven what to the IAS card, and what that allows.
#pragma once

#include "tests/card/bytes.h"

#include <set>

constexpr uint8_t kAdministratorPin = 0x82;
constexpr uint8_t kAdministratorKey = 0x31;

class IasAccess
{
public:
    /// The layout is that of the signature PIN.
    explicit IasAccess(uint8_t layout) : m_layout(layout) {}

    /// The control reference templates of a security environment; empty when the card has no such environment.
    Bytes templates(uint8_t environment) const;

    /// The administrator's key stands in for the administrator's PIN.
    bool isVerified(uint8_t pin) const;
    /// Any PIN that the environment names suffices.
    bool isUserVerified(uint8_t environment) const;
    /// By the security-condition byte of an access rule.
    bool permits(uint8_t condition) const;

    std::set<uint8_t> verifiedPins;
    bool administrator = false;
    bool session = false;      // secure messaging
    uint8_t sessionKeySet = 0; // of the symmetric keys that made the session; 0 for certificates

private:
    const std::vector<uint8_t>& keys(uint8_t environment) const;

    uint8_t m_layout;
};
