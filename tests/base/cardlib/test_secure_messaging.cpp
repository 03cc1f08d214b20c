/*
 * Checks secure messaging at three heights: single steps with fixed keys and challenges, sessions
 * opened through the library's card calls, and the key store below them. CSession keeps one
 * message in its bytes and lets each step change it in place, in the order begin, authenticate,
 * then wrap and unwrap. Each message moves the MAC chain on, so the order of calls decides the
 * expected values. The key store tests compare its DES functions with OpenSSL and follow entries
 * from adding to wiping.
 */
#include "base/cardlib/secure/session_crypto.h"
#include "tests/base/cardlib/test_cards.h"
#include "tests/crypto/openssl.h"

namespace {

const Bytes kStaticKey = Hex("404142434445464748494A4B4C4D4E4F");
// Belongs to the static key above and to the challenge 00 to 07 that CSession sends; a change of
// any of them would upset all the known answers below.
const Bytes kCardAnswer = Hex("0001112233445566 8F374A8003A18BB9");

// A session whose constructor has already made the first command. Authenticate has to succeed
// before Wrap or Unwrap is of use, because the session keys come from the card's answer.
class CSession
{
public:
    explicit CSession(uint8_t level)
    {
        keys.provider.set_key(&keys.storage, "MK", BK_MD_KEY_KIND_DES, kStaticKey.data(), kStaticKey.size());
        keys.Bind(context);
        EXPECT_EQ(kOk, BKMD_SM_Begin(&context, "MK", 0, 0, level));
        EXPECT_EQ(kOk, Change([&](uint8_t* command, size_t* length) {
                      *length = 13;
                      // Length goes in as the room in the buffer, exactly 5 bytes of header and 8
                      // of challenge, and comes out as the size of the command.
                      return BKMD_SM_BuildInitCommandWithChallenge(&context, {0, 1, 2, 3, 4, 5, 6, 7}, command, length);
                  }));
        EXPECT_EQ("B0500000080001020304050607", Text(bytes));
    }

    BKMD_RESULT Authenticate(const Bytes& answer = kCardAnswer)
    {
        return Change([&](uint8_t* command, size_t* length) {
            *length = 21;
            return BKMD_SM_BuildAuthCommand(&context, answer.data(), answer.size(), command, length);
        });
    }
    BKMD_RESULT Wrap(const Bytes& command, size_t capacity = kCommandCapacity)
    {
        bytes = command;
        return Change(
            [&](uint8_t* data, size_t* length) { return BKMD_SM_WrapCommand(&context, data, length, capacity); });
    }
    BKMD_RESULT Unwrap(const Bytes& answer)
    {
        bytes = answer;
        return Change([&](uint8_t* data, size_t* length) { return BKMD_SM_UnwrapResponse(&context, data, length, 0); });
    }

    // Declared before the context that is bound to it, so that it is destroyed later.
    CTestKeys keys;
    BKMD_SM_CONTEXT context;
    Bytes bytes; // what the last step made

private:
    BKMD_RESULT Change(const std::function<BKMD_RESULT(uint8_t*, size_t*)>& step)
    {
        size_t length = bytes.size();
        // Wrapping makes a command longer in place, so the buffer is stretched first and then cut
        // to the length that the step reports. A smaller capacity given to Wrap is thus only a
        // stated limit; the memory behind it is larger.
        bytes.resize(std::max(length, kCommandCapacity));
        const BKMD_RESULT result = step(bytes.data(), &length);
        bytes.resize(length);
        return result;
    }
};

const Bytes kCommand = Hex("B0 76 06 00 04 00 01 00 01");
// Four bytes of data, eight of MAC and the status.
const Bytes kAnswerWithMac = Hex("DE AD BE EF 74 80 16 DF 1F B2 76 90 90 00");

Bytes FlipBit(Bytes bytes, size_t bit)
{
    bytes[bit / 8] ^= 1 << bit % 8;
    return bytes;
}

size_t CountKeys(const CTestKeys& keys)
{
    return std::count_if(std::begin(keys.entries), std::end(keys.entries), [](auto& entry) { return entry.inUse; });
}

} // namespace

TEST(SecureMessaging, KnownAnswersWithEncipheredCommands)
{
    CSession session(BK_MD_SM_LEVEL_KEY_IMPORT);
    ASSERT_EQ(kOk, session.Authenticate());
    EXPECT_EQ(Hex("B4 52 03 00 10 1B 49 21 7B E1 84 69 7A 02 94 B6 17 39 9A 5C FF"), session.bytes);
    ASSERT_EQ(kOk, session.Wrap(kCommand));
    // Four bytes of data are padded to one block of 8 and followed by a MAC of 8, hence Lc 10. The
    // class changes from B0 to B4.
    EXPECT_EQ(Hex("B4 76 06 00 10 30 7D 5A 0C 06 44 1C 17 42 57 F9 FF FF ED 91 8C"), session.bytes);
}

TEST(SecureMessaging, KnownAnswersWithTheChainOverCommandsAndAnswers)
{
    CSession session(BK_MD_SM_LEVEL_KEY_USE);
    ASSERT_EQ(kOk, session.Authenticate());
    EXPECT_EQ(Hex("B4 52 11 00 10 1B 49 21 7B E1 84 69 7A 92 F4 F8 CB 0D FA D7 D9"), session.bytes);
    ASSERT_EQ(kOk, session.Wrap(kCommand));
    EXPECT_EQ(Hex("B4 76 06 00 0C 00 01 00 01 65 E8 F2 09 97 96 04 6A"), session.bytes);
    // Without this step the next command would get another MAC, since the chain also runs over the
    // answers.
    ASSERT_EQ(kOk, session.Unwrap(kAnswerWithMac));
    EXPECT_EQ(Hex("DE AD BE EF 90 00"), session.bytes);
    ASSERT_EQ(kOk, session.Wrap(Hex("B0 78 01 50 03 61 62 63")));
    EXPECT_EQ(Hex("B4 78 01 50 0B 61 62 63 FA BA F3 B6 82 40 75 61"), session.bytes);
}

TEST(SecureMessaging, RefusesEveryChangedBit)
{
    // Each bit gets a new session, because a refused answer may have changed the state of the old
    // one.
    for (size_t bit = 0; bit < 8 * kCardAnswer.size(); ++bit)
        EXPECT_EQ(SCARD_E_CARD_UNSUPPORTED, CSession(0x11).Authenticate(FlipBit(kCardAnswer, bit))) << bit;

    // The two status bytes are left out, which makes 8 * 12 = 96 bits of data and MAC. The 64
    // rounds after them leave the answer alone and flip a bit of the stored chain instead, which
    // has to spoil the check just as well.
    const size_t protectedBits = 8 * (kAnswerWithMac.size() - 2);
    for (size_t bit = 0; bit < protectedBits + 64; ++bit) {
        CSession session(0x11);
        ASSERT_EQ(kOk, session.Authenticate() | session.Wrap(kCommand));
        if (bit >= protectedBits)
            session.keys.state.chain[(bit - protectedBits) / 8] ^= 1 << bit % 8;
        EXPECT_EQ(SCARD_E_UNEXPECTED,
                  session.Unwrap(bit < protectedBits ? FlipBit(kAnswerWithMac, bit) : kAnswerWithMac))
            << bit;
    }
}

TEST(SecureMessaging, AlwaysPadsAndNeverOverflowsLc)
{
    // Level 3 pads and adds a MAC: 7 bytes become 8 + 8 = 16, but 8 become 16 + 8 = 24, as a full
    // block is padded too. From 239 bytes comes 248, while 240 would need 256 and no longer fits
    // into Lc. Level 1 only adds the 8, level 2 only pads, level 0 changes nothing. At level 2 the
    // 7 bytes make a command of 13, yet a capacity of 13 is refused and 14 is needed.
    const struct
    {
        uint8_t level;
        uint8_t dataLength;
        size_t capacity;
        int newLc; // negative: no room
    } rows[] = {
        {3, 0, 261, 16},    {3, 7, 261, 16},   {3, 8, 261, 24},    {3, 64, 261, 80}, {3, 239, 261, 248},
        {3, 240, 261, -1},  {2, 7, 14, 8},     {2, 7, 13, -1},     {1, 7, 20, 15},   {1, 7, 19, -1},
        {1, 247, 261, 255}, {1, 248, 261, -1}, {0, 255, 261, 255},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << int{row.level} << " " << int{row.dataLength});
        CSession session(row.level);
        ASSERT_EQ(kOk, session.Authenticate());
        const BKMD_RESULT result =
            session.Wrap(Bytes{0xB0, 0x76, 0, 0, row.dataLength} + Bytes(row.dataLength), row.capacity);
        ASSERT_EQ(row.newLc < 0 ? SCARD_E_INSUFFICIENT_BUFFER : 0, result);
        if (result == 0) {
            EXPECT_EQ(row.level != 0 ? 0xB4 : 0xB0, session.bytes[0]);
            EXPECT_EQ(row.newLc, session.bytes[4]);
            EXPECT_EQ(5u + row.newLc, session.bytes.size());
        }
    }
}

TEST(SecureMessaging, DeciphersAnswersBeforeItChecksTheirMac)
{
    // The cryptogram is that of the known command at level 3, the data 00 01 00 01.
    const Bytes cryptogram = Hex("307D5A0C06441C17");
    // The second session plays the card. It starts from the same key and challenges, so it reaches
    // the same session keys and the same chain.
    CSession session(0x30), card(0x30);
    ASSERT_EQ(kOk, session.Authenticate() | card.Authenticate());
    // The MAC is the chain itself after the data has gone through. Every call moves the card's
    // chain on, so there has to be one for each answer, in the order in which they are unwrapped.
    const auto macOf = [&](const Bytes& data) {
        EXPECT_EQ(kOk, BKMD_SM_Mac(card.context, card.keys.state.macKey, data.data(), data.size()));
        return Bytes(card.keys.state.chain.begin(), card.keys.state.chain.end());
    };
    // The MAC was made over the plain data, so it can only match if the cryptogram is deciphered
    // first.
    EXPECT_EQ(kOk, session.Unwrap(cryptogram + macOf(Hex("00010001")) + Hex("9000")));
    EXPECT_EQ("000100019000", Text(session.bytes));
    // An error status without data still carries a MAC; it unwraps well, and the status is left
    // for the caller to judge.
    EXPECT_EQ(kOk, session.Unwrap(macOf({}) + Hex("6985")));
    EXPECT_EQ("6985", Text(session.bytes));
    // Nine bytes are too few for a MAC and a status, and 7 bytes of cryptogram are no whole block,
    // which has an error of its own.
    EXPECT_EQ(SCARD_E_UNEXPECTED, session.Unwrap(Bytes(9)));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, session.Unwrap(Bytes(7 + 10)));
    EXPECT_EQ(SCARD_E_UNEXPECTED, session.Unwrap(Bytes(520 + 10)));

    Bytes unpadded(8, 0x11);
    ASSERT_EQ(kOk, BKMD_SM_Cipher(card.context, card.keys.state.encryptionKey, unpadded.data(), 8, nullptr, true));
    // With only the encryption left in the level, no MAC is wanted and the missing padding alone
    // decides: the block counts as no data, not as an error.
    session.keys.state.level = BK_MD_SM_RESPONSE_ENCRYPTION;
    EXPECT_EQ(kOk, session.Unwrap(unpadded + Hex("9000")));
    EXPECT_EQ("9000", Text(session.bytes));
}

TEST(SecureSession, SendsNothingUnprotectedAfterAFailedStart)
{
    CScriptedCard card({"9000"});
    CCardBuffer signature;
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_OpenSM(card, "no such key", 0, 0, BK_MD_SM_LEVEL_KEY_USE));
    // The failed opening leaves the card marked, so a signature that asks for protection is
    // refused instead of going out in the clear. With no keys bound at all, the error is another
    // one.
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_RSASign(card, 0, 0, kCommand.data(), 4, signature, true));
    card.secureMessaging = {};
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_RSASign(card, 0, 0, kCommand.data(), 4, signature, true));
    EXPECT_EQ(SCARD_E_INVALID_VALUE, BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_USE));
    EXPECT_EQ(Lines{}, card.TakeSent());
}

TEST(SecureSession, WantsTheCardsCryptogram)
{
    for (size_t length : {8, 15, 16, 17}) {
        CScriptedCard card({Repeat("00", length) + "9000", "9000"});
        // Only an answer of 16 bytes gets as far as the check of the cryptogram, where zeros fail.
        // Other lengths are refused before it, and in no case does the authentication command
        // follow.
        EXPECT_EQ(length == 16 ? SCARD_E_CARD_UNSUPPORTED : SCARD_E_UNEXPECTED, BKMD_OpenSM(card, "MK", 1, 2, 3));
        EXPECT_EQ(1u, card.CountSent("B0 50 01 02 08"));
        EXPECT_EQ(1u, card.TakeSent().size());
    }
}

TEST(SecureSession, HasFreshChallengesAndLeavesNoSessionKey)
{
    CConnectedCard card;
    std::set<std::string> challenges;
    for (int i = 0; i < 5; ++i) { // more than the storage would hold
        ASSERT_EQ(kOk, BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_USE));
        challenges.insert(card.TakeSent().front());
    }
    EXPECT_EQ(5u, challenges.size());
    // The static key and the two keys of the latest session; each opening has to drop the keys of
    // the one before.
    EXPECT_EQ(3u, CountKeys(card.keys));

    // The card refuses to close, and the caller is told so, but the session keys and the level are
    // gone all the same. Only the static key stays.
    card.chip.fault(CardFault::Status, 1, 0x54, 0x6985);
    EXPECT_EQ(SCARD_E_UNEXPECTED, BKMD_CloseSM(card));
    EXPECT_EQ(Lines{"B0540000"}, card.TakeSent());
    EXPECT_EQ(1u, CountKeys(card.keys));
    EXPECT_EQ(0u, card.keys.state.level);
}

TEST(DesKeyStore, KeepsKeysByLabel)
{
    CTestKeys keys;
    const BKMD_DESSWPROV& provider = keys.provider;
    const Bytes key = MakeNoise(24, 1);
    const auto add = [&](const std::string& label, size_t length = 24) {
        return provider.add_key(&keys.storage, label.c_str(), 1, key.data(), length);
    };
    // A single DES key of 8 bytes is not accepted. Entry 0 already holds MK, so the first key
    // added lands in entry 1.
    EXPECT_EQ(nullptr, add("single", 8));
    EXPECT_EQ(keys.entries + 1, add("A"));
    // Adding does not look for the label: a second A gets an entry of its own, and a search finds
    // the earlier one.
    EXPECT_EQ(keys.entries + 2, add("A"));
    // Labels are cut to 63 characters when stored but not when searched for, so the full 70 find
    // nothing.
    EXPECT_EQ(keys.entries + 3, add(std::string(70, 'x')));
    EXPECT_EQ(keys.entries + 1, provider.find_key(&keys.storage, "A"));
    EXPECT_EQ(nullptr, provider.find_key(&keys.storage, std::string(70, 'x').c_str()));
    EXPECT_EQ(keys.entries + 3, provider.find_key(&keys.storage, std::string(63, 'x').c_str()));

    BKMD_DESKEY_VALUE value{};
    // A room of 16 is too small for a key of 24 bytes, and labels differ by upper and lower case.
    EXPECT_EQ(SCARD_E_UNEXPECTED, provider.get_key_by_label(&keys.storage, "A", &value, 16));
    EXPECT_EQ(SCARD_E_UNEXPECTED, provider.get_key_by_label(&keys.storage, "a", &value, 24));
    EXPECT_EQ(kOk, provider.get_key_by_label(&keys.storage, "MK", &value, 35));
    EXPECT_EQ(kStaticKey + Bytes(8), Bytes(value.begin(), value.end()));
    EXPECT_EQ(kOk, provider.get_key_by_label(&keys.storage, "A", &value, 24));
    EXPECT_EQ(key, Bytes(value.begin(), value.end()));

    // MK, two keys A and the long label take four entries, B, C and D the other three, so E finds
    // the store full.
    EXPECT_TRUE(add("B") && add("C") && add("D"));
    EXPECT_EQ(nullptr, add("E"));
    // Setting a key first removes every entry with its label, which is why it works in a full
    // store: 7 - 2 + 1 = 6.
    EXPECT_EQ(keys.entries + 1, provider.set_key(&keys.storage, "A", 1, key.data(), 16));
    EXPECT_EQ(6u, CountKeys(keys));

    BKMD_DESSWProv_FreeDESKeyStorage(&provider, &keys.storage);
    const auto* memory = reinterpret_cast<const uint8_t*>(keys.entries);
    // The raw memory is compared, so the wiping has to reach unused entries and the gaps between
    // fields as well.
    EXPECT_EQ(Bytes(sizeof keys.entries), Bytes(memory, memory + sizeof keys.entries));
    BKMD_DESSWProv_FreeCryptoProvider(&keys.provider);
    EXPECT_EQ(nullptr, provider.find_key);
}

TEST(DesKeyStore, EnciphersAsOpensslDoes)
{
    const COpenssl openssl;
    const Bytes plain = MakeNoise(32, 2), iv = MakeNoise(8, 3);
    openssl.WriteFile("plain", plain);
    for (const auto& [cipher, keyLength] : {std::pair<std::string, size_t>{"des-ede", 16}, {"des-ede3", 24}}) {
        CTestKeys keys;
        const Bytes key = MakeNoise(keyLength, 4);
        const BKMD_DESKEY* entry = keys.provider.set_key(&keys.storage, "K", 1, key.data(), keyLength);
        openssl.Run("enc -" + cipher + " -nopad -in plain -out ecb -K " + Text(key));
        openssl.Run("enc -" + cipher + "-cbc -nopad -in plain -out cbc -K " + Text(key) + " -iv " + Text(iv));

        Bytes ecb = plain, cbc = plain;
        size_t length = plain.size();
        // Both work in place, so enciphering has to come first; the second round then takes the
        // same buffers back to the plain text.
        for (bool encrypt : {true, false}) {
            EXPECT_EQ(kOk, keys.provider.des3_ecb(entry, ecb.data(), &length, encrypt));
            EXPECT_EQ(kOk, keys.provider.des3_cbc(entry, cbc.data(), &length, iv.data(), 8, encrypt));
            EXPECT_EQ(encrypt ? openssl.ReadFile("ecb") : plain, ecb);
            EXPECT_EQ(encrypt ? openssl.ReadFile("cbc") : plain, cbc);
        }
        EXPECT_EQ(SCARD_E_UNEXPECTED, keys.provider.reserved_ecb(entry, ecb.data(), &length, true));
        // 12 bytes are no whole number of blocks and are refused; none at all is fine, even
        // without an IV. Neither call may touch the data, as the last check shows.
        EXPECT_EQ(SCARD_E_INVALID_VALUE, keys.provider.des3_cbc(entry, cbc.data(), &(length = 12), nullptr, 0, true));
        EXPECT_EQ(kOk, keys.provider.des3_cbc(entry, cbc.data(), &(length = 0), nullptr, 0, true));
        EXPECT_EQ(plain, cbc);
    }
}
