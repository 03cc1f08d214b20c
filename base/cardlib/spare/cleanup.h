/// Erases all files or all keys of a card, and clears the records of containers that have lost their keys.
#pragma once

#include "base/cardlib/transport/card_context.h"

// On a new applet these two are secured commands.
[[nodiscard]] BKMD_RESULT BKMD_EraseFiles(BKMD_CARD_DATA& card);
[[nodiscard]] BKMD_RESULT BKMD_RemoveContainers(BKMD_CARD_DATA& card);

/// Clears the valid records whose container has no key, and those with a key whose import never ended; the latter
/// containers are deleted. Returns their number. It is 0 after a failure, and a key that can't be read changes nothing.
size_t BKMD_CmapFile_RemoveStaleContainers(BKMD_CARD_DATA& card);
