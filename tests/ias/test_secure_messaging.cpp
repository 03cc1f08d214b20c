/// Secure messaging against exchanges that were worked out beforehand, and against cards that spoil it.
#include "common/random_source.h"
#include "tests/ias/connected_applet.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

// The PIN as the card gets it, filled up with FF to 16 bytes.
constexpr uint8_t kPin[16] = {'1',  '2',  '3',  '4',  0xFF, 0xFF, 0xFF, 0xFF,
                              0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// Pairs of command and answer: the card's data with its serial number, its challenge, and the
// exchange of proofs. The last has 72 bytes (48 in hex) in each direction. The values hold only
// together with the test keys and the random numbers below.
const std::string kAuthentication[][2] = {
    {"00CA9F7F00", "9F7F2A000100020003709004006031000000010001" + std::string(48, '0') + "9000"},
    {"0084000008", "A0A1A2A3A4A5A6A79000"},
    {"008200014854664C60BE4B92FDB7361551B1538AFCDD1B04A08CA3A55CB6B8940C7C8DB22B"
     "550256F5914F8104AFA6E27E6847D70D4CB19945194CDD61EA95814C79A8CF1E181088A3DA3EA73E48",
     "40A586357C1C3CF07BA48E8386AE318D4C69319310884C3DC7019684642C7D25"
     "60EDE34A6662A157EFEB1199F9464C6B9140F5BA642C81F3FF94126B592A62ECD807E62CE634D0B29000"},
};
// The 16 bytes of the PIN always get padding, so they become 32 encrypted bytes; with the leading
// 01 tag 87 has 33 (21 in hex). The checksum under 8E adds 10, which makes 35 + 10 = 45, the 2D in
// the header.
constexpr char kVerify[] =
    "0C2000812D87210121B939FF8BD518ACE59FA3B91395ECCC5CA63EC4A3D975356A13431A7A8E82668E08AD085FCF2DFEE86000";
// The status stands here twice: protected under tag 99 and once more in plain at the end. Together
// with the checksum these are 16 bytes.
constexpr char kVerified[] = "990290008E08F3CE1794C5BE436F9000";

/// The host's random numbers in these exchanges.
bool drawKnownNumbers(void* data, size_t size)
{
    // The handshake draws twice, and the two draws are told apart by their size: 32 bytes or 8 + 8
    // = 16.
    const Bytes numbers =
        size == 32 ? test_keys::countUp(0x40, 32) : test_keys::countUp(0xB0, 8) + test_keys::countUp(0xC0, 8);
    // Any other size fails, so a handshake that draws differently doesn't go on with wrong
    // numbers.
    if (size != numbers.size())
        return false;
    memcpy(data, numbers.data(), size);
    return true;
}

/// Begins the known session; the answers given follow it.
struct KnownSession
{
    explicit KnownSession(std::vector<std::string> answers)
    {
        // The answers of the handshake have to come first, since the scripted card gives them in
        // order.
        for (const auto& exchange : kAuthentication)
            card->answers.push_back(exchange[1]);
        card->answers.insert(card->answers.end(), answers.begin(), answers.end());
        // The source is shared by the whole program, so it is put back right after the handshake
        // and not left for other tests.
        SetRandomSource(drawKnownNumbers);
        // EXPECT and not ASSERT, because ASSERT returns from its function and can't be used in a
        // constructor.
        EXPECT_TRUE(applet.mutual_authenticate(1));
        SetRandomSource(nullptr);
        on.provider.set_flags(kSmOn);
    }

    const std::shared_ptr<ScriptedCard> card = std::make_shared<ScriptedCard>();
    // Built from card, which therefore has to be declared before it; applet in turn refers into
    // this member. All three exist before the constructor's body runs.
    ConnectedApplet on{card};
    c_ias_applet& applet = on.applet;
};

// Bits count from the lowest of the first byte: bit 10 is in byte 1 with the mask 1 << 2 = 4.
std::string flip(std::string hexText, size_t bit)
{
    Bytes bytes = FromHexText(hexText.c_str());
    bytes[bit / 8] ^= 1 << bit % 8;
    return ToHexText(bytes.data(), bytes.size());
}

} // namespace

TEST(SecureMessaging, KnownSession)
{
    // One answer for each of the four operations below, in their order.
    KnownSession session({kVerified, "990263C28E083788A0350603C69763C2",
                          "8510283D5CD18413B24C3BE529FB71FC66A5990290008E080183AAEF959D8DE59000",
                          "871101B3F676F7053D643F076DC4A6847E261B990290008E0825FB9BC32E9D73A99000"});
    EXPECT_TRUE(session.applet.pin_verify(0x81, kPin, sizeof kPin));

    bool verified = true;
    uint8_t tries = 0;
    EXPECT_TRUE(session.applet.pin_verify_status(0x81, &verified, &tries));
    EXPECT_FALSE(verified);
    // The 2 comes from 63C2 under tag 99, so a protected refusal is read just like a plain one.
    EXPECT_EQ(2, tries);

    c_ias_applet_pin pin;
    uint8_t left = 0;
    pin.set_byte(kObjectReference, 0x81);
    EXPECT_TRUE(session.applet.get_data(pin));
    EXPECT_TRUE(pin.get_byte(kPinTriesLeft, &left));
    EXPECT_EQ(3, left);

    CBuffer data;
    EXPECT_TRUE(session.applet.read_binary(0, 6, data));
    // The card sent a full encrypted block of 16 bytes. What is left after decryption and without
    // the padding are the 6 that were asked for.
    EXPECT_EQ("000102000300", ToHexText(data.GetData(), data.GetLength()));

    // In protected commands the length of the answer moves into tag 97, such as 06 for the read.
    // The command CB has an odd code and puts its data under tag 85, without the 01 that begins
    // tag 87.
    const std::vector<std::string> expected = {
        kAuthentication[0][0],
        kAuthentication[1][0],
        kAuthentication[2][0],
        kVerify,
        "0C2000810D9701008E08353D08EF2EBE1FA100",
        "0CCB00FF1F8510E00BDF52C613E36BC4A437D7DBB120289701008E0821429CE7A3B5D81300",
        "0CB000000D9701068E082E6B349EF8B1DC7400",
    };
    EXPECT_EQ(expected, session.card->commands);
}

TEST(SecureMessaging, AnyChangedBitOfTheCardsProofIsNoticed)
{
    const std::string proof = kAuthentication[2][1];
    // Goes through all 72 bytes of the proof and leaves out only the status behind them.
    for (size_t bit = 0; bit < 72 * 8; ++bit) {
        SCOPED_TRACE(bit);
        const auto card = std::make_shared<ScriptedCard>();
        card->answers = {kAuthentication[0][1], kAuthentication[1][1], flip(proof, bit)};
        ConnectedApplet on(card);
        // Switched on beforehand, so that kSmOff below is the work of the failed handshake and not
        // just the initial state.
        on.provider.set_flags(kSmOn);
        SetRandomSource(drawKnownNumbers);
        EXPECT_FALSE(on.applet.mutual_authenticate(1));
        SetRandomSource(nullptr);
        EXPECT_EQ(kScardUnexpected, on.applet.get_last_error());
        EXPECT_EQ(kSmOff, on.provider.get_flags());
    }
}

TEST(SecureMessaging, AnyChangedBitOfAnAnswerEndsTheSession)
{
    // Covers the whole answer, including the plain status in the last two bytes: a change there
    // counts too, though the protected status is intact.
    for (size_t bit = 0; bit < 16 * 8; ++bit) {
        SCOPED_TRACE(bit);
        KnownSession session({flip(kVerified, bit)});
        EXPECT_FALSE(session.applet.pin_verify(0x81, kPin, sizeof kPin));
        EXPECT_EQ(kScardUnexpected, session.applet.get_last_error());
        EXPECT_EQ(kSmOff, session.on.provider.get_flags());
    }
}

TEST(SecureMessaging, NothingGoodComesInPlain)
{
    // Each is an answer to a protected command that lacks valid protection. Even 9000 must not
    // pass as success, nor 63C2 as a wrong PIN. The last but one has the tag of a checksum but no
    // checksum; the empty one stands for no answer.
    const struct
    {
        const char* answer;
        unsigned long error;
    } rows[] = {
        {"9000", kScardUnexpected},     {"6282", kScardUnexpected},         {"63C2", kScardUnexpected},
        {"01029000", kScardUnexpected}, {"6987", kScardUnexpected},         {"6988", kScardUnexpected},
        {"6D00", kNteNotSupported},     {"990290008E08", kScardUnexpected}, {"", kScardCommError},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.answer);
        KnownSession session({row.answer});
        EXPECT_FALSE(session.applet.pin_verify(0x81, kPin, sizeof kPin));
        EXPECT_EQ(row.error, session.applet.get_last_error());
        // Whatever the error, the session is over, also for 6D00, which is reported as not
        // supported.
        EXPECT_EQ(kSmOff, session.on.provider.get_flags());
    }
}

TEST(SecureMessaging, NoStateIsBelievedInPlain)
{
    for (const char* answer : {"9000", "6300", "63C2", "6987", ""}) {
        SCOPED_TRACE(answer);
        bool state = true;
        // The temporary session lives until the end of this statement. A plain answer gives no
        // state at all here, not even "not verified".
        EXPECT_FALSE(KnownSession({answer}).applet.pin_verify_status(0x81, &state));
        // The session is gone in any case, and that is what its owner must hear.
        state = true;
        EXPECT_TRUE(KnownSession({answer}).applet.mutual_authenticate_status(&state));
        EXPECT_FALSE(state);
    }
}

TEST(SecureMessaging, SecretsStayHereWhenAnotherProgramMayHaveUsedTheCard)
{
    KnownSession session({});
    // The transaction begins after the session did, so someone else may have used the card before
    // it.
    CChannelLocker lock(&session.on.channel, session.on.connection.get());
    const size_t before = session.card->commands.size();
    // The PIN was meant for the session. It must not go out in plain instead, so the call fails
    // before anything is sent.
    EXPECT_FALSE(session.applet.pin_verify(0x81, kPin, sizeof kPin));
    EXPECT_EQ(kScardCommError, session.applet.get_last_error());
    EXPECT_EQ(before, session.card->commands.size());

    // From here on everybody knows that there is no session.
    EXPECT_EQ(kSmOff, session.on.provider.get_flags());
    // Now that the session is known to be over, a command goes out in plain, and this one carries
    // no secret.
    EXPECT_TRUE(session.applet.pin_unverify(0x81));
    EXPECT_EQ("0020FF81", session.card->commands.back());
}

TEST(SecureMessaging, WithoutKeysNothingIsSent)
{
    const auto card = std::make_shared<ScriptedCard>();
    ConnectedApplet on(card);
    // Switched on, but there was no handshake and so there are no session keys. The command must
    // fail rather than go out in plain, as it did above with the provider switched off.
    on.provider.set_flags(kSmOn);
    EXPECT_FALSE(on.applet.pin_unverify(0x81));
    EXPECT_EQ(kScardUnexpected, on.applet.get_last_error());
    EXPECT_TRUE(card->commands.empty());
}

TEST(SecureMessaging, KeysHaveOneOfThreeLengths)
{
    // One byte more than the longest key, so that 33 can be tried as well.
    const uint8_t key[33] = {};
    c_ias_aes_provider provider;
    for (uint64_t length = 0; length <= sizeof key; ++length) {
        const bool good = length == 16 || length == 24 || length == 32;
        EXPECT_EQ(good, provider.set_encryption_key(1, key, length)) << length;
        EXPECT_EQ(good, provider.set_mac_key(1, key, length)) << length;
    }
    // Key sets are numbered from 1 to 3; these two are the neighbours on either side.
    EXPECT_FALSE(provider.set_mac_key(0, key, 16));
    EXPECT_FALSE(provider.set_mac_key(4, key, 16));
    // The last length tried was 33, and it was refused. The keys set before are still there.
    EXPECT_NE(nullptr, provider.get_keys(1));
    EXPECT_EQ(nullptr, provider.get_keys(2));
}
