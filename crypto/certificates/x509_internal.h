/// What the sources of the X.509 accessor share among themselves.
#pragma once

#include "crypto/asn/asn_reader.h"
#include "crypto/certificates/x509.h"

#include <cstring>

constexpr uint32_t kX509Magic = 0xA0;
constexpr int32_t kVersion3 = 2;

/// The size of a field; writes it where there is an output.
inline int asn_x509_write(const void* field, size_t size, void* output)
{
    if (output != nullptr)
        memcpy(output, field, size);
    return static_cast<int>(size);
}

enum class EExtension
{
    Absent,
    Unreadable,
    Present,
};

struct asn_x509_extension
{
    EExtension state = EExtension::Absent;
    bool critical = false;
    const asn_node* value = nullptr; // the OCTET STRING
};

asn_x509_extension asn_x509_find_extension(const asn_x509& certificate, const char* oid);
/// The elements inside the extension's value; null when it is not DER.
asn_node_ptr asn_x509_parse_extension(const asn_x509_extension& extension);

/// False when a usage extension is there but can't be read.
bool asn_x509_get_usage(const asn_x509& certificate, asn_x509_usage* usage);
/// One of asn_x509_kind, or -1.
int32_t asn_x509_get_kind(const asn_x509& certificate);

/// A new SEQUENCE of copies of the two elements; null on lack of memory.
asn_node* asn_x509_issuer_and_serial(const asn_x509& certificate);

// Field readers, each for the whole contract of asn_x509_get.
int asn_x509_get_rsa_key(const asn_x509& certificate, void* output);
int asn_x509_get_rsa_key_der(const asn_x509& certificate, void* output);
int asn_x509_get_ec_key(const asn_x509& certificate, void* output);
int asn_x509_get_ec_point(const asn_x509& certificate, void* output);
int asn_x509_get_alt_name(const asn_x509& certificate, void* output);
int asn_x509_get_authority_key_id(const asn_x509& certificate, void* output);
int asn_x509_get_subject_key_id(const asn_x509& certificate, void* output);
int asn_x509_get_qc_statements(const asn_x509& certificate, void* output);
int asn_x509_get_is_seal(const asn_x509& certificate, void* output);
