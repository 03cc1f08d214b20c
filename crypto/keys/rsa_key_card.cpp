/// What an RSA key does with a message besides the RSA operation, which a card may do.
#include "crypto/keys/pkcs1_encoding.h"
#include "crypto/keys/rsa_key.h"
#include "crypto/mbedtls_rsa.h"

namespace {

CSecureBytes ToBytes(const uint8_t* data, uint64_t length) { return CSecureBytes(data, data + length); }

CSecureBytes TakeResult(std::optional<CSecureBytes> result)
{
    if (!result)
        throw CKeyAsymetricException(KEY_FUNCTION_FAILED);
    return std::move(*result);
}

} // namespace

uint64_t CRSA::GetTrueModulusBits() const
{
    return m_rsa->len != 0 ? mbedtls_mpi_bitlen(&m_rsa->N) : 8 * GetKeyBytes();
}

void CRSA::EncodeForSigning(const key_message& message)
{
    if (GetScheme() == KEY_MECH_RSA_RAW)
        return; // the output holds the message behind zeros
    const mbedtls_md_type_t digest = SetPadding(message);
    const CSecureBytes data = ToBytes(message.data, message.length);
    m_output = TakeResult(GetScheme() == KEY_MECH_RSA_PKCS1 ? EncodePkcs1Signature(digest, data, GetKeyBytes())
                                                            : EncodePss(digest, data, GetTrueModulusBits()));
}

void CRSA::VerifyEncoding(const key_message& message)
{
    const mbedtls_md_type_t digest = SetPadding(message);
    const CSecureBytes data = ToBytes(message.data, message.length);
    Require(GetScheme() == KEY_MECH_RSA_PKCS1 ? EncodePkcs1Signature(digest, data, GetKeyBytes()) == m_output
                                              : IsPssEncodingOf(m_output, digest, data, GetTrueModulusBits()),
            KEY_SIGNATURE_INVALID);
}

void CRSA::EncodeForEncryption(const key_message& message)
{
    m_output = TakeResult(EncodePkcs1Message(ToBytes(message.data, message.length), GetKeyBytes()));
}

void CRSA::DecodeDecrypted(const key_message& message)
{
    const CSecureBytes block = ToBytes(message.data, message.length);
    if (GetScheme() == KEY_MECH_RSA_RAW)
        m_output = block;
    else if (GetScheme() == KEY_MECH_RSA_PKCS1)
        m_output = TakeResult(DecodePkcs1Message(block));
    else
        m_output = TakeResult(DecodeOaep(block, GetMbedTlsDigest(GetDigestType())));
}
