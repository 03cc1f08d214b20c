#include "base/cardlib/spare/applet_data.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/spare/bit_properties.h"
#include "base/cardlib/transport/applet_command.h"

#include <algorithm>
#include <string_view>

using namespace cardlib;

namespace {

constexpr uint8_t kInsPutData = 0x1A;
constexpr uint8_t kTagConfigWord = 0x80;
constexpr size_t kConfigWordLength = sizeof(BKMD_CARD_INFO::configWord);
constexpr size_t kElementHeaderLength = 3;

constexpr bit_property kConfigProperties[] = {{1, 3, 1}, {1, 0, 3}};

BKMD_RESULT PutElements(BKMD_CARD_DATA& card, uint8_t count, uint8_t p2, command_data elements)
{
    if (BKMD_RESULT result = Send(card, {kInsPutData, count, p2}, elements, kSecured))
        return result;
    return BKMD_CheckSecureStatus(card);
}

} // namespace

BKMD_RESULT BKMD_QueryFeature(BKMD_CARD_DATA& card, const wchar_t* name)
{
    const std::wstring_view feature = name != nullptr ? name : L"";
    if (feature == L"PINPAD")
        return RequireNewApplet(card);
    if (feature == L"EXTERNAL_PIN_CARD")
        return (card.info.capabilities & BK_MD_CAPABILITY_EXTERNAL_PIN_CARD) != 0 ? 0 : SCARD_E_UNEXPECTED;
    return feature == L"SKI" ? SCARD_E_UNEXPECTED : SCARD_E_INVALID_VALUE;
}

BKMD_RESULT cardlib::RequireNewApplet(BKMD_CARD_DATA& card)
{
    bool old = false;
    if (BKMD_RESULT result = IsOldApplet(card, old))
        return result;
    return old ? SCARD_E_UNEXPECTED : 0;
}

BKMD_RESULT BKMD_GetConfigFlags(const BKMD_CARD_DATA&, const BKMD_CARD_INFO& info, uint32_t property, void* value,
                                size_t* size)
{
    if (property >= std::size(kConfigProperties))
        return SCARD_E_INVALID_VALUE;
    return GetProperty(info.configWord, kConfigProperties[property], value, size);
}

BKMD_RESULT BKMD_SetConfigFlags(uint8_t* word, size_t wordLength, uint32_t property, const void* value, size_t size)
{
    if (wordLength < kConfigWordLength || property >= std::size(kConfigProperties))
        return SCARD_E_INVALID_VALUE;
    return SetProperty(word, kConfigProperties[property], value, size);
}

void BKMD_TlvListInit(const BKMD_CARD_DATA&, BKMD_TLV_LIST& list) { list = {}; }

BKMD_RESULT BKMD_TlvListAdd(const BKMD_CARD_DATA&, BKMD_TLV_LIST* list, uint8_t tag, uint8_t flag, const uint8_t* value,
                            size_t length)
{
    if (list == nullptr || (value == nullptr && length > 0) || length > kLongestSecuredData ||
        list->length + length > kLongestSecuredData || (list->tags & tag) != 0)
        return SCARD_E_INVALID_VALUE;
    const uint8_t header[kElementHeaderLength] = {tag, flag, static_cast<uint8_t>(length)};
    std::copy_n(value, length, std::copy_n(header, sizeof header, list->data + list->length));
    list->length += sizeof header + length;
    list->tags |= tag;
    ++list->count;
    return 0;
}

BKMD_RESULT BKMD_PutDataList(BKMD_CARD_DATA& card, const BKMD_TLV_LIST* list)
{
    if (list == nullptr || list->length > kLongestSecuredData)
        return SCARD_E_INVALID_VALUE;
    return PutElements(card, list->count, 0x00, {{list->data, list->length}});
}

BKMD_RESULT BKMD_PutData(BKMD_CARD_DATA& card, uint8_t tag, const uint8_t* value, size_t length, bool firstFlag,
                         uint8_t secondFlag)
{
    if ((value == nullptr && length > 0) || length > kLongestSecuredData - kElementHeaderLength)
        return SCARD_E_INVALID_VALUE;
    const uint8_t header[kElementHeaderLength] = {tag, secondFlag, static_cast<uint8_t>(length)};
    return PutElements(card, 1, firstFlag ? 0x00 : 0x01, {{header, sizeof header}, {value, length}});
}

BKMD_RESULT BKMD_WriteConfigWord(BKMD_CARD_DATA& card, const uint8_t* word, size_t length)
{
    if (length != kConfigWordLength)
        return SCARD_E_INVALID_VALUE;
    return BKMD_PutData(card, kTagConfigWord, word, length, true, 0);
}
