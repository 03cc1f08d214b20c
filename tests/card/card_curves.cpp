/// Elliptic curves for the simulated cards.
#include "tests/card/card_crypto.h"

#include <mbedtls/ecdsa.h>

#include <algorithm>

namespace {

struct Curve
{
    explicit Curve(mbedtls_ecp_group_id id)
    {
        mbedtls_ecp_group_init(&group);
        mbedtls_ecp_point_init(&point);
        for (mbedtls_mpi* number : {&d, &r, &s})
            mbedtls_mpi_init(number);
        valid = mbedtls_ecp_group_load(&group, id) == 0;
    }
    ~Curve()
    {
        for (mbedtls_mpi* number : {&d, &r, &s})
            mbedtls_mpi_free(number);
        mbedtls_ecp_point_free(&point);
        mbedtls_ecp_group_free(&group);
    }
    Curve(const Curve&) = delete;
    Curve& operator=(const Curve&) = delete;

    size_t size() const { return (group.pbits + 7) / 8; }

    bool setPrivate(const Bytes& value)
    {
        return valid && mbedtls_mpi_read_binary(&d, value.data(), value.size()) == 0 &&
               mbedtls_ecp_check_privkey(&group, &d) == 0;
    }

    bool setPoint(const Bytes& value)
    {
        return valid && mbedtls_ecp_point_read_binary(&group, &point, value.data(), value.size()) == 0 &&
               mbedtls_ecp_check_pubkey(&group, &point) == 0;
    }

    Bytes write(const mbedtls_mpi& number) const
    {
        Bytes bytes(size());
        mbedtls_mpi_write_binary(&number, bytes.data(), bytes.size());
        return bytes;
    }

    mbedtls_ecp_group group;
    mbedtls_ecp_point point;
    mbedtls_mpi d;
    mbedtls_mpi r;
    mbedtls_mpi s;
    bool valid;
};

// mbed TLS blinds its steps with this where there is nothing to hide.
int fillWithOnes(void*, unsigned char* output, size_t size)
{
    std::fill_n(output, size, uint8_t{1});
    return 0;
}

} // namespace

Bytes drawPrivateValue(mbedtls_ecp_group_id id, CardRandom& random)
{
    Curve curve(id);
    return mbedtls_ecp_gen_privkey(&curve.group, &curve.d, CardRandom::fill, &random) == 0 ? curve.write(curve.d)
                                                                                           : Bytes{};
}

Bytes publicPoint(mbedtls_ecp_group_id id, const Bytes& privateValue)
{
    Curve curve(id);
    if (!curve.setPrivate(privateValue) ||
        mbedtls_ecp_mul(&curve.group, &curve.point, &curve.d, &curve.group.G, fillWithOnes, nullptr) != 0)
        return {};
    return Bytes{0x04} + curve.write(curve.point.X) + curve.write(curve.point.Y);
}

bool isOnCurve(mbedtls_ecp_group_id id, const Bytes& point) { return Curve(id).setPoint(point); }

Bytes ecdsaSign(mbedtls_ecp_group_id id, const Bytes& privateValue, const Bytes& hash, CardRandom* random)
{
    Curve curve(id);
    if (!curve.setPrivate(privateValue))
        return {};
    const int result = random != nullptr
                           ? mbedtls_ecdsa_sign(&curve.group, &curve.r, &curve.s, &curve.d, hash.data(), hash.size(),
                                                CardRandom::fill, random)
                           : mbedtls_ecdsa_sign_det_ext(&curve.group, &curve.r, &curve.s, &curve.d, hash.data(),
                                                        hash.size(), MBEDTLS_MD_SHA256, fillWithOnes, nullptr);
    return result == 0 ? curve.write(curve.r) + curve.write(curve.s) : Bytes{};
}

bool ecdsaVerify(mbedtls_ecp_group_id id, const Bytes& point, const Bytes& hash, const Bytes& signature)
{
    Curve curve(id);
    const size_t half = curve.size();
    return signature.size() == 2 * half && curve.setPoint(point) &&
           mbedtls_mpi_read_binary(&curve.r, signature.data(), half) == 0 &&
           mbedtls_mpi_read_binary(&curve.s, signature.data() + half, half) == 0 &&
           mbedtls_ecdsa_verify(&curve.group, hash.data(), hash.size(), &curve.point, &curve.r, &curve.s) == 0;
}

Bytes agreeOnKey(mbedtls_ecp_group_id id, const Bytes& privateValue, const Bytes& point)
{
    Curve curve(id);
    if (!curve.setPrivate(privateValue) || !curve.setPoint(point) ||
        mbedtls_ecp_mul(&curve.group, &curve.point, &curve.d, &curve.point, fillWithOnes, nullptr) != 0)
        return {};
    return curve.write(curve.point.X);
}

CurveParameters curveParameters(mbedtls_ecp_group_id id)
{
    Curve curve(id);
    if (curve.group.A.p == nullptr) // mbed TLS leaves out -3
        mbedtls_mpi_sub_int(&curve.d, &curve.group.P, 3);
    else
        mbedtls_mpi_copy(&curve.d, &curve.group.A);
    return {curve.write(curve.group.P), curve.write(curve.d),
            curve.write(curve.group.B), Bytes{0x04} + curve.write(curve.group.G.X) + curve.write(curve.group.G.Y),
            curve.write(curve.group.N), {0x01}};
}
