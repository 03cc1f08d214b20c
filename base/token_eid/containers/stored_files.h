/// Whole files of the card, for the parts that keep objects in them. A file whose creation was interrupted is there,
/// but empty or damaged.
#pragma once

#include "base/cardlib/files/card_files.h"
#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

namespace eid {

class CCardAccess;

enum class EFileState
{
    Read,
    Missing,
    Damaged,   // the card has delivered it, but its checksum is wrong or it does not decompress
    Forbidden, // the card wants a login
    CardFailed,
};

/// The content is empty unless the file was read.
[[nodiscard]] EFileState ReadCardFile(CCardAccess& card, const char* directory, const char* name, CCardBuffer& content);

/// Nothing for a missing or damaged file; throws CKR_DEVICE_ERROR when the card fails or wants a login.
[[nodiscard]] CSecureBytes ReadFileContent(CCardAccess& card, const char* directory, const char* name);

/// BKMD_RewriteFile.
[[nodiscard]] BKMD_RESULT RewriteCardFile(CCardAccess& card, const char* directory, const char* name, CByteRun content,
                                          const CCardBuffer& previous);

/// The names in a directory, for CFileNames.
[[nodiscard]] BKMD_RESULT ListCardFiles(CCardAccess& card, const char* directory, CCardBuffer& list);

inline CByteRun ToRun(const CCardBuffer& buffer) { return {buffer.GetData(), buffer.GetLength()}; }

/// A line with this caption, then a dump of the name as it travels.
void LogFileName(uint64_t level, const char* caption, const BKMD_FILE_NAME& name);

} // namespace eid
