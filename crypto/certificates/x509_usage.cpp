#include "crypto/certificates/x509_internal.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr const char* kKeyUsage = "2.5.29.15";
constexpr const char* kBasicConstraints = "2.5.29.19";
constexpr const char* kExtendedKeyUsage = "2.5.29.37";
constexpr const char* kNetscapeType = "2.16.840.1.113730.1.1";

// Each purpose has the bit of its place.
constexpr const char* kPurposes[] = {
    "1.3.6.1.5.5.7.3.1", "1.3.6.1.5.5.7.3.2", "1.3.6.1.5.5.7.3.3", "1.3.6.1.5.5.7.3.4",      "1.3.6.1.5.5.7.3.5",
    "1.3.6.1.5.5.7.3.6", "1.3.6.1.5.5.7.3.7", "1.3.6.1.5.5.7.3.8", "1.3.6.1.4.1.311.20.2.2", "1.3.6.1.4.1.311.20.2.1",
};

/// The first bits of a BIT STRING, the first as 1, the next as 2; false when there are more than allowed.
bool ReadBits(const asn_node* node, int wanted, int allowed, uint64_t* bits)
{
    const int count = asn_node_get_value(node, nullptr, asn_decode_bit_array);
    if (!asn_node_is_hex(node, "03") || node->length == 0 || count < 0 || count > allowed)
        return false;
    for (int i = 0; i < std::min(count, wanted); ++i)
        *bits |= static_cast<uint64_t>(node->content[1 + i / 8] >> (7 - i % 8) & 1) << i;
    return true;
}

bool ReadKeyUsage(const asn_node* value, bool, uint64_t* bits) { return ReadBits(value, 9, INT32_MAX, bits); }

bool ReadNetscapeType(const asn_node* value, bool, uint64_t* bits) { return ReadBits(value, 8, 8, bits); }

bool ReadPurposes(const asn_node* value, bool critical, uint64_t* bits)
{
    if (!asn_node_is_hex(value, "30") || value->child == nullptr)
        return false;
    for (const asn_node* purpose = value->child; purpose != nullptr; purpose = purpose->next) {
        const auto known = std::find_if(std::begin(kPurposes), std::end(kPurposes),
                                        [purpose](const char* oid) { return asn_is_oid(purpose, oid); });
        if (known != std::end(kPurposes))
            *bits |= uint64_t{1} << (known - std::begin(kPurposes));
        else if (critical && asn_node_is_hex(purpose, "06"))
            return false;
    }
    return true;
}

/// 0 without the extension. False when it can't be read.
template <typename Read>
bool ReadUsage(const asn_x509& certificate, const char* oid, const Read& read, uint64_t* usage)
{
    *usage = 0;
    const asn_x509_extension extension = asn_x509_find_extension(certificate, oid);
    if (extension.state == EExtension::Absent)
        return true;
    const asn_node_ptr value = asn_x509_parse_extension(extension);
    uint64_t bits = X509_USAGE_PRESENT;
    if (extension.critical)
        bits |= X509_USAGE_CRITICAL;
    if (!value || !read(value.get(), extension.critical, &bits))
        return false;
    *usage = bits;
    return true;
}

/// For a certificate that doesn't say in its basic constraints whether it is a CA.
int32_t GetKindByUsage(const asn_x509& certificate)
{
    uint64_t usage;
    const bool has_key_usage = ReadUsage(certificate, kKeyUsage, ReadKeyUsage, &usage) && usage != 0;
    if (!has_key_usage)
        ReadUsage(certificate, kNetscapeType, ReadNetscapeType, &usage);
    return (usage & (has_key_usage ? X509_KEY_CERT_SIGN : X509_NETSCAPE_ANY_CA)) != 0 ? X509_CA_BY_USAGE
                                                                                      : X509_END_ENTITY;
}

} // namespace

bool asn_x509_get_usage(const asn_x509& certificate, asn_x509_usage* usage)
{
    usage->size = sizeof *usage;
    return ReadUsage(certificate, kKeyUsage, ReadKeyUsage, &usage->key_usage) &&
           ReadUsage(certificate, kExtendedKeyUsage, ReadPurposes, &usage->extended_key_usage) &&
           ReadUsage(certificate, kNetscapeType, ReadNetscapeType, &usage->netscape_type);
}

int32_t asn_x509_get_kind(const asn_x509& certificate)
{
    const bool is_self_issued = asn_node_compare(certificate.issuer, certificate.subject) == 0;
    const asn_x509_extension constraints = asn_x509_find_extension(certificate, kBasicConstraints);
    if (constraints.state == EExtension::Absent)
        return certificate.version == 0 && is_self_issued ? X509_SELF_ISSUED_V1 : GetKindByUsage(certificate);

    const asn_node_ptr value = asn_x509_parse_extension(constraints);
    if (!value)
        return -1;
    // Without cA it is an end entity. Some authorities give even that a path length, which then comes first.
    if (!asn_node_is_hex(value.get(), "30") || value->child == nullptr || asn_node_is_hex(value->child, "02"))
        return X509_END_ENTITY;
    uint8_t is_ca = 0;
    if (!asn_node_is_hex(value->child, "01") || asn_node_get_value(value->child, &is_ca, asn_decode_bool) <= 0)
        return -1;
    if (is_ca == 0)
        return X509_END_ENTITY;
    return is_self_issued ? X509_SELF_ISSUED_CA : X509_CA;
}
