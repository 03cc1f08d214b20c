/// A signature key may take any slot that signs, and stays a signature key there.
#include "md/variant/key_slots.h"

#include "ias/card/key_info_list.h"

uint8_t GetWantedUsage(uint8_t requested, bool amongLargest)
{
    if (!amongLargest || (requested & kKeyMayBeImported))
        return requested;
    return (requested & ~kKeyMayBeGenerated) | kKeyMayBeImported; // only such slots change their size
}

bool IsMappedAsExchangeKey(uint8_t slotUsage, bool isSignatureContainer)
{
    return !isSignatureContainer && (slotUsage & kKeyMayDecipher) != 0;
}
