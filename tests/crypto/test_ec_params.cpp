/*
 * Compares the table of named curves and the reader and writer of EC parameters with what openssl
 * produces, and tries layouts that must be refused. DER goes through ReadParams into a record,
 * which asn_ec_params_find_curve matches to a curve number and Build turns back into explicit DER.
 * A curve number of 0 means a curve that is not known, and 0xFFFFFFFF means that there was nothing
 * usable to look up. A short test of the X.500 attribute lookup closes it.
 */
#include "crypto/certificates/x500_attributes.h"
#include "crypto/keys/ec_curve_table.h"
#include "crypto/keys/ec_params.h"
#include "tests/crypto/der_text.h"
#include "tests/crypto/openssl.h"

#include <gtest/gtest.h>

namespace {

// Null when the layout is refused; otherwise the smart pointer owns the record.
asn_ec_params_ptr ReadParams(const std::vector<uint8_t>& der)
{
    return asn_ec_params_ptr(asn_ec_params_init(der.data(), der.size()));
}

// Asks for the size first, then writes, and expects both calls to name the same size.
std::vector<uint8_t> Build(const asn_ec_params* params)
{
    std::vector<uint8_t> der(static_cast<size_t>(asn_ec_params_build(params)));
    EXPECT_EQ(static_cast<int>(der.size()), asn_ec_params_build(params, der.data()));
    return der;
}

} // namespace

TEST(EcCurveTable, HoldsThePublishedCurves)
{
    const struct
    {
        uint32_t id;
        // The spelling the table itself uses, which the lookup by name needs exactly: secp521r1 is
        // found as "NIST P-512", while "NIST P-521" counts as unknown in the next test.
        const char* name;
        const char* openssl_name;
        const char* oid;
    } rows[] = {
        {1, "NIST P-192", "prime192v1", "1.2.840.10045.3.1.1"},
        {2, "NIST P-224", "secp224r1", "1.3.132.0.33"},
        {3, "NIST P-256", "prime256v1", "1.2.840.10045.3.1.7"},
        {4, "NIST P-384", "secp384r1", "1.3.132.0.34"},
        {5, "NIST P-512", "secp521r1", "1.3.132.0.35"},
        {6, "brainpoolP160r1", "brainpoolP160r1", "1.3.36.3.3.2.8.1.1.1"},
        {7, "brainpoolP192r1", "brainpoolP192r1", "1.3.36.3.3.2.8.1.1.3"},
        {8, "brainpoolP224r1", "brainpoolP224r1", "1.3.36.3.3.2.8.1.1.5"},
        {9, "brainpoolP256r1", "brainpoolP256r1", "1.3.36.3.3.2.8.1.1.7"},
        {10, "brainpoolP384r1", "brainpoolP384r1", "1.3.36.3.3.2.8.1.1.11"},
        {11, "brainpoolP512r1", "brainpoolP512r1", "1.3.36.3.3.2.8.1.1.13"},
    };
    const COpenssl openssl;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // Both runs write to the same file, so the named form has to be read before the explicit
        // one replaces it.
        const std::string make = std::string("ecparam -outform DER -out params -name ") + row.openssl_name;

        openssl.Run(make + " -param_enc named_curve");
        const std::vector<uint8_t> named = openssl.ReadFile("params");
        EXPECT_EQ(row.id, asn_ec_curve_by_oid_der(named.data(), named.size()));
        EXPECT_EQ(row.id, asn_ec_curve_by_oid_text(row.oid));
        EXPECT_EQ(row.id, asn_ec_curve_by_name(row.name));
        EXPECT_STREQ(row.oid, asn_ec_curve_oid(row.id));
        uint64_t length = 0;
        const uint8_t* oid = asn_ec_curve_oid_der(row.id, &length);
        // The file holds nothing but the object identifier, so equality means that the table's
        // bytes include tag and length.
        EXPECT_EQ(named, std::vector<uint8_t>(oid, oid + length));

        // Explicit parameters come out as openssl writes them, but for the seed.
        openssl.Run(make + " -param_enc explicit");
        const std::vector<uint8_t> published = openssl.ReadFile("params");
        const asn_ec_params_ptr params = ReadParams(published);
        EXPECT_EQ(row.id, asn_ec_params_find_curve(params.get()));
        const asn_node_ptr tree(asn_parse(published.data(), published.size()));
        // The seed is the first BIT STRING, tag 03. Deleting its node takes it out of the tree,
        // which is then encoded without it.
        asn_node_delete(asn_node_find_hex(tree.get(), false, 0, "03"));
        // The right side starts from the identifier alone, so its numbers come from the table;
        // equality proves these numbers and not just the name.
        EXPECT_EQ(ToDer(tree.get()), Build(ReadParams(named).get()));
    }
}

TEST(EcCurveTable, TellsUnknownFromMissing)
{
    EXPECT_EQ(0u, asn_ec_curve_by_name("NIST P-521"));
    EXPECT_EQ(0xFFFFFFFF, asn_ec_curve_by_name(""));
    EXPECT_EQ(0u, asn_ec_curve_by_oid_text("1.3.132.0.10"));
    EXPECT_EQ(0xFFFFFFFF, asn_ec_curve_by_oid_text(nullptr));
    // Starts at 5 so that the 0 expected below must have been written by the call. Number 12 is
    // one past the last curve.
    uint64_t length = 5;
    EXPECT_EQ(nullptr, asn_ec_curve_oid_der(12, &length));
    EXPECT_EQ(0u, length);
}

TEST(EcParams, TakesOnlyTheLayoutOfExplicitParameters)
{
    // A curve over the field of 23, which has no name.
    const std::string field = "3007 0602 2A03 020117 ";
    // A SEQUENCE of two OCTET STRINGs, a = 1 and b = 2.
    const std::string curve = "3006 040101 040102 ";
    // The point (3, 5) behind its 04 octet, then the order 129, whose 81 needs a 00 before it to
    // stay positive. Only the layout counts here: modulo 23 the curve gives 9 for x = 3 and 5
    // squared is 2, yet the record is accepted.
    const std::string rest = "0403 040305 02020081 ";
    const struct
    {
        const char* what;
        std::string content;
        bool valid;
    } rows[] = {
        {"without cofactor", "020101" + field + curve + rest, true},
        {"with cofactor", "020101" + field + curve + rest + "020101", true},
        {"with seed", "020101" + field + "300A 040101 040102 03020055" + rest, true},
        {"a cofactor that is no number", "020101" + field + curve + rest + "040101", false},
        {"one element too many", "020101" + field + curve + rest + "020101 020101", false},
        {"no version", field + curve + rest, false},
        {"a field of two numbers", "020101 300A 0602 2A03 020117 020117" + curve + rest, false},
        {"no order", "020101" + field + curve + "0403 040305", false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const std::vector<uint8_t> content = FromHexText(row.content.c_str());
        // One length octet is enough below 128 bytes; the longest content here has 35.
        std::vector<uint8_t> der = {0x30, static_cast<uint8_t>(content.size())};
        der.insert(der.end(), content.begin(), content.end());
        const asn_ec_params_ptr params = ReadParams(der);
        ASSERT_EQ(row.valid, params != nullptr);
        if (params) {
            EXPECT_EQ(std::vector<uint8_t>{0x81}, params->n) << "without the sign octet";
            // The record is complete but matches no table entry, hence 0 and not 0xFFFFFFFF.
            EXPECT_EQ(0u, asn_ec_params_find_curve(params.get()));
        }
    }
    // In order: a NULL, an identifier outside the table, two identifiers in a row, an empty
    // SEQUENCE and no bytes at all.
    for (const char* other : {"0500", "06052B8104000A", "06052B8104002206052B81040022", "3000", ""})
        EXPECT_EQ(nullptr, ReadParams(FromHexText(other))) << other;
}

TEST(EcParams, KnowsAnIncompleteRecord)
{
    const asn_ec_params_ptr params(asn_ec_params_from_curve(3));
    // The cofactor is optional. Without it the record still counts as P-256, before and after a
    // round through DER.
    params->h.reset();
    EXPECT_EQ(3u, asn_ec_params_find_curve(params.get()));
    EXPECT_EQ(3u, asn_ec_params_find_curve(ReadParams(Build(params.get())).get()));
    // A cofactor that is present but empty is something else than an absent one: it makes the
    // record incomplete, so it matches nothing and builds to 0 bytes.
    params->h.emplace();
    EXPECT_EQ(0xFFFFFFFF, asn_ec_params_find_curve(params.get()));
    EXPECT_EQ(0, asn_ec_params_build(params.get()));
}

TEST(X500Attributes, FindsTheShortName)
{
    EXPECT_STREQ("CN", asn_x500_attribute_by_oid("2.5.4.3")->name);
    EXPECT_EQ(0x1000u, asn_x500_attribute_by_oid("0.9.2342.19200300.100.1.25")->bit);
    // An identifier outside the table gives null, so name and bit may be read only after a test
    // for it.
    EXPECT_EQ(nullptr, asn_x500_attribute_by_oid("2.5.4.9"));
}
