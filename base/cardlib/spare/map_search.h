/// Finds records of the container map by their names, which are compared in UTF-8.
#pragma once

#include "base/cardlib/containers/container_map.h"

// No image, and a name that no record has, are SCARD_E_INVALID_VALUE. So is a record on the way whose name is too long
// to convert; the search goes on behind it, and its work is done all the same.

/// The index is BK_MD_INDEX_NONE when there is no such record.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_GetContainerIndex(const uint8_t* image, size_t length, const char* name,
                                                          uint8_t* index);

[[nodiscard]] BKMD_RESULT BKMD_CmapFile_FindRecord(const uint8_t* image, size_t length, const char* name,
                                                   BKMD_EXPANDED_RECORD* expanded);

/// As BKMD_CmapFile_ChangeContainerDataByIndex. A record that becomes the default takes that from all others.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_ChangeContainerDataByName(uint8_t* image, size_t length, const char* name,
                                                                  const container_map_record* source,
                                                                  unsigned long changes);

/// Writes kConvertedNameSize bytes: the name of the first record that is valid and the default. They are zeros, and
/// that is a success, when there is none or no image.
[[nodiscard]] BKMD_RESULT BKMD_CmapFile_GetDefaultContainerName(const uint8_t* image, size_t length, char* name,
                                                                size_t* size);

namespace cardlib {

/// With the converted name; false, and that name empty, when it is too long.
[[nodiscard]] bool LoadNamedRecord(const uint8_t* image, size_t index, BKMD_EXPANDED_RECORD& expanded);

} // namespace cardlib
