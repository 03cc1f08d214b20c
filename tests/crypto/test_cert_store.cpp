#include "crypto/certificates/cert_attribute_store.h"
#include "tests/crypto/der_text.h"
#include "tests/crypto/test_certificate.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* kEmptyStore = "3023 06092A864886F70D010702 A016 3014 020101 3100 300B06092A864886F70D010701 3100";

using bytes = std::vector<uint8_t>;

bytes Join(std::initializer_list<bytes> parts)
{
    bytes all;
    for (const bytes& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

/// The element with this identifier and content.
bytes Wrap(const char* identifier, const bytes& content)
{
    const asn_node_ptr node(asn_node_new_hex("04", content.data(), content.size()));
    bytes element = ToDer(node.get());
    element[0] = FromHexText(identifier)[0];
    return element;
}

asn_msroots_store_ptr ReadStore(const bytes& file, int expected = 0)
{
    asn_msroots_store* store = nullptr;
    EXPECT_EQ(expected, asn_msroots_store_init(file.empty() ? nullptr : file.data(), file.size(), &store));
    return asn_msroots_store_ptr(store);
}

asn_msroots_attribute_store_ptr ReadAttributes(const bytes& file)
{
    asn_msroots_attribute_store* store = nullptr;
    const int result = asn_msroots_attribute_store_init(file.empty() ? nullptr : file.data(), file.size(), &store);
    EXPECT_EQ(result == 0, store != nullptr);
    return asn_msroots_attribute_store_ptr(store);
}

template <typename Store>
bytes Write(int (*build)(const Store*, uint8_t*, uint64_t*), const Store* store)
{
    uint64_t size = 0;
    EXPECT_EQ(0, build(store, nullptr, &size));
    bytes file(size);
    if (size > 0) {
        uint64_t too_small = size - 1;
        EXPECT_EQ(-1, build(store, file.data(), &too_small));
        EXPECT_EQ(size, too_small);
    }
    EXPECT_EQ(0, build(store, file.data(), &size));
    return file;
}

int Set(const asn_msroots_store_ptr& store, const bytes& certificate)
{
    return asn_msroots_store_set(store.get(), certificate.data(), certificate.size());
}

int Remove(const asn_msroots_store_ptr& store, const bytes& certificate)
{
    return asn_msroots_store_remove(store.get(), certificate.data(), certificate.size());
}

std::vector<bytes> List(const asn_msroots_store_ptr& store)
{
    std::vector<bytes> certificates;
    int32_t cursor = -1;
    uint64_t size = 0;
    while (asn_msroots_store_enum(store.get(), &cursor, nullptr, &size) > 0) {
        certificates.emplace_back(size);
        EXPECT_GE(asn_msroots_store_enum(store.get(), &cursor, certificates.back().data(), &size), 0);
    }
    return certificates;
}

/// The attributes kept for a certificate, as hex text; "none" or "error" without.
std::string GetAttributes(const asn_msroots_attribute_store_ptr& store, const bytes& certificate)
{
    const asn_node* attributes = nullptr;
    const int found = asn_msroots_attribute_store_get(store.get(), certificate.data(), certificate.size(), &attributes);
    return found == 1 ? ToHex(attributes) : found == 0 ? "none" : "error";
}

int SetAttributes(const asn_msroots_attribute_store_ptr& store, const bytes& certificate, const char* attributes)
{
    return asn_msroots_attribute_store_set(store.get(), certificate.data(), certificate.size(),
                                           ParseHex(attributes).get());
}

struct CertStore : testing::Test
{
    const COpenssl openssl;
    const bytes first = MakeCertificate(openssl, "");
    const bytes second = MakeCertificate(openssl, "basicConstraints=CA:true");
    const bytes third = MakeVersion1Certificate(openssl);
};

} // namespace

TEST(CertStoreFile, WritesAnEmptyFileExactly)
{
    const asn_msroots_store_ptr store = ReadStore({});
    EXPECT_EQ(FromHexText(kEmptyStore), Write(asn_msroots_store_build, store.get()));
    EXPECT_TRUE(List(ReadStore(FromHexText(kEmptyStore))).empty());
}

TEST_F(CertStore, KeepsCertificatesInOrderAndOnce)
{
    const asn_msroots_store_ptr store = ReadStore({});
    EXPECT_EQ(1, Set(store, first));
    EXPECT_EQ(1, Set(store, second));
    EXPECT_EQ(0, Set(store, first));
    EXPECT_EQ(-1, Set(store, {0x30}));
    EXPECT_EQ(-1, Set(store, {}));
    EXPECT_EQ((std::vector<bytes>{first, second}), List(store));

    // openssl reads the file as PKCS#7, and finds the certificates in it.
    const bytes file = Write(asn_msroots_store_build, store.get());
    openssl.WriteFile("store", file);
    const std::string printed = openssl.Run("pkcs7 -inform DER -in store -print_certs -noout");
    EXPECT_LT(printed.find("subject="), printed.rfind("subject=")) << printed;

    const bytes with_free_tail = Join({file, bytes(100, 0)});
    EXPECT_EQ(file, Write(asn_msroots_store_build, ReadStore(with_free_tail).get()));

    EXPECT_EQ(1, Remove(store, first));
    EXPECT_EQ(0, Remove(store, first));
    EXPECT_EQ((std::vector<bytes>{second}), List(store));
    EXPECT_EQ(1, Remove(store, second));
    EXPECT_EQ(FromHexText(kEmptyStore), Write(asn_msroots_store_build, store.get()));
}

TEST_F(CertStore, CountsDownWhileEnumerating)
{
    const asn_msroots_store_ptr store = ReadStore({});
    Set(store, first);
    Set(store, second);
    bytes buffer(first.size() + second.size());
    int32_t cursor = -1;
    uint64_t size = 0;
    const auto ask = [&] { return asn_msroots_store_enum(store.get(), &cursor, nullptr, &size); };
    const auto take = [&](uint64_t room) {
        size = room;
        return asn_msroots_store_enum(store.get(), &cursor, buffer.data(), &size);
    };
    EXPECT_EQ(2, ask());
    EXPECT_EQ(first.size(), size);
    EXPECT_EQ(-1, take(size - 1));
    EXPECT_EQ(first.size(), size);
    EXPECT_EQ(1, take(buffer.size()));
    EXPECT_EQ(0, cursor);
    EXPECT_EQ(1, ask());
    EXPECT_EQ(0, take(buffer.size()));
    EXPECT_EQ(0, ask());
    EXPECT_EQ(0, take(buffer.size()));
}

TEST(CertStoreFile, TakesOnlyTheLayoutOfItsFile)
{
    const struct
    {
        const char* what;
        const char* file;
        size_t certificates; // when it is a store
        int result;
    } rows[] = {
        {"no signers",
         "302A 06092A864886F70D010702 A01D 301B 020101 3100 300B06092A864886F70D010701"
         "A005 0500 3000 0500",
         0, -1},
        {"duplicates",
         "302B 06092A864886F70D010702 A01E 301C 020101 3100 300B06092A864886F70D010701"
         "A006 0500 3000 0500 3100",
         2, 0},
        {"version 3", "3023 06092A864886F70D010702 A016 3014 020103 3100 300B06092A864886F70D010701 3100", 0, -1},
        {"not data", "3023 06092A864886F70D010702 A016 3014 020101 3100 300B06092A864886F70D010702 3100", 0, -1},
        {"revocation lists", "3025 06092A864886F70D010702 A018 3016 020101 3100 300B06092A864886F70D010701 A100 3100",
         0, -1},
        {"longer than the input", "30827FFF0609", 0, -1},
        {"a header cut off", "3082", 0, -1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        EXPECT_EQ(row.certificates, List(ReadStore(FromHexText(row.file), row.result)).size());
    }
}

TEST(CertStoreFile, IsMalformedWithMoreThanACardCanHold)
{
    const struct
    {
        const char* what;
        size_t count, size;
        int result;
    } rows[] = {
        {"more than fit on any card", kMaxStoreCertificates, 700, 0},
        {"tiny ones", 16000, 2, -1},
        {"huge ones", 2, kMaxStoreSize / 2, -1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        bytes certificates, attributes;
        for (size_t i = 0; i < row.count; ++i) {
            bytes content(row.size);
            content[0] = static_cast<uint8_t>(i >> 8);
            content[1] = static_cast<uint8_t>(i);
            const bytes certificate = Wrap("04", content);
            certificates.insert(certificates.end(), certificate.begin(), certificate.end());
            const bytes entry = Wrap("30", Join({FromHexText("3000"), certificate}));
            attributes.insert(attributes.end(), entry.begin(), entry.end());
        }
        const asn_node_ptr file = ParseHex(kEmptyStore);
        const bytes chain = Wrap("A0", certificates);
        asn_node_insert(asn_node_find_path(file.get(), "30/A0/30/30"), asn_parse(chain.data(), chain.size()), false);

        const asn_msroots_store_ptr store = ReadStore(ToDer(file.get()), row.result);
        EXPECT_EQ(row.result == 0, ReadAttributes(Wrap("31", attributes)) != nullptr);
        if (row.result == 0) {
            EXPECT_EQ(row.count, List(store).size());
            EXPECT_EQ(1, Set(store, FromHexText("30020500")));
            uint64_t size = 0;
            EXPECT_EQ(-1, asn_msroots_store_build(store.get(), nullptr, &size)) << "it could not be read again";
        }
    }
}

TEST(CertStoreFile, RemovesOnlyTheSameBytes)
{
    const asn_msroots_store_ptr store = ReadStore({});
    Set(store, FromHexText("30020500"));
    EXPECT_EQ(0, Remove(store, FromHexText("3081020500")));
    EXPECT_EQ(-1, Remove(store, FromHexText("300205")));
    EXPECT_EQ(1, Remove(store, FromHexText("30020500")));
}

TEST_F(CertStore, KeepsAttributesByIssuerAndSerial)
{
    const asn_msroots_attribute_store_ptr store = ReadAttributes({});
    EXPECT_EQ("none", GetAttributes(store, {})) << "an empty store doesn't look at the certificate";
    EXPECT_EQ(1, SetAttributes(store, first, "3100"));
    EXPECT_EQ(1, SetAttributes(store, second, "A100"));
    EXPECT_EQ(1, SetAttributes(store, third, "020103"));
    EXPECT_EQ(1, SetAttributes(store, first, "020101"));
    EXPECT_EQ(-1, SetAttributes(store, first, ""));
    EXPECT_EQ(-1, SetAttributes(store, {0x30, 0x00}, "3100"));
    EXPECT_EQ("error", GetAttributes(store, {}));

    const asn_node* stored = nullptr;
    asn_msroots_attribute_store_get(store.get(), second.data(), second.size(), &stored);
    EXPECT_EQ(1, asn_msroots_attribute_store_set(store.get(), second.data(), second.size(), stored));

    // SET { SEQUENCE { issuer and serial, attributes } ... } in the order of arrival
    const auto entry = [](const bytes& certificate, const char* attributes) {
        const asn_node_ptr sequence(asn_node_new_hex("30"));
        const bytes key = GetField(ReadCertificate(certificate), X509_ISSUER_AND_SERIAL);
        asn_node_insert(sequence.get(), asn_parse(key.data(), key.size()));
        asn_node_insert(sequence.get(), ParseHex(attributes).release());
        return ToDer(sequence.get());
    };
    const bytes entries = Join({entry(first, "020101"), entry(second, "A100"), entry(third, "020103")});
    const bytes file = Write(asn_msroots_attribute_store_build, store.get());
    EXPECT_EQ(entries, bytes(file.end() - static_cast<std::ptrdiff_t>(entries.size()), file.end()));
    EXPECT_EQ(0x31, file[0]);
    EXPECT_EQ("A100", GetAttributes(ReadAttributes(file), second));
    EXPECT_FALSE(ReadAttributes(Join({file, bytes(4, 0)})));
    EXPECT_FALSE(ReadAttributes(FromHexText("3104 3002 3000"))) << "a key without attributes";

    const asn_msroots_store_ptr certificates = ReadStore({});
    Set(certificates, third);
    Set(certificates, first);
    EXPECT_EQ(0, asn_msroots_attribute_store_synchronize(store.get(), certificates.get()));
    EXPECT_EQ("none", GetAttributes(store, second));
    EXPECT_EQ(2u, store->entries.size());
    EXPECT_EQ("020103", GetAttributes(store, third));

    for (const bytes& certificate : {first, third})
        EXPECT_EQ(1, asn_msroots_attribute_store_remove(store.get(), certificate.data(), certificate.size()));
    EXPECT_TRUE(Write(asn_msroots_attribute_store_build, store.get()).empty());
}
