/// A signature key that the card generates goes into a non-repudiation slot, and a key is what its slot makes of it.
#include "md/variant/key_slots.h"

#include "ias/card/key_info_list.h"

uint8_t GetWantedUsage(uint8_t requested, bool amongLargest)
{
    uint8_t wanted = requested;
    if ((requested & kKeyMaySign) && (requested & kKeyMayBeGenerated))
        wanted |= kKeyNonRepudiation;
    if (amongLargest && (requested & (kKeyMayBeGenerated | kKeyMayBeImported)) == 0)
        wanted |= kKeyMayBeImported; // only such slots change their size
    return wanted;
}

bool IsMappedAsExchangeKey(uint8_t slotUsage, bool) { return (slotUsage & kKeyMayDecipher) != 0; }
