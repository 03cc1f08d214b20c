#include "base/cardlib/applet/applet_info_parsers.h"

#include "base/cardlib/transport/size_code.h"
#include "base/cardlib/transport/status_tables.h"

#include <algorithm>
#include <cstring>

namespace cardlib {
namespace {

constexpr uint64_t kKeySizeUnit = 512;
constexpr uint8_t kLargestUnitShift = 47; // with two more factors of one byte, an entry stays below 2^63

/// Leaves the list empty when there is no memory.
template <typename Entry>
BKMD_RESULT RenewList(BKMD_TRANSPORT& transport, BKMD_INFO_LIST<Entry>& list, size_t count)
{
    FreeInfoList(transport, list);
    if (count == 0)
        return 0;
    list.entries = static_cast<Entry*>(transport.allocate(&transport, count * sizeof(Entry)));
    if (list.entries == nullptr)
        return SCARD_E_NO_MEMORY;
    list.count = count;
    return 0;
}

/// Two bytes of header; when there is more, one unused byte, pairs of size and count, and perhaps an index.
BKMD_RESULT ParseKeySizes(const info_answer& answer, BKMD_CARD_INFO& info, bool endsWithIndex)
{
    constexpr size_t kHeaderLength = 2;
    constexpr size_t kFirstPair = 3;
    info.containerByte = answer.data[0];
    info.containerCount = answer.data[1];
    if (answer.length > kHeaderLength) {
        const size_t otherBytes = kFirstPair + (endsWithIndex ? 1 : 0);
        if (answer.length < otherBytes || (answer.length - otherBytes) % 2 != 0)
            return SCARD_E_UNEXPECTED;
        if (endsWithIndex)
            info.deviceCertificateIndex = answer.data[answer.length - 1];
        if (BKMD_RESULT result = RenewList(answer.transport, info.keySizes, (answer.length - otherBytes) / 2))
            return result;
        const uint8_t* pair = answer.data + kFirstPair;
        for (size_t i = 0; i < info.keySizes.count; ++i, pair += 2)
            info.keySizes.entries[i] = {pair[0] * kKeySizeUnit, pair[1]};
    }
    info.containersValid = true;
    return 0;
}

BKMD_RESULT ParseContainers(const info_answer& answer, BKMD_CARD_INFO& info)
{
    return ParseKeySizes(answer, info, false);
}

BKMD_RESULT ParseDeviceCertificateIndex(const info_answer& answer, BKMD_CARD_INFO& info)
{
    return ParseKeySizes(answer, info, true);
}

BKMD_RESULT ParseFreeInfo(const info_answer& answer, BKMD_CARD_INFO& info)
{
    info.freeSpace = BKMD_DecodeSize(answer.data);
    info.containerByte = answer.data[kSizeCodeLength];
    return 0;
}

BKMD_RESULT ParseMemoryList(const info_answer& list, BKMD_CARD_INFO& info)
{
    constexpr size_t kEntryLength = 3;
    if (list.length % kEntryLength != 0)
        return SCARD_E_UNEXPECTED;
    uint64_t total = 0;
    for (const uint8_t* entry = list.data; entry != list.data + list.length; entry += kEntryLength)
        if (entry[0] > kLargestUnitShift ||
            __builtin_add_overflow(total, (uint64_t{entry[1]} << entry[0]) * entry[2], &total))
            return SCARD_E_UNEXPECTED;

    if (BKMD_RESULT result = RenewList(list.transport, info.memory, list.length / kEntryLength))
        return result;
    const uint8_t* entry = list.data;
    for (size_t i = 0; i < info.memory.count; ++i, entry += kEntryLength)
        info.memory.entries[i] = {entry[0], entry[1], entry[2]};
    info.totalMemory = total;
    return 0;
}

BKMD_RESULT ParseFiles(const info_answer& answer, BKMD_CARD_INFO& info)
{
    constexpr size_t kHeaderLength = sizeof info.filesHeader;
    memset(info.filesHeader, 0, kHeaderLength);
    memcpy(info.filesHeader, answer.data, std::min(answer.length, kHeaderLength));
    info.totalMemory = 0;
    if (answer.length > kHeaderLength)
        if (BKMD_RESULT result =
                ParseMemoryList({answer.transport, answer.data + kHeaderLength, answer.length - kHeaderLength}, info))
            return result;
    info.filesValid = true;
    return 0;
}

BKMD_RESULT ParseVariableInfo(const info_answer& answer, BKMD_CARD_INFO& info)
{
    info.variableByte0 = answer.data[0];
    info.authenticatedRoles = answer.data[1];
    info.variableByte2 = answer.data[2];
    info.variableByte3 = answer.data[3];
    return 0;
}

BKMD_RESULT ParseExtendedData(const info_answer& answer, BKMD_CARD_INFO& info)
{
    if (answer.length % 3 != 0)
        return SCARD_E_UNEXPECTED;
    memcpy(info.extendedData, answer.data, answer.length);
    info.extendedDataLength = static_cast<uint8_t>(answer.length);
    info.extendedDataValid = true;
    return 0;
}

/// The start of the answer is an array of the record as it stands.
template <auto Field, bool BKMD_CARD_INFO::*Valid = nullptr>
BKMD_RESULT Copy(const info_answer& answer, BKMD_CARD_INFO& info)
{
    memcpy(info.*Field, answer.data, sizeof(info.*Field));
    if constexpr (Valid != nullptr)
        info.*Valid = true;
    return 0;
}

/// The caller reads the answer itself.
BKMD_RESULT Leave(const info_answer&, BKMD_CARD_INFO&) { return 0; }

struct layout
{
    uint32_t type;
    size_t shortest; // the data, without the status word
    size_t longest;
    BKMD_RESULT (*parse)(const info_answer& answer, BKMD_CARD_INFO& info);
    bool optional = false;                        // the card may say that it has no such information
    bool BKMD_CARD_INFO::*clearedFirst = nullptr; // a flag that a refusal clears too
};
constexpr size_t kNoLimit = kResponseCapacity;
constexpr bool kOptional = true;

using record = BKMD_CARD_INFO;
constexpr layout kLayouts[] = {
    {BK_MD_INFO_TYPE_CONTAINERS, 2, kNoLimit, ParseContainers},
    {BK_MD_INFO_TYPE_FREE_INFO, 4, 4, ParseFreeInfo},
    {BK_MD_INFO_TYPE_DEVICE_DATA, 2, kNoLimit, Leave},
    {BK_MD_INFO_TYPE_CLN, 16, 16, Copy<&record::cln, &record::clnValid>},
    {BK_MD_INFO_TYPE_STATIC_INFO, 10, kNoLimit, ParseStaticInfo},
    {BK_MD_INFO_TYPE_VARIABLE_INFO, 4, kNoLimit, ParseVariableInfo},
    {BK_MD_INFO_TYPE_CONFIG_WORD, 2, 2, Copy<&record::configWord>},
    {BK_MD_INFO_TYPE_VARIABLE_PIN_INFO, 2, kNoLimit, ParseVariablePinInfo},
    {BK_MD_INFO_TYPE_CARD_IDENTIFIER, 8, 8, Copy<&record::cardIdentifier, &record::cardIdentifierValid>},
    {BK_MD_INFO_TYPE_FILES, 0, kNoLimit, ParseFiles},
    {BK_MD_INFO_TYPE_EXTENDED_DATA, 0, 21, ParseExtendedData, kOptional, &record::extendedDataValid},
    {BK_MD_INFO_TYPE_APPLET_FEATURES, 6, kNoLimit, Copy<&record::appletFeatures, &record::appletFeaturesValid>,
     kOptional, &record::appletFeaturesValid},
    {BK_MD_INFO_TYPE_SESSION_PIN_INFO, 0, kNoLimit, ParseSessionPinInfo, kOptional},
    {BK_MD_INFO_TYPE_PIN_LENGTH_LIMITS, 0, kNoLimit, ParsePinLengthLimits, kOptional},
    {BK_MD_INFO_TYPE_DEVICE_CERTIFICATE_INDEX, 2, kNoLimit, ParseDeviceCertificateIndex},
};

const layout* FindLayout(uint32_t type)
{
    for (const layout& row : kLayouts)
        if (row.type == type)
            return &row;
    return nullptr;
}

} // namespace

bool IsInfoType(uint32_t type) { return FindLayout(type) != nullptr; }

BKMD_RESULT ParseInfo(BKMD_TRANSPORT& transport, BKMD_CARD_INFO& info, uint32_t type, bool* available)
{
    const layout* row = FindLayout(type);
    if (row == nullptr)
        return SCARD_E_INVALID_VALUE;
    if (row->clearedFirst != nullptr)
        info.*row->clearedFirst = false;
    if (BKMD_RESULT result =
            BKMD_CheckInfoStatus(transport, WithStatusWord(row->shortest), row->optional ? available : nullptr))
        return result;
    if (transport.GetDataLength() > row->longest)
        return SCARD_E_UNEXPECTED;
    return row->parse({transport, transport.response, transport.GetDataLength()}, info);
}

} // namespace cardlib
