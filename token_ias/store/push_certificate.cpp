// A new certificate finds its place: the container of its key, or else one of the stores.

#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/require.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/object_store.h"

void CObjectStore::pushTokenCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle,
                                        const char* containerName, EStoreReason reason)
{
    CMethodFrame(kIasDialect, __func__, &certificate, handle, containerName).FailsWith(kDashFailure).Run([&] {
        asn_x509_kind kind = X509_END_ENTITY;
        // The lookup also reports the kind of the certificate, which matters only when no
        // container is found: it then decides which store takes it.
        CKeyContainer* container = m_containers.findContainerForCertificate(certificate, containerName, &kind);
        if (container == nullptr)
            return chooseCertStore(certificate, kind).pushTokenMsRootCertificate(certificate, handle);

        // With EStoreReason::Create a certificate already in the container may be replaced. For
        // any other reason the container must have none, and the test stands before the write so
        // that the old one survives a refusal.
        Require(reason == EStoreReason::Create || container->GetCertificate() == nullptr, CKR_DEVICE_ERROR,
                "Container's certificate allready exists.\n");
        logContainerType(container->GetType());
        LogPrint(LOG_INFO, "Container number : %d\n", container->GetIndex());
        *handle = m_containers.storeCertificate(*container, certificate, LOG_INFO).GetHandle();
    });
}

CCertStore& CObjectStore::chooseCertStore(const CP11Object& certificate, asn_x509_kind kind)
{
    if (IsRootKind(kind))
        return m_roots;
    if (kind == X509_CA)
        return m_authorities;
    // What is left is neither a root nor a CA. It is kept only if its own category attribute says
    // other entity; a user's certificate without a container fails here.
    Require(certificate.GetULong(CKA_CERTIFICATE_CATEGORY) == kCategoryOtherEntity, CKR_DEVICE_ERROR,
            "Container not found.\n");
    return m_clients;
}
