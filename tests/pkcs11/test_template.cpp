/*
 * Checks a set of attributes in memory and its DER form. Values from applications are checked for
 * length when they are copied in; Merge adds or replaces attributes and tells whether anything
 * changed. Encode writes a SET of SEQUENCEs, each with the attribute type as an INTEGER and then
 * the value, and Decode reads that form back. The expected DER is hex text, with spaces only for
 * the reader.
 */
#include "pkcs11/objects/template.h"
#include "tests/crypto/der_text.h"
#include "tests/pkcs11/object_helpers.h"

#include <gtest/gtest.h>

namespace {

CK_ULONG g_class = CKO_CERTIFICATE;
CK_BBOOL g_true = 2; // any byte but 0
char g_label[] = "ab";

} // namespace

TEST(Template, ChecksTheLengthsOfApplications)
{
    uint8_t value[8] = {};
    // Numbers need the 8 bytes of a CK_ULONG and bools a single byte, while a vendor type takes
    // any length. Bytes announced without a pointer are held as that many zeros.
    const struct
    {
        const char* what;
        CK_ATTRIBUTE attribute;
        CK_RV code;
        const char* held;
    } rows[] = {
        {"a short number", {CKA_CLASS, value, 4}, CKR_TEMPLATE_INCONSISTENT, ""},
        {"a missing number", {CKA_CLASS, nullptr, 8}, CKR_TEMPLATE_INCONSISTENT, ""},
        {"a long bool", {CKA_TOKEN, value, 8}, CKR_TEMPLATE_INCONSISTENT, ""},
        {"an object identifier", {CKA_OBJECT_ID, value, 5}, CKR_TEMPLATE_INCONSISTENT, ""},
        {"what C_GetAttributeValue left",
         {CKA_LABEL, value, CK_UNAVAILABLE_INFORMATION},
         CKR_TEMPLATE_INCONSISTENT,
         ""},
        {"a vendor type", {0x80000002, value, 4}, CKR_OK, "00000000"},
        {"bytes without a pointer", {CKA_ID, nullptr, 4}, CKR_OK, "00000000"},
        {"a pointer without bytes", {CKA_ID, value, 0}, CKR_OK, ""},
        {"a text without characters", {CKA_LABEL, value, 0}, CKR_OK, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CP11Template attributes;
        EXPECT_EQ(row.code, GetCode([&] { attributes.Copy(&row.attribute, 1); }));
        // Read gives an empty text both for a refused attribute and for one held without bytes;
        // this check tells the two apart.
        EXPECT_EQ(row.code == CKR_OK, attributes.FindAttribute(row.attribute.type) != nullptr);
        EXPECT_EQ(row.held, Read(attributes, row.attribute.type));
    }
    // A typed null pointer, because a bare nullptr would fit both the constructor for attributes
    // and the one for types.
    const CK_ATTRIBUTE* none = nullptr;
    EXPECT_EQ(CKR_OK, GetCode([&] { CP11Template(none, 0); }));
    EXPECT_EQ(CKR_ARGUMENTS_BAD, GetCode([&] { CP11Template(none, 3); }));
    // A pointer with a count of 0 is refused, although null with 0 is a valid empty template.
    EXPECT_EQ(CKR_ARGUMENTS_BAD, GetCode([&] { CP11Template(&rows[0].attribute, 0); }));
}

TEST(Template, DeclaresAttributesThatSettersFill)
{
    const CK_ATTRIBUTE_TYPE types[] = {CKA_CLASS, 0x80000009};
    CP11Template attributes(types, 2);
    // While the class has no value yet, the text is the name of the attribute.
    EXPECT_STREQ("CKA_CLASS", attributes.GetString(CKA_CLASS));
    EXPECT_TRUE(attributes.SetULong(CKA_CLASS, 3));
    EXPECT_EQ(3U, attributes.GetULong(CKA_CLASS));
    EXPECT_EQ("", Read(attributes, 0x80000009));
}

TEST(Template, MergesWhatDiffers)
{
    const CK_ATTRIBUTE label = {CKA_LABEL, g_label, 2};
    const CK_ATTRIBUTE shorter = {CKA_LABEL, g_label, 1};
    const CK_ATTRIBUTE objectClass = {CKA_CLASS, &g_class, 8};
    CP11Template attributes(&label, 1);
    // Merging an equal value reports no change.
    EXPECT_FALSE(attributes.Merge(&label, 1));
    EXPECT_TRUE(attributes.Merge(&objectClass, 1));
    EXPECT_TRUE(attributes.Merge(&shorter, 1));
    // The shortened label, now the single byte 61, keeps its place before the class that was added
    // later. Two entries of 8 bytes make the length 10 hex.
    EXPECT_EQ(Plain("3110 3006020103040161 3006020100020101"), ToHex(attributes.Encode().get()));
}

TEST(Template, EncodesEachKindOfValue)
{
    CK_ULONG mechanisms[] = {1, 0x40};
    const CK_ATTRIBUTE list[] = {
        {CKA_CLASS, &g_class, 8}, {CKA_TOKEN, &g_true, 1},
        {CKA_LABEL, g_label, 2},  {CKA_ALLOWED_MECHANISMS, mechanisms, 16},
        {0x80000006, nullptr, 0},
    };
    // The five entries take 8 + 8 + 9 + 16 + 10 = 51 bytes, hence the length 33 hex. The bool 2 is
    // written as FF, and the two mechanisms become a SET of INTEGERs. The vendor type 80000006 is
    // written in four bytes without a leading zero, although its top bit is set.
    const char* der = "3133 3006020100020101 30060201010101FF 300702010304026162 300E0204400006003106020101020140 "
                      "3008020480000006 0400";
    EXPECT_EQ(Plain(der), ToHex(CP11Template(list, 5).Encode().get()));
    EXPECT_EQ("3100", ToHex(CP11Template().Encode().get()));

    // Seven bytes cannot be split into numbers of 8 bytes.
    const CK_ATTRIBUTE odd = {CKA_ALLOWED_MECHANISMS, mechanisms, 7};
    EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { CP11Template(&odd, 1).Encode(); }));
}

TEST(Template, ReadsBackWhatItWrote)
{
    for (const char* der : {
             "3100",
             "3107 3005020103 0400",                  // an empty label
             "3107 3005020111 0400",                  // an empty value of another kind
             "3110 300E0204400006003106020101020140", // mechanisms
             "310C 300A0204800000060402ABCD",         // a vendor type
             "3109 3007020201210201FF",               // a negative number
         }) {
        SCOPED_TRACE(der);
        CP11Template attributes;
        attributes.Decode(ParseHex(der).get());
        EXPECT_EQ(Plain(der), ToHex(attributes.Encode().get()));
    }

    CP11Template attributes;
    attributes.Decode(ParseHex("3109 3007020201210201FF").get());
    // The single byte FF is -1, which is widened to 32 bits and not to the 64 of a CK_ULONG. The
    // list above shows that it is written back as one byte again.
    EXPECT_EQ(0xFFFFFFFF, attributes.GetULong(CKA_MODULUS_BITS));
    // An entry with a type but no value is dropped without an error. The count of 0 also shows
    // that Decode replaces what the template held before.
    attributes.Decode(ParseHex("3105 3003020103").get()); // no value
    EXPECT_EQ(0U, attributes.GetAttributes().GetCount());
}

TEST(Template, RefusesMalformedSets)
{
    // An empty OCTET STRING is a valid value in the test above, but an empty number or bool is
    // not. The overlong type has nine bytes, one more than a CK_ULONG holds, although its value is
    // only 3.
    for (const char* der : {
             "3000",                                 // no SET
             "31020400",                             // no SEQUENCE
             "31043002 0500",                        // no type
             "310630040200 0400",                    // an empty type
             "310F300D0209 000000000000000003 0400", // a type that is too long
             "3107 3005020100 0200",                 // an empty number
             "3107 3005020101 0100",                 // an empty bool
             "3107 3005020103 2400",                 // a constructed text
             "310A 3008020440000600 0400",           // mechanisms that are no SET
             "310C 300A020440000600 31020400",       // nor numbers
         }) {
        SCOPED_TRACE(der);
        const asn_node_ptr set = ParseHex(der);
        // The text has to parse as DER, so that the refusal below comes from Decode and not from
        // the parser.
        ASSERT_NE(nullptr, set);
        EXPECT_EQ(CKR_DATA_INVALID, GetCode([&] { CP11Template().Decode(set.get()); }));
    }
}
