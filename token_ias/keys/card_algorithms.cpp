#include "token_ias/keys/card_algorithms.h"

#include "crypto/digest_info.h"
#include "crypto/keys/pkcs1_encoding.h"
#include "token/operations/card_keys.h"
#include "token/operations/signature_context.h"
#include "token/require.h"

/// The card's algorithms with one hash.
struct hash_algorithms
{
    digest_type digest;
    asn_digest_id digestInfoId;
    size_t length;
    const char* pkcs1;
    const char* pss;
    const char* ecdsa;
    const char* oaep;
};

namespace {

constexpr hash_algorithms kHashes[] = {
    {DIGEST_SHA1, asn_digest_id::Sha1, 20, "RSA_SHA1_PKCS1", "RSA_SHA1_PSS", "ECDSA_SHA1", "RSA_PKCS_OEAP_SHA1"},
    {DIGEST_SHA224, asn_digest_id::Sha224, 28, "RSA_SHA224_PKCS1", "RSA_SHA224_PSS", "ECDSA_SHA224",
     "RSA_PKCS_OEAP_SHA224"},
    {DIGEST_SHA256, asn_digest_id::Sha256, 32, "RSA_SHA256_PKCS1", "RSA_SHA256_PSS", "ECDSA_SHA256",
     "RSA_PKCS_OEAP_SHA256"},
    {DIGEST_SHA384, asn_digest_id::Sha384, 48, "RSA_SHA384_PKCS1", "RSA_SHA384_PSS", "ECDSA_SHA384",
     "RSA_PKCS_OEAP_SHA384"},
    {DIGEST_SHA512, asn_digest_id::Sha512, 64, "RSA_SHA512_PKCS1", "RSA_SHA512_PSS", "ECDSA_SHA512",
     "RSA_PKCS_OEAP_SHA512"},
};

/// For a block, and for a hash that the card recognises by its length.
constexpr hash_algorithms kNoHash = {DIGEST_NONE, asn_digest_id::Other, 0, "RSA_PKCS1", "RSA_PSS", nullptr, nullptr};

template <typename Test>
const hash_algorithms* FindHash(const Test& fits)
{
    for (const hash_algorithms& hash : kHashes)
        if (fits(hash))
            return &hash;
    return nullptr;
}

/// Null when the mechanism is not this scheme with one of the hashes.
const hash_algorithms* FindHashOf(uint64_t mechanism, key_mechanism scheme)
{
    return FindHash([&](const hash_algorithms& hash) { return mechanism == scheme + uint64_t{hash.digest}; });
}

CSecureBytes GetGivenData(const CKeyAsymetric& key)
{
    CSecureBytes data(key.GetData(nullptr));
    data.resize(key.GetData(data.data()));
    return data;
}

/// It stands at the start of the context's output.
CSecureBytes GetComputedHash(const CKeyAsymetric& key, const hash_algorithms& hash)
{
    CSecureBytes output(key.GetOutput(nullptr));
    Require(key.GetOutput(output.data()) >= hash.length, CKR_GENERAL_ERROR);
    output.resize(hash.length);
    return output;
}

signing_input SignGivenHash(key_mechanism scheme, const hash_algorithms& hash, CSecureBytes value)
{
    LogPrint(LOG_INFO, "Data with hash envelop -> plain hash :\n");
    LogDump(LOG_DATA, value.data(), value.size());
    return {scheme, hash, std::move(value)};
}

signing_input PreparePkcs1(CSecureBytes data)
{
    const asn_digest_info_ptr info(asn_digest_info_init(data.data(), data.size()));
    const hash_algorithms* named =
        FindHash([&](const hash_algorithms& hash) { return info && info->hash == hash.digestInfoId; });
    if (named == nullptr)
        return {KEY_MECH_RSA_PKCS1, kNoHash, std::move(data)};
    return SignGivenHash(KEY_MECH_RSA_PKCS1, *named, CSecureBytes(info->digest.begin(), info->digest.end()));
}

signing_input PrepareEcdsa(CSecureBytes data)
{
    const hash_algorithms* fitting = FindHash([&](const hash_algorithms& hash) { return hash.length == data.size(); });
    Require(fitting != nullptr, CKR_MECHANISM_INVALID);
    return SignGivenHash(KEY_MECH_ECDSA, *fitting, std::move(data));
}

} // namespace

signing_input PrepareSigningInput(CKeyAsymetric& key)
{
    const uint64_t mechanism = GetKeyMechanism(key);
    if (mechanism == KEY_MECH_RSA_PKCS1)
        return PreparePkcs1(GetGivenData(key));
    if (mechanism == KEY_MECH_RSA_PSS)
        return {KEY_MECH_RSA_PSS, kNoHash, GetGivenData(key)};
    if (mechanism == KEY_MECH_ECDSA)
        return PrepareEcdsa(GetGivenData(key));
    for (const key_mechanism scheme : {KEY_MECH_RSA_PKCS1, KEY_MECH_RSA_PSS, KEY_MECH_ECDSA})
        if (const hash_algorithms* hash = FindHashOf(mechanism, scheme))
            return {scheme, *hash, GetComputedHash(key, *hash)};
    throw CP11Exception(CKR_MECHANISM_INVALID);
}

const char* GetSigningAlgorithm(const signing_input& input)
{
    const hash_algorithms& names = input.hash;
    return input.scheme == KEY_MECH_RSA_PKCS1 ? names.pkcs1
           : input.scheme == KEY_MECH_RSA_PSS ? names.pss
                                              : names.ecdsa;
}

void RequireRightSignature(const CContainerList& containers, const CKeyContainer& container, const signing_input& input,
                           CByteRun signature)
{
    const CSecureBytes& value = input.value;
    if (input.scheme != KEY_MECH_RSA_PKCS1)
        return RequireRightResult(containers, container, {input.scheme, {value.data(), value.size()}, signature});
    // Without a block, for a hash of a wrong length, nothing can be checked.
    const CSecureBytes block =
        EncodePkcs1Signature(GetMbedTlsDigest(input.hash.digest), value, signature.size).value_or(CSecureBytes());
    RequireRightResult(containers, container, {KEY_MECH_RSA_RAW, {block.data(), block.size()}, signature});
}

const char* GetDecryptionAlgorithm(CKeyAsymetric& key)
{
    const uint64_t mechanism = GetKeyMechanism(key);
    if (mechanism == KEY_MECH_RSA_PKCS1)
        return "RSA_PKCS1_15_PAD";
    const hash_algorithms* hash = FindHashOf(mechanism, KEY_MECH_RSA_OAEP);
    Require(hash != nullptr, CKR_MECHANISM_INVALID);
    return hash->oaep;
}
