#include "base/token_eid/containers/stored_files.h"

#include "base/token_eid/card/card_access.h"
#include "token/require.h"

namespace eid {

EFileState ReadCardFile(CCardAccess& card, const char* directory, const char* name, CCardBuffer& content)
{
    const BKMD_RESULT result = BKMD_ReadFile(card.GetContext(), directory, name, &content);
    if (result == 0)
        return EFileState::Read;
    if (result == SCARD_E_FILE_NOT_FOUND)
        return EFileState::Missing;
    if (result == SCARD_W_SECURITY_VIOLATION)
        return EFileState::Forbidden;
    return card.IsFileDamaged(result) ? EFileState::Damaged : EFileState::CardFailed;
}

CSecureBytes ReadFileContent(CCardAccess& card, const char* directory, const char* name)
{
    CCardBuffer content;
    const EFileState state = ReadCardFile(card, directory, name, content);
    Require(state != EFileState::CardFailed && state != EFileState::Forbidden, CKR_DEVICE_ERROR,
            "BKMD_ReadFile (%s/%s) function call failed.\n", directory, name);
    return CSecureBytes(content.begin(), content.end());
}

BKMD_RESULT RewriteCardFile(CCardAccess& card, const char* directory, const char* name, CByteRun content,
                            const CCardBuffer& previous)
{
    return BKMD_RewriteFile(card.GetContext(), directory, name, content.data, content.size, previous);
}

BKMD_RESULT ListCardFiles(CCardAccess& card, const char* directory, CCardBuffer& list)
{
    return BKMD_EnumFilesEx(card.GetContext(), directory, &list, false);
}

void LogFileName(uint64_t level, const char* caption, const BKMD_FILE_NAME& name)
{
    LogPrint(level, "%s file name :\n", caption);
    LogDump(level, name, kNameFieldLength);
}

} // namespace eid
