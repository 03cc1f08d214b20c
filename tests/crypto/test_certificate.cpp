#include "tests/crypto/test_certificate.h"

#include <gtest/gtest.h>

std::vector<uint8_t> MakeCertificate(const COpenssl& openssl, const std::string& extensions, const std::string& key,
                                     const std::string& subject)
{
    openssl.WriteFile("config", "[req]\ndistinguished_name=name\nx509_extensions=extensions\n[name]\n[extensions]\n" +
                                    extensions + "\n");
    openssl.Run("req -x509 -utf8 -config config -days 3 -nodes -keyout key -outform DER -out cert.der -newkey " + key +
                " -subj '" + subject + "'");
    return openssl.ReadFile("cert.der");
}

std::vector<uint8_t> MakeVersion1Certificate(const COpenssl& openssl)
{
    openssl.WriteFile("config", "[req]\ndistinguished_name=name\n[name]\n");
    const std::string arguments = "req -x509 -config config -nodes -keyout key -outform DER -out cert.der -newkey " +
                                  std::string(kTestKey) + " -subj " + kTestSubject;
    // OpenSSL 3.5 makes version 3 without this option, which 3.0 doesn't know.
    openssl.Run(arguments + " -x509v1 2>unknown || openssl " + arguments);
    return openssl.ReadFile("cert.der");
}

asn_x509_ptr ReadCertificate(const std::vector<uint8_t>& der)
{
    asn_x509* certificate = nullptr;
    const int result = asn_x509_init(der.data(), der.size(), &certificate);
    EXPECT_EQ(result == 0, certificate != nullptr);
    return asn_x509_ptr(certificate);
}

std::vector<uint8_t> GetField(const asn_x509_ptr& certificate, uint32_t field)
{
    const int needed = asn_x509_get(certificate.get(), field);
    if (needed <= 0)
        return {};
    std::vector<uint8_t> value(static_cast<size_t>(needed));
    const int written = asn_x509_get(certificate.get(), field, value.data());
    EXPECT_GE(written, 0);
    EXPECT_LE(written, needed);
    return value;
}

void ReadAllFields(const asn_x509_ptr& certificate)
{
    for (uint32_t field = X509_VERSION; certificate && field <= X509_IS_SEAL; ++field)
        GetField(certificate, field);
    for (uint32_t form = X509_NAME_DER; certificate && form <= X509_NAME_OIDS; ++form) {
        GetField(certificate, X509_ISSUER | form);
        GetField(certificate, X509_SUBJECT | form);
    }
}
