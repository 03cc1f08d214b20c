#include "token_ias/store/certificate_store.h"

#include "token/card_token.h"
#include "token/containers/member_attributes.h"
#include "token/object_filler.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/store_files.h"

namespace {

constexpr const char* kPushEndsAs = "CP11TokenIAS::pushTokenCertificateMsCertStore";

void LogCertificate(CByteRun value)
{
    LogPrint(LOG_DEBUG, "CA Certificate :\n");
    LogDump(LOG_DEBUG, value.data, value.size);
}

void RequireCall(int result, const char* function)
{
    Require(result >= 0, CKR_GENERAL_ERROR, "%s function call failed.\n", function);
}

/// After a failure, those that were read before it.
std::vector<std::vector<uint8_t>> ListCertificates(const asn_msroots_store& store)
{
    std::vector<std::vector<uint8_t>> values;
    int32_t cursor = -1;
    for (uint64_t size = 0; asn_msroots_store_enum(&store, &cursor, nullptr, &size) > 0;) {
        std::vector<uint8_t> value(size);
        if (asn_msroots_store_enum(&store, &cursor, value.data(), &size) < 0) {
            LogPrint(LOG_ERROR, "asn_msroots_store_enum function call failed.\n");
            break;
        }
        values.push_back(std::move(value));
    }
    return values;
}

void ApplyStoredAttributes(const asn_msroots_attribute_store& store, CByteRun value, CP11Object& certificate)
{
    const asn_node* attributes = nullptr;
    const int found = asn_msroots_attribute_store_get(&store, value.data, value.size, &attributes);
    RequireCall(found, "asn_msroots_attribute_store_get");
    if (found == 0)
        return;
    LogPrint(LOG_DEBUG, "MsRoots attributes decoding has started.\n");
    certificate.Decode(attributes);
    LogPrint(LOG_DEBUG, "MsRoots attributes decoding has finished.\n");
}

/// Null for an element that is no certificate, and for one with damaged attributes.
std::unique_ptr<CP11Object> MakeStoreObject(CByteRun value, const asn_msroots_attribute_store& attributes,
                                            const CObjectFiller& filler)
{
    LogCertificate(value);
    try {
        auto certificate = std::make_unique<CP11X509Certificate>();
        certificate->SetBool(CKA_TOKEN, CK_TRUE);
        certificate->SetBytes(CKA_VALUE, value.data, value.size);
        filler.fillCertificate(*certificate);
        certificate->SetULong(CKA_CERTIFICATE_CATEGORY, kCategoryAuthority);
        ApplyStoredAttributes(attributes, value, *certificate);
        return certificate;
    } catch (const CP11Exception& e) {
        if (e.GetCode() == CKR_HOST_MEMORY)
            throw;
        LogPrint(LOG_ERROR, "Certificate left out ( 0x%.8lx [ %s ] ).\n", e.GetCode(), GetCkrName(e.GetCode()));
        return nullptr;
    }
}

} // namespace

CCertStore::CCertStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, const char* name,
                       CK_ULONG category)
    : m_token(token), m_card(card), m_filler(filler), m_name(name), m_category(category), m_objects(token),
      m_destroyed(token)
{}

void CCertStore::initMsCertStoreCertificates()
{
    CMethodFrame(kIasDialect, __func__, this).Run([&] {
        const store_files files = acquireMsCertStoreCtx(m_card, m_name, EStoreUse::Show);
        for (const std::vector<uint8_t>& value : ListCertificates(*files.certificates))
            if (auto certificate = MakeStoreObject({value.data(), value.size()}, *files.attributes, m_filler))
                add(std::move(certificate));
    });
}

CP11Object& CCertStore::add(std::unique_ptr<CP11Object> certificate)
{
    certificate->SetHandle(m_token.nextObjectHandle());
    LogObjectHandle(*certificate);
    return m_objects.Add(std::move(certificate));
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

CP11Object* CCertStore::findByValue(const CP11Object& certificate) const
{
    for (CP11Object* object : m_objects.GetObjects())
        if (HaveSameValue(*object, certificate, CKA_VALUE))
            return object;
    return nullptr;
}

void CCertStore::pushTokenMsRootCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle)
{
    const auto work = [&] {
        const CByteRun value = GetRun(certificate, CKA_VALUE);
        LogCertificate(value);
        const store_files files = acquireMsCertStoreCtx(m_card, m_name, EStoreUse::Change);
        const int added = asn_msroots_store_set(files.certificates.get(), value.data, value.size);
        RequireCall(added, "asn_msroots_store_set");

        std::unique_ptr<CP11Object> copy = CopyCertificate(certificate);
        if (handle != nullptr)
            m_filler.fillCertificate(*copy);
        copy->SetULong(CKA_CERTIFICATE_CATEGORY, m_category);
        const asn_node_ptr attributes = copy->Encode();
        RequireCall(asn_msroots_attribute_store_set(files.attributes.get(), value.data, value.size, attributes.get()),
                    "asn_msroots_attribute_store_set");
        updateMsCertStoreCtx(m_card, m_name, added ? files.certificates.get() : nullptr, files.attributes.get());

        // Another program, or an attempt that failed half-way, may have made card and list differ: the list decides.
        CP11Object* stored = findByValue(certificate);
        if (stored != nullptr)
            stored->Decode(attributes.get());
        else
            stored = &add(std::move(copy));
        if (handle != nullptr)
            *handle = stored->GetHandle();
        Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
    };
    CMethodFrame(kIasDialect, __func__, this, &certificate, handle, static_cast<const void*>(nullptr))
        .ReturnsAs(kPushEndsAs)
        .FailsAs(kPushEndsAs)
        .FailsWith(kDashFailure)
        .Run(work);
}

std::unique_ptr<CP11Object> CCertStore::removeMsCertStore(CP11Object& certificate)
{
    std::unique_ptr<CP11Object> removed;
    CMethodFrame(kIasDialect, __func__, this, &certificate).FailsWith(kDashFailure).Run([&] {
        const CByteRun value = GetRun(certificate, CKA_VALUE);
        LogCertificate(value);
        const store_files files = acquireMsCertStoreCtx(m_card, m_name, EStoreUse::Change);
        RequireCall(asn_msroots_store_remove(files.certificates.get(), value.data, value.size),
                    "asn_msroots_store_remove");
        RequireCall(asn_msroots_attribute_store_synchronize(files.attributes.get(), files.certificates.get()),
                    "asn_msroots_attribute_store_synchronize");
        updateMsCertStoreCtx(m_card, m_name, files.certificates.get(), files.attributes.get());
        Require(m_card.UpdateCacheFile(BK_MD_OPERATION_CHANGE_CACHE_FILES), CKR_DEVICE_ERROR);
        removed = m_objects.Take(certificate);
        if (removed != nullptr)
            LogPrint(LOG_INFO, "CA certificate object found.\n");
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
    });
}
