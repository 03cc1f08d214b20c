#include "tests/crypto/der_text.h"

#include <gtest/gtest.h>

#include <unistd.h>

TEST(AsnNode, ParsesAndWritesBack)
{
    const struct
    {
        const char* what;
        const char* input;
        const char* output; // null: malformed
    } rows[] = {
        {"an empty constructed element", "3000", "3000"},
        {"elements one after the other", "020105 0500", "0201050500"},
        {"a tag number above 30", "BF8101 00", "BF810100"},
        {"a length with more octets than needed", "0281 01 05", "020105"},
        {"the same inside other elements", "3081 06 3004 0281 01 05", "30053003020105"},
        {"no input", "", nullptr},
        {"no length", "02", nullptr},
        {"a length beyond the input", "020205", nullptr},
        {"a child longer than its parent", "3003 020205", nullptr},
        {"length octets cut off", "0482 01", nullptr},
        {"an identifier cut off", "1F81", nullptr},
        {"a length that reads as negative", "0484 FFFFFFFF 00", nullptr},
        {"an indefinite length", "3080 0500 0000", nullptr},
        {"rubbish at the end", "020105 00", nullptr},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        const asn_node_ptr node = ParseHex(row.input);
        ASSERT_EQ(row.output != nullptr, node != nullptr);
        if (node) {
            EXPECT_EQ(row.output, ToHex(node.get(), true));
        }
    }
}

TEST(AsnNode, WritesTheShortestLength)
{
    const struct
    {
        size_t length;
        const char* header;
    } rows[] = {{127, "047F"}, {128, "048180"}, {300, "0482012C"}, {65536, "0483010000"}};
    for (const auto& row : rows) {
        const std::vector<uint8_t> content(row.length);
        const asn_node_ptr node(asn_node_new_hex("04", content.data(), content.size()));
        EXPECT_EQ(row.header, ToHex(node.get()).substr(0, strlen(row.header)));
    }
    const asn_node_ptr tag31(asn_node_new(0, 0, 31));
    EXPECT_EQ("1F1F00", ToHex(tag31.get()));
}

TEST(AsnNode, RefusesWhatIsNestedTooDeep)
{
    const auto nest = [](int levels) {
        asn_node_ptr node(asn_node_new_hex("30"));
        for (int i = 1; i < levels; ++i) {
            asn_node_ptr outer(asn_node_new_hex("30"));
            outer->child = node.get();
            outer->length = asn_encode(node.get());
            node.release()->parent = outer.get();
            node = std::move(outer);
        }
        return ToDer(node.get());
    };
    for (const auto& [levels, fits] : {std::pair(60, true), {64, true}, {65, false}, {100'000, false}}) {
        const std::vector<uint8_t> der = nest(levels);
        EXPECT_EQ(fits, asn_node_ptr(asn_parse(der.data(), der.size())) != nullptr) << levels;
    }
}

TEST(AsnNode, TakesVeryManySiblings)
{
    std::vector<uint8_t> der(2'000'000);
    for (size_t i = 0; i < der.size(); i += 2)
        der[i] = 5;
    const asn_node_ptr chain(asn_parse(der.data(), der.size()));
    ASSERT_TRUE(chain);
    EXPECT_EQ(der, ToDer(chain.get(), true));
}

TEST(AsnNode, KeepsAllLengthsRightThroughChanges)
{
    const char* original = "30073005A003020101";
    const asn_node_ptr top = ParseHex(original);
    asn_node* inner = top->child->child;

    const std::vector<uint8_t> large(200, 0xAA);
    asn_node* added = asn_node_new_hex("04", large.data(), large.size());
    ASSERT_EQ(1, asn_node_insert(inner, added));
    EXPECT_EQ("3081D43081D1A081CE0201010481C8AAAA", ToHex(top.get()).substr(0, 34));

    const asn_node_ptr removed(asn_node_remove(added));
    EXPECT_EQ(added, removed.get());
    EXPECT_EQ(original, ToHex(top.get()));

    // With copies: the caller's node stays, and a removed one is replaced by its copy.
    ASSERT_EQ(1, asn_node_insert(inner->child, removed.get(), true, true));
    const asn_node_ptr copy(asn_node_remove(inner->child->next, true));
    EXPECT_EQ(0, asn_node_compare(removed.get(), copy.get()));
    EXPECT_EQ(original, ToHex(top.get()));

    const asn_node_ptr other = ParseHex("0203010203");
    EXPECT_EQ(3, asn_node_copy_content(inner->child, other.get()));
    EXPECT_EQ(3, asn_node_copy_content(inner->child, inner->child)) << "from itself";
    EXPECT_EQ("30093007A0050203010203", ToHex(top.get()));

    EXPECT_EQ(1, asn_node_delete(inner->child));
    EXPECT_EQ("30043002A000", ToHex(top.get()));
}

TEST(AsnNode, InsertsAsLastChildOrRightAfter)
{
    const asn_node_ptr top = ParseHex("30060201010201 02");
    asn_node_insert(top.get(), asn_node_new_hex("05"), true);
    asn_node_insert(top->child, asn_node_new_hex("04"), false);
    asn_node_insert(top->child, asn_node_new_hex("01"), true); // a primitive target has no children
    EXPECT_EQ("300C020101010004000201020500", ToHex(top.get()));
    asn_node_delete(top->child);
    EXPECT_EQ("3009010004000201020500", ToHex(top.get()));
    EXPECT_EQ(nullptr, top->child->prev);
}

TEST(AsnNode, ReadsIdentifiersAsHexText)
{
    const struct
    {
        const char* text;
        bool valid;
    } rows[] = {{"A0", true},  {" \r\na0", true}, {"A0 05", true}, {"", false},    {" ", false},    {"A", false},
                {"AG", false}, {"\tA0", false},   {"BF", false},   {"A 0", false}, {nullptr, false}};
    const asn_node_ptr node(asn_node_new(0x80, 0x20, 0));
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text != nullptr ? row.text : "null");
        EXPECT_EQ(row.valid, asn_node_is_hex(node.get(), row.text));
        EXPECT_EQ(row.valid, asn_node_ptr(asn_node_new_hex(row.text)) != nullptr);
    }
}

TEST(AsnNode, MakesNoNodeThatCannotBe)
{
    EXPECT_EQ(nullptr, asn_node_new(0, 0x20, 16, "x", 1)) << "bytes in a constructed node";
    EXPECT_EQ(nullptr, asn_node_new_value_hex("30", "x", 1, asn_encode_octets));
    EXPECT_EQ(nullptr, asn_node_new_value(0, 7, "x", 1)) << "a type without codec";
    EXPECT_EQ(nullptr, asn_node_new_value_hex("13", "*", 1)) << "an asterisk in a PrintableString";
}

TEST(AsnNode, FindsInDepthFirstOrder)
{
    const asn_node_ptr chain = ParseHex("020101 3008 020102 30 03 020103 020104");
    const auto value = [&](bool skip_chain, int index) {
        int32_t number = 0;
        asn_node_get_value(asn_node_find_hex(chain.get(), skip_chain, index, "02"), &number);
        return number;
    };
    EXPECT_EQ(1, value(false, 0));
    EXPECT_EQ(3, value(false, 2));
    EXPECT_EQ(4, value(false, 3));
    EXPECT_EQ(0, value(false, 4));
    EXPECT_EQ(2, value(true, 0));
    EXPECT_EQ(0, value(true, 2)) << "the last number stands in the chain itself";
}

TEST(AsnNode, FindsByAPathOfIdentifiers)
{
    const asn_node_ptr chain = ParseHex("020101 3003 020102 300C A003 020103 BF8101 03 020104");
    const struct
    {
        const char* path;
        int32_t number; // 0 stands for no node.
    } rows[] = {{"02", 1},    {"30/02", 2},  {"30/A0/02", 3}, {"30/BF8101/02", 4}, {"A0/02", 0}, {"30/04", 0},
                {"02/02", 0}, {"30/02/", 0}, {"/02", 0},      {"30/0G", 0},        {"", 0},      {nullptr, 0}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.path != nullptr ? row.path : "null");
        const asn_node* found = asn_node_find_path(chain.get(), row.path);
        int32_t number = 0;
        asn_node_get_value(found, &number);
        EXPECT_EQ(row.number, number);
        EXPECT_EQ(row.number != 0, found != nullptr);
    }
}

TEST(AsnNode, ComparesEncodings)
{
    const struct
    {
        const char* a;
        const char* b;
        int order;
    } rows[] = {
        {"020105", "020105", 0},  {"02 02 0001", "020105", 1},
        {"020105", "020106", -1}, {"3003020105", "3003040105", -1},
        {"3000", "0500", 1},      {"30040500 0500", "300402020500", 1},
        {"", "3000", -1},         {"", "", 0},
    };
    for (const auto& row : rows) {
        const int order = asn_node_compare(ParseHex(row.a).get(), ParseHex(row.b).get());
        EXPECT_EQ(row.order, (order > 0) - (order < 0)) << row.a << " and " << row.b;
    }

    const asn_node_ptr chain = ParseHex("0500 3000 0500");
    EXPECT_EQ(2, asn_node_count_equal(chain.get(), chain.get()));
    EXPECT_EQ(0, asn_node_count_equal(nullptr, chain.get()));
    EXPECT_EQ(-1, asn_node_count_equal(chain.get(), nullptr));
}

TEST(AsnNode, KeepsTreesInFiles)
{
    const std::string path = testing::TempDir() + "asn_node_" + std::to_string(getpid());
    const asn_node_ptr chain = ParseHex("3003020105 0500");
    EXPECT_EQ(7, asn_encode_file(chain.get(), path.c_str()));
    const asn_node_ptr read(asn_parse_file(path.c_str()));
    EXPECT_EQ(ToHex(chain.get(), true), ToHex(read.get(), true));
    unlink(path.c_str());

    EXPECT_EQ(nullptr, asn_parse_file(path.c_str()));
    EXPECT_EQ(nullptr, asn_parse_file("/dev/null"));
    EXPECT_EQ(0, asn_encode_file(chain.get(), "/dev/full"));
    EXPECT_EQ(0, asn_encode_file(chain.get(), nullptr));
}
