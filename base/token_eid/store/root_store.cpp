#include "base/token_eid/store/root_store.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/containers/stored_files.h"
#include "base/token_eid/eid_dialect.h"
#include "token/stores/store_codec.h"

namespace eid {
namespace {

constexpr const char* kName = BK_MD_FILE_ROOT_STORE;

bool IsListed(CCardAccess& card, const char* directory, const char* failureLine)
{
    CCardBuffer list;
    Require(ListCardFiles(card, directory, list) == 0, CKR_DEVICE_ERROR, failureLine, directory);
    for (const char* name : CFileNames(list))
        if (strcmp(name, kName) == 0)
            return true;
    return false;
}

/// `content` receives the file as the card has it.
template <typename Owner>
Owner Read(CCardAccess& card, const char* directory, const store_codec<Owner>& codec, EStoreUse use,
           CCardBuffer& content)
{
    content.Clear();
    EFileState state = EFileState::Read;
    if (IsListed(card, directory, "BKMD_EnumFilesEx (%s) function call failed.\n"))
        state = ReadCardFile(card, directory, kName, content);
    Require(state == EFileState::Read || state == EFileState::Damaged, CKR_GENERAL_ERROR,
            "BKMD_ReadFile (%s/%s) function call failed.\n", directory, kName);
    if (state == EFileState::Read) {
        if (Owner store = codec.Parse(ToRun(content)))
            return store;
        // It was written to its end, so it may be of use to the program that wrote it.
        Require(use == EStoreUse::Show, CKR_GENERAL_ERROR);
    }
    return codec.ReplaceDamaged(directory, kName);
}

template <typename Owner>
void Write(CCardAccess& card, const char* directory, const store_codec<Owner>& codec,
           const typename Owner::element_type& store, const CCardBuffer& previous)
{
    const bool exists = IsListed(card, directory, "BKMD_EnumFilesEx (%s)function call failed.\n");
    const std::vector<uint8_t> content = codec.Encode(store);
    if (!exists)
        Require(BKMD_CreateFile(card.GetContext(), directory, kName, content.data(), content.size(),
                                BK_MD_ACCESS_PUBLIC) == 0,
                CKR_DEVICE_ERROR, "BKMD_CreateFile (%s/%s) function call failed.\n", directory, kName);
    Require(RewriteCardFile(card, directory, kName, {content.data(), content.size()}, previous) == 0, CKR_GENERAL_ERROR,
            "BKMD_WriteFile (%s/%s) function call failed.\n", directory, kName);
}

} // namespace

void CRootStore::initCertCARoots()
{
    CMethodFrame(kEidDialect, __func__).FailsWith(kEidDashFailure).Run([&] { load(); });
}

void CRootStore::updateCertCARoots(bool all)
{
    CLogFrame("CP11Token_eiD::updateCertCARoots", "%s", NameRefresh(all)).Run([&] { m_objects.Show(all); });
}

void CRootStore::releaseCertCARoots()
{
    CMethodFrame(kEidDialect, __func__).Run([&] { m_objects.Release(); });
}

bool CRootStore::isMsRootsMember(const CP11Object& object) const
{
    return CMethodFrame(kEidDialect, __func__, &object).Run([&] { return m_objects.Contains(object); });
}

void CRootStore::pushMsRootsCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &certificate, handle).FailsWith(kEidDashFailure).Run([&] {
        push(certificate, handle);
    });
}

std::unique_ptr<CP11Object> CRootStore::removeMsRootsCertificate(CP11Object& certificate)
{
    std::unique_ptr<CP11Object> removed;
    CMethodFrame(kEidDialect, __func__, &certificate).FailsWith(kEidDashFailure).Run([&] {
        removed = remove(certificate);
    });
    return removed;
}

store_files CRootStore::readFiles(EStoreUse use)
{
    store_files files;
    CMethodFrame(kEidDialect, "acquireMsRootsStores", &files.certificates, &files.attributes)
        .FailsWith(kEidDashFailure)
        .Run([&] {
            files.certificates = Read(m_card, BK_MD_DIR_MSCP, kCertificatesCodec, use, m_storedCertificates);
            files.attributes = Read(m_card, BK_MD_DIR_VENDOR, kAttributesCodec, use, m_storedAttributes);
        });
    return files;
}

void CRootStore::writeFiles(const asn_msroots_store* certificates, const asn_msroots_attribute_store& attributes)
{
    CMethodFrame(kEidDialect, "updateMsRootsStores", certificates, &attributes).FailsWith(kEidDashFailure).Run([&] {
        if (certificates != nullptr)
            Write(m_card, BK_MD_DIR_MSCP, kCertificatesCodec, *certificates, m_storedCertificates);
        Write(m_card, BK_MD_DIR_VENDOR, kAttributesCodec, attributes, m_storedAttributes);
    });
}

void CRootStore::raiseFilesCounter() { m_card.RaiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES); }

} // namespace eid
