#include "crypto/certificates/x509.h"

#include "crypto/certificates/x509_internal.h"

namespace {

bool IsTime(const asn_node* node) { return asn_node_is_hex(node, "17") || asn_node_is_hex(node, "18"); }

bool ReadVersion(CAsnReader& fields, asn_x509& certificate)
{
    if (!fields.Is(0xA0))
        return true;
    const asn_node* version = CAsnReader(fields.TakeAny()).Take(0x02);
    return asn_node_get_value(version, &certificate.version, asn_decode_int) > 0;
}

bool ReadValidity(const asn_node* validity, asn_x509& certificate)
{
    CAsnReader times(validity);
    certificate.validity = validity;
    certificate.not_before = times.TakeAny();
    certificate.not_after = times.TakeAny();
    return IsTime(certificate.not_before) && IsTime(certificate.not_after) && times.IsAtEnd();
}

bool ReadKeyInfo(const asn_node* key_info, asn_x509& certificate)
{
    CAsnReader key(key_info);
    CAsnReader algorithm(key.Take(0x30));
    certificate.key_info = key_info;
    certificate.key_algorithm = algorithm.Take(0x06);
    certificate.key_parameters = algorithm.TakeAny();
    certificate.key_bits = key.Take(0x03);
    return certificate.key_algorithm != nullptr && certificate.key_bits != nullptr && key.IsAtEnd();
}

bool ReadToBeSigned(const asn_node* to_be_signed, asn_x509& certificate)
{
    CAsnReader fields(to_be_signed);
    if (!ReadVersion(fields, certificate))
        return false;
    certificate.serial = fields.TakeAny();
    certificate.signature = fields.TakeAny();
    certificate.issuer = fields.TakeAny();
    if (!ReadValidity(fields.Take(0x30), certificate))
        return false;
    certificate.subject = fields.TakeAny();
    if (!ReadKeyInfo(fields.Take(0x30), certificate))
        return false;

    certificate.issuer_unique_id = fields.Take(0x81);
    certificate.subject_unique_id = fields.Take(0x82);
    certificate.extensions = fields.Take(0xA3);
    const bool has_unique_id = certificate.issuer_unique_id != nullptr || certificate.subject_unique_id != nullptr;
    const bool knows_unique_ids = certificate.version == 1 || certificate.version == kVersion3;
    return fields.IsAtEnd() && (!has_unique_id || knows_unique_ids) &&
           (certificate.extensions == nullptr || certificate.version == kVersion3);
}

bool ReadCertificate(asn_x509& certificate)
{
    CAsnReader parts(certificate.tree.get(), 0x30);
    const asn_node* to_be_signed = parts.Take(0x30);

    certificate.signature_algorithm = parts.Take(0x30);
    CAsnReader algorithm(certificate.signature_algorithm);
    certificate.signature_oid = algorithm.Take(0x06);
    certificate.signature_parameters = algorithm.TakeAny();
    certificate.signature_value = parts.Take(0x03);
    return certificate.signature_oid != nullptr && certificate.signature_value != nullptr && parts.IsAtEnd() &&
           ReadToBeSigned(to_be_signed, certificate);
}

} // namespace

int asn_x509_init(const void* data, uint64_t length, asn_x509** certificate)
{
    if (certificate == nullptr)
        return -1;
    *certificate = asn_make_record<asn_x509>([&](asn_x509& record) {
        record.magic = kX509Magic;
        record.tree.reset(asn_parse(data, length));
        return ReadCertificate(record);
    });
    return *certificate != nullptr ? 0 : -1;
}

int asn_x509_free(asn_x509* certificate)
{
    if (certificate == nullptr || certificate->magic != kX509Magic)
        return -1;
    certificate->magic = 0;
    delete certificate;
    return 0;
}

int asn_x509_is_root(const asn_node* node)
{
    if (node == nullptr)
        return -1;
    uint64_t size;
    const std::unique_ptr<uint8_t[]> der = asn_make_der(node, &size);
    if (!der)
        return -1;
    asn_x509* certificate;
    if (asn_x509_init(der.get(), size, &certificate) != 0)
        return 0;
    const int32_t kind = asn_x509_get_kind(*asn_x509_ptr(certificate));
    return kind == X509_SELF_ISSUED_CA || kind == X509_SELF_ISSUED_V1 ? 1 : 0;
}
