#include "crypto/digest_info.h"

#include "crypto/asn/asn_reader.h"

namespace {

struct digest_row
{
    asn_digest_id id;
    const char* oid;
};

constexpr digest_row kDigests[] = {
    {asn_digest_id::Sha1, "1.3.14.3.2.26"},
    {asn_digest_id::Sha224, "2.16.840.1.101.3.4.2.4"},
    {asn_digest_id::Sha256, "2.16.840.1.101.3.4.2.1"},
    {asn_digest_id::Sha384, "2.16.840.1.101.3.4.2.2"},
    {asn_digest_id::Sha512, "2.16.840.1.101.3.4.2.3"},
};

asn_digest_id FindDigest(const std::string& oid)
{
    for (const digest_row& row : kDigests)
        if (oid == row.oid)
            return row.id;
    return asn_digest_id::Other;
}

} // namespace

asn_digest_info* asn_digest_info_init(const void* data, uint64_t length)
{
    const asn_node_ptr tree = asn_parse_single(data, length, "30");
    return asn_make_record<asn_digest_info>([&tree](asn_digest_info& info) {
        CAsnReader parts(tree.get());
        CAsnReader algorithm(parts.Take(0x30));
        char oid[kBerOidTextSize];
        if (!asn_read_oid(algorithm.TakeAny(), oid))
            return false;
        algorithm.Take(0x05);
        info.oid = oid;
        info.hash = FindDigest(info.oid);
        return algorithm.IsAtEnd() && asn_read_value(parts.Take(0x04), asn_decode_octets, &info.digest) &&
               parts.IsAtEnd();
    });
}

void asn_digest_info_free(asn_digest_info* info) { delete info; }
