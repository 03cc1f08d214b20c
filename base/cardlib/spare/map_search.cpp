#include "base/cardlib/spare/map_search.h"

#include "common/bytes/path_text.h"

#include <algorithm>
#include <cstring>
#include <optional>

using namespace cardlib;

namespace {

constexpr unsigned kCodePage = 1250; // the conversion gives UTF-8 whatever it is told

struct search
{
    BKMD_RESULT result = 0;
    std::optional<size_t> index;
    BKMD_EXPANDED_RECORD found;
};

search FindByName(const uint8_t* image, size_t length, const char* name)
{
    search outcome;
    if (image == nullptr || length == 0 || name == nullptr)
        outcome.result = SCARD_E_INVALID_VALUE;
    else if (!IsMapLength(length))
        outcome.result = SCARD_E_UNEXPECTED;
    if (outcome.result != 0)
        return outcome;

    for (size_t i = 0; !outcome.index && i < length / kMapRecordSize; ++i) {
        if (!LoadNamedRecord(image, i, outcome.found))
            outcome.result = SCARD_E_INVALID_VALUE;
        else if (strcmp(outcome.found.name, name) == 0)
            outcome.index = i;
    }
    if (!outcome.index)
        outcome.result = SCARD_E_INVALID_VALUE;
    return outcome;
}

} // namespace

bool cardlib::LoadNamedRecord(const uint8_t* image, size_t index, BKMD_EXPANDED_RECORD& expanded)
{
    expanded = ExpandRecord(LoadMapRecord(image, index));
    uint16_t terminated[kContainerNameUnits + 1] = {};
    std::copy_n(expanded.record.name, kContainerNameUnits, terminated);
    return WideToUtf8(kCodePage, 0, terminated, -1, expanded.name, kConvertedNameSize) != 0;
}

BKMD_RESULT BKMD_CmapFile_GetContainerIndex(const uint8_t* image, size_t length, const char* name, uint8_t* index)
{
    if (index == nullptr)
        return SCARD_E_INVALID_VALUE;
    const search outcome = FindByName(image, length, name);
    *index = static_cast<uint8_t>(outcome.index.value_or(BK_MD_INDEX_NONE));
    return outcome.result;
}

BKMD_RESULT BKMD_CmapFile_FindRecord(const uint8_t* image, size_t length, const char* name,
                                     BKMD_EXPANDED_RECORD* expanded)
{
    if (expanded == nullptr)
        return SCARD_E_INVALID_VALUE;
    const search outcome = FindByName(image, length, name);
    if (outcome.index)
        *expanded = outcome.found;
    return outcome.result;
}

BKMD_RESULT BKMD_CmapFile_ChangeContainerDataByName(uint8_t* image, size_t length, const char* name,
                                                    const container_map_record* source, unsigned long changes)
{
    const search outcome = FindByName(image, length, name);
    if (!outcome.index)
        return outcome.result;
    BKMD_RESULT result = BKMD_CmapFile_ChangeContainerDataByIndex(image, length, *outcome.index, source, changes);
    if ((changes & BK_MD_CMAP_SET_DEFAULT) != 0)
        for (size_t i = 0; result == 0 && i < length / kMapRecordSize; ++i)
            if (i != *outcome.index)
                result = BKMD_CmapFile_ChangeContainerDataByIndex(image, length, i, nullptr, BK_MD_CMAP_CLEAR_DEFAULT);
    return outcome.result != 0 ? outcome.result : result;
}

BKMD_RESULT BKMD_CmapFile_GetDefaultContainerName(const uint8_t* image, size_t length, char* name, size_t* size)
{
    if (name == nullptr || size == nullptr || *size < kConvertedNameSize)
        return SCARD_E_INVALID_VALUE;
    *size = kConvertedNameSize;
    memset(name, 0, kConvertedNameSize);
    if (image == nullptr)
        return 0;
    if (!IsMapLength(length))
        return SCARD_E_UNEXPECTED;
    for (size_t i = 0; i < length / kMapRecordSize; ++i) {
        BKMD_EXPANDED_RECORD expanded;
        const bool converted = LoadNamedRecord(image, i, expanded);
        if (expanded.valid && expanded.isDefault) {
            memcpy(name, expanded.name, kConvertedNameSize);
            return converted ? 0 : SCARD_E_INVALID_VALUE;
        }
    }
    return 0;
}
