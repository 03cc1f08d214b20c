#include "base/cardlib/spare/card_numbers.h"

#include "base/cardlib/applet/device_object.h"
#include "base/cardlib/containers/container_map.h"
#include "base/cardlib/transport/size_code.h"
#include "common/bytes/hex_text.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr size_t kClnDigits = 2 * kClnLength;
constexpr size_t kHalfCln = kClnLength / 2;

// The first byte of an ATR.
constexpr uint8_t kDirectConvention = 0x3B;
constexpr uint8_t kInverseConvention = 0x3F;
/// In T0 and in each TD: the last of the interface bytes announced is a further TD.
constexpr uint8_t kAnnouncesTd = 0x80;

} // namespace

BKMD_RESULT BKMD_BytesToHex(const uint8_t* bytes, size_t count, char* text, size_t capacity)
{
    if (capacity < 2 * count + 1)
        return BK_MD_RESULT_FAILED;
    text[BytesToHex(bytes, count, text)] = '\0';
    return 0;
}

BKMD_RESULT BKMD_CLNDigitOffset(const uint8_t* cln, size_t length, size_t& offset, bool& prefixed)
{
    if (cln == nullptr || length != kClnLength)
        return SCARD_E_INVALID_VALUE;
    prefixed = cln[0] == kClnWithPrefix && cln[1] < kClnDigits;
    offset = prefixed ? cln[1] : kClnDigits / 2;
    return 0;
}

BKMD_RESULT BKMD_CLNToDigits(const uint8_t* cln, size_t length, char* text, size_t capacity, const char** digits,
                             size_t* count)
{
    size_t offset = 0;
    bool prefixed = false;
    if (text == nullptr || capacity != kClnDigits + 1 || digits == nullptr || count == nullptr ||
        BKMD_CLNDigitOffset(cln, length, offset, prefixed) != 0)
        return SCARD_E_INVALID_VALUE;
    *digits = text + offset;
    *count = kClnDigits - offset;
    return BKMD_BytesToHex(cln, length, text, capacity);
}

BKMD_RESULT BKMD_CLNToKey(BKMD_DESKEY_VALUE& key, const uint8_t* cln, size_t length)
{
    size_t offset = 0;
    bool prefixed = false;
    if (BKMD_RESULT result = BKMD_CLNDigitOffset(cln, length, offset, prefixed))
        return result;
    std::copy_n(cln, kClnLength, key.begin());
    if (prefixed) {
        std::fill_n(key.begin(), offset / 2, 0);
        if (offset % 2 != 0)
            key[offset / 2] &= 0x0F;
    } else {
        std::copy_n(cln + kHalfCln, kHalfCln, key.begin());
    }
    std::copy_n(key.begin() + kHalfCln, kHalfCln, key.begin() + kClnLength);
    return 0;
}

BKMD_ATR_RESULT BKMD_ParseATRHistoricalBytes(const uint8_t* atr, size_t length, const uint8_t*& historical,
                                             size_t& count)
{
    if (atr == nullptr || length < 2)
        return BK_MD_ATR_TOO_SHORT;
    if (atr[0] != kDirectConvention && atr[0] != kInverseConvention)
        return BK_MD_ATR_BAD_CONVENTION;

    size_t start = 2;
    for (bool more = true; more;) {
        const uint8_t announcement = atr[start - 1];
        start += __builtin_popcount(announcement >> 4);
        if (start > length)
            return BK_MD_ATR_INTERFACE_BYTES_CUT;
        more = (announcement & kAnnouncesTd) != 0;
    }
    const size_t announced = atr[1] & 0x0F;
    if (length != start + announced && length != start + announced + 1) // with a check byte
        return BK_MD_ATR_WRONG_LENGTH;
    historical = atr + start;
    count = announced;
    return BK_MD_ATR_OK;
}

BKMD_RESULT BKMD_GetCardIdentifiers(BKMD_CARD_DATA& card, uint8_t* identifiers, size_t& length)
{
    if (identifiers == nullptr || length < kCardIdentifiersLength)
        return SCARD_E_INVALID_PARAMETER;
    CCardBuffer object;
    if (BKMD_RESULT result = ReadDeviceObject(card, object))
        return result;
    const uint8_t* numbers = nullptr;
    size_t numbersLength = 0;
    if (BKMD_TLV_Find(object.GetData(), object.GetLength(), BK_MD_TAG_CARD_NUMBERS, numbers, numbersLength) != 0 ||
        numbersLength != kCardIdentifiersLength)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = LoadCardIdentifierOnce(card))
        return result;
    std::copy_n(card.info.cardIdentifier, kCardIdentifierLength,
                std::copy(numbers + kCardIdentifierLength, numbers + numbersLength, identifiers));
    length = kCardIdentifiersLength;
    return 0;
}

size_t BKMD_TLV_Put(uint8_t* destination, uint8_t tag, const uint8_t* value, uint16_t length)
{
    if (destination != nullptr) {
        destination[0] = tag;
        BKMD_PutBigEndian(destination + 1, length, sizeof length);
        std::copy_n(value, length, destination + kRecordHeaderLength);
    }
    return kRecordHeaderLength + length;
}
