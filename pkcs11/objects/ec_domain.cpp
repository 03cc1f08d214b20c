/*
 * Parses the curve parameters and hands each domain value to the software key. Parsing comes
 * first, so parameters that can't be read leave the key context untouched.
 */
#include "pkcs11/objects/ec_domain.h"

#include "crypto/keys/ec_params.h"
#include "crypto/keys/ecc_key.h"
#include "pkcs11/api/p11_exception.h"

void LoadEcDomain(const void* params, CK_ULONG length, CKeyContext& context)
{
    asn_ec_params_ptr domain(asn_ec_params_init(params, length));
    if (!domain)
        throw CP11Exception(CKR_ATTRIBUTE_VALUE_INVALID);

    // A value that is refused ends the loading, with those before it already set.
    auto load = [&](uint64_t id, const std::vector<uint8_t>& value) {
        if (!context.SetAttribute(id, value.data(), value.size()))
            throw CP11Exception(CKR_HOST_MEMORY);
    };
    load(ECC_A_PRIME, domain->p);
    load(ECC_A_COEFFICIENT_A, domain->a);
    load(ECC_A_COEFFICIENT_B, domain->b);
    load(ECC_A_GENERATOR, domain->g);
    load(ECC_A_ORDER, domain->n);
    load(ECC_A_COFACTOR, domain->h.value_or(std::vector<uint8_t>{1})); // optional, and 1 on every curve in use
}
