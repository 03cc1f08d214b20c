#include "base/cardlib/spare/directories.h"

#include "base/cardlib/files/file_commands.h"

using namespace cardlib;

BKMD_RESULT BKMD_CreateDirectory(BKMD_CARD_DATA& card, const char* directory, uint8_t access)
{
    if (directory == nullptr)
        return SCARD_E_INVALID_VALUE;
    return RunFileCommand(card, {kInsCreate, kOfDirectory, kCreateNew}, {AsRun(directory), {&access, 1}});
}

BKMD_RESULT BKMD_DeleteDirectory(BKMD_CARD_DATA& card, const char* directory)
{
    if (directory == nullptr)
        return SCARD_E_INVALID_VALUE;
    return RunFileCommand(card, {kInsDelete, kOfDirectory, kDeleteExisting}, {AsRun(directory)});
}

BKMD_RESULT BKMD_WriteFileInPlace(BKMD_CARD_DATA& card, const char* directory, const char* file, const void* data,
                                  size_t length)
{
    return WriteUnlessProtected(card, directory, file, data, length, true);
}
