#include "crypto/certificates/x509_internal.h"
#include "crypto/keys/ec_params.h"
#include "crypto/keys/rsa_key_der.h"

namespace {

/// The octets of the subjectPublicKey; -1 when the key is of another kind.
int WriteKeyBits(const asn_x509& certificate, const char* algorithm, void* output)
{
    return asn_is_oid(certificate.key_algorithm, algorithm) ? asn_node_get_value(certificate.key_bits, output) : -1;
}

/// Writes a record and behind it the bytes that it points to.
class CRecordWriter
{
public:
    CRecordWriter(void* output, size_t record_size) : m_output(static_cast<uint8_t*>(output)), m_size(record_size) {}

    asn_octets Put(const uint8_t* data, size_t length)
    {
        uint8_t* place = m_output != nullptr ? m_output + m_size : nullptr;
        if (place != nullptr && length > 0)
            memcpy(place, data, length);
        m_size += length;
        return {length > 0 ? place : nullptr, length};
    }
    asn_octets Put(const std::vector<uint8_t>& bytes) { return Put(bytes.data(), bytes.size()); }

    template <typename Record>
    int Finish(const Record& record)
    {
        if (m_output != nullptr)
            memcpy(m_output, &record, sizeof record);
        return static_cast<int>(m_size);
    }

private:
    uint8_t* m_output;
    size_t m_size;
};

} // namespace

int asn_x509_get_rsa_key_der(const asn_x509& certificate, void* output)
{
    const int size = WriteKeyBits(certificate, kRsaKeyAlgorithm, output);
    return size > 0 ? size : -1;
}

int asn_x509_get_ec_point(const asn_x509& certificate, void* output)
{
    return WriteKeyBits(certificate, kEcKeyAlgorithm, output);
}

int asn_x509_get_rsa_key(const asn_x509& certificate, void* output)
{
    const asn_node* bits = certificate.key_bits;
    if (asn_x509_get_rsa_key_der(certificate, nullptr) < 0)
        return -1;
    const asn_rsa_public_key_ptr key(
        asn_rsa_public_key_init(bits->content + 1, static_cast<uint64_t>(bits->length) - 1));
    if (!key)
        return -1;

    CRecordWriter writer(output, sizeof(asn_x509_rsa_key));
    asn_x509_rsa_key record;
    record.modulus = writer.Put(key->modulus);
    record.exponent = writer.Put(key->exponent);
    return writer.Finish(record);
}

int asn_x509_get_ec_key(const asn_x509& certificate, void* output)
{
    const asn_node* bits = certificate.key_bits;
    const asn_ec_params_ptr params(asn_ec_params_from_node(certificate.key_parameters));
    if (asn_x509_get_ec_point(certificate, nullptr) <= 0 || !params)
        return -1;

    CRecordWriter writer(output, sizeof(asn_x509_ec_key));
    asn_x509_ec_key record;
    record.point = writer.Put(bits->content + 1, static_cast<size_t>(bits->length) - 1);
    record.p = writer.Put(params->p);
    record.a = writer.Put(params->a);
    record.b = writer.Put(params->b);
    record.g = writer.Put(params->g);
    record.n = writer.Put(params->n);
    record.h = params->h ? writer.Put(*params->h) : asn_octets{nullptr, 0};
    return writer.Finish(record);
}
