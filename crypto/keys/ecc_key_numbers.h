/// The numbers of an EC key, and the curve that mbed TLS computes on.
#pragma once

#include "crypto/keys/ecc_key.h"

#include <mbedtls/ecp.h>

struct CECC::numbers
{
    numbers();
    ~numbers();
    numbers(const numbers&) = delete;
    numbers& operator=(const numbers&) = delete;

    // Null for an id that names something else.
    mbedtls_mpi* FindNumber(uint64_t id);
    mbedtls_ecp_point* FindPoint(uint64_t id);

    /// Null for numbers that make no curve.
    mbedtls_ecp_group* GetGroup();
    /// To be called when a number of the curve changes.
    void ForgetGroup();

    mbedtls_mpi p, a, b, n;
    mbedtls_ecp_point g;
    mbedtls_mpi d; // the private value
    mbedtls_ecp_point q;

private:
    bool IsSameCurve() const;
    bool LoadKnownCurve();
    bool CopyCurve();

    mbedtls_ecp_group m_group; // made when it is first needed
};
