/*
 * Chooses the program that shows the PIN dialogs and decides whether it may be started.
 * SelectPinProgram turns the setting into a path or the word for no program. CheckPinProgram then
 * tests a path for raised rights, existence, execute permission and, last, its signature. A
 * refusal is logged and returned as false. The signature is judged against the stem as well as the
 * bytes, so a program renamed to another stem needs another signature.
 */
#include "token/pins/pin_program.h"

#include "common/bytes/blob.h"
#include "common/bytes/path_text.h"
#include "common/linux/process_info.h"
#include "common/log/log.h"
#include "deployment_keys.h"

namespace {

// Case matters: another spelling, such as "DEFAULT", is taken for a path.
bool IsNoProgram(const std::string& setting) { return setting == kNoPinProgram || setting == "Default"; }

std::string RemoveAll(std::string text, const std::string& piece)
{
    // The search goes on where the piece stood, so text that closes up is not looked at again:
    // "lilibb" without "lib" is "lib".
    for (size_t at = 0; (at = text.find(piece, at)) != std::string::npos;)
        text.erase(at, piece.size());
    return text;
}

std::string GetProgramName(const std::string& modulePath)
{
    std::string name = GetFileName(modulePath.c_str());
    // "lib" goes first: "libcard.dylib" becomes "card.dy", and ".dy" then leaves "card".
    for (const char* piece : {"lib", ".dll", ".so", ".dy"})
        name = RemoveAll(name, piece);
    return name;
}

bool Refuse(const char* reason)
{
    LogPrint(LOG_ERROR, "%s\n", reason);
    return false;
}

bool IsStartable(const char* path)
{
    bool isExecutable = false;
    if (!FileExists(path))
        return Refuse("Provider module does not exist!");
    // Here the access check itself has failed, which is not the same as a file without execute
    // permission.
    if (!CheckFileAccess(path, false, false, true, &isExecutable))
        return Refuse("Can not detect provider module execute permisions!");
    return isExecutable || Refuse("Provider module does not have execute permissions!");
}

bool IsSignedBy(const std::string& signaturePath, const std::string& path, const std::string& stem)
{
    LogPrint(LOG_INFO, "Module signature: %s\n", signaturePath.c_str());
    CBlob signature, program;
    if (!signature.LoadFromFile(signaturePath.c_str()))
        return Refuse("Signature data read operation failed!");
    if (!program.LoadFromFile(path.c_str()))
        return Refuse("Module data read operafion failed!");

    const EFileSignature verdict =
        JudgeFileSignature(deployment::kModuleKey, sizeof deployment::kModuleKey, stem.c_str(), program, signature);
    if (verdict == EFileSignature::UnreadableKey)
        return Refuse("Bad RSA public key format!");
    if (verdict == EFileSignature::BrokenKey)
        return Refuse("RSA public key is broken!");
    return verdict == EFileSignature::Good || Refuse("Bad module signature!");
}

} // namespace

std::string GetFolderOf(const std::string& path) { return std::string(path.c_str(), GetFileName(path.c_str())); }

std::string GetExtensionOf(const std::string& path)
{
    const std::string name = GetFileName(path.c_str());
    // "pin.exe" gives ".exe", but "pin.my tool" gives nothing, since the blank comes after the
    // dot.
    const size_t last = name.find_last_of(". \\");
    return last != std::string::npos && name[last] == '.' ? name.substr(last) : "";
}

std::string GetProgramStem(const std::string& path)
{
    const std::string name = GetFileName(path.c_str());
    const std::string extension = GetExtensionOf(path);
    return extension.empty() ? name : RemoveAll(name, extension);
}

std::string SelectPinProgram(const char* setting, const std::string& modulePath, const std::string& moduleFolder)
{
    std::string program = setting != nullptr ? setting : "";
    LogPrint(LOG_INFO, "Provider config : '%s'\n", program.c_str());
    // Both spellings become the one constant, so callers need to compare with that alone.
    if (IsNoProgram(program))
        program = kNoPinProgram;
    else if (program == "remote" || program == "Remote")
        program = moduleFolder + GetProgramName(modulePath);
    LogPrint(LOG_INFO, "Provider module : %s\n", program.c_str());
    return program;
}

bool CheckPinProgram(const std::string& path, const std::string& localSignature, const char* signatureFolder)
{
    LogPrint(LOG_INFO, "Provider module : %s\n", path.c_str());
    if (IsNoProgram(path))
        return true;
    // The libraries behind the dialog's window load code that the environment names.
    if (PassesRaisedRightsOn())
        return Refuse("Provider module would get the rights of a set-user-id program!");
    if (!IsStartable(path.c_str()))
        return false;
    const std::string stem = GetProgramStem(path);
    LogPrint(LOG_INFO, "Module name     : %s\n", stem.c_str());
    // When the first signature fails, its error stays in the log even if the second one lets the
    // program pass.
    return IsSignedBy(signatureFolder + stem + ".sig", path, stem) || IsSignedBy(localSignature, path, stem);
}
