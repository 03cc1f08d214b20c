/// The counters of "cardcf", by which programs notice that another one has changed the card.
#include "common/log/log.h"
#include "md/card_wrapper.h"

// Returns nothing, so a failure inside Run does not reach the caller as a result.
void CMDWrapper::RecallPublicData()
{
    LogEnter("CMDWrapper::RecallPublicData()\n");
    Run(__func__, [&] {
        if (!BypassesCacheFile())
            m_card->recall_public_data();
    });
}

// Compares the three counters on the card with those in the record. All differences are reported
// in changed, but only the counters selected by the argument are brought up to date in the record.
bool CMDWrapper::ReadCacheFile(unsigned long counters, card_cache_record* record, unsigned long* changed)
{
    LogEnter("CMDWrapper::ReadCacheFile(0x%.8lx,%p,%p)\n", counters, static_cast<void*>(record),
             static_cast<void*>(changed));
    // Cleared before the card is read, so a failed read reports no changes.
    if (changed != nullptr)
        *changed = 0;
    const auto compare = [&](auto& known, auto current, unsigned long counter, const char* name) {
        if (known == current)
            return;
        LogPrint(LOG_INFO, "Changed attribute '%s'\n", name);
        if (changed != nullptr)
            *changed |= counter;
        // If the record has 4, the card 5 and this counter is not selected, the change is reported
        // but the record keeps 4, so the next call reports it again.
        if (counters & counter)
            known = current;
    };
    return Run(__func__, [&] {
        card_cache_record onCard;
        // Read into a local copy, so a failed read leaves the caller's record as it was.
        require_ias(ReadFile(kRootDirectory, kCacheFile, &onCard, sizeof onCard), *this);
        if (record == nullptr)
            return;
        compare(record->pinFreshness, onCard.pinFreshness, MD_OPERATION_CHANGE_CACHE_PIN,
                "MD_OPERATION_CHANGE_CACHE_PIN");
        compare(record->containersFreshness, onCard.containersFreshness, BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS,
                "BK_MD_OPERATION_CHANGE_CACHE_CONTAINERS");
        compare(record->filesFreshness, onCard.filesFreshness, BK_MD_OPERATION_CHANGE_CACHE_FILES,
                "BK_MD_OPERATION_CHANGE_CACHE_FILES");
    });
}

bool CMDWrapper::UpdateCacheFile(unsigned long counters)
{
    LogEnter("CMDWrapper::UpdateCacheFile(0x%.8lx)\n", counters);
    return Run(__func__, [&] {
        card_cache_record record;
        // The whole record is written back below, so it must be read first to keep the counters
        // that are not raised.
        require_ias(ReadFile(kRootDirectory, kCacheFile, &record, sizeof record), *this);
        RaiseCacheCounters(&record, counters);
        require_ias(WriteFile(kRootDirectory, kCacheFile, &record, sizeof record), *this);
    });
}
