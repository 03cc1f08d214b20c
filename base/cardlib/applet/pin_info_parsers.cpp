/// The answers of the get-information command that describe the card's PINs.
#include "base/cardlib/applet/applet_info_parsers.h"
#include "base/cardlib/applet/pin_lookup.h"
#include "base/cardlib/transport/size_code.h"

#include <algorithm>
#include <cstring>

namespace cardlib {
namespace {

constexpr size_t kStaticHeaderLength = 10;
constexpr size_t kDescriptorLength = 4;
constexpr uint8_t kLongestSessionPin = 128;
constexpr uint64_t kDefaultMinimumLength = 4;

// The second byte of a descriptor.
constexpr uint8_t kKindBits = 0x0F;
constexpr uint8_t kSessionPinCapable = 0x10;
constexpr uint8_t kNotInitialised = 0x20;
constexpr BKMD_PIN_TYPE kKinds[kKindBits + 1] = {BK_MD_PIN_TYPE_NONE, BK_MD_PIN_TYPE_PLAIN_PIN,
                                                 BK_MD_PIN_TYPE_DESKEY_PIN, BK_MD_PIN_TYPE_OWNER_PIN};

size_t CountDescribedPins(const BKMD_CARD_INFO& info) { return info.pinCount - info.roleEntryCount; }

/// What other information types have told about the entry stays.
bool AddPin(BKMD_CARD_INFO& info, const uint8_t* descriptor)
{
    const BKMD_PIN_TYPE kind = kKinds[descriptor[1] & kKindBits];
    if (kind == BK_MD_PIN_TYPE_NONE || info.pinCount == kMostPinEntries)
        return false;
    const size_t index = info.pinCount++;
    BKMD_PIN_INFO& pin = info.pins[index];
    memcpy(pin.descriptor, descriptor, kDescriptorLength);
    pin.kind = kind;
    pin.pinClass = kind == BK_MD_PIN_TYPE_DESKEY_PIN ? BK_MD_PIN_CLASS_DESKEY : BK_MD_PIN_CLASS_PIN;
    pin.tryLimit = descriptor[0];
    pin.sessionPinCapable = (descriptor[1] & kSessionPinCapable) != 0;
    pin.notInitialised = (descriptor[1] & kNotInitialised) != 0;
    pin.roleMask = descriptor[2];
    pin.administeringPins = descriptor[3];
    pin.isAlias =
        std::any_of(info.pins, &pin, [&](const BKMD_PIN_INFO& earlier) { return earlier.roleMask == pin.roleMask; });
    pin.aliasRoleBit = pin.isAlias ? 1u << (index + 1) : 0;
    return true;
}

bool AddExtraRoles(BKMD_CARD_INFO& info)
{
    const uint32_t extra = info.extraRoleBits & ~BK_MD_ROLE_NONE;
    if (extra != 0 && (extra & ~BKMD_GetAllRoles(info)) == 0)
        return false; // none of them is extra
    for (uint32_t role = BK_MD_ROLE_USER; role <= extra; role <<= 1) {
        if ((extra & role) == 0)
            continue;
        if (info.pinCount == kMostPinEntries)
            return false;
        BKMD_PIN_INFO& entry = info.pins[info.pinCount++];
        entry = {};
        entry.kind = BK_MD_PIN_TYPE_ROLE;
        entry.roleMask = role;
        ++info.roleEntryCount;
    }
    return true;
}

} // namespace

BKMD_RESULT ParseStaticInfo(const info_answer& answer, BKMD_CARD_INFO& info)
{
    const uint8_t* data = answer.data;
    if ((answer.length - kStaticHeaderLength) % kDescriptorLength != 0)
        return SCARD_E_UNEXPECTED;
    info.staticHeader = BKMD_GetBigEndian(data, 2);
    info.appletVersion = {data[2], data[3]};
    info.staticByte4 = data[4];
    info.capabilities = data[5];
    if (data[6] > kLongestOwnerPin || data[7] > kLongestSessionPin)
        return SCARD_E_UNEXPECTED;
    info.maximumOwnerPinLength = data[6];
    info.sessionPinLength = data[7];
    info.staticByte8 = data[8];
    info.extraRoleBits = data[9];

    info.pinCount = info.roleEntryCount = 0;
    for (size_t offset = kStaticHeaderLength; offset < answer.length; offset += kDescriptorLength)
        if (!AddPin(info, data + offset))
            return SCARD_E_UNEXPECTED;
    if (!AddExtraRoles(info))
        return SCARD_E_UNEXPECTED;
    info.staticValid = true;
    return 0;
}

BKMD_RESULT ParseVariablePinInfo(const info_answer& answer, BKMD_CARD_INFO& info)
{
    constexpr size_t kRecordLength = 4 + kPinPolicyLength;
    memcpy(info.pinHeader, answer.data, sizeof info.pinHeader);
    if (answer.length != sizeof info.pinHeader + CountDescribedPins(info) * kRecordLength)
        return SCARD_E_UNEXPECTED;
    const uint8_t* record = answer.data + sizeof info.pinHeader;
    for (size_t i = 0; i < CountDescribedPins(info); ++i, record += kRecordLength) {
        BKMD_PIN_INFO& pin = info.pins[i];
        pin.variableByte0 = record[0];
        pin.triesLeft = record[1];
        pin.triesMaximum = record[2];
        pin.administeringPins = record[3];
        memcpy(pin.policy, record + 4, kPinPolicyLength);
    }
    info.variablePinValid = true;
    info.pinStateChanged = false;
    return 0;
}

BKMD_RESULT ParseSessionPinInfo(const info_answer& answer, BKMD_CARD_INFO& info)
{
    if (answer.length != 2 * CountDescribedPins(info))
        return SCARD_E_UNEXPECTED;
    for (size_t i = 0; i < CountDescribedPins(info); ++i) {
        memcpy(info.pins[i].sessionPinInfo, answer.data + 2 * i, 2);
        info.pins[i].sessionPinInfoValid = true;
    }
    return 0;
}

BKMD_RESULT ParsePinLengthLimits(const info_answer& answer, BKMD_CARD_INFO& info)
{
    if (answer.length != 2 * info.pinCount) // here the extra roles count too
        return SCARD_E_UNEXPECTED;
    for (size_t i = 0; i < info.pinCount; ++i) {
        BKMD_PIN_INFO& pin = info.pins[i];
        pin.minimumLength = answer.data[2 * i];
        pin.maximumLength = answer.data[2 * i + 1];
        pin.lengthLimitsValid = pin.kind == BK_MD_PIN_TYPE_OWNER_PIN;
        if (pin.lengthLimitsValid && pin.minimumLength == 0)
            pin.minimumLength = kDefaultMinimumLength;
    }
    return 0;
}

} // namespace cardlib
