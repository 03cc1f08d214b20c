/// A DigestInfo of PKCS#1: a digest and the name of its algorithm.
#pragma once

#include "crypto/asn/asn_release.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// Not the numbers of the digest classes: those begin with MD5.
enum class asn_digest_id : uint32_t
{
    Other = 0,
    Sha1 = 1,
    Sha224 = 2,
    Sha256 = 3,
    Sha384 = 4,
    Sha512 = 5,
};

struct asn_digest_info
{
    asn_digest_id hash;
    std::string oid; // dotted
    std::vector<uint8_t> digest;
};

/// Null unless the input is exactly one DigestInfo.
asn_digest_info* asn_digest_info_init(const void* data, uint64_t length);
void asn_digest_info_free(asn_digest_info* info);
using asn_digest_info_ptr = std::unique_ptr<asn_digest_info, asn_release<asn_digest_info_free>>;
