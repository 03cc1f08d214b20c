#include "crypto/asn/asn_time.h"
#include "crypto/certificates/x509_internal.h"

#include <cstdio>
#include <ctime>
#include <initializer_list>

namespace {

int WriteDer(const asn_node* node, void* output) { return asn_encode(node, false, static_cast<uint8_t*>(output)); }

int WriteTime(const asn_node* node, void* output)
{
    struct tm time;
    if (asn_node_get_value(node, &time, node->tag == 23 ? asn_decode_utctime_tm : asn_decode_gentime_tm) <= 0)
        return -1;
    char text[80];
    const int length = snprintf(text, sizeof text, "%04d%02d%02d%02d%02d%02d", time.tm_year + 1900, time.tm_mon + 1,
                                time.tm_mday, time.tm_hour, time.tm_min, time.tm_sec);
    return asn_x509_write(text, static_cast<size_t>(length) + 1, output);
}

int WriteIssuerAndSerial(const asn_x509& certificate, void* output)
{
    const asn_node_ptr both(asn_x509_issuer_and_serial(certificate));
    return both ? WriteDer(both.get(), output) : -1;
}

int WriteUsage(const asn_x509& certificate, void* output)
{
    if (certificate.version != kVersion3)
        return 0;
    asn_x509_usage usage;
    return asn_x509_get_usage(certificate, &usage) ? asn_x509_write(&usage, sizeof usage, output) : -1;
}

int WriteKind(const asn_x509& certificate, void* output)
{
    const int32_t kind = asn_x509_get_kind(certificate);
    return kind >= 0 ? asn_x509_write(&kind, sizeof kind, output) : -1;
}

struct field_reader
{
    uint32_t field;
    int (*read)(const asn_x509& certificate, void* output);
};

const field_reader kFields[] = {
    {X509_VERSION,
     [](const asn_x509& c, void* output) { return asn_x509_write(&c.version, sizeof c.version, output); }},
    {X509_SERIAL_DER, [](const asn_x509& c, void* output) { return WriteDer(c.serial, output); }},
    {X509_SERIAL,
     [](const asn_x509& c, void* output) { return asn_node_get_value(c.serial, output, asn_decode_uint); }},
    {X509_KIND, WriteKind},
    {X509_ISSUER_AND_SERIAL, WriteIssuerAndSerial},
    {X509_NOT_BEFORE, [](const asn_x509& c, void* output) { return WriteTime(c.not_before, output); }},
    {X509_NOT_AFTER, [](const asn_x509& c, void* output) { return WriteTime(c.not_after, output); }},
    {X509_KEY_ALGORITHM_DER, [](const asn_x509& c, void* output) { return WriteDer(c.key_algorithm->parent, output); }},
    {X509_KEY_ALGORITHM, [](const asn_x509& c, void* output) { return asn_node_get_value(c.key_algorithm, output); }},
    {X509_KEY_PARAMETERS, [](const asn_x509& c, void* output) { return WriteDer(c.key_parameters, output); }},
    {X509_SIGNATURE_ALGORITHM_DER,
     [](const asn_x509& c, void* output) { return WriteDer(c.signature_algorithm, output); }},
    {X509_SIGNATURE_ALGORITHM,
     [](const asn_x509& c, void* output) { return asn_node_get_value(c.signature_oid, output); }},
    {X509_SIGNATURE_PARAMETERS,
     [](const asn_x509& c, void* output) { return WriteDer(c.signature_parameters, output); }},
    {X509_RSA_KEY, asn_x509_get_rsa_key},
    {X509_RSA_KEY_DER, asn_x509_get_rsa_key_der},
    {X509_EC_KEY, asn_x509_get_ec_key},
    {X509_EC_POINT, asn_x509_get_ec_point},
    {X509_USAGE, WriteUsage},
    {X509_SUBJECT_ALT_NAME, asn_x509_get_alt_name},
    {X509_AUTHORITY_KEY_ID, asn_x509_get_authority_key_id},
    {X509_SUBJECT_KEY_ID, asn_x509_get_subject_key_id},
    {X509_QC_STATEMENTS, asn_x509_get_qc_statements},
    {X509_IS_SEAL, asn_x509_get_is_seal},
};

int WriteName(const asn_node* name, uint32_t form, void* output)
{
    // Of the attributes with a bit, the serial number has no field of its own.
    constexpr uint32_t kSingleAttributes = 0x77F0;
    const bool is_single = (form & (form - 1)) == 0 && (form & kSingleAttributes) != 0;
    if (!is_single && (form < X509_NAME_DER || form > X509_NAME_OIDS))
        return -1;
    const uint32_t mode = is_single ? form | X509_NAME_VALUES : form | X509_NAME_ALL;
    return asn_x509_name_text(name, mode, static_cast<char*>(output));
}

} // namespace

asn_node* asn_x509_issuer_and_serial(const asn_x509& certificate)
{
    asn_node_ptr both(asn_node_new_hex("30"));
    for (const asn_node* part : {certificate.issuer, certificate.serial})
        if (asn_node_insert(both.get(), const_cast<asn_node*>(part), true, true) < 0)
            return nullptr;
    return both.release();
}

int asn_x509_get(const asn_x509* certificate, uint32_t field, void* output)
{
    if (certificate == nullptr || certificate->magic != kX509Magic)
        return -1;
    for (const field_reader& reader : kFields)
        if (reader.field == field)
            return reader.read(*certificate, output);

    constexpr uint32_t kNames = 0xF0000000;
    if ((field & kNames) == X509_ISSUER)
        return WriteName(certificate->issuer, field & ~kNames, output);
    if ((field & kNames) == X509_SUBJECT)
        return WriteName(certificate->subject, field & ~kNames, output);
    return -1;
}
