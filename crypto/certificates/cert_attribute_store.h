/// The PKCS#11 attributes of the certificates in a store, which the card keeps in a file of their own.
#pragma once

#include "crypto/certificates/cert_store.h"

#include <vector>

struct asn_msroots_attribute_store
{
    struct entry
    {
        asn_node_ptr key;        // issuer and serial number of the certificate
        asn_node_ptr attributes; // any element
    };

    uint32_t magic = kAsnStoreMagic;
    std::vector<entry> entries;
};

/// 0 on success; from nothing an empty store. There is no store when it fails.
int asn_msroots_attribute_store_init(const void* data, uint64_t length, asn_msroots_attribute_store** store);
int asn_msroots_attribute_store_free(asn_msroots_attribute_store* store);
using asn_msroots_attribute_store_ptr =
    std::unique_ptr<asn_msroots_attribute_store, asn_release<asn_msroots_attribute_store_free>>;

/// As asn_msroots_store_build, but an empty store makes an empty file.
int asn_msroots_attribute_store_build(const asn_msroots_attribute_store* store, uint8_t* output, uint64_t* size);

// By the certificate's DER: 1 when it is found, 0 when not, -1 when it is no certificate.

/// The attributes stay the store's.
int asn_msroots_attribute_store_get(const asn_msroots_attribute_store* store, const void* certificate, uint64_t length,
                                    const asn_node** attributes);
/// Stores a copy of the attributes; 1 on success.
int asn_msroots_attribute_store_set(asn_msroots_attribute_store* store, const void* certificate, uint64_t length,
                                    const asn_node* attributes);
int asn_msroots_attribute_store_remove(asn_msroots_attribute_store* store, const void* certificate, uint64_t length);

/// Drops the attributes of all certificates that are not in the certificate store.
int asn_msroots_attribute_store_synchronize(asn_msroots_attribute_store* store, const asn_msroots_store* certificates);
