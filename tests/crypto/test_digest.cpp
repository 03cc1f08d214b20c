/*
 * Holds the hash classes to known values of the empty input and of "abc", to the exact text or
 * bytes of their output formats, and to the states they report. An object is fed either in one
 * call, by its constructor or by Digest, or in steps by Reset, Update and Final in that order, and
 * is then read through GetResult. GetResult with a null buffer only tells the room needed; with a
 * buffer it writes and returns the length. GetText wraps these two calls for the tests.
 */
#include "crypto/digest.h"

#include "common/bytes/hex_text.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

// The room asked for in the hex formats includes a closing zero, while the second call returns the
// length without it. SHA-1 in hex thus reserves 41 characters and is cut to 40.
std::string GetText(const CDigest& digest, uint64_t format)
{
    std::string text(digest.GetResult(nullptr, format), '?');
    text.resize(digest.GetResult(text.data(), format));
    return text;
}

} // namespace

TEST(Digest, GivesThePublishedValues)
{
    const struct
    {
        digest_type type;
        const char* empty;
        const char* abc;
    } rows[] = {
        {DIGEST_MD5, "d41d8cd98f00b204e9800998ecf8427e", "900150983cd24fb0d6963f7d28e17f72"},
        {DIGEST_SHA1, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {DIGEST_SHA224, "d14a028c2a3a2bc9476102bb288234c415a2b01f828ea62ac5b3e42f",
         "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"},
        {DIGEST_SHA256, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
         "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {DIGEST_SHA384,
         "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b",
         "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed8086072ba1e7cc2358baeca134c825a7"},
        {DIGEST_SHA512,
         "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
         "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e",
         "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
         "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.type);
        auto digest = CDigest::Create(row.type);
        ASSERT_TRUE(digest);
        EXPECT_EQ(row.type, digest->GetType());
        digest->Digest("", 0);
        EXPECT_EQ(row.empty, GetText(*digest, DIGEST_FORMAT_HEX_LOWER));

        // The object still holds the finished hash of the empty input, so it has to start afresh.
        // Feeding "abc" as "a" and "bc" shows that the cut between updates has no effect on the
        // result.
        digest->Reset();
        digest->Update("a", 1);
        digest->Update("bc", 2);
        digest->Final();
        EXPECT_EQ(row.abc, GetText(*digest, DIGEST_FORMAT_HEX_LOWER));
    }
    // A number that is no digest type gives a null pointer, which callers have to test.
    EXPECT_FALSE(CDigest::Create(0));
    EXPECT_FALSE(CDigest::Create(7));
}

TEST(Digest, WritesEachFormatAndTellsItsSize)
{
    // The constructor hashes at once, so the result can be read without Final, even from a const
    // object.
    const CSHA1 digest("abc", 3);
    const struct
    {
        uint64_t format;
        // Bytes to reserve, closing zero included: 20 hash bytes are 40 digits, so 41, and the 19
        // colons between the pairs make it 60.
        uint64_t need;
        std::string text;
    } rows[] = {
        {DIGEST_FORMAT_HEX_UPPER, 41, "A9993E364706816ABA3E25717850C26C9CD0D89D"},
        {DIGEST_FORMAT_HEX_LOWER, 41, "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {DIGEST_FORMAT_HEX_UPPER_COLON, 60, "A9:99:3E:36:47:06:81:6A:BA:3E:25:71:78:50:C2:6C:9C:D0:D8:9D"},
        {DIGEST_FORMAT_HEX_LOWER_COLON, 60, "a9:99:3e:36:47:06:81:6a:ba:3e:25:71:78:50:c2:6c:9c:d0:d8:9d"},
        {7, 0, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.format);
        EXPECT_EQ(row.need, digest.GetResult(nullptr, row.format));
        char text[64];
        // The filler shows how far GetResult writes. The largest need is 60, so the byte after it
        // is still inside the 64.
        memset(text, '?', sizeof text);
        EXPECT_EQ(row.text.size(), digest.GetResult(text, row.format));
        // An unknown format writes no closing zero, so building a string from the buffer would
        // read past its end; the condition keeps that from happening.
        EXPECT_EQ(row.text, row.need == 0 ? "" : std::string(text));
        // The byte behind the output must be untouched. For the unknown format this is the first
        // byte, so nothing at all was written.
        EXPECT_EQ('?', text[row.need]);
    }

    // This format is binary DER and has no closing zero: 15 bytes of beginning and 20 of hash are
    // 35, of which the second byte, 21 hex or 33, counts those after it.
    const std::string der = GetText(digest, DIGEST_FORMAT_DIGEST_INFO);
    EXPECT_EQ("3021300906052B0E03021A05000414A9993E364706816ABA3E25717850C26C9CD0D89D",
              ToHexText(der.data(), der.size()));
    // MD5 and SHA-2 name longer identifiers.
    EXPECT_EQ(34u, CMD5().GetResult(nullptr, DIGEST_FORMAT_DIGEST_INFO));
    // 19 bytes of beginning and 64 of hash; for MD5 above it is 18 and 16.
    EXPECT_EQ(83u, CSHA512().GetResult(nullptr, DIGEST_FORMAT_DIGEST_INFO));
}

TEST(Digest, WritesEveryHashRawAsTextAndAsDigestInfo)
{
    // The beginnings of DigestInfo are those of RFC 8017, section 9.2.
    const std::pair<digest_type, std::string> rows[] = {
        {DIGEST_MD5, "3020300C06082A864886F70D020505000410"},
        {DIGEST_SHA1, "3021300906052B0E03021A05000414"},
        {DIGEST_SHA224, "302D300D06096086480165030402040500041C"},
        {DIGEST_SHA256, "3031300D060960864801650304020105000420"},
        {DIGEST_SHA384, "3041300D060960864801650304020205000430"},
        {DIGEST_SHA512, "3051300D060960864801650304020305000440"},
    };
    for (const auto& [type, beginning] : rows) {
        SCOPED_TRACE(type);
        auto digest = CDigest::Create(type);
        digest->Digest("abc", 3);
        std::string hex = GetText(*digest, DIGEST_FORMAT_HEX_LOWER); // the published value, as the first test shows
        std::string separated;
        // Makes both upper-case forms in one pass: a colon goes before each even position but the
        // first, so "a999" becomes "A999" and "A9:99".
        for (size_t i = 0; i < hex.size(); ++i) {
            hex[i] = static_cast<char>(toupper(hex[i]));
            separated += (i > 0 && i % 2 == 0 ? ":" : "") + hex.substr(i, 1);
        }
        const std::string raw = GetText(*digest, DIGEST_FORMAT_RAW);
        const std::string der = GetText(*digest, DIGEST_FORMAT_DIGEST_INFO);
        EXPECT_EQ(hex, ToHexText(raw.data(), raw.size()));
        EXPECT_EQ(hex, GetText(*digest, DIGEST_FORMAT_HEX_UPPER));
        EXPECT_EQ(separated, GetText(*digest, DIGEST_FORMAT_HEX_UPPER_COLON));
        EXPECT_EQ(beginning + hex, ToHexText(der.data(), der.size()));
    }
}

TEST(Digest, TellsItsState)
{
    CSHA256 digest;
    EXPECT_EQ(DIGEST_STATE_RESET, digest.GetState());
    // An update of no bytes doesn't count as data, so the state stays as it was.
    digest.Update("x", 0);
    EXPECT_EQ(DIGEST_STATE_RESET, digest.GetState());
    digest.Update("x", 1);
    EXPECT_EQ(DIGEST_STATE_UPDATED, digest.GetState());
    digest.Final();
    EXPECT_EQ(DIGEST_STATE_FINAL, digest.GetState());

    digest.Reset();
    // After Reset the former hash is gone: the raw result keeps its 32 bytes, but all are zero.
    EXPECT_EQ(std::string(32, '\0'), GetText(digest, DIGEST_FORMAT_RAW));
}
