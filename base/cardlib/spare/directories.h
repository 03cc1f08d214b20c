/// Creates and deletes directories, and writes a file without moving it.
#pragma once

#include "base/cardlib/files/card_files.h"

[[nodiscard]] BKMD_RESULT BKMD_CreateDirectory(BKMD_CARD_DATA& card, const char* directory, uint8_t access);
/// kErrorDirNotEmpty while it holds a file.
[[nodiscard]] BKMD_RESULT BKMD_DeleteDirectory(BKMD_CARD_DATA& card, const char* directory);

/// As BKMD_WriteFile, but any file keeps its memory on the card when that is large enough.
[[nodiscard]] BKMD_RESULT BKMD_WriteFileInPlace(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                                const void* data, size_t length);
