/// What the card stores of a file: its data, for some files compressed, and then one checksum byte.
#pragma once

#include "base/cardlib/transport/card_buffer.h"

namespace cardlib {

/// CRC-8 with the polynomial 1D, starting at C7. It covers the data before compression.
uint8_t GetChecksum(const uint8_t* data, size_t length);

/// Makes the stored bytes of the data.
[[nodiscard]] BKMD_RESULT PackFile(const BKMD_CARD_DATA& card, bool compressed, const uint8_t* data, size_t length,
                                   CCardBuffer& stored);

/// Replaces the stored bytes by the data; SCARD_E_UNEXPECTED when they are damaged. The length is the one that the card
/// keeps beside them. A file that should be compressed and is not passes too.
[[nodiscard]] BKMD_RESULT UnpackFile(const BKMD_CARD_DATA& card, bool compressed, uint64_t uncompressedLength,
                                     CCardBuffer& bytes);

} // namespace cardlib
