/// The card drops a file's old content before it takes the new one. So the old content stands in a second file of the
/// vendor directory meanwhile, and whoever finds the first one damaged reads that copy.
#pragma once

#include "base/cardlib/files/file_commands.h"

namespace cardlib {

/// ReadWholeFile, of the copy when the file itself was not written to its end.
[[nodiscard]] BKMD_RESULT ReadFileOrCopy(BKMD_CARD_DATA& card, const file_path& path, CCardBuffer& data);

/// The absence of a copy is a success.
[[nodiscard]] BKMD_RESULT DeleteCopy(BKMD_CARD_DATA& card, const file_path& path);

} // namespace cardlib
