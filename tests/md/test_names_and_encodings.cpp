/// Names of files and containers, and the DER forms of EC keys.
#include "md/files/file_path.h"
#include "tests/md/filled_card.h"

#include <gtest/gtest.h>

namespace {

std::string hexOf(const CBuffer& buffer) { return ToHexText(buffer.GetData(), buffer.GetLength()); }

} // namespace

TEST(FileNames, AreShortAndFreeOfSpecialCharacters)
{
    // The field has nine bytes, eight for the name and one for the terminating zero.
    card_file_name field;
    for (const char* name : {"", "123456789", "a:b", "a\tb", "a\"", "*", "/", "<", ">", "?", "\\", "|"})
        EXPECT_EQ(kScardInvalidParameter, get_error_of([&] { CheckName(name, field); })) << name;

    // Eight characters, the longest name allowed. Only the ASCII letters turn to lower case; the
    // space, the dot and the bytes 7F and C4 pass unchanged.
    CheckName("A .\x7F\xC4Z78", field);
    EXPECT_STREQ("a .\x7F\xC4z78", field);
    CheckName("B", field);
    // The short name overwrites a long one, and the rest of the field must be zeroed, so that
    // nothing of the old name stays behind.
    EXPECT_EQ("620000000000000000", ToHexText(field, sizeof field));
}

TEST(FileNames, TellWhatIsCompressed)
{
    // The answer depends on directory and name together. "msroots" counts in mscp but not
    // elsewhere, in bk_p11 even "x" counts, and without a directory nothing does. "kxc0123" is
    // compressed although it is too long for a container's certificate, while "ksc0123" is not.
    const struct
    {
        const char* directory;
        const char* file;
        bool compressed;
    } rows[] = {
        {"MSCP", "KXC01", true},   {"mscp", "kxc0123", true},   {"mscp", "ksc01", true}, {"mscp", "ksc0123", false},
        {"mscp", "msroots", true}, {"mscp", "cmapfile", false}, {"mscp", "msca", false}, {"bk_p11", "x", true},
        {nullptr, "kxc01", false}, {"other", "msroots", false},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.compressed, md_file_path::OfFile(row.directory, row.file).IsCompressed()) << row.file;
}

TEST(FileNames, CarryTheIndexOfTheirContainerOrObject)
{
    card_file_name name;
    // Containers and certificates carry the index as two hexadecimal digits, data files carry it
    // in decimal: 10 becomes 0a, but 12 stays 12.
    CMDWrapper::ConstructContainerFileName(10, name);
    EXPECT_STREQ("cont0a", name);
    CMDWrapper::ConstructCertificateFileName(255, true, name);
    EXPECT_STREQ("kxcff", name);
    CMDWrapper::ConstructDataFileName(12, name);
    EXPECT_STREQ("data12", name);
    CMDWrapper::ConstructCertificateFileName(3, false, name);
    EXPECT_EQ("6B7363303300000000", ToHexText(name, sizeof name));

    // No row expects this value as an index, so finding it afterwards proves that a refused name
    // left the output alone.
    constexpr int kNone = 0xEE;
    const struct
    {
        const char* directory;
        const char* file;
        int index;
    } rows[] = {
        {"mscp", "kxc0A", 10},      {"mscp", "kscfx", 0xF0},    {"mscp", "kxc0a1", kNone}, {"mscp", "kxc0", kNone},
        {"mscp", "msroots", kNone}, {"bk_p11", "ksc01", kNone}, {nullptr, "ksc01", kNone},
    };
    // Exactly two characters must follow the prefix. The second is not checked strictly: "kscfx"
    // is accepted and its x counts as 0, which gives F0.
    for (const auto& row : rows) {
        uint8_t index = kNone;
        EXPECT_EQ(row.index != kNone, CMDWrapper::IsCertificateFileName(row.directory, row.file, &index)) << row.file;
        EXPECT_EQ(row.index, index) << row.file;
    }
}

TEST(ContainerName, ComesFromTheSerialNumberAndTheTime)
{
    constexpr time_t kTime = 1704164645; // 2024-01-02 03:04:05 UTC
    char name[kNewContainerNameSize];
    CMDWrapper::ConstructContainerName("0123456789ABCDEF", name, kTime);
    EXPECT_STREQ("Talvo+K0123456789ABCDEF-0-55fe-ff20646d", name);
    // A long serial number runs over the places of the time but not over the last two dashes, and
    // the name keeps its length.
    CMDWrapper::ConstructContainerName(std::string(50, 'S').c_str(), name, kTime);
    EXPECT_STREQ("Talvo+KSSSSSSSSSSSSSSSSSS-SSSS-SSSSSSSS", name);
    CMDWrapper::ConstructContainerName(nullptr, name, kTime);
    EXPECT_EQ("Talvo+K-0", std::string(name, 9));
    // Without a serial number the name still has full length, which is also the longest that a
    // container record takes.
    EXPECT_EQ(39u, strlen(name));
}

TEST(EcEncodings, WrapAPointInAnOctetString)
{
    // 65 is 0x41 and fits into one length byte. 133 is 0x85, above 127, so DER puts 81 before it.
    for (const auto& [length, header] : {std::pair<size_t, std::string>{65, "0441"}, {133, "048185"}}) {
        const Bytes point = noise(length);
        // Both buffers start with other content, which the result must replace and not extend.
        CBuffer der("BAD0");
        CBuffer parsed("BAD0");
        ASSERT_TRUE(CMDWrapper::ConstructEccPublicKey(point.data(), point.size(), &der));
        EXPECT_EQ(header + ToHexText(point.data(), point.size()), hexOf(der));
        ASSERT_TRUE(CMDWrapper::ParseEccPublicKey(der.GetData(), der.GetLength(), &parsed));
        EXPECT_EQ(point, bytesOf(parsed));
    }
    CBuffer out;
    // In turn: nothing at all, an empty string, the tag of a bit string, a length of 3 with one
    // byte present, and an octet string in constructed form.
    for (const char* wrong : {"", "0400", "03020004", "040304", "2403040104"}) {
        const CBuffer der(wrong);
        EXPECT_FALSE(CMDWrapper::ParseEccPublicKey(der.GetData(), der.GetLength(), &out)) << wrong;
    }
    EXPECT_FALSE(CMDWrapper::ConstructEccPublicKey(nullptr, 65, &out));
}

TEST(EcEncodings, WriteACurveAsItsIdentifier)
{
    CBuffer der;
    ASSERT_TRUE(CMDWrapper::ConstructEccParam("1.2.840.10045.3.1.7", &der));
    // The first two numbers share a byte, 1 * 40 + 2 = 0x2A. Larger ones are split into groups of
    // seven bits: 840 is 6 * 128 + 72 and becomes 86 48.
    EXPECT_EQ("06082A8648CE3D030107", hexOf(der));
    for (const char* wrong : {"", "1", "prime", static_cast<const char*>(nullptr)})
        EXPECT_FALSE(CMDWrapper::ConstructEccParam(wrong, &der));
}

TEST(KeyRecords, AreCompleteWithAWholeCurveAndOneHalfOfTheKey)
{
    const EcTestKey key(256);
    // Either the point or the private value may be missing, but not both, and a single missing
    // part of the curve spoils the record.
    const struct
    {
        std::function<void(MD_ECC_KEY_DATA&)> change;
        bool complete;
    } rows[] = {
        {[](auto& data) { data.point = {}; }, true},
        {[](auto& data) { data.privateValue = {}; }, true},
        {[](auto& data) { data.point = data.privateValue = {}; }, false},
        {[](auto& data) { data.params.oid[0] = 0; }, false},
        {[](auto& data) { data.params.h = {}; }, false},
        {[](auto& data) { CMDWrapper::Release(&data.params); }, false},
    };
    for (const auto& row : rows) {
        MD_ECC_KEY_DATA data = key.data();
        row.change(data);
        EXPECT_EQ(row.complete, CMDWrapper::IsComplete(&data)) << &row - rows;
    }
}
