/// The card against exchanges that were worked out beforehand.
#include "common/bytes/hex_text.h"
#include "deployment_keys.h"
#include "tests/card/card_tlv.h"
#include "tests/card/cv_certificate.h"
#include "tests/card/ias_card.h"

#include <gtest/gtest.h>

using test_keys::countUp;

namespace {

std::string toHex(const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); }

Bytes hex(const std::string& text) { return FromHexText(text.c_str()); }

constexpr char kSelect[] = "00A4040C0AA0000000288010420200";

std::string transmit(IasCard& card, const std::string& command) { return toHex(card.transmit(hex(command))); }

/// What both sides give to the session of the mutual authentication below.
Bytes agreedKeys()
{
    Bytes agreed = countUp(0x40, 32);
    for (size_t i = 0; i < agreed.size(); ++i)
        agreed[i] ^= 0x80 + i;
    return agreed;
}

} // namespace

TEST(Vectors, MutualAuthenticationAndTheFirstCommandAfterIt)
{
    IasProfile profile;
    profile.firstRandom = countUp(0xA0, 8) + countUp(0x80, 32);
    IasCard card(profile);
    EXPECT_EQ("9000", transmit(card, kSelect));
    EXPECT_EQ("A0A1A2A3A4A5A6A79000", transmit(card, "0084000008"));
    EXPECT_EQ("40A586357C1C3CF07BA48E8386AE318D4C69319310884C3DC7019684642C7D25"
              "60EDE34A6662A157EFEB1199F9464C6B9140F5BA642C81F3FF94126B592A62ECD807E62CE634D0B29000",
              transmit(card, "008200014854664C60BE4B92FDB7361551B1538AFCDD1B04A08CA3A55CB6B8940C7C8DB22B"
                             "550256F5914F8104AFA6E27E6847D70D4CB19945194CDD61EA95814C79A8CF1E181088A3DA3EA73E48"));
    EXPECT_EQ("990290008E08F3CE1794C5BE436F9000",
              transmit(card, "0C2000812D87210121B939FF8BD518ACE59FA3B91395ECCC5CA63EC4A3D975356A13431A7A8E8266"
                             "8E08AD085FCF2DFEE86000"));
}

TEST(Vectors, ProtectedCommandsAndAnswers)
{
    IasSession session(agreedKeys(), 16);
    EXPECT_EQ("5A58CB6741D5DF48A4A0860DE763F2ED", toHex(session.encryptionKey()));
    EXPECT_EQ("7CC06D2676DF56C98AA58380D2754F3C", toHex(session.macKey()));

    const struct
    {
        const char* what;
        const char* command;
        const char* plainCommand;
        size_t le;
        const char* plainAnswer;
        uint16_t status;
        const char* answer;
    } rows[] = {
        {"verify a PIN",
         "0C2000812D87210121B939FF8BD518ACE59FA3B91395ECCC5CA63EC4A3D975356A13431A7A8E82668E08AD085FCF2DFEE86000",
         "31323334FFFFFFFFFFFFFFFFFFFFFFFF", 0, "", 0x9000, "990290008E08F3CE1794C5BE436F"},
        {"its state", "0C2000810D9701008E08353D08EF2EBE1FA100", "", 256, "", 0x63C2, "990263C28E083788A0350603C697"},
        {"elements with an odd instruction",
         "0CCB00FF1F8510E00BDF52C613E36BC4A437D7DBB120289701008E0821429CE7A3B5D81300", "FF2103830181", 256,
         "FF2106830181900103", 0x9000, "8510283D5CD18413B24C3BE529FB71FC66A5990290008E080183AAEF959D8DE5"},
        {"read a file", "0CB000000D9701068E082E6B349EF8B1DC7400", "", 6, "000102000300", 0x9000,
         "871101B3F676F7053D643F076DC4A6847E261B990290008E0825FB9BC32E9D73A9"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        CardCommand command = *CardCommand::parse(hex(row.command));
        const uint8_t ins = command.ins;
        ASSERT_NO_THROW(session.unwrap(command));
        EXPECT_EQ(row.plainCommand, toHex(command.data));
        EXPECT_EQ(row.le, command.le.value_or(0));

        CardAnswer answer(hex(row.plainAnswer));
        answer.status = row.status;
        EXPECT_EQ(row.answer, toHex(session.wrap(answer, ins)));
    }
}

TEST(Vectors, AnyChangedBitOfAProtectedCommandIsNoticed)
{
    const Bytes command =
        hex("0C2000812D87210121B939FF8BD518ACE59FA3B91395ECCC5CA63EC4A3D975356A13431A7A8E82668E08AD085FCF2DFEE86000");
    for (size_t bit = 0; bit < 8 * (command.size() - 1); ++bit) {
        if (bit / 8 == 4) // the length is no part of what is protected
            continue;
        SCOPED_TRACE(bit);
        Bytes changed = command;
        changed[bit / 8] ^= 1 << bit % 8;
        CardCommand parsed = *CardCommand::parse(changed);
        EXPECT_THROW(IasSession(agreedKeys(), 16).unwrap(parsed), CardRefusal);
    }
}

TEST(Vectors, AsymmetricAuthentication)
{
    const Bytes hostKey = sha256(bytesOf("host"));
    const Bytes hostPoint = publicPoint(test_keys::kCurve, hostKey);
    const Bytes challenge = countUp(0x00, 8);
    IasProfile profile;
    profile.firstRandom = challenge + countUp(0x50, 16);
    IasCard card(profile);
    transmit(card, kSelect);

    // The certificate comes in two links, as hosts send it.
    const Bytes certificate(std::begin(deployment::kTerminalCertificate), std::end(deployment::kTerminalCertificate));
    const Bytes content = valueAt(certificate, "7F21");
    const Bytes first = slice(content, 0, 220);
    const Bytes rest = slice(content, 220, content.size() - 220);
    EXPECT_EQ("9000", toHex(card.transmit(hex("102A00BEDC") + first)));
    EXPECT_EQ("9000", toHex(card.transmit(hex("002A00BE") + Bytes{static_cast<uint8_t>(rest.size())} + rest)));

    EXPECT_EQ(toHex(challenge) + "9000", transmit(card, "0084000008"));
    const Bytes signature =
        ecdsaSign(test_keys::kCurve, test_keys::terminal(), sha256(challenge + profile.serial + hostPoint));
    const Bytes proof = element("7C", element("80", hostPoint) + element("9E", signature));
    EXPECT_EQ("7C1C8110505152535455565758595A5B5C5D5E5F82089310E5990F9A39509000",
              toHex(card.transmit(hex("00860000") + Bytes{static_cast<uint8_t>(proof.size())} + proof + Bytes{0})));
}

TEST(Vectors, DeploymentKeysOfTheTestBuildFitTheCard)
{
    const Bytes rootPoint(std::begin(deployment::kCardRootKey), std::end(deployment::kCardRootKey));
    EXPECT_EQ(toHex(publicPoint(test_keys::kCurve, test_keys::root())), toHex(rootPoint));
    EXPECT_EQ(toHex(test_keys::encryption()),
              ToHexText(deployment::kCardEncryptionKey, sizeof deployment::kCardEncryptionKey));
    EXPECT_EQ(toHex(test_keys::mac()), ToHexText(deployment::kCardMacKey, sizeof deployment::kCardMacKey));

    // What the settings of a new terminal certificate would be.
    const Bytes terminal = publicPoint(test_keys::kCurve, test_keys::terminal());
    EXPECT_EQ(toHex(issueCertificate({bytesOf("SIMTERM1"), terminal}, test_keys::root())),
              ToHexText(deployment::kTerminalCertificate, sizeof deployment::kTerminalCertificate));
    EXPECT_NE(std::string::npos,
              ToHexText(deployment::kTerminalKey, sizeof deployment::kTerminalKey).find(toHex(test_keys::terminal())));
}
