/// X.509 certificates: parse one, then ask for its fields by number.
#pragma once

#include "crypto/asn/asn_node.h"

/// A parsed certificate. The nodes belong to the tree; those of absent parts are null.
struct asn_x509
{
    uint32_t magic = 0;
    int32_t version = 0; // as written: 2 for version 3
    asn_node_ptr tree;

    const asn_node* serial = nullptr;
    const asn_node* signature = nullptr;
    const asn_node* issuer = nullptr;
    const asn_node* validity = nullptr;
    const asn_node* not_before = nullptr;
    const asn_node* not_after = nullptr;
    const asn_node* subject = nullptr;
    const asn_node* key_info = nullptr;
    const asn_node* key_algorithm = nullptr;
    const asn_node* key_parameters = nullptr;
    const asn_node* key_bits = nullptr;
    const asn_node* issuer_unique_id = nullptr;
    const asn_node* subject_unique_id = nullptr;
    const asn_node* extensions = nullptr;

    const asn_node* signature_algorithm = nullptr;
    const asn_node* signature_oid = nullptr;
    const asn_node* signature_parameters = nullptr;
    const asn_node* signature_value = nullptr;
};

enum asn_x509_field : uint32_t
{
    X509_VERSION = 1,            // int32_t
    X509_SERIAL_DER = 2,         // the INTEGER element
    X509_SERIAL = 3,             // its value without a sign octet
    X509_KIND = 16,              // int32_t, one of asn_x509_kind
    X509_ISSUER_AND_SERIAL = 17, // a SEQUENCE of the two
    X509_NOT_BEFORE = 32,        // "YYYYMMDDhhmmss" with a zero
    X509_NOT_AFTER = 33,
    X509_KEY_ALGORITHM_DER = 64, // the AlgorithmIdentifier
    X509_KEY_ALGORITHM = 65,     // dotted text with a zero
    X509_KEY_PARAMETERS = 66,    // the element after the identifier
    X509_SIGNATURE_ALGORITHM_DER = 80,
    X509_SIGNATURE_ALGORITHM = 81,
    X509_SIGNATURE_PARAMETERS = 82,
    X509_RSA_KEY = 96,     // asn_x509_rsa_key, followed by the bytes it points to
    X509_RSA_KEY_DER = 97, // the RSAPublicKey
    X509_EC_KEY = 112,     // asn_x509_ec_key, followed by the bytes it points to
    X509_EC_POINT = 113,
    // Version 3 only: other certificates, and those without the extension, have 0 bytes.
    X509_USAGE = 128,            // asn_x509_usage
    X509_SUBJECT_ALT_NAME = 129, // the GeneralNames
    X509_AUTHORITY_KEY_ID = 130,
    X509_SUBJECT_KEY_ID = 131,
    X509_QC_STATEMENTS = 132,
    X509_IS_SEAL = 133, // uint64_t, of every certificate
    // The two names: with X509_NAME_DER, or a mode or one attribute's bit as asn_x509_name_text takes them.
    X509_ISSUER = 0x10000000,
    X509_SUBJECT = 0x20000000,
};

// Values of X509_KEY_ALGORITHM.
constexpr const char* kRsaKeyAlgorithm = "1.2.840.113549.1.1.1";
constexpr const char* kEcKeyAlgorithm = "1.2.840.10045.2.1";

enum asn_x509_kind : int32_t
{
    X509_END_ENTITY = 0,
    X509_CA = 1,
    X509_SELF_ISSUED_CA = 2,
    X509_SELF_ISSUED_V1 = 3,
    X509_CA_BY_USAGE = 4, // says so by its key usage or Netscape type alone
};

struct asn_octets
{
    const uint8_t* data;
    uint64_t length;
};

struct asn_x509_rsa_key
{
    asn_octets modulus;
    asn_octets exponent;
};

struct asn_x509_ec_key
{
    asn_octets p;
    asn_octets a;
    asn_octets b;
    asn_octets g;
    asn_octets n;
    asn_octets h; // null when the parameters have none
    asn_octets point;
};

/// Each usage is 0 without its extension, or else the bits below with X509_USAGE_PRESENT.
struct asn_x509_usage
{
    uint64_t size;
    uint64_t key_usage;
    uint64_t extended_key_usage;
    uint64_t netscape_type;
};

enum asn_x509_usage_bit : uint64_t
{
    X509_USAGE_PRESENT = 0x80000000,
    X509_USAGE_CRITICAL = 0x40000000,

    // Key usages have the order of their BIT STRING.
    X509_KEY_CERT_SIGN = 0x20,

    X509_EXTENDED_SMARTCARD_LOGON = 0x100,
    X509_EXTENDED_REQUEST_AGENT = 0x200,

    X509_NETSCAPE_ANY_CA = 0xE0,
};

/// 0, or -1 for anything but a certificate; elements after it don't matter.
int asn_x509_init(const void* data, uint64_t length, asn_x509** certificate);
int asn_x509_free(asn_x509* certificate);
using asn_x509_ptr = std::unique_ptr<asn_x509, asn_release<asn_x509_free>>;

/// The size of a field, written when there is an output; -1 on failure.
int asn_x509_get(const asn_x509* certificate, uint32_t field, void* output = nullptr);

/// How a name is written: one of the forms with the bits of the wanted attribute types (x500_attributes.h).
enum asn_x509_name_form : uint32_t
{
    X509_NAME_DER = 1,
    X509_NAME_VALUES = 2, // Jan Novak, Prague
    X509_NAME_SHORT = 3,  // CN=Jan Novak, L=Prague
    X509_NAME_OIDS = 4,   // 2.5.4.3=Jan Novak, 2.5.4.7=Prague
    X509_NAME_ALL = 0xFFFFFF0,
};

/// The length of the text, which has no terminator; without an output what to allocate, a terminator included.
int asn_x509_name_text(const asn_node* name, uint32_t mode, char* output = nullptr);

/// 1 for a self-issued CA or version-1 certificate, 0 for anything else.
int asn_x509_is_root(const asn_node* node);
