#include "base/cardlib/files/cache_file.h"

#include "base/cardlib/files/card_files.h"
#include "common/random_source.h"

#include <cstdio>

namespace {

BKMD_RESULT Load(BKMD_CARD_DATA& card, CCardBuffer& file)
{
    const BKMD_RESULT result = BKMD_ReadFile(card, BK_MD_DIR_ROOT, BK_MD_FILE_CACHE, &file);
    return BKMD_IsFileDamaged(card, result) ? file.Resize(card, sizeof(card_cache_record)) : result;
}

/// The counters of a damaged file are lost. Raised from 0, they would come back to values with which other programs
/// remember what the card held.
BKMD_RESULT LoadToRaise(BKMD_CARD_DATA& card, CCardBuffer& file)
{
    const BKMD_RESULT result = BKMD_ReadFile(card, BK_MD_DIR_ROOT, BK_MD_FILE_CACHE, &file);
    if (!BKMD_IsFileDamaged(card, result))
        return result;
    card_cache_record record;
    const bool isRandom = FillRandom(&record.containersFreshness, sizeof record.containersFreshness) &&
                          FillRandom(&record.filesFreshness, sizeof record.filesFreshness);
    return isRandom ? file.Append(card, &record, sizeof record) : result;
}

bool IsTooShort(const CCardBuffer& file) { return file.GetLength() < sizeof(card_cache_record); }

BKMD_RESULT RaiseAndStore(BKMD_CARD_DATA& card, CCardBuffer& file, unsigned long counters)
{
    if (IsTooShort(file))
        return SCARD_E_UNEXPECTED;
    RaiseCacheCounters(file.GetData(), counters);
    return BKMD_WriteFile(card, BK_MD_DIR_ROOT, BK_MD_FILE_CACHE, file.GetData(), file.GetLength());
}

} // namespace

BKMD_RESULT BKMD_ReadCacheFile(BKMD_CARD_DATA& card, card_cache_record* record)
{
    if (record == nullptr)
        return SCARD_E_INVALID_PARAMETER;
    CCardBuffer file;
    if (BKMD_RESULT result = Load(card, file))
        return result;
    if (IsTooShort(file))
        return SCARD_E_UNEXPECTED;
    memcpy(record, file.GetData(), sizeof *record);
    return 0;
}

BKMD_RESULT BKMD_OperationChangeCache(BKMD_CARD_DATA& card, unsigned long counters)
{
    if (counters == 0)
        return 0;
    CCardBuffer file;
    if (BKMD_RESULT result = LoadToRaise(card, file))
        return result;
    return RaiseAndStore(card, file, counters);
}

BKMD_RESULT BKMD_IncrementAllCacheCounters(BKMD_CARD_DATA& card)
{
    CCardBuffer file;
    if (BKMD_RESULT result = LoadToRaise(card, file))
        return result;
    if (IsTooShort(file))
        printf("cacheDataLength too small %p %i 0x%lx \n", static_cast<void*>(file.GetData()),
               static_cast<int>(file.GetLength()), file.GetLength());
    return RaiseAndStore(card, file, kAllCacheCounters);
}
