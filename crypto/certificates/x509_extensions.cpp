#include "crypto/certificates/x509_internal.h"

namespace {

constexpr const char* kSubjectKeyId = "2.5.29.14";
constexpr const char* kSubjectAltName = "2.5.29.17";
constexpr const char* kAuthorityKeyId = "2.5.29.35";
constexpr const char* kQcStatements = "1.3.6.1.5.5.7.1.3";

constexpr const char* kQcCompliance = "0.4.0.1862.1.1";
constexpr const char* kQcType = "0.4.0.1862.1.6";
constexpr const char* kQcTypeSeal = "0.4.0.1862.1.6.2";

/// The octets of the extension's value.
int WriteValue(const asn_x509& certificate, const char* oid, void* output)
{
    const asn_x509_extension extension = asn_x509_find_extension(certificate, oid);
    if (extension.state != EExtension::Present)
        return extension.state == EExtension::Absent ? 0 : -1;
    return asn_node_get_content(extension.value, static_cast<uint8_t*>(output));
}

/// The octets of one element inside the value, which `find` gives or leaves out.
template <typename Find>
int WriteInner(const asn_x509& certificate, const char* oid, void* output, const Find& find)
{
    const asn_x509_extension extension = asn_x509_find_extension(certificate, oid);
    if (extension.state == EExtension::Absent)
        return 0;
    const asn_node_ptr value = asn_x509_parse_extension(extension);
    if (!value)
        return -1;
    const asn_node* inner = find(value.get());
    return inner != nullptr ? asn_node_get_content(inner, static_cast<uint8_t*>(output)) : 0;
}

bool IsSealStatement(const asn_node* statement)
{
    CAsnReader parts(statement, 0x30);
    const asn_node* id = parts.Take(0x06);
    return asn_is_oid(id, kQcCompliance) ||
           (asn_is_oid(id, kQcType) && asn_is_oid(CAsnReader(parts.Take(0x30)).TakeAny(), kQcTypeSeal));
}

} // namespace

asn_x509_extension asn_x509_find_extension(const asn_x509& certificate, const char* oid)
{
    CAsnReader extensions(CAsnReader(certificate.extensions).Take(0x30));
    while (const asn_node* element = extensions.TakeAny()) {
        CAsnReader parts(element, 0x30);
        if (!asn_is_oid(parts.TakeAny(), oid))
            continue;
        asn_x509_extension extension;
        uint8_t critical = 0;
        asn_node_get_value(parts.Take(0x01), &critical, asn_decode_bool);
        extension.critical = critical != 0;
        extension.value = parts.Take(0x04);
        extension.state = extension.value != nullptr ? EExtension::Present : EExtension::Unreadable;
        return extension;
    }
    return {};
}

asn_node_ptr asn_x509_parse_extension(const asn_x509_extension& extension)
{
    if (extension.value == nullptr)
        return nullptr;
    return asn_node_ptr(asn_parse(extension.value->content, static_cast<uint64_t>(extension.value->length)));
}

int asn_x509_get_alt_name(const asn_x509& certificate, void* output)
{
    return WriteValue(certificate, kSubjectAltName, output);
}

int asn_x509_get_qc_statements(const asn_x509& certificate, void* output)
{
    return WriteValue(certificate, kQcStatements, output);
}

int asn_x509_get_authority_key_id(const asn_x509& certificate, void* output)
{
    return WriteInner(certificate, kAuthorityKeyId, output,
                      [](const asn_node* value) { return CAsnReader(value, 0x30).Take(0x80); });
}

int asn_x509_get_subject_key_id(const asn_x509& certificate, void* output)
{
    return WriteInner(certificate, kSubjectKeyId, output,
                      [](const asn_node* value) { return asn_node_is_hex(value, "04") ? value : nullptr; });
}

int asn_x509_get_is_seal(const asn_x509& certificate, void* output)
{
    const asn_node_ptr value = asn_x509_parse_extension(asn_x509_find_extension(certificate, kQcStatements));
    CAsnReader statements(value.get(), 0x30);
    int found = 0;
    while (const asn_node* statement = statements.TakeAny())
        found += IsSealStatement(statement);

    // Exactly the two statements: compliance, and a type that is a seal.
    const uint64_t is_seal = found == 2;
    return asn_x509_write(&is_seal, sizeof is_seal, output);
}
