/// Which program shows a token's PIN dialogs, and the check that it is the genuine one.
#pragma once

#include "crypto/file_signature.h"

#include <string>

/// The value of P11PinProvider that asks for no program.
constexpr char kNoPinProgram[] = "default";

/// Everything before the file name, with the separator.
std::string GetFolderOf(const std::string& path);

/// The end of the file name from its last dot on; no text when a blank or a backslash follows the dot.
std::string GetExtensionOf(const std::string& path);

/// The file name without its extension, which goes wherever it stands in the name. A program's signature is named after
/// the stem, and covers it.
std::string GetProgramStem(const std::string& path);

/// The program that the setting P11PinProvider chooses: a path, kNoPinProgram, or no text when the setting is null.
/// "remote" is the program in the given folder that is named after the module.
std::string SelectPinProgram(const char* setting, const std::string& modulePath, const std::string& moduleFolder);

/// Whether the program may be started: it is executable, and a signature made with the deployment's key vouches for it,
/// either the one in the folder of signatures or the one at the given path. No program may be that would get raised
/// rights. The log tells why not. kNoPinProgram passes.
[[nodiscard]] bool CheckPinProgram(const std::string& path, const std::string& localSignature,
                                   const char* signatureFolder = kSignatureFolder);
