// A new certificate finds its place: the container of its key, or else one of the stores.

#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/object_store.h"

namespace {

/// For the new content beside the old one, and for the old certificate to come back after a failure.
void RequireRoomToReplace(CMDWrapper wrapper, const CKeyContainer& container, const CP11Object& old,
                          const CP11Object& certificate)
{
    card_file_name name;
    CMDWrapper::ConstructCertificateFileName(container.GetIndex(), true, name);
    const auto getStoredSize = [&](const CP11Object& object) {
        const CByteRun value = GetRun(object, CKA_VALUE);
        uint64_t size = 0;
        Require(wrapper.ComputeFileSize(kMscpDirectory, name, value.data, value.size, &size), CKR_DEVICE_ERROR);
        return size;
    };
    const uint64_t oldSize = getStoredSize(old);
    const uint64_t newSize = getStoredSize(certificate);
    if (!wrapper.HasRoomToReplaceFile(newSize > oldSize ? newSize - oldSize : 0))
        throw CP11Exception(wrapper.GetLastError() == kScardWriteTooMany ? CKR_DEVICE_MEMORY : CKR_DEVICE_ERROR);
}

} // namespace

void CObjectStore::pushTokenCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle,
                                        const char* containerName, EStoreReason reason)
{
    CMethodFrame(kIasDialect, __func__, &certificate, handle, containerName).FailsWith(kDashFailure).Run([&] {
        asn_x509_kind kind = X509_END_ENTITY;
        CKeyContainer* container = m_containers.findContainerForCertificate(certificate, containerName, &kind);
        if (container == nullptr)
            return chooseCertStore(certificate, kind).pushTokenMsRootCertificate(certificate, handle);

        Require(reason == EStoreReason::Create || container->GetCertificate() == nullptr, CKR_DEVICE_ERROR,
                "Container's certificate allready exists.\n");
        logContainerType(container->GetType());
        LogPrint(LOG_INFO, "Container number : %d\n", container->GetIndex());
        std::unique_ptr<CP11Certificate> member = MakeCertificateMember(certificate, *container, m_filler);
        const bool makeDefault = checkCertIfSetDefaultContainer(kIasDialect, *member, LOG_INFO);
        m_containers.requireUnchanged(*container);
        m_token.RemoveObject(m_containers.writeContainerCertificate(*container, std::move(member), makeDefault).get());
        *handle = GiveNextHandle(m_token, *container->GetCertificate()).GetHandle();
    });
}

CCertStore& CObjectStore::chooseCertStore(const CP11Object& certificate, asn_x509_kind kind)
{
    if (IsRootKind(kind))
        return m_roots;
    if (kind == X509_CA)
        return m_authorities;
    Require(certificate.GetULong(CKA_CERTIFICATE_CATEGORY) == kCategoryOtherEntity, CKR_DEVICE_ERROR,
            "Container not found.\n");
    return m_clients;
}

void CObjectStore::ensureCertificateIsNull(const CP11Object& certificate, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &certificate, containerName).FailsWith(kDashFailure).Run([&] {
        const CKeyContainer* container = m_containers.findContainerForCertificate(certificate, containerName, nullptr);
        const CP11Object* old = container != nullptr ? container->GetCertificate() : nullptr;
        if (old == nullptr)
            return;
        LogPrint(LOG_INFO, "Certificate(%p) handle[ 0x%.8lx ( %d ) ] released\n", static_cast<const void*>(old),
                 old->GetHandle(), static_cast<int>(old->GetHandle()));
        RequireRoomToReplace(m_card.MakeWrapper(), *container, *old, certificate);
    });
}
