/// The cache file, what the card tells about itself, its random numbers, and its default PINs.
#include "tests/card/card_tlv.h"
#include "tests/md/filled_card.h"
#include "tests/pkcs11/recording_log.h"

#include <gmock/gmock.h>

namespace {

// Checks how the wrapper interprets small pieces of data from the card: change counters, platform
// and version names, serial number, free memory, random bytes and default PINs. The cache file
// tests write real content and compare it byte by byte afterwards. Most of the information tests
// instead install an answer through forge, call one getter and compare its result. Output
// variables are often filled beforehand, so that a value left alone can be told from one that was
// set or cleared.
std::string textOf(const CBuffer& buffer) { return {buffer.GetData(), buffer.GetData() + buffer.GetLength()}; }

/// The card answers GET DATA for this tag with the value.
void forgeData(WrappedCard& on, const char* tag, const Bytes& value)
{
    // The lambda runs after this function has returned, so it captures by copy. Of the tag just
    // the pointer is copied, which suits the literals passed here.
    on.forge = [=](const Bytes& command, Bytes& answer) {
        if (command[1] == 0xCA && slice(command, 2, 2) == FromHexText(tag))
            answer = element(tag, value) + Bytes{0x90, 0x00};
    };
}

} // namespace

TEST(CacheFile, RaisesTheCountersNamedAndNothingElse)
{
    const struct
    {
        unsigned long counters;
        const char* after;
    } rows[] = {{3, "070000003412"}, {6, "07FF00003512"}, {255, "070000003512"}, {0, "07FFFFFF3412"}};
    FilledCard on;
    for (const auto& row : rows) {
        // Written anew per row, because the update before has changed the file.
        ASSERT_EQ(0u, on.write(kRootDirectory, kCacheFile, FromHexText("07FFFFFF3412")));
        EXPECT_TRUE(on.wrapper().UpdateCacheFile(row.counters));
        EXPECT_EQ(FromHexText(row.after), on.read(kRootDirectory, kCacheFile));
    }
}

TEST(CacheFile, ReportsEveryChangeAndAdoptsThoseAskedFor)
{
    const struct
    {
        const char* known;
        unsigned long counters;
        unsigned long changed;
        const char* after;
    } rows[] = {
        {"000000000000", 0, 7, "000000000000"},
        {"000000000000", 4, 7, "000000000405"},
        {"000102000405", 255, 2, "000102030405"},
        {"090002030405", 1, 1, "090102030405"},
    };
    FilledCard on;
    ASSERT_EQ(0u, on.write(kRootDirectory, kCacheFile, FromHexText("070102030405")));
    unsigned long changed = 0;
    for (const auto& row : rows) {
        card_cache_record record;
        HexToBytes(row.known, strlen(row.known), &record, sizeof record);
        EXPECT_TRUE(on.wrapper().ReadCacheFile(row.counters, &record, &changed));
        EXPECT_EQ(row.changed, changed);
        EXPECT_EQ(row.after, ToHexText(&record, sizeof record));
    }
    // Without a record there is nothing to compare with, so no change is reported. The variable
    // still holds 1 from the last row, so it must really be set.
    EXPECT_TRUE(on.wrapper().ReadCacheFile(kAllCacheCounters, nullptr, &changed));
    EXPECT_EQ(0u, changed);
}

TEST(CacheFile, IsNeitherReadNorWrittenWhenTooShort)
{
    FilledCard on;
    // One byte short of the six that the counters take up.
    ASSERT_EQ(0u, on.write(kRootDirectory, kCacheFile, {1, 2, 3, 4, 5}));
    card_cache_record record;
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().ReadCacheFile(kAllCacheCounters, &record)));
    // Must not be 2, the byte that the short file has in this place.
    EXPECT_EQ(0, record.pinFreshness);
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().UpdateCacheFile(kAllCacheCounters)));
    EXPECT_EQ((Bytes{1, 2, 3, 4, 5}), on.read(kRootDirectory, kCacheFile));
}

TEST(CardInformation, NamesThePlatformByItsRelease)
{
    const std::pair<const char*, const char*> rows[] = {
        {"70900400", "MAV4.0.1"}, {"70910400", "MAV4.0"}, {"70900401", "MAV4.1"},
        {"00000500", "MAV5.0"},   {"70900402", ""},
    };
    WrappedCard on;
    for (const auto& [dateAndLevel, name] : rows) {
        // 6 + 4 + 32 = 42 bytes, which is the length 2A expected below. The four bytes in the
        // middle decide on the name.
        const Bytes value = Bytes(6, 0x11) + FromHexText(dateAndLevel) + Bytes(32, 0x22);
        forgeData(on, "9F7F", value);
        CBuffer cplc("BAD0");
        // An unknown release is no error, but it must clear what the buffer held before.
        CBuffer platform("BAD0");
        EXPECT_TRUE(on.wrapper().GetCardCPLCData(&cplc, &platform));
        EXPECT_EQ(FromHexText("9F7F2A") + value, bytesOf(cplc));
        EXPECT_EQ(name, textOf(platform));
    }
}

TEST(CardInformation, FindsTheSerialNumberInTheCardId)
{
    const std::pair<const char*, const char*> rows[] = {
        {"0004020304050607A8A9AAABACADAEAF", "A8A9AAABACADAEAF"},
        {"F004020304050607A8A9AAABACADAEAF", "04050607A8A9AAABACADAEAF"},
        {"F00F020304050607A8A9AAABACADAEAF", "AF"},
        {"F010020304050607A8A9AAABACADAEAF", nullptr},
    };
    WrappedCard on;
    for (const auto& row : rows) {
        on.forge = [&](const Bytes&, Bytes& answer) {
            // Recognises the card id by its 16 bytes plus two of status and by its text, and
            // leaves other answers alone.
            if (answer.size() == 18 && slice(answer, 0, 7) == bytesOf("SIMCARD"))
                answer = FromHexText(row.first) + Bytes{0x90, 0x00};
        };
        CBuffer serial;
        EXPECT_EQ(row.second ? 0ul : kScardUnexpected, on.errorOf(on.wrapper().GetCardSerialNumber(&serial)));
        // The number is delivered as hex text with a terminating zero. On failure the buffer stays
        // empty.
        EXPECT_EQ(row.second ? std::string(row.second) + '\0' : "", textOf(serial));
    }
}

TEST(CardInformation, ReadsTheAppletsVersion)
{
    // A missing third number counts as 0 and anything after the third is ignored, but a second
    // number is required.
    const std::pair<const char*, Bytes> rows[] = {
        {"2.1", {2, 1, 0}}, {"2.1.", {2, 1, 0}}, {"4.3.5.A", {4, 3, 5}}, {"2.", {}}};
    WrappedCard on;
    for (const auto& [text, numbers] : rows) {
        forgeData(on, "7F30", element("C0", bytesOf("Label")) + element("C1", bytesOf(text)));
        Bytes read(3, 0xEE);
        EXPECT_EQ(numbers.empty() ? kErrorNotFound : 0ul,
                  on.errorOf(on.wrapper().GetAppletVersion(&read[0], &read[1], &read[2])));
        // On failure none of the three outputs may be touched, not even by the 2 that could be
        // parsed.
        EXPECT_EQ(numbers.empty() ? Bytes(3, 0xEE) : numbers, read);
        CBuffer label;
        CBuffer version;
        EXPECT_TRUE(on.wrapper().GetAppletInfo(&label, &version));
        EXPECT_EQ(std::string("Label") + text, textOf(label) + textOf(version));
    }
    forgeData(on, "7F30", element("C1", bytesOf("2.1")));
    CBuffer item;
    EXPECT_TRUE(on.wrapper().GetAppletInfo(nullptr, &item));
    // The label is missing now. That matters only to a caller who asks for it, as the call above
    // with a null label shows.
    EXPECT_EQ(kErrorNotFound, on.errorOf(on.wrapper().GetAppletInfo(&item, nullptr)));
}

TEST(CardInformation, ReadsTheFreeMemoryAlsoWithoutALineOfItsOwn)
{
    WrappedCard on;
    const CRecordingLog log;
    uint64_t bytes = 0;
    forgeData(on, "DF35", {0x12, 0x34, 0x56});
    EXPECT_TRUE(on.wrapper().GetFreeMemory(&bytes, false));
    // 0x1234 is 4660, so the first two bytes count and a third is ignored. A single byte is too
    // short.
    EXPECT_EQ(4660u, bytes);
    forgeData(on, "DF35", {0x12});
    EXPECT_EQ(kErrorNotFound, on.errorOf(on.wrapper().GetFreeMemory(&bytes, false)));
    EXPECT_THAT(log.GetText(), testing::Not(testing::HasSubstr("GetFreeMemory")));
    EXPECT_FALSE(on.wrapper().GetFreeMemory(&bytes, true));
    // 0x490 is 1168, the same "not found" error as above. The flag decides whether the function
    // writes its line.
    EXPECT_THAT(log.GetText(), testing::HasSubstr("CMDWrapper::GetFreeMemory (0x00000490).\n"));
    EXPECT_EQ(0, log.GetIndent());
}

TEST(CardRandom, ComesInPiecesOfEightBytes)
{
    IasProfile profile;
    // Three pieces of eight bytes, as 20 bytes need 8 + 8 + 4.
    profile.firstRandom = noise(24);
    WrappedCard on(profile);
    Bytes random(21, 0xEE);
    EXPECT_TRUE(on.wrapper().GenerateRandom(random.data(), 0));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().GenerateRandom(nullptr, 8)));
    EXPECT_EQ("", on.takeCommands());
    EXPECT_TRUE(on.wrapper().GenerateRandom(random.data(), 20));
    // The rest of the third piece is dropped: byte 21 of the buffer keeps its filler.
    EXPECT_EQ(slice(profile.firstRandom, 0, 20) + Bytes{0xEE}, random);
}

TEST(DefaultPins, AreMissingOnUsualCards)
{
    FilledCard on;
    uint8_t block[kIasPinBlock];
    // Set beforehand, so that the 0 below proves the call wrote it. Unlike the other three
    // functions, this one succeeds on a card without default PINs.
    unsigned long roles = 0xFF;
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CardPinDefaultIsSupported()));
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CardPinDefaultConstruct(ROLE_USER, block)));
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CardPinDefaultStateSet(ROLE_USER, true)));
    EXPECT_TRUE(on.wrapper().CardPinDefaultStateGet(&roles));
    EXPECT_EQ(0u, roles);
}

TEST(DefaultPins, OpenACardThatWasDeliveredWithThem)
{
    IasProfile profile;
    profile.defaultPins = true;
    WrappedCard on(profile);
    uint8_t block[kIasPinBlock];
    EXPECT_TRUE(on.wrapper().CardPinDefaultIsSupported());
    for (const unsigned long role : {ROLE_USER, ROLE_ADMIN}) {
        ASSERT_TRUE(on.wrapper().CardPinDefaultConstruct(role, block));
        // Goes to the applet directly with the constructed block, so the card itself confirms that
        // the block is right.
        EXPECT_TRUE(on.applet().pin_verify(GetPinReference(role), block, sizeof block));
    }
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CardPinDefaultConstruct(ROLE_3, block)));
}
