/// What the crypto room costs beside the same work done by mbed TLS alone: the pairs should hardly differ.
#include "common/random_source.h"
#include "crypto/certificates/x509.h"
#include "crypto/keys/ecc_key.h"
#include "crypto/keys/rsa_key.h"
#include "crypto/keys/symmetric_ciphers.h"
#include "crypto/mbedtls_rsa.h"

#include <benchmark/benchmark.h>
#include <mbedtls/aes.h>
#include <mbedtls/base64.h>
#include <mbedtls/ecdsa.h>
#include <mbedtls/x509_crt.h>
#include <vector>

namespace {

constexpr char kMessage[] = "a message that is hashed and signed";

void Require(bool good)
{
    if (!good)
        abort(); // a failure would be fast
}

void HashMessage(uint8_t* hash)
{
    const auto* message = reinterpret_cast<const uint8_t*>(kMessage);
    Require(mbedtls_md(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), message, sizeof kMessage, hash) == 0);
}

void SignWith(CKeyAsymetric& key, uint64_t mechanism, benchmark::State& state)
{
    uint8_t signature[512];
    Require(key.SetParam(KEY_P_MECHANISM, mechanism));
    for (auto _ : state) {
        Require(key.Init(KEY_OP_SIGN) && key.Process(kMessage, sizeof kMessage));
        key.GetOutput(signature);
    }
}

/// One key for both: some take a few percent longer than others.
CRSA& GetRsaKey()
{
    static CRSA key;
    if (!key.CheckPrivateKey())
        Require(key.SetParam(RSA_P_MODULUS_BITS, 2048) && key.SetAttribute(RSA_A_PUBLIC_EXPONENT, "\1\0\1", 3) &&
                key.GenerateKey());
    return key;
}

void RsaSign(benchmark::State& state) { SignWith(GetRsaKey(), KEY_MECH_RSA_PKCS1 + DIGEST_SHA256, state); }

void RsaSignAlone(benchmark::State& state)
{
    mbedtls_rsa_context key;
    mbedtls_rsa_init(&key);
    const auto load = [&](uint64_t id, mbedtls_mpi* number) {
        uint8_t value[256];
        uint64_t length = sizeof value;
        Require(GetRsaKey().GetAttribute(id, value, &length) && mbedtls_mpi_read_binary(number, value, length) == 0);
    };
    load(RSA_A_MODULUS, &key.N);
    load(RSA_A_PUBLIC_EXPONENT, &key.E);
    load(RSA_A_PRIME_1, &key.P);
    load(RSA_A_PRIME_2, &key.Q);
    key.len = mbedtls_mpi_size(&key.N);
    Require(mbedtls_rsa_complete(&key) == 0);
    uint8_t hash[32];
    uint8_t signature[256];
    for (auto _ : state) {
        HashMessage(hash);
        Require(mbedtls_rsa_pkcs1_sign(&key, FillRandomForMbedTls, nullptr, MBEDTLS_MD_SHA256, 32, hash, signature) ==
                0);
    }
    mbedtls_rsa_free(&key);
}

void EccSign(benchmark::State& state)
{
    CECC key;
    Require(key.SetParamString(ECC_P_CURVE_OID, "1.2.840.10045.3.1.7") && key.GenerateKey());
    SignWith(key, KEY_MECH_ECDSA + DIGEST_SHA256, state);
}

void EccSignAlone(benchmark::State& state)
{
    mbedtls_ecp_keypair key;
    mbedtls_ecp_keypair_init(&key);
    Require(mbedtls_ecp_gen_key(MBEDTLS_ECP_DP_SECP256R1, &key, FillRandomForMbedTls, nullptr) == 0);
    mbedtls_mpi r, s;
    mbedtls_mpi_init(&r);
    mbedtls_mpi_init(&s);
    uint8_t hash[32];
    for (auto _ : state) {
        HashMessage(hash);
        Require(mbedtls_ecdsa_sign(&key.grp, &r, &s, &key.d, hash, sizeof hash, FillRandomForMbedTls, nullptr) == 0);
    }
    mbedtls_mpi_free(&r);
    mbedtls_mpi_free(&s);
    mbedtls_ecp_keypair_free(&key);
}

constexpr size_t kMebibyte = 1 << 20;
constexpr uint8_t kAesKey[16] = {1};

void AesCbc(benchmark::State& state)
{
    std::vector<uint8_t> data(kMebibyte);
    std::vector<uint8_t> output(kMebibyte);
    uint8_t iv[16] = {};
    CAES key;
    Require(key.SetAttribute(SYM_A_VALUE, kAesKey, sizeof kAesKey) && key.SetAttribute(SYM_A_IV, iv, sizeof iv) &&
            key.SetParam(SYM_P_MODE, SYM_MODE_CBC));
    for (auto _ : state) {
        uint64_t length = output.size();
        Require(key.Init(SYM_DIR_ENCRYPT) && key.Process(data.data(), data.size(), output.data(), &length));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kMebibyte));
}

void AesCbcAlone(benchmark::State& state)
{
    std::vector<uint8_t> data(kMebibyte);
    std::vector<uint8_t> output(kMebibyte);
    uint8_t iv[16] = {};
    mbedtls_aes_context key;
    mbedtls_aes_init(&key);
    for (auto _ : state)
        Require(mbedtls_aes_setkey_enc(&key, kAesKey, 128) == 0 &&
                mbedtls_aes_crypt_cbc(&key, MBEDTLS_AES_ENCRYPT, kMebibyte, iv, data.data(), output.data()) == 0);
    mbedtls_aes_free(&key);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kMebibyte));
}

constexpr char kCertificate[] =
    "MIIDeDCCAmCgAwIBAgIUQPO3N45j5PceXemGs5vtNbRr7SswDQYJKoZIhvcNAQELBQAwMzELMAkGA1UEBhMCU0sxEDAOBgNVBAoMB0V4YW1w"
    "bGUxEjAQBgNVBAMMCUJlbmNobWFyazAeFw0yNjEyMjYwNTMyNThaFw0zNjEyMjMwNTMyNThaMDMxCzAJBgNVBAYTAlNLMRAwDgYDVQQKDAdF"
    "eGFtcGxlMRIwEAYDVQQDDAlCZW5jaG1hcmswggEiMA0GCSqGSIb3DQEBAQUAA4IBDwAwggEKAoIBAQCojdW015J/tnRUaQv8+G9yBll8n5kA"
    "UjZKA0EPznCff+Yi0MhRO0lAQ5EbTr+/j9CiMOweIbq3n5wUBK0xg4mHgUJYFBCKe+TNspzOmZDYSbvM6l4fL4DDkgvIvdkjfST1vV8d8mXT"
    "JxrgJR3xO/VMvy6+maeO6ZUlMoN5zAPUv7ANq9lyvvJi/zkm0zwjLvRU2yf5EH7LT/xtcHACAMpHPxxrQCYEnP3vEhDzoSeFSmC7ix23fRj3"
    "3V3jb8NHGwnT/oOZyJgNvIeQ3Ohwb4pMveYL8ozTHIylVdAtVMR1g43S4sESXD9uoCXj9LW4Lb8qwJ/yifO7LYFMxT2H+fp5AgMBAAGjgYMw"
    "gYAwHQYDVR0OBBYEFJVGHMbSMprEv3Vwc2sh+TwDIwKDMB8GA1UdIwQYMBaAFJVGHMbSMprEv3Vwc2sh+TwDIwKDMA8GA1UdEwEB/wQFMAMB"
    "Af8wDgYDVR0PAQH/BAQDAgbAMB0GA1UdJQQWMBQGCCsGAQUFBwMCBggrBgEFBQcDBDANBgkqhkiG9w0BAQsFAAOCAQEAgfOTze6q7FYKEbg+"
    "c/a/JfIaRRToPJKETPQGTQCGBPFcBHxp0C2wBoxFq3VgpyqLMxX2dPAf+VdFMSxN2f7iDRNloHUOuAiYAUYWerz6zJ4QWgIWVcsrmKQ/EUS1"
    "YGdz9eZsjPEAJhRq2lXSAttrK9LZ8dbHWOuOWEiO6oU+r4hoOk0ppYlL+DoNAreD045cR5V6ABwKoU6IUr5qtUoV7I+ou/XWluUc3XQGEkmC"
    "C+1Xb/jE9vkfmEOYWR3ejIeXJqVgGl+R1VS0nwNu37ZTllwDHztDb0leLK4aQ4J72M7EyNet9pmXkMBNNDyYof1uyhezO2xlhgpN7OTeCIW2"
    "5g==";

std::vector<uint8_t> GetCertificate()
{
    std::vector<uint8_t> der(sizeof kCertificate);
    size_t size = 0;
    const auto* text = reinterpret_cast<const uint8_t*>(kCertificate);
    Require(mbedtls_base64_decode(der.data(), der.size(), &size, text, sizeof kCertificate - 1) == 0);
    der.resize(size);
    return der;
}

void ParseCertificate(benchmark::State& state)
{
    const std::vector<uint8_t> der = GetCertificate();
    for (auto _ : state) {
        asn_x509* certificate = nullptr;
        Require(asn_x509_init(der.data(), der.size(), &certificate) == 0);
        asn_x509_free(certificate);
    }
}

void ParseCertificateAlone(benchmark::State& state)
{
    const std::vector<uint8_t> der = GetCertificate();
    for (auto _ : state) {
        mbedtls_x509_crt certificate;
        mbedtls_x509_crt_init(&certificate);
        Require(mbedtls_x509_crt_parse_der(&certificate, der.data(), der.size()) == 0);
        mbedtls_x509_crt_free(&certificate);
    }
}

} // namespace

BENCHMARK(RsaSign);
BENCHMARK(RsaSignAlone);
BENCHMARK(EccSign);
BENCHMARK(EccSignAlone);
BENCHMARK(AesCbc);
BENCHMARK(AesCbcAlone);
BENCHMARK(ParseCertificate);
BENCHMARK(ParseCertificateAlone);
