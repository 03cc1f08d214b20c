/// The lists of files and keys, without a card.
#include "common/bytes/byte_buffer.h"
#include "common/bytes/hex_text.h"
#include "ias/card/expected_files.h"
#include "ias/card/key_info_list.h"
#include "ias/card/pin_list.h"

#include <gtest/gtest.h>

namespace {

// Checks three lists that describe a card: its files, its keys and its PINs. The file list is
// filled entry by entry from the table of expected files, searched by directory and name, and
// turned into the card's bytes and back. The key list comes from bytes alone and tells which keys
// fit an algorithm, a usage or a size. Name turns a found entry, or a null one, into text, so that
// a table row is compared in one step. The tests share constants but no list.
c_ias_file_info_list ExpectedFiles()
{
    c_ias_file_info_list list;
    for (const s_ias_expected_file& file : expected_file_table)
        list.add({file.directory_id, file.file_id, file.name});
    return list;
}

// The master file has an empty name, so its text ends with the space: "3F00/FFFF ". The ids take
// ten characters and a terminator, which fit into 16.
std::string Name(const c_ias_file_info* entry)
{
    if (entry == nullptr)
        return "none";
    char ids[16];
    snprintf(ids, sizeof ids, "%.4X/%.4X ", entry->get_directory_id(), entry->get_file_id());
    return ids + std::string(entry->get_name());
}

/// The keys of a new card: RSA for any use, RSA for signatures, smaller and larger ones, EC.
constexpr char kKeys[] = "02 41133301FF 4513190105 47113301FF 48143301FF 49153301FF 4A213301FF 4B223301FF 5022190105";

} // namespace

TEST(FileInfoList, FindsByName)
{
    const c_ias_file_info_list list = ExpectedFiles();
    // An empty directory and a null one both stand for 3F00, and a null file asks for the entry of
    // the directory itself. "cardcf" is a file in 3F00, so it is found neither as a directory nor
    // under "mscp".
    const struct
    {
        const char* directory;
        const char* file;
        const char* expected;
    } rows[] = {
        {"", nullptr, "3F00/FFFF "},         {nullptr, nullptr, "3F00/FFFF "},
        {"mscp", nullptr, "0202/FFFF mscp"}, {"", "cardcf", "3F00/0002 cardcf"},
        {"mscp", "cardcf", "none"},          {"mscp", "cmapfile", "0202/0004 cmapfile"},
        {"cardcf", nullptr, "none"},         {"nowhere", "cmapfile", "none"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(row.expected, Name(list.find(row.directory, row.file)));
    EXPECT_EQ("0202/0004 cmapfile", Name(list.find_by_name("cmapfile")));
    // The directory's own entry, 0202/FFFF, isn't counted; only 0202/0004 is.
    EXPECT_EQ(1u, list.count_files("mscp"));
    EXPECT_EQ(0u, list.count_files("nowhere"));
}

TEST(FileInfoList, GivesEachIdOnce)
{
    c_ias_file_info_list list = ExpectedFiles();
    EXPECT_EQ(0x000A, list.next_free_file_id());
    // Directories and files share one range of numbers: this directory takes 000A, so the next
    // free id is 000B.
    EXPECT_TRUE(list.add({0x000A, kNoFileId, "own"}));
    EXPECT_EQ(0x000B, list.next_free_file_id());
    EXPECT_FALSE(list.add({0x000A, kNoFileId, "other"}));

    EXPECT_TRUE(list.remove(list.find("", "cardapps")));
    EXPECT_FALSE(list.remove(nullptr));
    // A gap is filled first: cardapps had 0003, which is given again although 000B is free too.
    EXPECT_EQ(0x0003, list.next_free_file_id());
}

TEST(FileInfoList, TravelsAsTheCardKeepsIt)
{
    c_ias_file_info_list list;
    list.add({0x3F00, kNoFileId, nullptr});
    list.add({0x0202, kNoFileId, "mscp"});
    list.add({0x0202, 0x0004, "cmapfile"});
    CBuffer content;
    ASSERT_TRUE(list.encode(7, content));
    // Four bytes lead: format 01, the 7 given to encode, and the count 0003. Each entry then takes
    // 12 bytes: directory id, file id and a name filled up with zeros to eight. "cmapfile" uses
    // all eight, so no zero ends it.
    const std::string expected = "01070003"
                                 "3F00FFFF0000000000000000"
                                 "0202FFFF6D73637000000000"
                                 "02020004636D617066696C65";
    EXPECT_EQ(expected, ToHexText(content.GetData(), content.GetLength()));

    c_ias_file_info_list read;
    ASSERT_TRUE(read.decode(content));
    EXPECT_EQ(3u, read.get_count());
    EXPECT_EQ("0202/0004 cmapfile", Name(read.find("mscp", "cmapfile")));

    // A file that was never finished, another format, an entry too few.
    for (const std::string& text : {"00000000" + expected.substr(8), "02" + expected.substr(2),
                                    expected.substr(0, expected.size() - 24), std::string("0107")}) {
        // A refused content leaves the list as it was: the three entries read before are still
        // there.
        EXPECT_FALSE(read.decode(CBuffer(text.c_str())));
        EXPECT_EQ(3u, read.get_count());
    }
}

TEST(KeyInfoList, FindsPlacesForKeys)
{
    c_ias_key_info_list list;
    // The first byte is the version, and each key of version 2 takes five bytes, so 41 bytes give
    // eight keys. In version 1 a key takes four and has no environment for signatures.
    ASSERT_TRUE(list.decode(CBuffer(kKeys)));
    EXPECT_EQ(2, list.get_version());
    EXPECT_EQ(8u, list.get_count());

    const struct
    {
        const char* what;
        uint8_t algorithm;
        uint8_t usage;
        std::vector<int> expected;
    } rows[] = {
        {"RSA 2048", 0x13, 0, {0x41, 0x45}},
        {"RSA 2048 to import", 0x13, kKeyMaySign | kKeyMayBeImported, {0x41}},
        {"every EC key", kKeyKindEcc, 0, {0x4A, 0x4B, 0x50}},
        {"one that no card has", 0x12, 0, {}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        std::vector<int> found;
        // The search starts behind the cursor and moves it, so -1 begins with the first key, and a
        // null result ends the loop. A usage of 0 asks for nothing; otherwise a key needs all the
        // flags, which leaves out 0x45 for import.
        int cursor = -1;
        while (const c_ias_key_info* key = list.find_by_algorithm_and_usage(cursor, row.algorithm, row.usage)) {
            uint8_t reference = 0;
            key->get_byte(kKeyReference, &reference);
            found.push_back(reference);
        }
        EXPECT_EQ(row.expected, found);
    }
    EXPECT_TRUE(list.find_by_key_reference(0x45)->is_signature_key());
    EXPECT_FALSE(list.find_by_key_reference(0x41)->is_signature_key());
    EXPECT_EQ(nullptr, list.find_by_key_reference(0x42));
}

TEST(KeyInfoList, OlderCardsHaveNoSignaturePin)
{
    c_ias_key_info_list list;
    ASSERT_TRUE(list.decode(CBuffer("01 41133301 42133301")));
    uint8_t environment = 0;
    EXPECT_TRUE(list.get_at(1)->get_byte(kKeyEnvironment, &environment));
    EXPECT_FALSE(list.get_at(1)->get_byte(kKeySignEnvironment, &environment));

    // Nothing at all, an unknown version, a key of four bytes where version 2 needs five, and
    // version 0. Unlike the list of files, this one is empty after a refusal, even though it held
    // two keys before.
    for (const char* malformed : {"", "03 41133301FF", "02 41133301", "00"}) {
        EXPECT_FALSE(list.decode(CBuffer(malformed)));
        EXPECT_EQ(0u, list.get_count());
    }
}

TEST(KeyInfoList, KeySizes)
{
    const struct
    {
        const char* what;
        const char* keys;
        uint8_t kind;
        uint8_t usage;
        uint32_t smallest;
        uint32_t largest;
    } rows[] = {
        {"several", kKeys, kKeyKindRsa, kKeyMaySign, 1024, 4096},
        {"several", kKeys, kKeyKindEcc, kKeyMaySign, 224, 256},
        {"none", kKeys, kKeyKindEcc, 0x80, 0, 0},
        {"large places to sign with", "01 41153301", kKeyKindRsa, kKeyMaySign, 2048, 4096},
        {"large places to decipher with", "01 41153301", kKeyKindRsa, kKeyMayDecipher, 1024, 4096},
        {"the usual size alone", "01 41133301", kKeyKindRsa, kKeyMayDecipher, 2048, 2048},
        {"large places for EC keys", "01 41253301", kKeyKindEcc, kKeyMaySign, 256, 521},
        {"nothing below the smallest", "01 41113301", kKeyKindRsa, kKeyMaySign, 1024, 1024},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        c_ias_key_info_list list;
        ASSERT_TRUE(list.decode(CBuffer(row.keys)));
        // Neither 1 is a valid answer, so the row that expects 0 and 0 shows that both are written
        // when no key fits.
        uint32_t smallest = 1;
        uint32_t largest = 1;
        list.key_sizes(row.kind, row.usage, &smallest, &largest);
        EXPECT_EQ(row.smallest, smallest);
        EXPECT_EQ(row.largest, largest);
    }
}

TEST(PinList, KeepsACopyOfEachPin)
{
    c_ias_applet_pin pin;
    c_ias_pin_list list;
    // A PIN without a reference is refused, since the list finds its entries by that number.
    EXPECT_FALSE(list.add(pin)) << "whose?";
    pin.set_byte(kObjectReference, 0x81);
    pin.set_byte(kPinTriesLeft, 3);
    EXPECT_TRUE(list.add(pin));
    pin.set_byte(kPinTriesLeft, 2);
    // The reference is taken already, so add changes nothing: the list still says 3 tries while
    // the caller's object says 2. Only replace brings the new value in.
    EXPECT_FALSE(list.add(pin));

    uint8_t tries = 0;
    EXPECT_TRUE(list.find(0x81)->get_byte(kPinTriesLeft, &tries));
    EXPECT_EQ(3, tries);
    EXPECT_TRUE(list.replace(pin));
    EXPECT_TRUE(list.find(0x81)->get_byte(kPinTriesLeft, &tries));
    EXPECT_EQ(2, tries);
    EXPECT_EQ(nullptr, list.find(0x82));
}
