/// The roles by which the card wrapper addresses the card's PINs.
#pragma once

#include <cstdint>

constexpr unsigned long ROLE_UNDEFINED = 0;
constexpr unsigned long ROLE_USER = 1;
constexpr unsigned long ROLE_ADMIN = 2;
constexpr unsigned long ROLE_3 = 3; // the signature PIN
constexpr unsigned long ROLE_4 = 4; // unblocks the signature PIN
constexpr unsigned long ROLE_5 = 5;
constexpr unsigned long ROLE_6 = 6;
constexpr unsigned long ROLE_7 = 7;

constexpr bool IsValidRole(unsigned long role) { return role >= ROLE_USER && role <= ROLE_7; }
constexpr bool IsSignatureRole(unsigned long role) { return role == ROLE_3 || role == ROLE_4; }

constexpr uint8_t kPinReferenceBase = 0x80;

/// The number by which the card knows the role's PIN.
constexpr uint8_t GetPinReference(unsigned long role) { return static_cast<uint8_t>(kPinReferenceBase + role); }
constexpr unsigned long GetPinRole(uint8_t reference) { return static_cast<uint8_t>(reference - kPinReferenceBase); }

constexpr const char* GetRoleName(unsigned long role)
{
    constexpr const char* kNames[] = {"ROLE_UNDEFINED", "ROLE_USER", "ROLE_ADMIN", "ROLE_3",
                                      "ROLE_4",         "ROLE_5",    "ROLE_6",     "ROLE_7"};
    return kNames[IsValidRole(role) ? role : ROLE_UNDEFINED];
}
