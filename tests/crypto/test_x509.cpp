#include "crypto/keys/ec_params.h"
#include "tests/crypto/der_text.h"
#include "tests/crypto/test_certificate.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

std::string GetText(const asn_x509_ptr& certificate, uint32_t field)
{
    const std::vector<uint8_t> text = GetField(certificate, field);
    return {text.begin(), std::find(text.begin(), text.end(), 0)};
}

std::string GetHex(const asn_x509_ptr& certificate, uint32_t field)
{
    const std::vector<uint8_t> value = GetField(certificate, field);
    return ToHexText(value.data(), value.size());
}

template <typename Value>
Value GetValue(const asn_x509_ptr& certificate, uint32_t field)
{
    Value value = {};
    EXPECT_EQ(static_cast<int>(sizeof value), asn_x509_get(certificate.get(), field, &value));
    return value;
}

} // namespace

TEST(X509, ReadsWhatOpensslReads)
{
    const COpenssl openssl;
    for (const char* key : {"rsa:1024", "ec -pkeyopt ec_paramgen_curve:brainpoolP320r1"}) {
        SCOPED_TRACE(key);
        const std::vector<uint8_t> der = MakeCertificate(openssl, "", key);
        const asn_x509_ptr certificate = ReadCertificate(der);
        ASSERT_TRUE(certificate);
        const auto print = [&](const char* what) {
            std::string text = openssl.Run("x509 -inform DER -in cert.der -noout " + std::string(what));
            text.erase(text.find_last_not_of('\n') + 1);
            return text.substr(text.find('=') + 1);
        };

        EXPECT_EQ(print("-serial"), GetHex(certificate, X509_SERIAL));
        std::string dates = print("-startdate -dateopt iso_8601") + print("-enddate -dateopt iso_8601");
        for (const char c : {'-', ' ', ':', 'Z'})
            dates.erase(std::remove(dates.begin(), dates.end(), c), dates.end());
        EXPECT_EQ(dates, GetText(certificate, X509_NOT_BEFORE) + GetText(certificate, X509_NOT_AFTER));

        // The key, as openssl writes it alone, ends with the bits of the certificate's.
        openssl.Run("x509 -inform DER -in cert.der -noout -pubkey -out key.pem");
        openssl.Run("pkey -pubin -in key.pem -outform DER -out key.der");
        const bool is_rsa = key[0] == 'r';
        const std::vector<uint8_t> public_key = openssl.ReadFile("key.der");
        const std::vector<uint8_t> bits = GetField(certificate, is_rsa ? X509_RSA_KEY_DER : X509_EC_POINT);
        ASSERT_GT(public_key.size(), bits.size());
        ASSERT_GT(bits.size(), 60u);
        EXPECT_TRUE(std::equal(bits.rbegin(), bits.rend(), public_key.rbegin()));
        EXPECT_EQ(-1, asn_x509_get(certificate.get(), is_rsa ? X509_EC_POINT : X509_RSA_KEY_DER));

        if (is_rsa) {
            const std::vector<uint8_t> block = GetField(certificate, X509_RSA_KEY);
            const auto* rsa = reinterpret_cast<const asn_x509_rsa_key*>(block.data());
            EXPECT_EQ(print("-modulus"), ToHexText(rsa->modulus.data, rsa->modulus.length));
            EXPECT_EQ("010001", ToHexText(rsa->exponent.data, rsa->exponent.length));
        }
    }
}

TEST(X509, GivesAnEcKeyWithItsCurve)
{
    const COpenssl openssl;
    const struct
    {
        const char* key;
        uint32_t curve;
    } rows[] = {
        {"ec -pkeyopt ec_paramgen_curve:P-521", 5},
        {"ec -pkeyopt ec_paramgen_curve:brainpoolP384r1 -pkeyopt ec_param_enc:explicit", 10},
        {"ec -pkeyopt ec_paramgen_curve:secp256k1", 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.key);
        const asn_x509_ptr certificate = ReadCertificate(MakeCertificate(openssl, "", row.key));
        const std::vector<uint8_t> block = GetField(certificate, X509_EC_KEY);
        const asn_ec_params_ptr curve(asn_ec_params_from_curve(row.curve));
        ASSERT_EQ(curve == nullptr, block.empty());
        if (!curve)
            continue;
        const auto* key = reinterpret_cast<const asn_x509_ec_key*>(block.data());
        const auto bytes = [](const asn_octets& octets) {
            return std::vector<uint8_t>(octets.data, octets.data + octets.length);
        };
        EXPECT_EQ(curve->p, bytes(key->p));
        EXPECT_EQ(curve->a, bytes(key->a));
        EXPECT_EQ(curve->b, bytes(key->b));
        EXPECT_EQ(curve->g, bytes(key->g));
        EXPECT_EQ(curve->n, bytes(key->n));
        EXPECT_EQ(curve->h, bytes(key->h));
        EXPECT_EQ(GetField(certificate, X509_EC_POINT), bytes(key->point));
    }
}

TEST(X509, WritesNames)
{
    const COpenssl openssl;
    const asn_x509_ptr certificate = ReadCertificate(
        MakeCertificate(openssl, "", kTestKey, "/C=CZ/O=Ban\u00EDk a.s./CN=Jan Nov\u00E1k/2.5.4.42=Jan"));
    const struct
    {
        uint32_t form;
        const char* text;
    } rows[] = {
        {X509_NAME_VALUES, "CZ, Ban\u00EDk a.s., Jan Nov\u00E1k, Jan"},
        {X509_NAME_SHORT, "C=CZ, O=Ban\u00EDk a.s., CN=Jan Nov\u00E1k, 2.5.4.42=Jan"},
        {X509_NAME_OIDS, "2.5.4.6=CZ, 2.5.4.10=Ban\u00EDk a.s., 2.5.4.3=Jan Nov\u00E1k, 2.5.4.42=Jan"},
        {0x40, "Jan Nov\u00E1k"},
        {0x20, ""},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(row.text, GetText(certificate, X509_SUBJECT | row.form));
        EXPECT_EQ(row.text, GetText(certificate, X509_ISSUER | row.form));
    }
    EXPECT_EQ(ToHex(certificate->subject), GetHex(certificate, X509_SUBJECT | X509_NAME_DER));
    for (const uint32_t unknown : {X509_SUBJECT | 0x800, X509_SUBJECT | 0x60, X509_SUBJECT | 5, X509_SUBJECT | 0x8000,
                                   uint32_t{X509_SUBJECT}, 0x30000001u, 4u, 0u})
        EXPECT_EQ(-1, asn_x509_get(certificate.get(), unknown)) << unknown;

    // One attribute that is not wanted takes the rest of its set with it.
    const asn_node_ptr name = ParseHex("30 18 31 16 3009 0603550406 13024355 3009 0603550403 13024142");
    char text[16] = {};
    EXPECT_EQ(0, asn_x509_name_text(name.get(), X509_NAME_VALUES | 0x40, text));
    EXPECT_EQ(6, asn_x509_name_text(name.get(), X509_NAME_VALUES | 0xC0, text));
    EXPECT_STREQ("CU, AB", text);
    EXPECT_EQ(-1, asn_x509_name_text(ParseHex("3004 3102 3000").get(), X509_NAME_VALUES | X509_NAME_ALL, text));
}

TEST(X509, TellsKindAndUsage)
{
    constexpr uint64_t kPresent = X509_USAGE_PRESENT;
    constexpr uint64_t kCritical = X509_USAGE_PRESENT | X509_USAGE_CRITICAL;
    const struct
    {
        const char* extensions;
        int32_t kind;
        uint64_t key_usage;
        uint64_t purposes;
        uint64_t netscape;
    } rows[] = {
        {"subjectKeyIdentifier=hash", X509_END_ENTITY, 0, 0, 0},
        {"keyUsage=digitalSignature,nonRepudiation\nextendedKeyUsage=1.3.6.1.4.1.311.20.2.2", X509_END_ENTITY,
         kPresent | 0x3, kPresent | 0x100, 0},
        {"keyUsage=critical,keyCertSign,decipherOnly", X509_CA_BY_USAGE, kCritical | 0x120, 0, 0},
        {"nsCertType=sslCA,client", X509_CA_BY_USAGE, 0, 0, kPresent | 0x21},
        {"nsCertType=sslCA\nkeyUsage=cRLSign", X509_END_ENTITY, kPresent | 0x40, 0, kPresent | 0x20},
        {"basicConstraints=CA:true", X509_SELF_ISSUED_CA, 0, 0, 0},
        {"basicConstraints=CA:false\nkeyUsage=keyCertSign", X509_END_ENTITY, kPresent | 0x20, 0, 0},
        {"basicConstraints=CA:false,pathlen:0", X509_END_ENTITY, 0, 0, 0},
        {"extendedKeyUsage=clientAuth,1.2.3.4,timeStamping", X509_END_ENTITY, 0, kPresent | 0x82, 0},
    };
    const COpenssl openssl;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.extensions);
        const asn_x509_ptr certificate = ReadCertificate(MakeCertificate(openssl, row.extensions));
        EXPECT_EQ(row.kind, GetValue<int32_t>(certificate, X509_KIND));
        const auto usage = GetValue<asn_x509_usage>(certificate, X509_USAGE);
        EXPECT_EQ(32u, usage.size);
        EXPECT_EQ(row.key_usage, usage.key_usage);
        EXPECT_EQ(row.purposes, usage.extended_key_usage);
        EXPECT_EQ(row.netscape, usage.netscape_type);
        EXPECT_EQ(row.kind == X509_SELF_ISSUED_CA, asn_x509_is_root(certificate->tree.get()) == 1);
    }

    for (const char* unreadable :
         {"extendedKeyUsage=critical,clientAuth,1.2.3.4", "2.5.29.15=DER:0301FF", "2.5.29.15=DER:0500",
          "2.5.29.37=DER:3000", "2.16.840.1.113730.1.1=DER:0303070080"}) {
        const asn_x509_ptr certificate = ReadCertificate(MakeCertificate(openssl, unreadable));
        ASSERT_TRUE(certificate) << unreadable;
        EXPECT_EQ(-1, asn_x509_get(certificate.get(), X509_USAGE)) << unreadable;
    }
}

TEST(X509, ReadsExtensionsOfVersion3)
{
    const COpenssl openssl;
    const asn_x509_ptr certificate =
        ReadCertificate(MakeCertificate(openssl, "subjectKeyIdentifier=01:02:03\nsubjectAltName=critical,DNS:a.cz\n"
                                                 "2.5.29.35=DER:30058003040506"));
    EXPECT_EQ("010203", GetHex(certificate, X509_SUBJECT_KEY_ID));
    EXPECT_EQ("040506", GetHex(certificate, X509_AUTHORITY_KEY_ID));
    EXPECT_EQ("30068204612E637A", GetHex(certificate, X509_SUBJECT_ALT_NAME));
    EXPECT_EQ("", GetHex(certificate, X509_QC_STATEMENTS));

    const asn_x509_ptr version1 = ReadCertificate(MakeVersion1Certificate(openssl));
    EXPECT_EQ(0, GetValue<int32_t>(version1, X509_VERSION));
    EXPECT_EQ(X509_SELF_ISSUED_V1, GetValue<int32_t>(version1, X509_KIND));
    EXPECT_EQ(1, asn_x509_is_root(version1->tree.get()));
    for (uint32_t field = X509_USAGE; field <= X509_QC_STATEMENTS; ++field)
        EXPECT_EQ(0, asn_x509_get(version1.get(), field)) << field;
    EXPECT_EQ(0u, GetValue<uint64_t>(version1, X509_IS_SEAL));
}

TEST(X509, RecognisesSeals)
{
    const std::string compliance = "3008 0606 04008E460101";
    const std::string seal = "3013 0606 04008E460106 3009 0607 04008E46010602";
    const std::string web = "3013 0606 04008E460106 3009 0607 04008E46010603";
    const struct
    {
        std::string statements;
        uint64_t is_seal;
    } rows[] = {{"301F" + compliance + seal, 1},
                {"301F" + compliance + web, 0},
                {"3015" + seal, 0},
                {"3027" + compliance + compliance + seal + "", 0},
                {"0500", 0}};
    const COpenssl openssl;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.statements);
        std::string hex = row.statements;
        hex.erase(std::remove(hex.begin(), hex.end(), ' '), hex.end());
        const asn_x509_ptr certificate = ReadCertificate(MakeCertificate(openssl, "1.3.6.1.5.5.7.1.3=DER:" + hex));
        EXPECT_EQ(hex, GetHex(certificate, X509_QC_STATEMENTS));
        EXPECT_EQ(row.is_seal, GetValue<uint64_t>(certificate, X509_IS_SEAL));
    }
}

TEST(X509, TakesOnlyTheLayoutOfACertificate)
{
    const COpenssl openssl;
    const std::vector<uint8_t> version3 = MakeCertificate(openssl, "subjectKeyIdentifier=hash");
    const std::vector<uint8_t> version1 = MakeVersion1Certificate(openssl);
    const struct
    {
        const char* what;
        const std::vector<uint8_t>& certificate;
        void (*change)(asn_node* tree, asn_node* fields);
        bool valid;
    } rows[] = {
        {"as it is", version3, [](asn_node*, asn_node*) {}, true},
        {"an element behind the signature", version3,
         [](asn_node* tree, asn_node*) { asn_node_insert(tree, asn_node_new_hex("05")); }, false},
        {"no serial number", version3, [](asn_node*, asn_node* fields) { asn_node_delete(fields->next); }, false},
        {"version 2 with extensions", version3, [](asn_node*, asn_node* fields) { fields->child->content[0] = 1; },
         false},
        {"a unique id in version 3", version3,
         [](asn_node*, asn_node* fields) {
             asn_node_insert(asn_node_last(fields)->prev, asn_node_new_hex("81", "\0x", 2), false);
         },
         true},
        {"a unique id in version 1", version1,
         [](asn_node*, asn_node* fields) {
             asn_node_insert(asn_node_last(fields), asn_node_new_hex("81", "\0x", 2), false);
         },
         false},
        {"three dates", version1,
         [](asn_node*, asn_node* fields) {
             asn_node* validity = fields->next->next->next;
             asn_node_insert(validity, validity->child, true, true);
         },
         false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const asn_node_ptr tree(asn_parse(row.certificate.data(), row.certificate.size()));
        row.change(tree.get(), tree->child->child);
        EXPECT_EQ(row.valid, ReadCertificate(ToDer(tree.get())) != nullptr);
    }
}

TEST(X509, SurvivesHostileCertificates)
{
    const COpenssl openssl;
    const std::vector<uint8_t> original =
        MakeCertificate(openssl, "subjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid:always\n"
                                 "keyUsage=critical,digitalSignature\nextendedKeyUsage=clientAuth\nnsCertType=client\n"
                                 "basicConstraints=CA:true\n1.3.6.1.5.5.7.1.3=DER:300A3008060604008E460101");
    // Heap copies of the exact size, so that the address sanitizer sees each octet read too much.
    for (size_t size = 0; size < original.size(); ++size)
        EXPECT_FALSE(ReadCertificate({original.begin(), original.begin() + static_cast<std::ptrdiff_t>(size)})) << size;

    int readable = 0;
    for (size_t i = 0; i < original.size(); ++i)
        for (const int change : {0x01, 0x20, 0x80, 0xFF}) {
            std::vector<uint8_t> changed = original;
            changed[i] = static_cast<uint8_t>(changed[i] ^ change);
            const asn_x509_ptr certificate = ReadCertificate(changed);
            readable += certificate != nullptr;
            ReadAllFields(certificate);
        }
    EXPECT_GT(readable, 100);
}
