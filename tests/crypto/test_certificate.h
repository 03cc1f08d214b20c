/// Certificates made by openssl, and what tests read of them.
#pragma once

#include "crypto/certificates/x509.h"
#include "tests/crypto/openssl.h"

constexpr const char* kTestKey = "ec -pkeyopt ec_paramgen_curve:P-256";
constexpr const char* kTestSubject = "/CN=Test";

/// A self-issued certificate with these extensions, one a line as openssl's configuration has them. It stays in the
/// file cert.der too.
std::vector<uint8_t> MakeCertificate(const COpenssl& openssl, const std::string& extensions,
                                     const std::string& key = kTestKey, const std::string& subject = kTestSubject);
std::vector<uint8_t> MakeVersion1Certificate(const COpenssl& openssl);

/// Null when it is no certificate.
asn_x509_ptr ReadCertificate(const std::vector<uint8_t>& der);
/// Empty when it is absent; checks that the size asked for is enough.
std::vector<uint8_t> GetField(const asn_x509_ptr& certificate, uint32_t field);
void ReadAllFields(const asn_x509_ptr& certificate);
