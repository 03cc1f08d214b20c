/*
 * Proves the ECDSA key class against openssl in both directions and pins down its errors, its
 * limits and its handling of bad curve numbers. A key first gets a curve, by identifier or by its
 * numbers, then a private value or a generated pair. Each operation is then a mechanism, an Init
 * and a Process, which the helper Start begins, and the result is read from the output or from
 * GetLastError. Signatures here are r and s side by side at the full width of the curve, so
 * FromDer and ToDer translate from and to openssl's form.
 */
#include "crypto/keys/ecc_key.h"

#include "common/random_source.h"
#include "crypto/keys/ec_params.h"
#include "tests/crypto/der_text.h"
#include "tests/crypto/key_output.h"
#include "tests/crypto/openssl.h"

#include <gtest/gtest.h>

namespace {

// The first call, without a buffer, tells the length; the second fills a buffer of just that size.
Bytes GetAttribute(CECC& key, uint64_t id)
{
    uint64_t length = 0;
    EXPECT_TRUE(key.GetAttribute(id, nullptr, &length));
    Bytes value(length);
    EXPECT_TRUE(key.GetAttribute(id, value.data(), &length));
    return value;
}

bool SetAttribute(CECC& key, uint64_t id, const Bytes& value)
{
    return key.SetAttribute(id, value.data(), value.size());
}

// Finds a node by the hex of its tag and copies its content without the header. The tests use it
// to take the private value (04) and the public point (03) out of openssl's key.
Bytes GetValue(const Bytes& der, const char* identifier, int index)
{
    const asn_node_ptr tree(asn_parse(der.data(), der.size()));
    const asn_node* node = asn_node_find_hex(tree.get(), false, index, identifier);
    Bytes value(static_cast<size_t>(asn_node_get_value(node)));
    asn_node_get_value(node, value.data());
    return value;
}

/// openssl writes a signature as SEQUENCE { r, s }; here it is r and s at full width.
Bytes FromDer(const Bytes& der, size_t width)
{
    const asn_node_ptr tree(asn_parse(der.data(), der.size()));
    Bytes signature;
    for (int i = 0; i < 2; ++i) {
        // One byte more than the width, since a DER INTEGER has a zero octet before a number whose
        // top bit is set.
        Bytes number(width + 1);
        const asn_node* node = asn_node_find_hex(tree.get(), false, i, "02");
        number.resize(static_cast<size_t>(asn_node_get_value(node, number.data(), asn_decode_uint)));
        // The growth by resize is the zero padding on the left: a number of 31 bytes at width 32
        // gets one zero before it. The number must not be longer than the width.
        signature.resize(signature.size() + width - number.size());
        signature.insert(signature.end(), number.begin(), number.end());
    }
    return signature;
}

Bytes ToDer(const Bytes& signature)
{
    const asn_node_ptr tree(asn_node_new_hex("30"));
    const size_t width = signature.size() / 2;
    for (size_t i = 0; i < 2; ++i) {
        const uint8_t* number = signature.data() + i * width;
        size_t zeros = 0;
        // DER wants the shortest form, so the zeros that fill up the width are dropped. The loop
        // needs a byte other than zero in each half, which holds because r and s of a signature
        // are never 0.
        while (number[zeros] == 0)
            ++zeros;
        asn_node_insert(tree.get(), asn_node_new_value_hex("02", number + zeros, width - zeros, asn_encode_uint));
    }
    // The argument is a tree, so this is the other overload and no recursion.
    return ToDer(tree.get());
}

// The digest type is added to the mechanism's number, and Init comes last because it works on what
// was set before. A failed ASSERT leaves only this helper; the calling test goes on.
void Start(CECC& key, uint64_t digest, uint64_t operation)
{
    ASSERT_TRUE(key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA + digest));
    ASSERT_TRUE(key.Init(operation)) << key.GetLastError();
}

void LoadP256(CECC& key) { ASSERT_TRUE(key.SetParamString(ECC_P_CURVE_OID, "1.2.840.10045.3.1.7")); }

} // namespace

TEST(EccKey, AgreesWithOpensslOnEveryCurve)
{
    const struct
    {
        const char* name;
        // Null for the curve that is set by its numbers, since SetParamString refuses its
        // identifier.
        const char* oid;
        uint64_t bits;
        // The hash may be shorter than the curve, as SHA-1 with 256 bits, or longer, as SHA-512
        // with 224 bits, where ECDSA uses only the leftmost 224.
        uint64_t digest;
        const char* digestName;
    } rows[] = {
        {"prime192v1", nullptr, 192, DIGEST_SHA1, "sha1"}, // by its numbers
        {"secp224r1", "1.3.132.0.33", 224, DIGEST_SHA224, "sha224"},
        {"prime256v1", "1.2.840.10045.3.1.7", 256, DIGEST_SHA256, "sha256"},
        {"secp384r1", "1.3.132.0.34", 384, DIGEST_SHA384, "sha384"},
        {"secp521r1", "1.3.132.0.35", 521, DIGEST_SHA512, "sha512"},
        {"brainpoolP224r1", "1.3.36.3.3.2.8.1.1.5", 224, DIGEST_SHA512, "sha512"},
        {"brainpoolP256r1", "1.3.36.3.3.2.8.1.1.7", 256, DIGEST_SHA1, "sha1"},
        {"brainpoolP384r1", "1.3.36.3.3.2.8.1.1.11", 384, DIGEST_SHA256, "sha256"},
        {"brainpoolP512r1", "1.3.36.3.3.2.8.1.1.13", 512, DIGEST_SHA384, "sha384"},
    };
    const COpenssl openssl;
    openssl.WriteFile("message", kMessage);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        openssl.Run(std::string("genpkey -algorithm EC -out key -pkeyopt ec_paramgen_curve:") + row.name);
        // Writes the plain EC private key structure, in which the first OCTET STRING is the
        // private value and the first BIT STRING the public point. GetValue relies on that order.
        openssl.Run("ec -in key -outform DER -out der");
        openssl.Run("ec -in key -pubout -out public");
        const Bytes der = openssl.ReadFile("der");

        CECC key;
        if (row.oid != nullptr) {
            ASSERT_TRUE(key.SetParamString(ECC_P_CURVE_OID, row.oid));
        } else {
            // Curve 1 of the table is P-192. Prime, both coefficients, generator and order are
            // enough; the cofactor is not set.
            const asn_ec_params_ptr params(asn_ec_params_from_curve(1));
            ASSERT_TRUE(SetAttribute(key, ECC_A_PRIME, params->p));
            ASSERT_TRUE(SetAttribute(key, ECC_A_COEFFICIENT_A, params->a));
            ASSERT_TRUE(SetAttribute(key, ECC_A_COEFFICIENT_B, params->b));
            ASSERT_TRUE(SetAttribute(key, ECC_A_GENERATOR, params->g));
            ASSERT_TRUE(SetAttribute(key, ECC_A_ORDER, params->n));
        }
        ASSERT_TRUE(SetAttribute(key, ECC_A_PRIVATE_VALUE, GetValue(der, "04", 0)));
        // The public point is first computed from the private value alone and compared with
        // openssl's. Then openssl's own point is set, so that the checks judge the pair it made.
        EXPECT_TRUE(key.DerivePublicPoint());
        EXPECT_EQ(GetValue(der, "03", 0), GetAttribute(key, ECC_A_PUBLIC_POINT));
        ASSERT_TRUE(SetAttribute(key, ECC_A_PUBLIC_POINT, GetValue(der, "03", 0)));
        EXPECT_TRUE(key.CheckPrivateKey());
        EXPECT_TRUE(key.CheckPublicKey());
        uint64_t bits = 0;
        uint64_t width = 0;
        ASSERT_TRUE(key.GetParam(ECC_P_KEY_BITS, &bits));
        ASSERT_TRUE(key.GetParam(KEY_P_KEY_BYTES, &width));
        EXPECT_EQ(row.bits, bits);
        // Rounded up to whole bytes: 521 bits give (521 + 7) / 8 = 66.
        EXPECT_EQ((row.bits + 7) / 8, width);

        Start(key, row.digest, KEY_OP_SIGN);
        ASSERT_TRUE(key.Process(kMessage.data(), kMessage.size())) << key.GetLastError();
        ASSERT_EQ(2 * width, GetOutput(key).size());
        openssl.WriteFile("signature", ToDer(GetOutput(key)));
        // With -rawin openssl hashes the message itself, as Process does here, so both sides start
        // from the same bytes.
        const std::string options = std::string(" -rawin -in message -digest ") + row.digestName;
        openssl.Run("pkeyutl -verify -pubin -inkey public -sigfile signature" + options);

        openssl.Run("pkeyutl -sign -inkey key -out theirs" + options);
        Bytes signature = FromDer(openssl.ReadFile("theirs"), width);
        Start(key, row.digest, KEY_OP_VERIFY);
        EXPECT_TRUE(key.Process(kMessage.data(), kMessage.size(), signature.data(), signature.size()));
        // Flips the lowest bit of s. The length stays right, so only the arithmetic can refuse the
        // signature, and the error must say so.
        signature.back() ^= 1;
        // Each Process gets a new Init, also after one that succeeded.
        Start(key, row.digest, KEY_OP_VERIFY);
        EXPECT_FALSE(key.Process(kMessage.data(), kMessage.size(), signature.data(), signature.size()));
        EXPECT_EQ(KEY_SIGNATURE_INVALID, key.GetLastError());
    }
}

TEST(EccKey, GeneratesPairsThatWork)
{
    CECC key;
    // Without a curve there is nothing to generate from.
    EXPECT_FALSE(key.GenerateKey());
    EXPECT_EQ(KEY_ATTRIBUTE_TYPE_INVALID, key.GetLastError());
    // A curve that mbed TLS has short cuts for, and one that it hasn't.
    for (const char* oid : {"1.2.840.10045.3.1.7", "1.3.36.3.3.2.8.1.1.5"}) {
        ASSERT_TRUE(key.SetParamString(ECC_P_CURVE_OID, oid));
        ASSERT_TRUE(key.GenerateKey());
        const Bytes first = GetAttribute(key, ECC_A_PRIVATE_VALUE);
        // The same object generates again: the new pair replaces the old one and must still pass
        // both checks.
        ASSERT_TRUE(key.GenerateKey());
        EXPECT_NE(first, GetAttribute(key, ECC_A_PRIVATE_VALUE));
        EXPECT_TRUE(key.CheckPrivateKey());
        EXPECT_TRUE(key.CheckPublicKey());

        // Without a digest the data is the hash.
        const Bytes hash(32, 0x5A);
        Start(key, DIGEST_NONE, KEY_OP_SIGN);
        ASSERT_TRUE(key.Process(hash.data(), hash.size()));
        const Bytes signature = GetOutput(key);
        Start(key, DIGEST_NONE, KEY_OP_VERIFY);
        EXPECT_TRUE(key.Process(hash.data(), hash.size(), signature.data(), signature.size()));

        // From here random bytes can't be had. Init still succeeds, but signing and generating
        // have to fail rather than go on with poor numbers.
        SetRandomSource([](void*, size_t) { return false; });
        Start(key, DIGEST_NONE, KEY_OP_SIGN);
        EXPECT_FALSE(key.Process(hash.data(), hash.size()));
        EXPECT_FALSE(key.GenerateKey());
        // The source is shared by the whole process, so it has to be put back before the next
        // curve generates its keys.
        SetRandomSource(nullptr);
        EXPECT_FALSE(key.CheckPublicKey()); // no half of a pair
    }
}

TEST(EccKey, SaysWhatIsWrong)
{
    CECC key;
    const Bytes bytes(65, 1);
    // The call under test is an argument, so it is finished before GetLastError is read.
    const auto fails = [&](uint64_t code, bool result) { return !result && key.GetLastError() == code; };
    ASSERT_TRUE(key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA));
    EXPECT_TRUE(fails(KEY_TYPE_INCONSISTENT, key.Init(KEY_OP_SIGN))); // no curve
    EXPECT_TRUE(fails(KEY_ARGUMENTS_BAD, key.SetParamString(ECC_P_CURVE_OID, "1.3.132.0.10")));
    // The table knows P-192, but it can't be chosen by identifier; its numbers have to be set
    // instead.
    EXPECT_TRUE(fails(KEY_ARGUMENTS_BAD, key.SetParamString(ECC_P_CURVE_OID, "1.2.840.10045.3.1.1")));
    EXPECT_TRUE(fails(KEY_ARGUMENTS_BAD, key.SetParamString(ECC_P_CURVE_OID, nullptr)));
    EXPECT_TRUE(key.SetParamString(ECC_P_KEY_BITS, "1"));

    LoadP256(key);
    EXPECT_TRUE(fails(KEY_MECHANISM_INVALID, key.Init(KEY_OP_ENCRYPT)));
    ASSERT_TRUE(key.GenerateKey()); // whose public point the refused one takes away
    // A single byte is no point. The call fails and also drops the point that was stored, as the
    // read further down shows.
    EXPECT_TRUE(fails(KEY_DATA_INVALID, key.SetAttribute(ECC_A_PUBLIC_POINT, "\2", 1)));
    // This number belongs to a parameter, not to an attribute.
    EXPECT_TRUE(fails(KEY_ATTRIBUTE_TYPE_INVALID, key.SetAttribute(ECC_P_KEY_BITS, "\2", 1)));
    // An odd count of digits, a prefix, a space and an empty text are all refused, and the prime
    // keeps its 32 bytes.
    for (const char* text : {"123", "0x12", "12 34", ""})
        EXPECT_FALSE(key.SetAttributeHex(ECC_A_PRIME, text)) << text;
    EXPECT_EQ(32u, GetAttribute(key, ECC_A_PRIME).size());
    EXPECT_EQ(Bytes{1}, GetAttribute(key, ECC_A_COFACTOR));
    // A missing public point reads as one zero byte, not as an empty value.
    EXPECT_EQ(Bytes{0}, GetAttribute(key, ECC_A_PUBLIC_POINT));

    // A new pair is needed because the refused point took the old one's public half.
    ASSERT_TRUE(key.GenerateKey());
    EXPECT_EQ(65u, GetAttribute(key, ECC_A_PUBLIC_POINT).size());
    Start(key, DIGEST_NONE, KEY_OP_SIGN);
    // Without a digest the data stands for the hash itself, and 65 bytes are too many for one.
    EXPECT_TRUE(fails(KEY_DATA_INVALID, key.Process(bytes.data(), 65)));
    Start(key, DIGEST_SHA256, KEY_OP_VERIFY);
    // P-256 signatures have at most 2 * 32 = 64 bytes. One more is an error of length, while
    // anything up to 64 that doesn't fit is just an invalid signature.
    EXPECT_TRUE(fails(KEY_SIGNATURE_LEN_RANGE, key.Process("x", 1, bytes.data(), 65)));
    for (uint64_t length : {1, 63, 64}) {
        Start(key, DIGEST_SHA256, KEY_OP_VERIFY);
        EXPECT_TRUE(fails(KEY_SIGNATURE_INVALID, key.Process("x", 1, bytes.data(), length)));
    }
}

TEST(EccKey, VerifiesShortSignaturesButNoneOfOddLength)
{
    // On P-521 the first of the 66 bytes of r and of s is 0 or 1, so one signature in four can be written shorter.
    CECC key;
    ASSERT_TRUE(key.SetParamString(ECC_P_CURVE_OID, "1.3.132.0.35") && key.GenerateKey());
    // Filled with ones so that the loop below is entered and signs at least once.
    Bytes signature(132, 1);
    // Signs anew until r and s both begin with a zero byte, which takes about four rounds.
    while (signature[0] != 0 || signature[66] != 0) {
        Start(key, DIGEST_SHA256, KEY_OP_SIGN);
        ASSERT_TRUE(key.Process("x", 1));
        key.GetOutput(signature.data());
    }
    // The later byte goes first; erasing the front one before it would move the start of s from 66
    // to 65.
    signature.erase(signature.begin() + 66);
    signature.erase(signature.begin());
    signature.push_back(0x55);

    Start(key, DIGEST_SHA256, KEY_OP_VERIFY);
    // 130 bytes are split into halves of 65, each a number without its leading zero.
    EXPECT_TRUE(key.Process("x", 1, signature.data(), 130));
    Start(key, DIGEST_SHA256, KEY_OP_VERIFY);
    // The same signature with a byte behind it: an odd length can't be halved, and the extra byte
    // must not be ignored.
    EXPECT_FALSE(key.Process("x", 1, signature.data(), 131));
    EXPECT_EQ(KEY_SIGNATURE_INVALID, key.GetLastError());
}

TEST(EccKey, PreparesDataForACard)
{
    CECC card;
    // Only the curve is set. Preparing needs no private value, since the signing is left to the
    // card.
    ASSERT_TRUE(card.SetParamString(ECC_P_CURVE_OID, "1.3.132.0.33"));
    Start(card, DIGEST_SHA1, KEY_OP_SIGN | KEY_OP_PREPARE_ONLY);
    ASSERT_TRUE(card.Process("abc", 3));
    // The output has the size of a signature, 2 * 28 = 56 bytes: the 20 of SHA-1 at the front and
    // 36 zeros behind.
    Bytes expected(56);
    CSHA1("abc", 3).GetResult(expected.data(), DIGEST_FORMAT_RAW);
    EXPECT_EQ(expected, GetOutput(card));

    // The digest is longer than the signature.
    Start(card, DIGEST_SHA512, KEY_OP_SIGN | KEY_OP_PREPARE_ONLY);
    ASSERT_TRUE(card.Process("abc", 3));
    // SHA-512 has 64 bytes, more than the 56 of a signature, so the output grows and the hash
    // isn't cut.
    EXPECT_EQ(64u, GetOutput(card).size());

    Start(card, DIGEST_NONE, KEY_OP_SIGN | KEY_OP_PREPARE_ONLY);
    ASSERT_TRUE(card.Process("abc", 3));
    // Without a digest nothing is put into the output, which stays at 56 zeros; the data itself is
    // had through GetData, here asked only for its 3 bytes of length.
    EXPECT_EQ(Bytes(56), GetOutput(card));
    EXPECT_EQ(3u, card.GetData(nullptr));
}

TEST(EccKey, RefusesNumbersThatMakeNoCurve)
{
    // Parameters come from certificates and templates; mbed TLS expects those of a curve it could know.
    const struct
    {
        const char* what;
        uint64_t id;
        Bytes value;
    } rows[] = {
        {"a prime of zero", ECC_A_PRIME, {0}},
        {"an even prime", ECC_A_PRIME, Bytes(32, 0xFE)},
        {"a long prime", ECC_A_PRIME, Bytes(300, 0xFF)},
        {"a coefficient above the prime", ECC_A_COEFFICIENT_B, Bytes(65, 0xFF)}, // once without end
        {"an order of zero", ECC_A_ORDER, {0}},
        {"an order of one", ECC_A_ORDER, {1}},
        {"an even order", ECC_A_ORDER, Bytes(32, 0xFE)},
        {"a long order", ECC_A_ORDER, Bytes(300, 0xFF)},
        {"a generator off the curve", ECC_A_GENERATOR, Bytes(65, 4)},
        {"a generator without coordinates", ECC_A_GENERATOR, {4}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CECC key;
        LoadP256(key);
        // Begins with a good pair on P-256, so that the one value replaced next is the only cause
        // of failure.
        ASSERT_TRUE(key.GenerateKey());
        // The bad number is accepted when set, because a single value can't be judged without the
        // others; the refusal has to come when the curve is used.
        ASSERT_TRUE(SetAttribute(key, row.id, row.value));
        const Bytes signature(2 * 32, 0x33);
        EXPECT_FALSE(key.GenerateKey());
        ASSERT_TRUE(key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA));
        // Either Init or Process may refuse. What matters is that no path through both succeeds or
        // runs on without end.
        EXPECT_FALSE(key.Init(KEY_OP_VERIFY) && key.Process("hash", 4, signature.data(), signature.size()));
        EXPECT_FALSE(key.Init(KEY_OP_SIGN) && key.Process("hash", 4));
    }
}
