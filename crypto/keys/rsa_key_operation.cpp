/// What an RSA key does with a message.
#include "crypto/keys/rsa_key.h"

#include "common/random_source.h"
#include "crypto/mbedtls_rsa.h"

#include <algorithm>
#include <cstring>

namespace {

/// The SHA digest of this length, for data that already is one.
mbedtls_md_type_t FindShaByLength(uint64_t length)
{
    for (uint64_t type = DIGEST_SHA1; type <= DIGEST_LAST; ++type)
        if (mbedtls_md_get_size(mbedtls_md_info_from_type(GetMbedTlsDigest(type))) == length)
            return GetMbedTlsDigest(type);
    return MBEDTLS_MD_NONE;
}

} // namespace

mbedtls_md_type_t CRSA::SetPadding(const key_message& message)
{
    mbedtls_md_type_t digest = GetMbedTlsDigest(GetDigestType());
    if (GetScheme() == KEY_MECH_RSA_PKCS1) {
        mbedtls_rsa_set_padding(m_rsa.get(), MBEDTLS_RSA_PKCS_V15, MBEDTLS_MD_NONE);
        return digest;
    }
    if (digest == MBEDTLS_MD_NONE)
        digest = FindShaByLength(message.length);
    mbedtls_rsa_set_padding(m_rsa.get(), MBEDTLS_RSA_PKCS_V21, digest);
    return digest;
}

void CRSA::FillOutput(const key_message& message, bool atEnd)
{
    Require(message.length <= GetKeyBytes(), KEY_DATA_LEN_RANGE);
    m_output.assign(GetKeyBytes(), 0);
    memcpy(m_output.data() + (atEnd ? m_output.size() - message.length : 0), message.data, message.length);
}

void CRSA::Sign(const key_message& message)
{
    FillOutput(message, GetScheme() == KEY_MECH_RSA_RAW);
    if (IsPrepareOnly())
        return;
    EncodeForSigning(message); // mbed TLS would shorten the salt of PSS for a short key.
    uint8_t* output = m_output.data();
    if (!IsPaddingOnly())
        Require(mbedtls_rsa_private(m_rsa.get(), FillRandomForMbedTls, nullptr, output, output) == 0,
                KEY_FUNCTION_FAILED);
}

void CRSA::Verify(const key_message& message)
{
    // mbed TLS reads as many bytes as the modulus has.
    Require(m_output.size() == GetKeyBytes(), KEY_SIGNATURE_LEN_RANGE);
    uint8_t* signature = m_output.data();
    if (GetScheme() == KEY_MECH_RSA_RAW) {
        Require(mbedtls_rsa_public(m_rsa.get(), signature, signature) == 0, KEY_SIGNATURE_INVALID);
        const auto isSet = [](uint8_t byte) { return byte != 0; };
        const uint8_t* end = message.data + message.length;
        Require(std::equal(std::find_if(message.data, end, isSet), end,
                           std::find_if(m_output.begin(), m_output.end(), isSet), m_output.end()),
                KEY_SIGNATURE_INVALID);
        return;
    }
    Require(message.length <= m_output.size(), KEY_DATA_LEN_RANGE);
    if (IsPaddingOnly())
        return VerifyEncoding(message);
    const mbedtls_md_type_t digest = SetPadding(message);
    Require(mbedtls_rsa_pkcs1_verify(m_rsa.get(), digest, static_cast<unsigned>(message.length), message.data,
                                     signature) == 0,
            KEY_SIGNATURE_INVALID);
}

void CRSA::Encrypt(const key_message& message)
{
    if (IsPaddingOnly() && GetScheme() == KEY_MECH_RSA_PKCS1)
        return EncodeForEncryption(message);
    int failed = 0;
    if (GetScheme() == KEY_MECH_RSA_RAW) {
        FillOutput(message, true);
        failed = mbedtls_rsa_public(m_rsa.get(), m_output.data(), m_output.data());
    } else {
        SetPadding(message);
        m_output.assign(GetKeyBytes(), 0);
        failed = mbedtls_rsa_pkcs1_encrypt(m_rsa.get(), FillRandomForMbedTls, nullptr, message.length, message.data,
                                           m_output.data());
    }
    Require(!failed, KEY_FUNCTION_FAILED);
}

void CRSA::Decrypt(const key_message& message)
{
    const bool raw = GetScheme() == KEY_MECH_RSA_RAW;
    if (raw && IsPrepareOnly())
        return FillOutput(message, false);

    Require(message.length == GetKeyBytes(), KEY_DATA_LEN_RANGE);
    if (IsPaddingOnly())
        return DecodeDecrypted(message);
    m_output.assign(GetKeyBytes(), 0);
    size_t length = m_output.size();
    int failed = 0;
    if (raw) {
        failed = mbedtls_rsa_private(m_rsa.get(), FillRandomForMbedTls, nullptr, message.data, m_output.data());
    } else {
        SetPadding(message);
        failed = mbedtls_rsa_pkcs1_decrypt(m_rsa.get(), FillRandomForMbedTls, nullptr, &length, message.data,
                                           m_output.data(), m_output.size());
    }
    Require(!failed, KEY_FUNCTION_FAILED);
    m_output.resize(length);
}
