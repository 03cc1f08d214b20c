#include "crypto/file_signature.h"

#include "common/bytes/blob.h"
#include "crypto/digest.h"

#include <cstring>
#include <mbedtls/pk.h>

EFileSignature JudgeFileSignature(const uint8_t* publicKey, size_t keySize, const char* name, const CBlob& contents,
                                  const CBlob& signature)
{
    CSHA256 digest;
    digest.Update(name, strlen(name));
    digest.Update(contents.GetData(), contents.GetLength());
    digest.Final();
    uint8_t hash[32];
    digest.GetResult(hash, DIGEST_FORMAT_RAW);

    mbedtls_pk_context key;
    mbedtls_pk_init(&key);
    EFileSignature verdict = EFileSignature::Good;
    const int parsed = mbedtls_pk_parse_public_key(&key, publicKey, keySize);
    if (parsed == MBEDTLS_ERR_PK_INVALID_PUBKEY)
        verdict = EFileSignature::BrokenKey;
    else if (parsed != 0 || !mbedtls_pk_can_do(&key, MBEDTLS_PK_RSA))
        verdict = EFileSignature::UnreadableKey;
    else if (mbedtls_pk_verify(&key, MBEDTLS_MD_SHA256, hash, sizeof hash, signature.GetData(),
                               signature.GetLength()) != 0)
        verdict = EFileSignature::Bad;
    mbedtls_pk_free(&key);
    return verdict;
}

bool VerifyFileSignature(const uint8_t* publicKey, size_t keySize, const char* name, const CBlob& contents,
                         const CBlob& signature)
{
    return JudgeFileSignature(publicKey, keySize, name, contents, signature) == EFileSignature::Good;
}
