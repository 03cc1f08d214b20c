#include "token_ias/store/certificate_store.h"

#include "token/card_token.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/store_files.h"

namespace {

constexpr const char* kPushEndsAs = "CP11TokenIAS::pushTokenCertificateMsCertStore";

} // namespace

CCertStore::CCertStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, const char* name,
                       CK_ULONG category)
    : CCertificateShelf(token, filler, category), m_card(card), m_name(name), m_destroyed(token)
{}

void CCertStore::initMsCertStoreCertificates()
{
    CMethodFrame(kIasDialect, __func__, this).Run([&] { load(); });
}

void CCertStore::updateMsCertStoreCertificates(bool all)
{
    CLogFrame("CP11TokenIAS::updateMsCertStoreCertificates", "%p,%s", static_cast<void*>(this), NameObjectFilter(all))
        .Run([&] { m_objects.Show(all); });
}

void CCertStore::releaseMsCertStoreCertificates()
{
    CMethodFrame(kIasDialect, __func__).Run([&] {
        m_objects.Release();
        m_destroyed.Release();
    });
}

bool CCertStore::findMsCertStore(const CP11Object& object) const
{
    return CMethodFrame(kIasDialect, __func__, this, &object).Run([&] { return m_objects.Contains(object); });
}

void CCertStore::pushTokenMsRootCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kIasDialect, __func__, this, &certificate, handle, static_cast<const void*>(nullptr))
        .ReturnsAs(kPushEndsAs)
        .FailsAs(kPushEndsAs)
        .FailsWith(kDashFailure)
        .Run([&] { push(certificate, handle); });
}

std::unique_ptr<CP11Object> CCertStore::removeMsCertStore(CP11Object& certificate)
{
    std::unique_ptr<CP11Object> removed;
    CMethodFrame(kIasDialect, __func__, this, &certificate).FailsWith(kDashFailure).Run([&] {
        removed = remove(certificate);
    });
    return removed;
}

void CCertStore::destroyTokenMSCertStoreObjects()
{
    CMethodFrame(kIasDialect, __func__, this).Run([&] {
        for (CP11Object* certificate : m_objects.GetObjects()) {
            if (!certificate->GetBool(CKA_TOKEN))
                continue;
            m_destroyed.Add(removeMsCertStore(*certificate));
            LogObjectEvent(certificate, certificate->GetHandle(), "destoyed");
        }
        deleteMsCertStoreFiles(m_card, m_name); // with what was left out as damaged
    });
}

store_files CCertStore::readFiles(EStoreUse use) { return acquireMsCertStoreCtx(m_card, m_name, use); }

void CCertStore::writeFiles(const asn_msroots_store* certificates, const asn_msroots_attribute_store& attributes)
{
    updateMsCertStoreCtx(m_card, m_name, certificates, &attributes);
}

void CCertStore::raiseFilesCounter()
{
    Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
}
