#include "base/cardlib/files/card_files.h"

#include "base/cardlib/containers/device_certificate.h"
#include "base/cardlib/files/file_commands.h"
#include "base/cardlib/files/file_copies.h"
#include "base/cardlib/transport/status_tables.h"

using namespace cardlib;

namespace {

BKMD_RESULT ListFiles(BKMD_CARD_DATA& card, const CNameField& directory, bool listFlag, CCardBuffer& list)
{
    if (BKMD_RESULT result = ListDirectory(card, directory, listFlag, list))
        return result;
    if (list.IsEmpty())
        return SCARD_E_FILE_NOT_FOUND;

    uint8_t index = BK_MD_INDEX_NONE;
    if (directory == BK_MD_DIR_MSCP && BKMD_HasDeviceCertificate(card, &index) && index != BK_MD_INDEX_NONE) {
        BKMD_FILE_NAME name;
        FillDeviceCertificateName(card, name);
        if (BKMD_RESULT result = list.Append(card, name, strlen(name) + 1))
            return result;
    }
    return list.Resize(card, list.GetLength() + 1);
}

} // namespace

BKMD_RESULT BKMD_ReadFile(BKMD_CARD_DATA& card, const char* directory, const char* file, CCardBuffer* data)
{
    if (data == nullptr)
        return SCARD_E_INVALID_VALUE;
    data->Clear();
    const BKMD_RESULT result = BKMD_IsDeviceCertificateFile(card, directory, file)
                                   ? BKMD_ReadDeviceCertificate(card, *data)
                                   : ReadFileOrCopy(card, {directory, file}, *data);
    if (result != 0)
        data->Clear();
    return result;
}

bool BKMD_IsFileDamaged(const BKMD_CARD_DATA& card, BKMD_RESULT result)
{
    // The last answer can be that the file has no copy either.
    return result == SCARD_E_UNEXPECTED && card.transport.responseLength >= kStatusWordLength &&
           BKMD_CheckFileStatus(card, kAnyLength) != SCARD_E_UNEXPECTED;
}

BKMD_RESULT cardlib::WriteUnlessProtected(BKMD_CARD_DATA& card, const char* directory, const char* file,
                                          const void* data, size_t length, bool inPlace)
{
    const file_path path{directory, file};
    const auto* bytes = static_cast<const uint8_t*>(data);
    if (bytes == nullptr && length > 0)
        return SCARD_E_INVALID_VALUE;
    if (BKMD_IsDeviceCertificateFile(card, directory, file))
        return SCARD_E_NO_ACCESS;
    if (path.IsContainerMap())
        if (BKMD_RESULT result = BKMD_CheckDeviceContainerRecord(card, bytes, length))
            return result;
    return WriteWholeFile(card, path, bytes, length, inPlace);
}

BKMD_RESULT BKMD_WriteFile(BKMD_CARD_DATA& card, const char* directory, const char* file, const void* data,
                           size_t length)
{
    const bool isCacheFile = file_path{directory, file}.Is(BK_MD_DIR_ROOT, BK_MD_FILE_CACHE);
    return WriteUnlessProtected(card, directory, file, data, length, isCacheFile);
}

BKMD_RESULT BKMD_CreateFile(BKMD_CARD_DATA& card, const char* directory, const char* file, const void* data,
                            size_t length, uint8_t access)
{
    if (BKMD_RESULT result = CreateEmptyFile(card, {directory, file}, access, length))
        return result;
    if (data == nullptr || length == 0)
        return 0;
    // A program that knows of no copies may have deleted the last file of this name without its copy.
    BKMD_RESULT result = DeleteCopy(card, {directory, file});
    if (result == 0)
        result = WriteUnlessProtected(card, directory, file, data, length, false);
    // A half-made file would make every later reader of the card fail.
    if (result != 0)
        (void)DeleteOneFile(card, {directory, file});
    return result;
}

BKMD_RESULT BKMD_DeleteFile(BKMD_CARD_DATA& card, const char* directory, const char* file)
{
    if (BKMD_RESULT refusal = CheckDeletion(card, directory, file))
        return refusal;
    const bool isVendorFile = CNameField(directory) == BK_MD_DIR_VENDOR;
    // The copy first, or it could stand in for the next file of this name.
    if (isVendorFile)
        if (BKMD_RESULT result = DeleteCopy(card, {directory, file}))
            return result;
    const BKMD_RESULT result = DeleteOneFile(card, {directory, file});
    if (isVendorFile)
        return result;
    const BKMD_RESULT ofVendorFile = IgnoreAbsence(DeleteOneFile(card, {BK_MD_DIR_VENDOR, file}));
    return result != 0 ? result : ofVendorFile;
}

BKMD_RESULT BKMD_ReadFileInfo(BKMD_CARD_DATA& card, const char* directory, const char* file, BKMD_FILE_INFO& info)
{
    return GetFileInfo(card, {directory, file}, info);
}

BKMD_RESULT BKMD_EnumFiles(BKMD_CARD_DATA& card, const char* directory, CCardBuffer* list, bool listFlag)
{
    if (list == nullptr)
        return SCARD_E_INVALID_VALUE;
    list->Clear();
    const BKMD_RESULT result = ListFiles(card, directory, listFlag, *list);
    if (result != 0)
        list->Clear();
    return result;
}

BKMD_RESULT BKMD_EnumFilesEx(BKMD_CARD_DATA& card, const char* directory, CCardBuffer* list, bool listFlag)
{
    const BKMD_RESULT result = BKMD_EnumFiles(card, directory, list, listFlag);
    return result == SCARD_E_FILE_NOT_FOUND ? 0 : result;
}
