// A container's certificate file in "mscp", and the mark of the default container.

#include "md/container_map.h"
#include "pkcs11/api/log_frame.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"
#include "token_ias/containers/containers.h"

#include <cstring>

namespace {

void NameFile(const CKeyContainer& container, bool exchange, card_file_name& name)
{
    CMDWrapper::ConstructCertificateFileName(container.GetIndex(), exchange, name);
    LogPrint(LOG_DEBUG, "Certificate file name :\n");
    LogDump(LOG_DEBUG, name, sizeof name);
}

/// A deletion can fail when the file is gone already and only the card's list of files still names it.
bool IsListedButGone(CMDWrapper& wrapper, const char* name)
{
    return wrapper.ExistFile(kMscpDirectory, name) && !wrapper.ReadFile(kMscpDirectory, name, nullptr) &&
           wrapper.GetLastError() == kScardFileNotFound;
}

/// Under both names, because other programs may have used that for the other kind of key, but for the name that is to
/// be kept. False when another one stays.
bool DeleteFile(CMDWrapper& wrapper, const CKeyContainer& container, const char* kept = "")
{
    for (const bool exchange : {true, false}) {
        card_file_name name;
        NameFile(container, exchange, name);
        if (strcmp(name, kept) == 0 || !wrapper.ExistFile(kMscpDirectory, name))
            continue;
        if (!wrapper.DeleteFile(kMscpDirectory, name) && !IsListedButGone(wrapper, name))
            return false;
    }
    return true;
}

void RequireDeleted(CMDWrapper& wrapper, CKeyContainer& container)
{
    container.GetKnownCertificate().Replace({nullptr, 0},
                                            [&] { Require(DeleteFile(wrapper, container), CKR_DEVICE_ERROR); });
}

/// False when the map has no valid record with this index, or is not there at all.
bool ReadMapWithRecord(CMDWrapper& wrapper, uint8_t index, CBuffer& file)
{
    if (!wrapper.ReadFile(kMscpDirectory, kContainerMapFile, &file)) {
        Require(wrapper.GetLastError() == kScardFileNotFound, CKR_DEVICE_ERROR);
        return false;
    }
    MD_CMAP_RECORD_INFO record;
    return CMapRecordWrapper(file.GetData(), file.GetLength()).GetByIndex(index, &record) && record.isValid;
}

} // namespace

void CContainers::raiseFilesCounter()
{
    Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
}

/// Looks only at the certificate's own file. When the card has no room for the new attributes, the old certificate
/// comes back.
void CContainers::requireReplaceable(const CKeyContainer& container, const CP11Object& certificate) const
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    card_file_name name;
    CMDWrapper::ConstructCertificateFileName(container.GetIndex(), true, name);
    const auto getStoredSize = [&](const CP11Object& object) {
        const CByteRun value = GetRun(object, CKA_VALUE);
        uint64_t size = 0;
        Require(wrapper.ComputeFileSize(kMscpDirectory, name, value.data, value.size, &size), CKR_DEVICE_ERROR);
        return size;
    };
    const uint64_t oldSize = getStoredSize(*container.GetCertificate());
    const uint64_t newSize = getStoredSize(certificate);
    if (!wrapper.HasRoomToReplaceFile(newSize > oldSize ? newSize - oldSize : 0))
        throw CP11Exception(wrapper.GetLastError() == kScardWriteTooMany ? CKR_DEVICE_MEMORY : CKR_DEVICE_ERROR);
}

std::function<void()> CContainers::markAsDefault(CKeyContainer& container)
{
    const uint8_t index = container.GetIndex();
    LogPrint(LOG_INFO, "Setting default container %i.\n", index);
    CMDWrapper wrapper = m_card.MakeWrapper();
    CBuffer file;
    if (!ReadMapWithRecord(wrapper, index, file)) { // an interruption while the map grows loses its records
        restoreMapRecord(container);
        Require(ReadMapWithRecord(wrapper, index, file), CKR_DEVICE_ERROR);
    }
    const std::vector<uint8_t> before(file.GetData(), file.GetData() + file.GetLength());
    Require(CMapRecordWrapper(file.GetData(), file.GetLength()).ModifyByIndex(index, nullptr, CMAP_SET_DEFAULT) &&
                wrapper.WriteFile(kMscpDirectory, kContainerMapFile, file.GetData(), file.GetLength()),
            CKR_DEVICE_ERROR);
    return [this, before] {
        (void)m_card.MakeWrapper().WriteFile(kMscpDirectory, kContainerMapFile, before.data(), before.size());
    };
}

/// Only a file that needs a login goes before the new one is written, because that is for everybody.
void CContainers::writeCertificateFile(CKeyContainer& container)
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    card_file_name name;
    NameFile(container, IsExchangeType(container.GetType()), name);
    const CByteRun value = GetRun(*container.GetCertificate(), CKA_VALUE);
    const bool exists = wrapper.ExistFile(kMscpDirectory, name);
    const bool isKept = exists && wrapper.IsPublicFile(kMscpDirectory, name);
    container.GetKnownCertificate().Replace(value, [&] {
        if (exists && !isKept && wrapper.DeleteFile(kMscpDirectory, name))
            LogPrint(LOG_INFO, "File%s existed.\n", "");
        const auto write = isKept ? RewriteCardFile : CreateCardFile;
        const write_result result = write(wrapper, kMscpDirectory, name, value, MD_FILE_EVERYONE_READ_USER_WRITE);
        Require(result.failed == write_result::None && DeleteFile(wrapper, container, name), CKR_DEVICE_ERROR);
    });
}

std::unique_ptr<CP11Certificate> CContainers::deleteContainerCertificate(CKeyContainer& container)
{
    raiseFilesCounter();
    CMDWrapper wrapper = m_card.MakeWrapper();
    RequireDeleted(wrapper, container);
    return container.ReplaceCertificate(nullptr);
}

CSecureBytes CContainers::readCertificateFile(const CKeyContainer& container) const
{
    CMDWrapper wrapper = m_card.MakeWrapper();
    for (const bool exchange : {true, false}) {
        card_file_name name;
        NameFile(container, exchange, name);
        if (CSecureBytes value = ReadFileContent(wrapper, kMscpDirectory, name); !value.empty())
            return value;
    }
    return {};
}
