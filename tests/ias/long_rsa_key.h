/// An RSA key of 4096 bits, which would take seconds to generate.
#pragma once

#include "crypto/mbedtls_rsa.h"
#include "ias/records/applet_object.h"
#include "tests/card/bytes.h"

class LongRsaKey
{
public:
    static constexpr size_t kSize = 512;

    LongRsaKey();
    ~LongRsaKey() { mbedtls_rsa_free(&m_context); }
    LongRsaKey(const LongRsaKey&) = delete;
    LongRsaKey& operator=(const LongRsaKey&) = delete;

    Bytes encipher(const Bytes& plain);
    /// All of it, to be imported.
    void fill(c_ias_applet_key_rsa& object);

private:
    mbedtls_rsa_context m_context;
};
