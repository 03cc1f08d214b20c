/*
 * Reads a key's parameters, throws when that fails, and derives the length of a signature from
 * them.
 */
#include "token/operations/card_keys.h"

#include "token/require.h"

namespace {

uint64_t GetParam(CKeyAsymetric& key, key_param id)
{
    uint64_t value = 0;
    RequireDone(key.GetParam(id, &value), key);
    return value;
}

} // namespace

uint64_t GetKeyMechanism(CKeyAsymetric& key) { return GetParam(key, KEY_P_MECHANISM); }

CK_ULONG GetKeyBytes(CKeyAsymetric& key) { return GetParam(key, KEY_P_KEY_BYTES); }

CK_ULONG GetSignatureSize(CKeyAsymetric& key)
{
    // An ECC signature is two numbers, each as long as the prime: 32 bytes give 64, while an RSA
    // modulus of 256 bytes gives 256.
    const bool hasTwoNumbers = (GetKeyMechanism(key) & kKeyFamilyMask) == kKeyFamilyEcc;
    return GetKeyBytes(key) * (hasTwoNumbers ? 2 : 1);
}
