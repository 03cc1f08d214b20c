/// The form in which the card takes a PIN: a block of fixed length, with the PIN at its start.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

#include <optional>

class c_ias_applet_pin;

constexpr uint8_t kNoPinRule = 0xFF;

/// The card's rules on the characters of a PIN.
struct CMDPinRules
{
    uint8_t maxAdjacentChars = kNoPinRule;
    uint8_t complexity1 = kNoPinRule;
    uint8_t complexity2 = kNoPinRule;

    static CMDPinRules Of(const c_ias_applet_pin& pin);

    /// Such a PIN is padded with a pattern: a run of 0xFF would break its rules.
    bool IsAnySet() const
    {
        return maxAdjacentChars != kNoPinRule || complexity1 != kNoPinRule || complexity2 != kNoPinRule;
    }
};

/// Fills `length` bytes with 0xFF or with the pattern F1 E1 F2 E2 ... F8 E8, and lays the PIN over their start. Throws
/// kScardInvalidChv for a PIN that is longer.
CSecureBytes MakePinBlock(CByteRun pin, size_t length, bool pattern);

/// How the card wants one PIN, as its PIN object tells.
class CMDPinFormat
{
public:
    /// Throws kScardUnexpected when the object does not tell the length of the block.
    CMDPinFormat(uint8_t reference, const c_ias_applet_pin& pin);

    bool Fits(uint64_t length) const { return length <= m_blockLength; }
    /// Throws kScardInvalidChv when one of the lengths lies outside the card's bounds, which it logs.
    void RequireBounds(std::initializer_list<uint64_t> lengths) const;
    /// The same for a new PIN, which has to fit the block, too.
    void RequireNewLength(uint64_t length) const;

    CSecureBytes MakeBlock(CByteRun pin) const { return MakePinBlock(pin, m_blockLength, m_hasRules); }

private:
    uint8_t m_reference;
    uint8_t m_blockLength;
    bool m_hasRules;
    std::optional<uint8_t> m_minLength;
    std::optional<uint8_t> m_maxLength;
};

/// One of the values of a PIN object, when it has it.
std::optional<uint8_t> GetPinValue(const c_ias_applet_pin& pin, uint32_t id);

/// In the unblocking method: the PIN can be unblocked. The other bits name the PIN that does it.
constexpr uint8_t kUnblockable = 0x40;

/// Throws kScardUnexpected when the object has none.
uint8_t GetUnblockingMethod(uint8_t reference, const c_ias_applet_pin& pin);

/// Throws kScardInvalidParameter for a PIN that is null or empty. The log names the two arguments.
void RequirePinArgument(CByteRun pin, const char* pointerName, const char* lengthName);
