/// The RSA functions of mbed TLS as version 3 declares them, also on a system that has version 2.
#pragma once

#include <mbedtls/rsa.h>
#include <mbedtls/version.h>

#if MBEDTLS_VERSION_MAJOR < 3

using mbedtls_random_function = int (*)(void* state, unsigned char* output, size_t size);

inline void mbedtls_rsa_init(mbedtls_rsa_context* key) { mbedtls_rsa_init(key, MBEDTLS_RSA_PKCS_V15, MBEDTLS_MD_NONE); }

inline int mbedtls_rsa_pkcs1_sign(mbedtls_rsa_context* key, mbedtls_random_function random, void* state,
                                  mbedtls_md_type_t digest, unsigned length, const uint8_t* hash, uint8_t* signature)
{
    return mbedtls_rsa_pkcs1_sign(key, random, state, MBEDTLS_RSA_PRIVATE, digest, length, hash, signature);
}

inline int mbedtls_rsa_pkcs1_verify(mbedtls_rsa_context* key, mbedtls_md_type_t digest, unsigned length,
                                    const uint8_t* hash, const uint8_t* signature)
{
    return mbedtls_rsa_pkcs1_verify(key, nullptr, nullptr, MBEDTLS_RSA_PUBLIC, digest, length, hash, signature);
}

inline int mbedtls_rsa_pkcs1_encrypt(mbedtls_rsa_context* key, mbedtls_random_function random, void* state,
                                     size_t length, const uint8_t* input, uint8_t* output)
{
    return mbedtls_rsa_pkcs1_encrypt(key, random, state, MBEDTLS_RSA_PUBLIC, length, input, output);
}

inline int mbedtls_rsa_pkcs1_decrypt(mbedtls_rsa_context* key, mbedtls_random_function random, void* state,
                                     size_t* length, const uint8_t* input, uint8_t* output, size_t outputSize)
{
    return mbedtls_rsa_pkcs1_decrypt(key, random, state, MBEDTLS_RSA_PRIVATE, length, input, output, outputSize);
}

#endif
