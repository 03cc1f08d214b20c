/*
 * Reads the parameter structures of PSS and OAEP from a mechanism and refuses what the paddings
 * here can't follow. Both public functions take the same path: ReadParameters copies the
 * structure, GetHash finds the one row of kHashes that fits its hash and its mask, and the caller
 * then checks the fields that only its padding has. The refusal code is passed down, because the
 * two report different codes for the same fault.
 */
#include "token/operations/padding_parameters.h"

#include "token/require.h"

#include <cstring>

namespace {

// One SHA in each form in which it is named here, so that a value of one column leads to the
// others.
struct padding_hash
{
    CK_MECHANISM_TYPE hashAlg;
    CK_RSA_PKCS_MGF_TYPE mgf;
    digest_type digest;
    // In bytes, to be compared with the salt length of PSS.
    CK_ULONG length;
};

// No value occurs twice in a column, so the first match is the only one. GetHash relies on that
// when it compares rows by address.
constexpr padding_hash kHashes[] = {
    {CKM_SHA_1, CKG_MGF1_SHA1, DIGEST_SHA1, 20},      {CKM_SHA224, CKG_MGF1_SHA224, DIGEST_SHA224, 28},
    {CKM_SHA256, CKG_MGF1_SHA256, DIGEST_SHA256, 32}, {CKM_SHA384, CKG_MGF1_SHA384, DIGEST_SHA384, 48},
    {CKM_SHA512, CKG_MGF1_SHA512, DIGEST_SHA512, 64},
};

/// Null when no row has this value.
const padding_hash* FindHash(CK_ULONG padding_hash::*column, CK_ULONG value)
{
    for (const padding_hash& row : kHashes)
        if (row.*column == value)
            return &row;
    return nullptr;
}

/// A copy, because the application's structure need not be aligned.
template <typename Parameters>
Parameters ReadParameters(const CK_MECHANISM& mechanism, const char* name, CK_RV refusal)
{
    Parameters parameters;
    // The size must match exactly, and is checked before the copy, which would otherwise read past
    // a shorter structure.
    Require(mechanism.pParameter != nullptr && mechanism.ulParameterLen == sizeof parameters, refusal,
            "%s invalid parameter.\n", name);
    memcpy(&parameters, mechanism.pParameter, sizeof parameters);
    return parameters;
}

template <typename Parameters>
const padding_hash& GetHash(const Parameters& parameters, const char* name, CK_RV refusal)
{
    const padding_hash* hash = FindHash(&padding_hash::hashAlg, parameters.hashAlg);
    const padding_hash* mask = FindHash(&padding_hash::mgf, parameters.mgf);
    // Both null checks must come before the comparison: two unknown values would give two null
    // pointers, which are equal.
    Require(hash != nullptr, refusal, "%s::hashAlg unexpected (0x%.8lx).\n", name, parameters.hashAlg);
    Require(mask != nullptr, refusal, "%s::mgf unexpected (0x%.8lx).\n", name, parameters.mgf);
    // CKM_SHA256 with CKG_MGF1_SHA256 leads to the same row twice and passes. With CKG_MGF1_SHA1
    // the mask leads to the first row instead, and the pair is refused.
    Require(hash == mask, refusal, "%s::hashAlg (0x%.8lx) different to %s::mgf (0x%.8lx).\n", name, parameters.hashAlg,
            name, parameters.mgf);
    return *hash;
}

} // namespace

void checkPssParams(const CK_MECHANISM& mechanism)
{
    constexpr char kName[] = "CK_RSA_PKCS_PSS_PARAMS";
    constexpr CK_RV kRefusal = CKR_MECHANISM_PARAM_INVALID;
    const auto pss = ReadParameters<CK_RSA_PKCS_PSS_PARAMS>(mechanism, kName, kRefusal);
    const padding_hash& hash = GetHash(pss, kName, kRefusal);
    // With SHA-256 the salt may have 0 or 32 bytes; 20 is refused.
    Require(pss.sLen == 0 || pss.sLen == hash.length, kRefusal, "%s::sLen unexpected (0x%.8lx).\n", kName, pss.sLen);
}

digest_type GetOaepDigest(const CK_MECHANISM& mechanism)
{
    constexpr char kName[] = "CK_RSA_PKCS_OAEP_PARAMS";
    constexpr CK_RV kRefusal = CKR_ARGUMENTS_BAD;
    const auto oaep = ReadParameters<CK_RSA_PKCS_OAEP_PARAMS>(mechanism, "CKM_RSA_PKCS_OAEP", kRefusal);
    const padding_hash& hash = GetHash(oaep, kName, kRefusal);
    Require(oaep.source == CKZ_DATA_SPECIFIED, kRefusal, "%s::source not CKZ_DATA_SPECIFIED (0x%.8lx).\n", kName,
            oaep.source);
    Require(oaep.pSourceData == nullptr, kRefusal, "%s::pSourceData not NULL_PTR (%p).\n", kName, oaep.pSourceData);
    // Checked apart from the pointer, so a null label with a length is refused too.
    Require(oaep.ulSourceDataLen == 0, kRefusal, "%s::ulSourceDataLen not 0 (0x%.8lx).\n", kName, oaep.ulSourceDataLen);
    return hash.digest;
}
