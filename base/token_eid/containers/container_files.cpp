// A container's two files: its certificate in "mscp", and in "bk_p11" the attributes that the card has no place for.

#include "base/cardlib/files/file_copies.h"
#include "base/cardlib/files/stored_file_format.h"
#include "base/token_eid/card/card_access.h"
#include "base/token_eid/containers/card_map.h"
#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/containers/containers.h"
#include "base/token_eid/containers/stored_files.h"
#include "base/token_eid/eid_dialect.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token/stores/file_content.h"

namespace eid {
namespace {

constexpr char kReadFailed[] = "BKMD_ReadFile function call failed.\n";

void NameContainerFile(const BKMD_CARD_DATA& card, const CKeyContainer& container, BKMD_FILE_NAME& name)
{
    BKMD_FillContainerFileName(card, name, container.GetIndex());
    LogFileName(LOG_DEBUG, "Container", name);
}

void NameCertificateFile(const BKMD_CARD_DATA& card, const CKeyContainer& container, BKMD_FILE_NAME& name)
{
    RequireSuccess(BKMD_FillCertFileName(card, name, container.GetIndex(), GetKind(container.GetType()).keySpec),
                   "BKMD_FillCertFileName", CKR_GENERAL_ERROR);
    LogFileName(LOG_INFO, "Certificate", name);
}

void Decode(const CCardBuffer& content, CKeyContainer& container)
{
    ApplyContainerFile(ParseContainerFile(ToRun(content)), container);
}

/// For something to be tried on.
void CopyMembers(const CKeyContainer& container, CKeyContainer& trial)
{
    trial.SetBool(CKA_CONTAINER_ID, container.GetIndex());
    trial.SetULong(CKA_CONTAINER_TYPE, container.GetType());
    if (const CP11Object* certificate = container.GetCertificate())
        trial.ReplaceCertificate(CopyCertificate(*certificate));
    if (const CP11Object* key = container.GetPrivateKey())
        trial.ReplacePrivateKey(CopyPrivateKey(*key));
    if (const CP11Object* key = container.GetStoredForm().GetPublicKey())
        trial.ReplacePublicKey(CopyPublicKey(*key));
}

/// Tries the file on copies of the members, because a failure leaves half of the attributes behind.
bool IsSoundFor(const CCardBuffer& content, const CKeyContainer& container)
{
    CKeyContainer trial;
    CopyMembers(container, trial);
    const CK_RV failure = GetFailureOf([&] { Decode(content, trial); });
    Require(failure != CKR_HOST_MEMORY, failure);
    if (failure != CKR_OK)
        LogPrint(LOG_ERROR, "File of container %d is damaged and is left out.\n", container.GetIndex());
    return failure == CKR_OK;
}

/// The memory that a file with this content takes on the card.
size_t GetStoredSize(const BKMD_CARD_DATA& card, CByteRun content)
{
    CCardBuffer stored;
    Require(cardlib::PackFile(card, true, static_cast<const uint8_t*>(content.data), content.size, stored) == 0,
            CKR_HOST_MEMORY);
    return stored.GetLength();
}

/// What the file gives back when it goes; 0 when there is none.
size_t GetCapacity(BKMD_CARD_DATA& card, const char* directory, const char* name)
{
    BKMD_FILE_INFO info{};
    return BKMD_ReadFileInfo(card, directory, name, info) == 0 ? info.capacity : 0;
}

} // namespace

void CContainers::readContainerFile(CKeyContainer& container)
{
    CMethodFrame(kEidDialect, __func__, &container).Run([&] {
        BKMD_FILE_NAME name;
        NameContainerFile(m_card.GetContext(), container, name);
        CCardBuffer content;
        if (ReadCardFile(m_card, BK_MD_DIR_VENDOR, name, content) != EFileState::Read)
            LogPrint(LOG_WARNING, kReadFailed);
        m_knownFiles[container.GetIndex()].Learn(ToRun(content));
        if (!content.IsEmpty() && IsSoundFor(content, container))
            Decode(content, container);
    });
}

void CContainers::writeContainerFile(CKeyContainer& container)
{
    CMethodFrame(kEidDialect, __func__, &container).Run([&] {
        LogPrint(LOG_INFO, "Container number : %d\n", container.GetIndex());
        BKMD_FILE_NAME name;
        NameContainerFile(m_card.GetContext(), container, name);
        CCardBuffer stored;
        const EFileState state = ReadCardFile(m_card, BK_MD_DIR_VENDOR, name, stored);
        Require(state != EFileState::CardFailed && state != EFileState::Forbidden, CKR_DEVICE_ERROR, kReadFailed);
        const CSecureBytes content = encodeContainerFile(container, stored);

        m_knownFiles[container.GetIndex()].Replace({content.data(), content.size()}, [&] {
            if (state != EFileState::Missing) {
                RequireSuccess(
                    RewriteCardFile(m_card, BK_MD_DIR_VENDOR, name, {content.data(), content.size()}, stored),
                    "BKMD_WriteFile");
            } else {
                m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
                RequireSuccess(BKMD_CreateFile(m_card.GetContext(), BK_MD_DIR_VENDOR, name, content.data(),
                                               content.size(), BK_MD_ACCESS_PUBLIC),
                               "BKMD_CreateFile");
            }
        });
    });
}

CSecureBytes CContainers::readFile(const CKeyContainer& container) const
{
    BKMD_FILE_NAME name;
    NameContainerFile(m_card.GetContext(), container, name);
    return ReadFileContent(m_card, BK_MD_DIR_VENDOR, name);
}

CSecureBytes CContainers::readCertificateFile(const CKeyContainer& container) const
{
    BKMD_FILE_NAME name;
    NameCertificateFile(m_card.GetContext(), container, name);
    return ReadFileContent(m_card, BK_MD_DIR_MSCP, name);
}

CSecureBytes CContainers::encodeContainerFile(const CKeyContainer& container, const CCardBuffer& stored) const
{
    CKeyContainer* sibling = findSibling(container);
    const bool hasSiblingPart = sibling != nullptr && !stored.IsEmpty() && IsSoundFor(stored, *sibling);
    return EncodeContainerFile(container, sibling, hasSiblingPart ? ToRun(stored) : CByteRun{nullptr, 0});
}

void CContainers::raiseFilesCounter() { m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES); }

void CContainers::requireReplaceable(const CKeyContainer& container, const CP11Object& certificate) const
{
    BKMD_CARD_DATA& card = m_card.GetContext();
    BKMD_FILE_NAME certificateFile;
    BKMD_FILE_NAME containerFile;
    NameCertificateFile(card, container, certificateFile);
    NameContainerFile(card, container, containerFile);
    if (BKMD_IsDeviceCertificateFile(card, BK_MD_DIR_MSCP, certificateFile)) {
        LogPrint(LOG_WARNING, "Object non removable!\n");
        throw CP11Exception(CKR_KEY_FUNCTION_NOT_PERMITTED);
    }
    m_card.ReadInfo(BK_MD_INFO_TYPE_FREE_INFO);
    const uint64_t roomBeside = m_card.GetInfo().freeSpace + GetCapacity(card, BK_MD_DIR_VENDOR, containerFile);

    CCardBuffer stored;
    (void)ReadCardFile(m_card, BK_MD_DIR_VENDOR, containerFile, stored);
    CKeyContainer changed;
    CopyMembers(container, changed);
    changed.ReplaceCertificate(MakeCertificateMember(certificate, container, m_filler));
    const CSecureBytes content = encodeContainerFile(changed, stored);
    const size_t ofAttributes = GetStoredSize(card, {content.data(), content.size()});
    const size_t ofCertificate = GetStoredSize(card, GetRun(certificate, CKA_VALUE));
    // The attributes are written while the old certificate is still there.
    Require(ofAttributes <= roomBeside &&
                ofAttributes + ofCertificate <= roomBeside + GetCapacity(card, BK_MD_DIR_MSCP, certificateFile),
            CKR_DEVICE_MEMORY);
}

void CContainers::writeCertificateFile(CKeyContainer& container)
{
    BKMD_FILE_NAME name;
    NameCertificateFile(m_card.GetContext(), container, name);
    CCardBuffer stored;
    const EFileState state = ReadCardFile(m_card, BK_MD_DIR_MSCP, name, stored);
    Require(state != EFileState::CardFailed && state != EFileState::Forbidden, CKR_DEVICE_ERROR, kReadFailed);

    const CByteRun value = GetRun(*container.GetCertificate(), CKA_VALUE);
    container.GetKnownCertificate().Replace(value, [&] {
        if (state == EFileState::Missing)
            return RequireSuccess(
                BKMD_CreateFile(m_card.GetContext(), BK_MD_DIR_MSCP, name, value.data, value.size, BK_MD_ACCESS_PUBLIC),
                "BKMD_CreateFile");
        LogPrint(LOG_WARNING, "File existed.\n");
        RequireSuccess(RewriteCardFile(m_card, BK_MD_DIR_MSCP, name, value, stored), "BKMD_WriteFile");
    });
    container.SetUnreadCertificate(false);
}

std::function<void()> CContainers::markAsDefault(CKeyContainer& container)
{
    LogPrint(LOG_INFO, "Setting default container %i.\n", container.GetIndex());
    const auto map = std::make_shared<CMapChange>(m_card);
    RequireSuccess(map->Apply(container.GetIndex(), nullptr, BK_MD_CMAP_SET_DEFAULT),
                   "BKMD_CmapFile_ChangeContainerDataByName");
    RequireSuccess(map->Write(), "BKMD_WriteFile");
    return [map] { (void)map->Undo(); };
}

bool CContainers::deleteContainerCertificate(CKeyContainer& container)
{
    raiseFilesCounter();
    BKMD_FILE_NAME name;
    NameCertificateFile(m_card.GetContext(), container, name);
    // A deletion can fail when the file is gone already; the next attempt must not fail for that.
    const auto remove = [&] {
        RequireSuccess(cardlib::IgnoreAbsence(BKMD_DeleteFile(m_card.GetContext(), BK_MD_DIR_MSCP, name)),
                       "BKMD_DeleteFile");
        (void)cardlib::DeleteCopy(m_card.GetContext(), {BK_MD_DIR_MSCP, name}); // of an interrupted renewal
    };
    if (GetFailureOf([&] { container.GetKnownCertificate().Replace({nullptr, 0}, remove); }) != CKR_OK)
        return false;
    m_token.RemoveObject(container.ReplaceCertificate(nullptr).get());
    return true;
}

} // namespace eid
