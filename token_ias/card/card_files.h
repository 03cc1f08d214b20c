/// Whole files of the card, for the parts that keep objects in them. A file may be listed and yet be missing, or be
/// there with zeros in the place of its content: an interruption leaves it so when the card has no room for a second
/// copy, and older versions of the module always wrote in place.
#pragma once

#include "md/card_wrapper.h"

#include <optional>
#include <string>
#include <vector>

/// Nothing when the card fails. A card without the directory "bk_p11" has no files in it.
[[nodiscard]] std::optional<std::vector<std::string>> ListCardFiles(CMDWrapper& wrapper, const char* directory);

enum class EFileState
{
    Read,
    Missing,
    Damaged, // it does not decompress; the content is given as it is stored
    CardFailed,
};

[[nodiscard]] EFileState ReadCardFile(CMDWrapper& wrapper, const char* directory, const char* name, CBuffer& content);

/// Nothing for a missing or damaged file; throws CKR_DEVICE_ERROR when the card fails.
[[nodiscard]] CSecureBytes ReadFileContent(CMDWrapper& wrapper, const char* directory, const char* name);

/// Whether these stored bytes end as a new file begins: with zeros throughout the last piece that a write sends.
[[nodiscard]] bool IsLastPieceUnwritten(const CBuffer& stored);

/// How a write has ended: the step that failed, with the wrapper's error.
struct write_result
{
    enum step
    {
        None,
        MakeDirectory,
        MakeFile,
        WriteContent,
    };

    step failed = None;
    unsigned long error = 0;
};

/// Makes a new file with this content, and the directory "bk_p11" if the file needs it. `access` is one of MD_FILE_*.
[[nodiscard]] write_result CreateCardFile(CMDWrapper& wrapper, const char* directory, const char* name,
                                          CByteRun content, unsigned long access);
/// Replaces the content of a listed file. One that an interrupted write has lost is made again, with `access`.
[[nodiscard]] write_result RewriteCardFile(CMDWrapper& wrapper, const char* directory, const char* name,
                                           CByteRun content, unsigned long access);
