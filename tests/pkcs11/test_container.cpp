/*
 * Tests how a container turns its certificate and keys into DER and back. Encode and Decode work
 * on the member objects, while EncodeTemplates and a Decode with templates pass the attributes by
 * without changing those objects. MergeEncodedContainer puts two containers into one file, and
 * FindEncodedPart picks one of them by its type. Most expectations are written as hex, so a
 * changed byte in the card format shows up.
 */
#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/container.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "pkcs11/objects/template.h"
#include "tests/crypto/der_text.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

namespace {

// A SET around a SEQUENCE of an INTEGER and an OCTET STRING. The integer takes 6 bytes and the
// string of 64 takes 66, which makes 72 (0x48). With the header of the sequence it is 74 (0x4A),
// and 76 in all.
const std::string kLink = "314A"
                          "3048"
                          "020480000006"
                          "0440" +
                          std::string(128, 'A');

/// A container of the card with its objects.
struct full_container
{
    CP11X509Certificate certificate;
    CP11RSAPublicKey publicKey;
    CP11RSAPrivateKey privateKey;
    // Declared after the objects it points to, and so destroyed before them.
    CP11Container container{&publicKey, &privateKey, &certificate};

    explicit full_container(CK_ULONG type)
    {
        container.SetULong(CKA_CONTAINER_TYPE, type);
        for (CP11Object* object : {static_cast<CP11Object*>(&certificate), static_cast<CP11Object*>(&publicKey)})
            object->SetBool(CKA_TOKEN, CK_TRUE);
    }
};

} // namespace

// The type is the number of a constructed context tag: 0xA0 + 21 is 0xB5. Numbers from 31 on don't
// fit into the five low bits, so 31 takes the long form BF 1F. The final 00 is the length of the
// empty content.
TEST(Container, HasItsTypeAsTag)
{
    CP11Container container;
    container.SetULong(CKA_CONTAINER_TYPE, 21);
    EXPECT_EQ("B500", ToHex(container.Encode().get()));
    container.SetULong(CKA_CONTAINER_TYPE, 31);
    EXPECT_EQ("BF1F00", ToHex(container.Encode().get()));
}

TEST(Container, KeepsItsKeyLink)
{
    CP11Container container;
    container.SetULong(CKA_CONTAINER_TYPE, 21);
    // 0x4C is 76, the full length of kLink with its header.
    const std::string der = "B54C" + kLink;
    // The type has to be set before this, since Decode refuses an element of another type.
    container.Decode(ParseHex(der.c_str()).get());
    EXPECT_EQ(std::string(128, 'A'), Read(container, CKA_CONTAINER_KEY_LINK));
    EXPECT_EQ(der, ToHex(container.Encode().get()));
}

TEST(Container, RewritesItsPartnerByteForByte)
{
    full_container first(21);
    full_container second(22);
    second.publicKey.SetBool(CKA_HIDDEN, CK_TRUE);
    second.certificate.SetString(CKA_LABEL, "second");
    const std::string der = ToHex(second.container.Encode().get());
    const asn_node_ptr file = CP11Container::MergeEncodedContainer(first.container.Encode(), second.container.Encode());

    // Objects that were changed since don't matter: the file's own attributes are written back.
    full_container partner(22);
    partner.publicKey.SetBool(CKA_HIDDEN, CK_TRUE);
    CP11Template certificate, publicKey, privateKey;
    // With templates given, the attributes from the file go there and the member objects keep
    // theirs, as the empty label below shows. The second Decode, without templates, fills the
    // objects.
    partner.container.Decode(CP11Container::FindEncodedPart(file.get(), 22), &certificate, &publicKey, &privateKey);
    EXPECT_EQ(der, ToHex(partner.container.EncodeTemplates(&certificate, &publicKey, &privateKey).get()));
    EXPECT_EQ("", Read(partner.certificate, CKA_LABEL));

    partner.container.Decode(CP11Container::FindEncodedPart(file.get(), 22));
    EXPECT_STREQ("second", partner.certificate.GetString(CKA_LABEL));
}

TEST(Container, LeavesTheVisibilityOfMembersToThem)
{
    full_container stored(1);
    full_container held(1);
    held.privateKey.SetBool(CKA_HIDDEN, CK_TRUE);
    CP11Template attributes;
    held.container.Decode(stored.container.Encode().get(), nullptr, nullptr, &attributes);
    EXPECT_TRUE(held.privateKey.GetBool(CKA_HIDDEN));
    // Three members less the hidden private key. The stored key was not hidden, and decoding it
    // has not changed that of the held one.
    EXPECT_EQ(2U, held.container.GetVisibleCount());
}

TEST(Container, SkipsMissingMembersAndRefusesForeignParts)
{
    full_container stored(5);
    stored.privateKey.SetString(CKA_LABEL, "key");
    const asn_node_ptr element = stored.container.Encode();
    CP11RSAPrivateKey key;
    // Holds just a private key, although the element was encoded from a container with all three
    // members. The parts without a member are passed over.
    CP11Container container(nullptr, &key);
    EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { container.Decode(element.get()); })); // type 0 is not 5
    container.SetULong(CKA_CONTAINER_TYPE, 5);
    container.Decode(element.get());
    EXPECT_STREQ("key", key.GetString(CKA_LABEL));
    // Each is a container of type 5 with one empty element whose tag, A4, 81 or 30, has no place
    // there.
    for (const char* der : {"A502A400", "A5028100", "A5023000"})
        EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { container.Decode(ParseHex(der).get()); })) << der;

    Write(key, CKA_KEY_TYPE, "0100000000000000", P11_SET_INTERNAL); // an algorithm that the card doesn't know
    EXPECT_EQ(CKR_HOST_MEMORY, GetCode([&] { container.Encode(); }));
    // Without templates the key's own attributes are not encoded, so its unknown algorithm does no
    // harm. What remains is a BOOLEAN TRUE of 3 bytes in an element A3, 5 bytes in all.
    EXPECT_EQ("A505A3030101FF", ToHex(container.EncodeTemplates(nullptr, nullptr, nullptr).get()));
}

TEST(Container, FindsOneOfTwoInAFile)
{
    // Three empty containers of the types 21, 22 and 23. The third is not found below, because a
    // file is searched for two at most.
    const asn_node_ptr file = ParseHex("3006B500B600B700");
    EXPECT_EQ("B600", ToHex(CP11Container::FindEncodedPart(file.get(), 22)));
    EXPECT_EQ(nullptr, CP11Container::FindEncodedPart(file.get(), 23));
    EXPECT_EQ(nullptr, CP11Container::FindEncodedPart(ParseHex("3000").get(), 23));
    // 31 is the tag of a SET, while a file has to be a SEQUENCE. An empty SEQUENCE is accepted and
    // simply contains no match.
    EXPECT_EQ(CKR_DATA_INVALID, GetCode([] { CP11Container::FindEncodedPart(ParseHex("3100").get(), 1); }));
    EXPECT_EQ(nullptr, CP11Container::MergeEncodedContainer(nullptr, nullptr));
    // A missing partner is left out, and the file then has a single container. With both missing
    // there is no file at all.
    EXPECT_EQ("3002B500", ToHex(CP11Container::MergeEncodedContainer(nullptr, ParseHex("B500")).get()));
}
