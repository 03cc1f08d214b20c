#include "base/cardlib/containers/container_map.h"

#include "common/bytes/hex_text.h"

#include <algorithm>
#include <string_view>

using namespace cardlib;

namespace {

constexpr std::string_view kDeviceContainerPrefix = "Talvo+ certificate ";
constexpr size_t kUsualClnStart = 8;

BKMD_RESULT CheckIndex(size_t length, size_t index)
{
    if (!IsMapLength(length))
        return SCARD_E_UNEXPECTED;
    return index < length / kMapRecordSize ? 0 : SCARD_E_INVALID_VALUE;
}

} // namespace

BKMD_EXPANDED_RECORD cardlib::ExpandRecord(const container_map_record& record)
{
    BKMD_EXPANDED_RECORD expanded;
    expanded.record = record;
    expanded.valid = (record.flags & kContainerValid) != 0;
    expanded.isDefault = (record.flags & kContainerDefault) != 0;
    return expanded;
}

BKMD_RESULT BKMD_CmapFile_ReadRecord(const uint8_t* image, size_t length, size_t index, BKMD_EXPANDED_RECORD* expanded)
{
    if (image == nullptr || expanded == nullptr)
        return SCARD_E_INVALID_VALUE;
    if (BKMD_RESULT result = CheckIndex(length, index))
        return result;
    *expanded = ExpandRecord(LoadMapRecord(image, index));
    return 0;
}

BKMD_RESULT BKMD_CmapFile_ChangeContainerDataByIndex(uint8_t* image, size_t length, size_t index,
                                                     const container_map_record* source, unsigned long changes)
{
    if (image == nullptr || length == 0)
        return 0;
    if (BKMD_RESULT result = CheckIndex(length, index))
        return result;
    container_map_record record = LoadMapRecord(image, index);
    if (!ChangeMapRecord(record, source, changes))
        return SCARD_E_INVALID_PARAMETER;
    StoreMapRecord(image, index, record);
    return 0;
}

BKMD_RESULT BKMD_BuildDeviceContainerName(const BKMD_CARD_DATA& card, container_map_record& record)
{
    const uint8_t* cln = card.info.cln;
    const size_t start = cln[0] == kClnWithPrefix ? cln[1] : kUsualClnStart;
    std::fill_n(record.name, kContainerNameUnits, 0);
    if (start > kClnLength || kDeviceContainerPrefix.size() + 2 * (kClnLength - start) >= kContainerNameUnits)
        return 0;

    char digits[2 * kClnLength + 1];
    const size_t count = BytesToHex(cln + start, kClnLength - start, digits);
    std::copy_n(digits, count, std::copy(kDeviceContainerPrefix.begin(), kDeviceContainerPrefix.end(), record.name));
    return 0;
}
