/// Writes an RSA private key into the card.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// The blob is an "RSA2" private-key blob; SCARD_E_INVALID_VALUE for anything else, and SCARD_E_UNEXPECTED for a key
/// above 2048 bits. The commands name no container: they fill the key that BKMD_CreateContainer has just made for
/// import. Open secure messaging with BK_MD_SM_LEVEL_KEY_IMPORT first, or the key travels in the clear. The library
/// keeps no copy of it.
/// With `commandCount` nothing is sent: it receives the number of commands that the import would take.
[[nodiscard]] BKMD_RESULT BKMD_ContainerImportKey(BKMD_CARD_DATA& card, const uint8_t* blob, size_t length,
                                                  uint8_t containerIndex, uint8_t keyNumber, uint32_t* commandCount);

namespace cardlib {

/// The start of a blob with a public or a private key. All numbers, also those behind it, are little-endian.
struct key_blob_header
{
    uint8_t type;
    uint8_t version;
    uint16_t reserved;
    uint32_t algorithm;
    char magic[4];
    uint32_t bits;
    uint32_t publicExponent;
};
static_assert(sizeof(key_blob_header) == 20 && __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__);

} // namespace cardlib
