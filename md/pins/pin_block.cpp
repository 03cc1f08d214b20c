#include "md/pins/pin_block.h"

#include "common/log/log.h"
#include "ias/ias_exception.h"
#include "ias/records/applet_object.h"
#include "md/refusal.h"

#include <algorithm>

namespace {

constexpr uint8_t kPlainPadding = 0xFF;
constexpr uint8_t kPaddingPattern[] = {0xF1, 0xE1, 0xF2, 0xE2, 0xF3, 0xE3, 0xF4, 0xE4,
                                       0xF5, 0xE5, 0xF6, 0xE6, 0xF7, 0xE7, 0xF8, 0xE8};

void LogBound(uint8_t reference, const char* name, uint8_t bound)
{
    LogPrint(LOG_INFO, "PIN [0x%.8x] %s. length : %d (0x%.2x)!\n", reference, name, bound, bound);
}

uint8_t GetRequiredValue(uint8_t reference, const c_ias_applet_pin& pin, uint32_t id, const char* name)
{
    const std::optional<uint8_t> value = GetPinValue(pin, id);
    if (!value)
        Refuse(kScardUnexpected, "Can not read PIN [0x%.2X] %s!\n", reference, name);
    return *value;
}

} // namespace

std::optional<uint8_t> GetPinValue(const c_ias_applet_pin& pin, uint32_t id)
{
    uint8_t value = 0;
    return pin.get_byte(id, &value) ? std::optional(value) : std::nullopt;
}

uint8_t GetUnblockingMethod(uint8_t reference, const c_ias_applet_pin& pin)
{
    return GetRequiredValue(reference, pin, kPinUnblockingMethod, "unblocking method");
}

void RequirePinArgument(CByteRun pin, const char* pointerName, const char* lengthName)
{
    if (pin.data == nullptr || pin.size == 0)
        Refuse(kScardInvalidParameter, "Invalid parameter [%s=%p][%s=0x%.8lx].\n", pointerName, pin.data, lengthName,
               pin.size);
}

CMDPinRules CMDPinRules::Of(const c_ias_applet_pin& pin)
{
    const auto get = [&pin](uint32_t id) { return GetPinValue(pin, id).value_or(kNoPinRule); };
    return {get(kPolicyMaxAdjacentChars), get(kPolicyComplexityRule1), get(kPolicyComplexityRule2)};
}

CSecureBytes MakePinBlock(CByteRun pin, size_t length, bool pattern)
{
    require_ias(pin.size <= length, kScardInvalidChv);
    CSecureBytes block(length, kPlainPadding);
    if (pattern)
        for (size_t i = 0; i < length; ++i)
            block[i] = kPaddingPattern[i % sizeof kPaddingPattern];
    std::copy_n(static_cast<const uint8_t*>(pin.data), pin.size, block.begin());
    return block;
}

CMDPinFormat::CMDPinFormat(uint8_t reference, const c_ias_applet_pin& pin)
    : m_reference(reference), m_blockLength(GetRequiredValue(reference, pin, kPinLength, "length")),
      m_hasRules(CMDPinRules::Of(pin).IsAnySet()), m_minLength(GetPinValue(pin, kPolicyMinLength)),
      m_maxLength(GetPinValue(pin, kPolicyMaxLength))
{}

void CMDPinFormat::RequireBounds(std::initializer_list<uint64_t> lengths) const
{
    if (m_minLength) {
        LogBound(m_reference, "min", *m_minLength);
        require_ias(std::min(lengths) >= *m_minLength, kScardInvalidChv);
    }
    if (m_maxLength) {
        LogBound(m_reference, "max", *m_maxLength);
        require_ias(std::max(lengths) <= *m_maxLength, kScardInvalidChv);
    }
}

void CMDPinFormat::RequireNewLength(uint64_t length) const
{
    if (!Fits(length))
        Refuse(kScardInvalidChv, "Invalid parameter [cbNewPin=0x%.8lx]\n", length);
    RequireBounds({length});
}
