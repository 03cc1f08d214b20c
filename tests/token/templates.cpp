#include "tests/token/templates.h"

#include "crypto/keys/rsa_key_der.h"
#include "tests/crypto/openssl.h"

namespace {

const asn_rsa_private_key& GetRsaKey()
{
    static const asn_rsa_private_key_ptr key = [] {
        const std::string der = COpenssl().Run("rsa -traditional -outform DER -in '" RSA_KEY_FILE "'");
        return asn_rsa_private_key_ptr(asn_rsa_private_key_init(der.data(), der.size()));
    }();
    return *key;
}

Bytes ToBytes(const CSecureBytes& number) { return {number.begin(), number.end()}; }

Attrs Rsa(CK_OBJECT_CLASS objectClass)
{
    return {{CKA_CLASS, objectClass},
            {CKA_KEY_TYPE, CKK_RSA},
            {CKA_MODULUS, ToBytes(GetRsaKey().n)},
            {CKA_PUBLIC_EXPONENT, ToBytes(GetRsaKey().e)}};
}

Attrs Ec(CK_OBJECT_CLASS objectClass)
{
    return {{CKA_CLASS, objectClass}, {CKA_KEY_TYPE, CKK_EC}, {CKA_EC_PARAMS, P256()}};
}

} // namespace

std::vector<CK_ATTRIBUTE> ToEntries(const Attrs& attributes)
{
    std::vector<CK_ATTRIBUTE> entries;
    for (const Attr& attribute : attributes)
        entries.push_back({attribute.type, const_cast<uint8_t*>(attribute.value.data()), attribute.value.size()});
    return entries;
}

Attrs Data() { return {{CKA_CLASS, CKO_DATA}, {CKA_LABEL, "note"}}; }

Attrs TokenCertificate()
{
    return kOnToken +
           Attrs{{CKA_CLASS, CKO_CERTIFICATE}, {CKA_CERTIFICATE_TYPE, CKC_X_509}, {CKA_VALUE, FromHexText("3000")}};
}

Attrs Secret(CK_KEY_TYPE keyType, Bytes value)
{
    return {{CKA_CLASS, CKO_SECRET_KEY}, {CKA_KEY_TYPE, keyType}, {CKA_VALUE, std::move(value)}};
}

Attrs Aes() { return Secret(CKK_AES, FromHexText("000102030405060708090A0B0C0D0E0F")); }

Attrs RsaPublic() { return Rsa(CKO_PUBLIC_KEY); }

Attrs RsaPrivate()
{
    const asn_rsa_private_key& key = GetRsaKey();
    return Rsa(CKO_PRIVATE_KEY) + Attrs{{CKA_PRIVATE_EXPONENT, ToBytes(key.d)}, {CKA_PRIME_1, ToBytes(key.p)},
                                        {CKA_PRIME_2, ToBytes(key.q)},          {CKA_EXPONENT_1, ToBytes(key.dp)},
                                        {CKA_EXPONENT_2, ToBytes(key.dq)},      {CKA_COEFFICIENT, ToBytes(key.qinv)}};
}

Attrs EcPublic()
{
    Bytes wrapped = EcPoint();
    wrapped.insert(wrapped.begin(), {0x04, 0x41});
    return Ec(CKO_PUBLIC_KEY) + Attrs{{CKA_EC_POINT, wrapped}};
}

Attrs EcPrivate()
{
    return Ec(CKO_PRIVATE_KEY) +
           Attrs{{CKA_VALUE, FromHexText("C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721")}};
}

Bytes P256() { return FromHexText("06082A8648CE3D030107"); }

Bytes EcPoint()
{
    return FromHexText("04 60FED4BA255A9D31C961EB74C6356D68C049B8923B61FA6CE669622E60F29FB6"
                       "7903FE1008B8BC99A41AE9E95628BC64F2F1B20C2D7E9F5177A3C294D4462299");
}
