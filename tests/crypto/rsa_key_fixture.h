/// The fixture of the tests of RSA keys.
#pragma once

#include "crypto/keys/rsa_key.h"
#include "crypto/keys/rsa_key_der.h"
#include "tests/crypto/key_output.h"
#include "tests/crypto/openssl.h"

#include <gtest/gtest.h>

/// One key for all tests, made by the openssl program.
class RsaKey : public testing::Test
{
protected:
    // Runs once before the first test, so that the costly key generation is not repeated. The file
    // der holds the key in the traditional RSA form, which the constructor below parses.
    static void SetUpTestSuite()
    {
        s_openssl = new COpenssl;
        s_openssl->Run("genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:2048 -out key");
        s_openssl->Run("pkey -in key -pubout -out public");
        s_openssl->Run("rsa -in key -traditional -outform DER -out der");
    }
    static void TearDownTestSuite() { delete s_openssl; }

    // Runs for each test, so each starts with a fresh m_key filled from the shared file.
    RsaKey()
    {
        const Bytes der = s_openssl->ReadFile("der");
        const asn_rsa_private_key_ptr numbers(asn_rsa_private_key_init(der.data(), der.size()));
        const struct
        {
            uint64_t id;
            // A reference into numbers, which therefore has to live until the loop is done.
            const CSecureBytes& value;
        } rows[] = {
            {RSA_A_MODULUS, numbers->n},     {RSA_A_PUBLIC_EXPONENT, numbers->e}, {RSA_A_PRIVATE_EXPONENT, numbers->d},
            {RSA_A_PRIME_1, numbers->p},     {RSA_A_PRIME_2, numbers->q},         {RSA_A_EXPONENT_1, numbers->dp},
            {RSA_A_EXPONENT_2, numbers->dq}, {RSA_A_COEFFICIENT, numbers->qinv},
        };
        for (const auto& row : rows)
            EXPECT_TRUE(m_key.SetAttribute(row.id, row.value.data(), row.value.size()));
    }

    // The mechanism has to be set before Init. A failed ASSERT leaves this function but not the
    // test that called it.
    void Start(uint64_t mechanism, uint64_t operation)
    {
        ASSERT_TRUE(m_key.SetParam(KEY_P_MECHANISM, mechanism));
        ASSERT_TRUE(m_key.Init(operation)) << m_key.GetLastError();
    }
    // The call under test is passed as result, so it has run before the error code is read here.
    bool Fails(uint64_t code, bool result) const { return !result && m_key.GetLastError() == code; }

    static inline COpenssl* s_openssl = nullptr;
    CRSA m_key;
};
