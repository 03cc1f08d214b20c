/*
 * Computes an ECDH secret by decoding the peer's point, checking it against this key's curve, and
 * multiplying it by the private value.
 */
#include "common/random_source.h"
#include "crypto/keys/ecc_key_numbers.h"

#include <mbedtls/ecdh.h>

bool CECC::Agree(const void* publicPoint, uint64_t length, CSecureBytes& secret)
{
    mbedtls_ecp_group* group = m_numbers->GetGroup();
    if (group == nullptr)
        return Report(KEY_TYPE_INCONSISTENT);
    mbedtls_ecp_point point;
    mbedtls_mpi x;
    mbedtls_ecp_point_init(&point);
    mbedtls_mpi_init(&x);
    // Sized before the write, because mbedtls_mpi_write_binary fills the whole buffer and puts
    // zeros in front of a small x.
    secret.assign(GetKeyBytes(), 0);
    const bool done =
        mbedtls_ecp_point_read_binary(group, &point, static_cast<const uint8_t*>(publicPoint), length) == 0 &&
        mbedtls_ecp_check_pubkey(group, &point) == 0 &&
        mbedtls_ecdh_compute_shared(group, &x, &point, &m_numbers->d, FillRandomForMbedTls, nullptr) == 0 &&
        mbedtls_mpi_write_binary(&x, secret.data(), secret.size()) == 0;
    mbedtls_mpi_free(&x);
    mbedtls_ecp_point_free(&point);
    return Report(done ? KEY_OK : KEY_DATA_INVALID);
}
