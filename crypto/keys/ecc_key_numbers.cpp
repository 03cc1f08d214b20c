/*
 * Owns the mbed TLS numbers of a key and builds from them the group that the library computes on.
 * GetGroup builds it on first use, trying the curves that mbed TLS knows before it copies the
 * numbers as they are, and returns the same group from then on. The group is a copy and doesn't
 * follow later changes to the curve's numbers, so ForgetGroup has to come after each such change.
 */
#include "crypto/keys/ecc_key_numbers.h"

CECC::numbers::numbers()
{
    for (mbedtls_mpi* number : {&p, &a, &b, &n, &d})
        mbedtls_mpi_init(number);
    mbedtls_ecp_point_init(&g);
    mbedtls_ecp_point_init(&q);
    mbedtls_ecp_group_init(&m_group);
}

CECC::numbers::~numbers()
{
    for (mbedtls_mpi* number : {&p, &a, &b, &n, &d})
        mbedtls_mpi_free(number);
    mbedtls_ecp_point_free(&g);
    mbedtls_ecp_point_free(&q);
    mbedtls_ecp_group_free(&m_group);
}

mbedtls_mpi* CECC::numbers::FindNumber(uint64_t id)
{
    switch (id) {
    case ECC_A_PRIME:
        return &p;
    case ECC_A_COEFFICIENT_A:
        return &a;
    case ECC_A_COEFFICIENT_B:
        return &b;
    case ECC_A_ORDER:
        return &n;
    case ECC_A_PRIVATE_VALUE:
        return &d;
    default:
        return nullptr;
    }
}

mbedtls_ecp_point* CECC::numbers::FindPoint(uint64_t id)
{
    return id == ECC_A_GENERATOR ? &g : id == ECC_A_PUBLIC_POINT ? &q : nullptr;
}

void CECC::numbers::ForgetGroup()
{
    mbedtls_ecp_group_free(&m_group);
    mbedtls_ecp_group_init(&m_group);
}

mbedtls_ecp_group* CECC::numbers::GetGroup()
{
    // A pbits other than 0 marks a finished group. CopyCurve sets pbits before its copies can
    // fail, so a failed attempt must be emptied below, or the next call would take it for a curve.
    if (m_group.pbits != 0 || LoadKnownCurve() || CopyCurve())
        return &m_group;
    ForgetGroup();
    return nullptr;
}

bool CECC::numbers::IsSameCurve() const
{
    const auto equal = [](const mbedtls_mpi& left, const mbedtls_mpi& right) {
        return mbedtls_mpi_cmp_mpi(&left, &right) == 0;
    };
    if (!equal(m_group.P, p) || !equal(m_group.B, b) || !equal(m_group.N, n) || !equal(m_group.G.X, g.X) ||
        !equal(m_group.G.Y, g.Y))
        return false;
    if (m_group.A.p != nullptr)
        return equal(m_group.A, a);
    // mbed TLS leaves out a coefficient of -3.
    mbedtls_mpi sum;
    mbedtls_mpi_init(&sum);
    // The coefficient -3 is given as p - 3, so adding 3 must yield p itself: with p = 23, a would
    // be 20.
    const bool same = mbedtls_mpi_add_int(&sum, &a, 3) == 0 && equal(sum, p);
    mbedtls_mpi_free(&sum);
    return same;
}

/// mbed TLS has short cuts for the curves it knows, several times faster than the general way.
bool CECC::numbers::LoadKnownCurve()
{
    for (const auto* curve = mbedtls_ecp_curve_list(); curve->grp_id != MBEDTLS_ECP_DP_NONE; ++curve) {
        // Several known curves share a bit length, so a match here only makes a curve worth
        // loading, and a mismatch in IsSameCurve goes on to the next one.
        if (curve->bit_size != mbedtls_mpi_bitlen(&p))
            continue;
        if (mbedtls_ecp_group_load(&m_group, curve->grp_id) == 0 && IsSameCurve())
            return true;
        ForgetGroup();
    }
    return false;
}

bool CECC::numbers::CopyCurve()
{
    // mbed TLS relies on this without a look: its arrays on the stack hold no larger numbers, and it brings what is
    // above the prime down by subtracting, which would take for ever.
    const size_t pbits = mbedtls_mpi_bitlen(&p);
    const size_t nbits = mbedtls_mpi_bitlen(&n);
    if (pbits == 0 || pbits > MBEDTLS_ECP_MAX_BITS || nbits == 0 || nbits > MBEDTLS_ECP_MAX_BITS)
        return false;
    // A null limb pointer means that the number was never set. Copied as it is, an empty
    // coefficient a would look to mbed TLS like the left-out -3.
    for (const mbedtls_mpi* number : {&a, &b, &g.X, &g.Y})
        if (number->p == nullptr || mbedtls_mpi_cmp_mpi(number, &p) >= 0)
            return false;

    m_group.pbits = pbits;
    m_group.nbits = nbits;
    return mbedtls_mpi_copy(&m_group.P, &p) == 0 && mbedtls_mpi_copy(&m_group.A, &a) == 0 &&
           mbedtls_mpi_copy(&m_group.B, &b) == 0 && mbedtls_mpi_copy(&m_group.N, &n) == 0 &&
           mbedtls_ecp_copy(&m_group.G, &g) == 0;
}
