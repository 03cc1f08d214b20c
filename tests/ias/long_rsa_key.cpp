#include "tests/ias/long_rsa_key.h"

#include "common/random_source.h"

#include <stdexcept>

namespace {

constexpr char kPrime1[] =
    "ECFEF427A968D459878D9293B8B323978FE88B1CC7CB2E5D29D0CFACEDD434C958A960289D0CD12E9D13698ED1"
    "7DCA342C56A6F775CC17AA3812D9EE550B55B61E3FFD8DDAF981A02B7143F21A6CED8B27CCDC7977A0738567661D"
    "668A6274EF75ED53BAAD26D107A6BFEFA2B05546044319132C70FF840DE401D252159941266BE6B3F09265D3C2D9"
    "0CF402AB8435A71E716A7098F4E326010D9587D2A22839AF7BA73408A5B532116A2992E6CEF06ED28A69AEF63403"
    "3FAC4E51081E31AD14E9DA4CFC19FDB6EE301C4D79BCAB9463ECEDA577F1BC992B0D48E7518C8F2C31DDC763F894"
    "C24E9C6E2AE8D7574C3773705A61EED686F7DC0434ABF0FE49AD2B";
constexpr char kPrime2[] =
    "FCC7709178534F91F1F65F6C343AF7F6C2B507F707AFCC4601EF91FCE6CC67FA59587E59CBCEA4F04A817CFA66"
    "8E651BDA281669E950C41D7FEAE9A90561C8632A05E5E3922C592CF483C61ECD05A33C8A2BC0D448030CB2FBFEA3"
    "752B00E1242843AD3A370610568CB5566B5884A1DE3610930E96EDD5D390E227ACA7B847192420F828BD429DD196"
    "776BC847D7093F40E0D72FFC0C365FD691CAB6029C2C7D36BDDE70D953F2C86C727C87FF652CB7C847B3EF281008"
    "45516CFD8FC27244BC40A20C4E3CE01EEE73A1BAFBF72AC8184C17B9E672A801956956201F2A1BED7993CA23F088"
    "27C3D9ED31A9305C86648ABADAD8E8AA6C42C0BD421CC59FDC7943";

struct Number
{
    Number() { mbedtls_mpi_init(&value); }
    ~Number() { mbedtls_mpi_free(&value); }
    mbedtls_mpi value;
};

} // namespace

LongRsaKey::LongRsaKey()
{
    mbedtls_rsa_init(&m_context);
    Number p, q, e;
    if (mbedtls_mpi_read_string(&p.value, 16, kPrime1) != 0 || mbedtls_mpi_read_string(&q.value, 16, kPrime2) != 0 ||
        mbedtls_mpi_lset(&e.value, 65537) != 0 ||
        mbedtls_rsa_import(&m_context, nullptr, &p.value, &q.value, nullptr, &e.value) != 0 ||
        mbedtls_rsa_complete(&m_context) != 0)
        throw std::logic_error("no RSA key");
}

Bytes LongRsaKey::encipher(const Bytes& plain)
{
    Bytes cryptogram(kSize);
    if (mbedtls_rsa_pkcs1_encrypt(&m_context, FillRandomForMbedTls, nullptr, plain.size(), plain.data(),
                                  cryptogram.data()) != 0)
        throw std::logic_error("not enciphered");
    return cryptogram;
}

void LongRsaKey::fill(c_ias_applet_key_rsa& object)
{
    Number n, p, q, e, dp, dq, iq;
    mbedtls_rsa_export(&m_context, &n.value, &p.value, &q.value, nullptr, &e.value);
    mbedtls_rsa_export_crt(&m_context, &dp.value, &dq.value, &iq.value);
    const std::pair<uint32_t, Number*> values[] = {
        {kRsaModulus, &n},    {kRsaPublicExponent, &e}, {kRsaPrime1, &p},       {kRsaPrime2, &q},
        {kRsaExponent1, &dp}, {kRsaExponent2, &dq},     {kRsaCoefficient, &iq},
    };
    for (const auto& [id, number] : values) {
        Bytes bytes(mbedtls_mpi_size(&number->value));
        mbedtls_mpi_write_binary(&number->value, bytes.data(), bytes.size());
        object.set_bytes(id, bytes.data(), bytes.size());
    }
}
