/// Which key slots a new key may take, and what it counts as there. An edition that chooses otherwise links its own
/// key_slots.cpp.
#pragma once

#include <cstdint>

/// The usage bits that a slot must have for a key of the usage asked for. Slots of the key's own size are searched
/// first, and then with `amongLargest` the largest ones of its family.
uint8_t GetWantedUsage(uint8_t requested, bool amongLargest);

/// Whether the key map lists a new key in a slot of this usage as an exchange key, or else as a signature key.
bool IsMappedAsExchangeKey(uint8_t slotUsage, bool isSignatureContainer);
