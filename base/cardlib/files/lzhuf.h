/// LZHUF, the compression of the card's files: LZSS over a ring of 4096 bytes, with an adaptive Huffman code.
#pragma once

#include "base/cardlib/files/lzhuf_trees.h"

#include <cstddef>

// Both are called for one byte at a time and return the count of bytes, or a negative error that ends the work.

/// 0 at the end of the input.
using BKMD_LZHUF_READ = int64_t (*)(uint8_t* buffer, size_t count, void* context);
/// At the end it is called with (null, 0), to flush. A byte that it does not take is BK_MD_LZHUF_FAILED.
using BKMD_LZHUF_WRITE = int64_t (*)(const uint8_t* buffer, size_t count, void* context);

constexpr int64_t BK_MD_LZHUF_FAILED = -1;
constexpr int64_t BK_MD_LZHUF_BAD_ARGUMENT = -2;

/// The memory of one call, about 33 KB. It needs no preparation, and holds some of the data afterwards.
struct BKMD_LZHUF_STATE
{
    lzhuf::CRing ring;
    lzhuf::CMatchTree matches;
    lzhuf::CSymbolTree symbols;
};

/// Returns the number of bytes read, or a negative error. The stream does not tell that number.
[[nodiscard]] int64_t BKMD_LZHUF_Encode(BKMD_LZHUF_STATE& state, BKMD_LZHUF_READ read, void* readContext,
                                        BKMD_LZHUF_WRITE write, void* writeContext);

/// Returns 0, or a negative error: BK_MD_LZHUF_FAILED when the stream ends too early. It stops behind the symbol that
/// reaches the length, which may write up to 59 bytes more.
[[nodiscard]] int64_t BKMD_LZHUF_Decode(BKMD_LZHUF_STATE& state, uint64_t length, BKMD_LZHUF_READ read,
                                        void* readContext, BKMD_LZHUF_WRITE write, void* writeContext);
