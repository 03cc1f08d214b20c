/*
 * Keeps a card's certificates outside key containers in step with their objects in the token. load
 * makes the objects from the files. push and remove read both files afresh, change them in memory,
 * raise the counter and write, and the object list changes only after the write. The attributes
 * last known, kept by issuer and serial number, show whether another program has changed a
 * certificate; load learns them, and a write replaces them.
 */
#include "token/stores/certificate_shelf.h"

#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/certificate_fields.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"
#include "token/stores/file_content.h"

namespace {

constexpr const char* kChangedLine = "The certificate was changed by another application.\n";

void LogCertificate(CByteRun value)
{
    LogPrint(LOG_DEBUG, "CA Certificate :\n");
    LogDump(LOG_DEBUG, value.data, value.size);
}

void RequireCall(int result, const char* function)
{
    // Zero passes, as it is an answer and no failure: nothing found, or nothing added. Callers
    // judge it themselves.
    Require(result >= 0, CKR_GENERAL_ERROR, "%s function call failed.\n", function);
}

/// After a failure, those that were read before it.
std::vector<std::vector<uint8_t>> ListCertificates(const asn_msroots_store& store)
{
    std::vector<std::vector<uint8_t>> values;
    int32_t cursor = -1;
    // Each turn asks for the size with a null buffer, then fetches the bytes into a buffer of that
    // size. Zero or a failure from the first call ends the loop.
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

CByteRun ToRun(const CSecureBytes& bytes) { return {bytes.data(), bytes.size()}; }

/// Nothing for a certificate without stored attributes.
CSecureBytes ReadAttributes(const asn_msroots_attribute_store& store, CByteRun value)
{
    const asn_node* attributes = nullptr;
    const int found = asn_msroots_attribute_store_get(&store, value.data, value.size, &attributes);
    RequireCall(found, "asn_msroots_attribute_store_get");
    return found > 0 ? EncodeFileContent(attributes) : CSecureBytes();
}

/// Only a failure loses the attributes of a certificate that is still there, and then there is nothing to be undone.
void RequireUnchanged(const CKnownContent& known, const CSecureBytes& attributes)
{
    Require(attributes.empty() || known.IsSame(attributes), CKR_OBJECT_HANDLE_INVALID, kChangedLine);
}

/// Null for an element that is no certificate, and for one with damaged attributes.
std::unique_ptr<CP11Object> MakeStoreObject(CByteRun value, const asn_msroots_attribute_store& attributes,
                                            const CObjectFiller& filler)
{
    LogCertificate(value);
    try {
        std::unique_ptr<CP11Object> certificate = MakeCardCertificate(value);
        filler.fillCertificate(*certificate);
        certificate->SetULong(CKA_CERTIFICATE_CATEGORY, kCategoryAuthority);
        // Comes after the defaults, so that stored attributes can replace them.
        ApplyStoredAttributes(attributes, value, *certificate);
        return certificate;
    } catch (const CP11Exception& e) {
        // Lack of memory says nothing about the certificate, so it ends the whole load instead of
        // leaving this one out.
        if (e.GetCode() == CKR_HOST_MEMORY)
            throw;
        LogPrint(LOG_ERROR, "Certificate left out ( 0x%.8lx [ %s ] ).\n", e.GetCode(), GetCkrName(e.GetCode()));
        return nullptr;
    }
}

} // namespace

CCertificateShelf::CCertificateShelf(CP11CardToken& token, const CObjectFiller& filler, CK_ULONG category)
    : m_objects(token), m_token(token), m_filler(filler), m_category(category)
{}

void CCertificateShelf::load()
{
    const store_files files = readFiles(EStoreUse::Show);
    for (const std::vector<uint8_t>& value : ListCertificates(*files.certificates)) {
        const CByteRun run = {value.data(), value.size()};
        if (auto certificate = MakeStoreObject(run, *files.attributes, m_filler)) {
            // Sets the state that later changes are compared with. The run points into a
            // temporary, which lasts until Learn has returned.
            getKnownAttributes(*certificate).Learn(ToRun(ReadAttributes(*files.attributes, run)));
            add(std::move(certificate));
        }
    }
}

CP11Object& CCertificateShelf::add(std::unique_ptr<CP11Object> certificate)
{
    return GiveNextHandle(m_token, m_objects.Add(std::move(certificate)));
}

CP11Object* CCertificateShelf::findByValue(const CP11Object& certificate) const
{
    for (CP11Object* object : m_objects.GetObjects())
        if (HaveSameValue(*object, certificate, CKA_VALUE))
            return object;
    return nullptr;
}

CKnownContent& CCertificateShelf::getKnownAttributes(const CP11Object& certificate)
{
    const asn_x509_ptr parsed = ParseCertificateIfPossible(certificate);
    // Certificates that cannot be parsed share the entry of the empty key. The reference stays
    // valid when entries are added, since std::map doesn't move them.
    return m_knownAttributes[parsed ? GetCertificateField(*parsed, X509_ISSUER_AND_SERIAL) : std::vector<uint8_t>()];
}

void CCertificateShelf::push(const CP11Object& certificate, CK_OBJECT_HANDLE* handle)
{
    const CByteRun value = GetRun(certificate, CKA_VALUE);
    LogCertificate(value);
    const store_files files = readFiles(EStoreUse::Change);
    const int added = asn_msroots_store_set(files.certificates.get(), value.data, value.size);
    RequireCall(added, "asn_msroots_store_set");
    CKnownContent& known = getKnownAttributes(certificate);
    if (handle == nullptr) {
        // One of the store's own that had to be added was no longer on the card. Only the copy in
        // memory has changed so far, so throwing leaves the files alone.
        Require(added == 0, CKR_OBJECT_HANDLE_INVALID, kChangedLine);
        RequireUnchanged(known, ReadAttributes(*files.attributes, value));
    }

    std::unique_ptr<CP11Object> copy = CopyCertificate(certificate);
    if (handle != nullptr)
        m_filler.fillCertificate(*copy);
    copy->SetULong(CKA_CERTIFICATE_CATEGORY, m_category);
    // Encoded after the category is set, so that the stored attributes include it.
    const asn_node_ptr attributes = copy->Encode();
    RequireCall(asn_msroots_attribute_store_set(files.attributes.get(), value.data, value.size, attributes.get()),
                "asn_msroots_attribute_store_set");
    const CSecureBytes content = EncodeFileContent(attributes.get());
    // The counter comes before the write: when raising it throws, the files are still as they
    // were.
    raiseFilesCounter();
    // A certificate that the store already had leaves its file unwritten; only the attributes are
    // written then.
    known.Replace(ToRun(content), [&] { writeFiles(added ? files.certificates.get() : nullptr, *files.attributes); });

    // Another program, or an attempt that failed half-way, may have made card and list differ: the list decides.
    CP11Object* stored = findByValue(certificate);
    // An equal certificate pushed twice thus keeps one object, and the second call gets the handle
    // of the first.
    if (stored != nullptr)
        stored->Decode(attributes.get());
    else
        stored = &add(std::move(copy));
    if (handle != nullptr)
        *handle = stored->GetHandle();
}

std::unique_ptr<CP11Object> CCertificateShelf::remove(CP11Object& certificate)
{
    const CByteRun value = GetRun(certificate, CKA_VALUE);
    LogCertificate(value);
    const store_files files = readFiles(EStoreUse::Change);
    const int found = asn_msroots_store_remove(files.certificates.get(), value.data, value.size);
    RequireCall(found, "asn_msroots_store_remove");
    CKnownContent& known = getKnownAttributes(certificate);
    // An attempt of the token's own may have removed it, and then failed.
    Require(found > 0 || known.IsSame({}), CKR_OBJECT_HANDLE_INVALID, kChangedLine);
    RequireUnchanged(known, ReadAttributes(*files.attributes, value));
    // Must follow the removal, as it fits the attributes to the certificates that are left.
    RequireCall(asn_msroots_attribute_store_synchronize(files.attributes.get(), files.certificates.get()),
                "asn_msroots_attribute_store_synchronize");
    // Something may be left: another certificate with the same issuer and serial number shares
    // these attributes, so they stay known for it.
    const CSecureBytes left = ReadAttributes(*files.attributes, value);
    raiseFilesCounter();
    known.Replace(ToRun(left), [&] { writeFiles(files.certificates.get(), *files.attributes); });
    // Taken from the list only after the write, so a write that throws leaves the object in place.
    // The result can be null although the files were written.
    std::unique_ptr<CP11Object> removed = m_objects.Take(certificate);
    if (removed != nullptr)
        LogPrint(LOG_INFO, "CA certificate object found.\n");
    return removed;
}
