/// The eiD card against exchanges that were worked out beforehand, and its saved state.
#include "common/bytes/hex_text.h"
#include "deployment_keys.h"
#include "tests/card/eid/eid_card.h"
#include "tests/card/test_keys.h"

#include <gtest/gtest.h>

using test_keys::countUp;

namespace {

std::string toHex(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

Bytes hex(const std::string& text) { return FromHexText(text.c_str()); }

CardCommand command(const std::string& text) { return CardCommand::parse(hex(text)).value(); }

std::string transmit(EidCard& card, const std::string& text) { return toHex(card.transmit(hex(text))); }

std::string unwrap(EidSession& session, const std::string& text)
{
    CardCommand plain = command(text);
    session.unwrap(plain);
    return toHex(plain.data);
}

constexpr char kSelect[] = "00A404000AA00000002880103001FF";
constexpr char kVerifyUser[] = "B02000000F31323334FFFFFFFFFFFFFFFFFFFFFF";

EidSession makeSession() { return {test_keys::eidStaticKey(), countUp(0x10, 8), hex("0005202122232425")}; }

} // namespace

TEST(EidVectors, SessionWithEncipheredCommands)
{
    EidSession session = makeSession();
    EXPECT_EQ("000520212223242533A8177EBEB9A1EC", toHex(session.greeting()));
    session.authenticate(command("B4520300101DAF3FE4E37F8469588BA941C8B541A1"));
    const std::string import = "B476060010D811C53EB96A2E11595BEF8DAE6CDE27";
    EXPECT_EQ("00010001", unwrap(session, import));
    EXPECT_THROW(unwrap(session, import), CardRefusal) << "the chain of MACs has moved on";
}

TEST(EidVectors, SessionWithMacsOnAnswers)
{
    EidSession session = makeSession();
    session.authenticate(command("B4521100101DAF3FE4E37F846971624E80DF79EAC8"));
    EXPECT_EQ("0102030405060708", unwrap(session, "B47800501001020304050607085E687039B1E01F25"));
    EXPECT_EQ("60616263646566676644FF6A2C4FAD0B", toHex(session.wrap(countUp(0x60, 8), false)));
    EXPECT_EQ("", toHex(session.wrap({}, false)));
    EXPECT_EQ("7071727374757677", unwrap(session, "B47A0051107071727374757677C3E1FD4C9C645BBD"));
    EXPECT_EQ("616263353EC9A018F1767D", toHex(session.wrap(bytesOf("abc"), false)));
}

TEST(EidVectors, HandshakeThroughTheCardRefusesEveryChangedBit)
{
    const Bytes right = hex("B452110010 1B49217BE184697A 92F4F8CB0DFAD7D9");
    constexpr size_t kHeaderBits = 5 * 8;
    for (size_t bit = kHeaderBits; bit <= right.size() * 8; ++bit) {
        EidProfile profile;
        profile.firstRandom = hex("112233445566");
        EidCard card(profile);
        ASSERT_EQ("9000", transmit(card, kSelect));
        ASSERT_EQ("00011122334455668F374A8003A18BB99000", transmit(card, "B0500000080001020304050607"));
        Bytes sent = right;
        if (bit < right.size() * 8)
            sent[bit / 8] ^= 1 << bit % 8;
        EXPECT_EQ(sent == right ? "9000" : "6985", toHex(card.transmit(sent))) << bit;
    }
}

TEST(EidVectors, TheBuildSettingsFitTheCard)
{
    Bytes key;
    for (size_t i = 0; i < sizeof deployment::kEidKeyMask; ++i)
        key.push_back(deployment::kEidKeyMaterial[i / 4 * 8 + i % 4] ^ deployment::kEidKeyMask[i]);
    EXPECT_EQ(test_keys::eidStaticKey(), key);

    CardRsa issuer;
    ASSERT_TRUE(issuer.loadPrimes(hex(test_keys::kEidIssuerPrime1), hex(test_keys::kEidIssuerPrime2)));
    EXPECT_EQ(ToHexText(deployment::kEidIssuerModulus, sizeof deployment::kEidIssuerModulus),
              toHex(issuer.components().modulus));
}

TEST(EidCard, GoesOnFromItsSavedState)
{
    EidProfile profile;
    profile.deviceCertificate = true;
    profile.adminPin = "";
    EidCard card(profile);
    const std::string path = "626B5F7031310000 6461746130300000"; // bk_p11, data00
    const struct
    {
        std::string command;
        const char* answer;
    } steps[] = {
        {kSelect, "9000"},
        {kVerifyUser, "9000"},
        {"B0A0010117" + path + "3C 000000 000000", "9000"},
        {"B0A0010417" + path + "00 000500 000300", "9000"},
        {"B0A2010005 F6FBBDE041", "019000"},
        {"B071010109 07 0400 00 02 06 010001", "9000"}, // a key is generated
        {"B071020006 07 0800 01 02 06", "9000"},        // another waits for its import
        {"B02000000F39393939FFFFFFFFFFFFFFFFFFFFFF", "6302"},
    };
    for (const auto& step : steps)
        ASSERT_EQ(step.answer, transmit(card, step.command)) << step.command;

    EidCard again({}, card.save());
    EXPECT_EQ(card.save(), again.save());
    EXPECT_EQ("6D00", transmit(again, "B010050000"));
    EXPECT_EQ("9000", transmit(again, kSelect));
    for (const char* query : {"B010050000", "B010080000", "B010020000", "B074010100", "B0740220", "B074000000"})
        EXPECT_EQ(transmit(card, query), transmit(again, query)) << query;
    EXPECT_EQ("6985", transmit(again, "B0A4000010" + path));
    EXPECT_EQ("9000", transmit(again, kVerifyUser));
    EXPECT_EQ("000500000500000300F6FBBDE0419000", transmit(again, "B0A4000010" + path));

    for (const char* line : {"pin.3=03", "key.10.00=0704000206", "key.03.00=070400020600", "file.00=", "colour=00"})
        EXPECT_THROW(EidCard({}, card.save() + line + "\n"), std::invalid_argument) << line;
}
