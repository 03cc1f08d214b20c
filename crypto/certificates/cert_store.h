/// The certificates that a card keeps in one file, as a PKCS#7 SignedData without signatures.
#pragma once

#include "crypto/asn/asn_node.h"

constexpr uint32_t kAsnStoreMagic = 16;

// A card of 64 KB holds some 320 of the smallest real certificates, and 130 KB when they are decompressed. The time of
// the searches grows by the square, so that a file of more than these counts as malformed, and none is made.
constexpr size_t kMaxStoreCertificates = 512;
constexpr uint64_t kMaxStoreSize = 0x60000;

struct asn_msroots_store
{
    uint32_t magic = kAsnStoreMagic;
    // Two chains, in each of which no two have the same DER.
    asn_node_ptr certificates;
    asn_node_ptr hidden; // what this generation does not show; it stays in the file, behind the others
};

/// From the file, of which only the first element counts, or empty from nothing. When it returns -1 there may be a
/// store too, which the caller frees.
int asn_msroots_store_init(const void* data, uint64_t length, asn_msroots_store** store);
int asn_msroots_store_free(asn_msroots_store* store);
using asn_msroots_store_ptr = std::unique_ptr<asn_msroots_store, asn_release<asn_msroots_store_free>>;

/// 0 on success. The size receives that of the file; with an output it says first how much fits there.
int asn_msroots_store_build(const asn_msroots_store* store, uint8_t* output, uint64_t* size);

/// As asn_write_sized, unless the file of a store would be too large.
int asn_write_store(const asn_node* file, uint8_t* output, uint64_t* size);

/// Gives the certificate after the cursor, which starts at -1. Without an output the size receives what it needs, and
/// the result counts the certificates left. With an output it counts those behind the one written.
int asn_msroots_store_enum(const asn_msroots_store* store, int32_t* cursor, uint8_t* output, uint64_t* size);

/// 1 when the certificate is added, 0 when it is there already.
int asn_msroots_store_set(asn_msroots_store* store, const void* certificate, uint64_t length);
/// 1 when exactly these bytes were there and are removed, 0 when they were not.
int asn_msroots_store_remove(asn_msroots_store* store, const void* certificate, uint64_t length);
