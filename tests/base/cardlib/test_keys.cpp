#include "tests/card/test_keys.h"
#include "base/cardlib/applet/device_object.h"
#include "crypto/digest.h"
#include "tests/base/cardlib/test_cards.h"

namespace {

/// A private-key blob of the right shape, with noise for its numbers.
Bytes MakeBlob(uint32_t bits, const char* magic = "RSA2")
{
    return Hex("07020000 00A40000") + bytesOf(magic) + Bytes{uint8_t(bits), uint8_t(bits >> 8), 0, 0} +
           Hex("03000100") + MakeNoise(2 * (bits / 8) + 5 * (bits / 16), bits);
}

Bytes Reversed(const Bytes& bytes) { return Bytes(bytes.rbegin(), bytes.rend()); }

BKMD_RESULT Import(BKMD_CARD_DATA& card, const Bytes& blob, uint32_t* count = nullptr)
{
    return BKMD_ContainerImportKey(card, blob.data(), blob.size(), 0, 0, count);
}

} // namespace

TEST(CreateContainer, SendsTheCommandOfItsApplet)
{
    for (bool older : {false, true}) {
        EidProfile profile;
        profile.oldCreateCommand = older;
        CConnectedCard card(profile);
        const std::string start = older ? "B070" : "B071";
        EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, BKMD_CreateContainer(card, MakeKeyParams(3, 1, 2048, false)));
        EXPECT_EQ(Tidy({start + "030109 07 0800 00 02 06 010001"})[0], card.TakeSent().back());
        card.LogIn();
        EXPECT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(4, 0, 1024, true)));
        EXPECT_EQ(Tidy({start + "040006 07 0400 01 02 06"})[0], card.TakeSent().back());

        BKMD_KEY_INFO key = cardlib::NameKey(4, 0);
        for (uint32_t part : {0, 2, 3})
            EXPECT_EQ(kOk, BKMD_ReadKeyInfo(card, key, part));
        EXPECT_EQ(Tidy({"B074040000", "B0740420", "B0740430"}), card.TakeSent());
        EXPECT_EQ(std::make_tuple(1024u, 7, 2, 6), std::tie(key.keyBits, key.keyFlags, key.access1, key.access2));
        EXPECT_TRUE(key.modulus.IsEmpty());
    }
}

TEST(CreateContainer, CreatesNothingOnACardWhoseDeviceObjectWasChanged)
{
    CConnectedCard genuine;
    CCardBuffer object;
    ASSERT_EQ(kOk, cardlib::ReadDeviceObject(genuine, object));
    const Bytes identifier = EidProfile().serial;
    const Bytes both = identifier + ToBytes(object);
    for (size_t changed = 0; changed <= both.size(); ++changed) {
        Bytes told = both;
        const bool untouched = changed == both.size();
        if (!untouched)
            told[changed] ^= 0x20;
        CScriptedCard card(
            {Text(slice(told, 0, 8)) + "9000", "0000" + Text(slice(told, 8, told.size() - 8)) + "9000", "9000"});
        EXPECT_EQ(untouched ? 0 : SCARD_E_UNEXPECTED, BKMD_CreateContainer(card, {})) << changed;
        EXPECT_EQ(untouched ? 1u : 0u, card.CountSent("B070"));
    }
}

TEST(CreateContainer, TakesTheIssuersSignatureWithSha1Too)
{
    // The tags 9, 3 and 9 are signed; 3 stands for the card's identifier.
    const Bytes identifier = MakeNoise(8, 1), signedBytes = Hex("AABB") + identifier + Hex("AABB");
    Bytes hash(20);
    CSHA1(signedBytes.data(), signedBytes.size()).GetResult(hash.data(), DIGEST_FORMAT_RAW);
    CardRsa issuer;
    CardRandom random({});
    ASSERT_TRUE(issuer.loadPrimes(Hex(test_keys::kEidIssuerPrime1), Hex(test_keys::kEidIssuerPrime2)));
    const std::string signature = Text(issuer.signPkcs1(MBEDTLS_MD_SHA1, hash, random));
    CScriptedCard card({Text(identifier) + "9000", "0000 090002AABB 040080" + signature + "010003090309 9000"});
    EXPECT_EQ(kOk, BKMD_VerifyCardData(card));
}

TEST(ReadKeyInfo, WantsPartsOfTheRightLength)
{
    CScriptedCard card({"0206040000 9000", "02060400000700 9000", "020600 9000"});
    BKMD_KEY_INFO key;
    for (uint32_t part : {2, 2, 3})
        EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_ReadKeyInfo(card, key, part));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_ReadKeyInfo(card, key, 4));
}

TEST(DeleteContainer, AlwaysTriesTheContainersFileToo)
{
    const std::pair<Lines, BKMD_RESULT> rows[] = {
        {{"9000", "6A83", "6A83"}, 0},
        {{"9000", "9000", "6985"}, SCARD_W_SECURITY_VIOLATION},
        {{"6A82", "6A83", "9000"}, SCARD_E_NO_KEY_CONTAINER},
    };
    for (const auto& [answers, result] : rows) {
        CScriptedCard card(answers);
        EXPECT_EQ(result, BKMD_DeleteContainer(card, 11));
        EXPECT_EQ(Tidy({"B0720B00", "B0A8010210" + Name("bk_p11") + Name("~cont0b"),
                        "B0A8010210" + Name("bk_p11") + Name("cont0b")}),
                  card.TakeSent());
    }
}

TEST(CardRsa, SplitsLongInputs)
{
    const Bytes input = MakeNoise(300, 1);
    const auto part = [&](size_t offset, size_t length) { return Text(slice(input, offset, length)); };
    const struct
    {
        size_t length;
        Lines commands; // behind the instruction and the container's index
        const char* signature;
        const char* plain;
    } rows[] = {
        {1, {"5101" + part(0, 1)}, "A1", "A1"},
        {128, {"5180" + part(0, 128)}, "A1", "A1"},
        {239, {"51EF" + part(0, 239)}, "A1", "A1"},
        {240, {"9182 0000" + part(0, 128), "C172 8001" + part(128, 112)}, "A2", "A2"},
        {256, {"9182 0000" + part(0, 128), "C182 8001" + part(128, 128)}, "A2", "A2"},
        {300, {"9182 0000" + part(0, 128), "8182 8001" + part(128, 128), "412C" + part(256, 44)}, "A3", "A2A3"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.length);
        const auto commands = [&](const char* start) {
            Lines lines = row.commands;
            for (std::string& line : lines)
                line.insert(0, start);
            return Tidy(lines);
        };
        const Lines answers = {"A1 9000", "A2 9000", "A3 9000"};
        CScriptedCard card(answers);
        CCardBuffer signature;
        EXPECT_EQ(kOk, BKMD_RSASign(card, 5, 1, input.data(), row.length, signature, false));
        EXPECT_EQ(commands("B07805"), card.TakeSent());
        EXPECT_EQ(row.signature, Text(ToBytes(signature)));

        card.Expect(answers);
        Bytes data = input;
        size_t length = row.length;
        EXPECT_EQ(kOk, BKMD_RSADecrypt(card, 5, 1, data.data(), length));
        EXPECT_EQ(commands("B07A05"), card.TakeSent());
        EXPECT_EQ(row.plain, ToHexText(data.data(), length));
    }
}

TEST(CardRsa, JoinsAnAnswerOfTwoParts)
{
    const struct
    {
        const char* what;
        size_t inputLength;
        Lines answers;
        BKMD_RESULT result;
        std::string plain{};
    } rows[] = {
        {"two parts", 4, {"A1A2 6101", "A3 9000"}, 0, "A1A2A3"},
        {"512 bytes in all",
         239,
         {Repeat("A1", 256) + "61FF", Repeat("A1", 254) + "9000"},
         SCARD_E_INSUFFICIENT_BUFFER},
        {"more than fits", 4, {Repeat("A1", 500) + "6100", Repeat("A1", 500) + "9000"}, SCARD_E_INSUFFICIENT_BUFFER},
        {"three parts", 4, {"A1 6101", "A2 6101", "A3 9000"}, SCARD_E_UNEXPECTED},
        {"more data too early", 256, {"6101", "A2 9000"}, SCARD_E_UNEXPECTED},
        {"no result", 4, {"9000"}, SCARD_E_UNEXPECTED},
        {"no input", 0, {}, SCARD_E_UNEXPECTED},
        {"a result longer than the input", 1, {"A1A2 9000"}, SCARD_E_INSUFFICIENT_BUFFER},
        {"no login", 4, {"6985"}, SCARD_W_SECURITY_VIOLATION},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CScriptedCard card(row.answers);
        card.transport.protocol = BK_MD_PROTOCOL_T1;
        Bytes data(row.inputLength, 0x55);
        size_t length = data.size();
        EXPECT_EQ(row.result, BKMD_RSADecrypt(card, 0, 0, data.data(), length));
        EXPECT_EQ(row.result == 0 ? row.plain : Repeat("55", row.inputLength), ToHexText(data.data(), length));
        EXPECT_EQ(row.answers.size() > 1 && row.inputLength < 240, card.CountSent("00C0000000"));
        EXPECT_FALSE(card.HasLeftBehind(Hex("A1A2")));
    }
}

TEST(CardRsa, RefusesASignatureWithAWrongMac)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, BKMD_CreateContainer(card, MakeKeyParams(0, 0, 1024, false)));
    ASSERT_EQ(kOk, BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_USE));
    const Bytes block(128, 0x01);
    CCardBuffer signature;
    EXPECT_EQ(kOk, BKMD_RSASign(card, 0, 0, block.data(), block.size(), signature, true));
    card.chip.fault(CardFault::Mac, 1);
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_RSASign(card, 0, 0, block.data(), block.size(), signature, true));
    EXPECT_TRUE(signature.IsEmpty());
}

TEST(KeyImport, SendsEachNumberBigEndian)
{
    for (uint32_t bits : {1024, 1912, 1920, 2048}) {
        SCOPED_TRACE(bits);
        const Bytes blob = MakeBlob(bits);
        const auto command = [](uint8_t p1, const Bytes& data) {
            return Text(Bytes{0xB0, 0x76, p1, 0, uint8_t(data.size())} + data);
        };
        const Bytes modulus = Reversed(slice(blob, 20, bits / 8));
        Lines expected = {command(0, modulus)};
        if (bits >= 1920)
            expected = {command(7, Hex("0000") + slice(modulus, 0, 128)),
                        command(7, Hex("8001") + slice(modulus, 128, bits / 8 - 128))};
        for (uint8_t i = 0; i < 5; ++i)
            expected.push_back(command(i + 1, Reversed(slice(blob, 20 + bits / 8 + i * (bits / 16), bits / 16))));
        expected.push_back("B07606000400010003");

        CScriptedCard card(Lines(8, "9000"));
        uint32_t count = 0;
        EXPECT_EQ(kOk, Import(card, blob, &count));
        EXPECT_EQ(expected.size(), count);
        EXPECT_EQ(kOk, Import(card, blob));
        EXPECT_EQ(expected, card.TakeSent());
    }
}

TEST(KeyImport, SendsNothingOfABlobThatItCannotTake)
{
    const Bytes blob = MakeBlob(1024);
    Bytes huge = blob;
    huge[15] = 0x80; // 2^31 bits more
    CScriptedCard card(Lines(8, "9000"));
    for (const Bytes& wrong : {blob + Bytes(1), slice(blob, 0, blob.size() - 1), slice(blob, 0, 19),
                               MakeBlob(1024, "RSA1"), MakeBlob(4112), huge})
        EXPECT_EQ(SCARD_E_INVALID_VALUE, Import(card, wrong));
    EXPECT_EQ(SCARD_E_UNEXPECTED, Import(card, MakeBlob(4096)));
    EXPECT_EQ(Lines{}, card.TakeSent());
}

TEST(KeyImport, StopsAtARefusalAndLeavesNoPrimeBehind)
{
    const Bytes blob = MakeBlob(1024);
    CScriptedCard card({"9000", "6985"});
    EXPECT_EQ(SCARD_W_SECURITY_VIOLATION, Import(card, blob));
    EXPECT_EQ(2u, card.TakeSent().size());
    EXPECT_FALSE(card.HasLeftBehind(Reversed(slice(blob, 20 + 128, 8))));
}
