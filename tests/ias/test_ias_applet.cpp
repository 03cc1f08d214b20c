/// The applet's commands with the simulated card: both were written from one description.
#include "common/random_source.h"
#include "reader/pinpad.h"
#include "tests/card/ias_card.h"
#include "tests/ias/connected_applet.h"
#include "tests/ias/long_rsa_key.h"
#include "tests/pkcs11/recording_log.h"

#include <PCSC/reader.h>
#include <cstring>
#include <gtest/gtest.h>

namespace {

// Runs the applet's commands against a simulated card, from selection through secure messaging and
// PINs to keys, files and signatures. User joins the applet to a card that the test can still
// reach, to set faults or read its identifier. Most work needs a fixed order: select the applet,
// begin a session, verify the PIN, then use a key or a file. Several tests break this chain on
// purpose and check what the applet reports, whether it holds secrets back, and how a caller gets
// going again.
constexpr uint8_t kUserPin = 0x81;
constexpr uint8_t kLongKey = 0x49;  // RSA, 4096 bits
constexpr uint8_t kCurveKey = 0x4B; // EC, 256 bits

// Fills the PIN up with FF to the 16 bytes that the commands here send; "1234" becomes four digits
// and twelve FF. A longer PIN would be cut.
Bytes block(std::string pin)
{
    pin.resize(16, '\xFF');
    return bytesOf(pin);
}

template <typename Template>
Template useKey(uint8_t algorithm, uint8_t key)
{
    Template crt;
    crt.set_byte(kCrtAlgorithm, algorithm);
    crt.set_byte(kCrtKeyReference, key);
    return crt;
}

/// What callers do before they use a key.
struct User : ConnectedApplet
{
    // Makes the card and hands it to the next constructor, which gives it to the base and keeps it
    // in card as well. Both then mean the same card, so a fault set through card hits the applet's
    // commands.
    explicit User(const IasProfile& profile = {}) : User(std::make_shared<IasCard>(profile)) {}
    explicit User(std::shared_ptr<IasCard> theCard) : ConnectedApplet(theCard), card(theCard) {}

    bool select()
    {
        const Bytes id = card->applicationId();
        return applet.select_file_name(id.data(), id.size());
    }
    // Asks the card first and authenticates with key set 1 only if no session is open, so it can
    // be called again at any point. The flag is set last: commands are protected only once both
    // sides have keys.
    bool beginSession()
    {
        bool authenticated = false;
        if (!applet.mutual_authenticate_status(&authenticated) || (!authenticated && !applet.mutual_authenticate(1)))
            return false;
        provider.set_flags(kSmOn);
        return true;
    }
    bool verifyPin(const char* pin = "1234") { return applet.pin_verify(kUserPin, block(pin).data(), 16); }
    bool generate()
    {
        c_ias_applet_key_ecc key;
        return key.set_byte(kObjectReference, kCurveKey) && key.set_int(kKeyPurpose, kPurposeSignatureKey) &&
               applet.generate_key_pair(key);
    }
    // Needs a verified PIN and the key from generate. The order is fixed: mse_set chooses
    // algorithm and key, pso_hash_set hands over the hash, and pso_sign signs it. The signature
    // has 64 bytes, two numbers of 32 for a curve of 256 bits. The first refusal ends the chain
    // and stays in get_last_error.
    bool sign()
    {
        uint8_t signature[64];
        const Bytes hash = sha256(bytesOf("message"));
        return applet.mse_set(useKey<c_ias_crt_dst>(0x44, kCurveKey)) &&
               applet.pso_hash_set(hash.data(), hash.size()) && applet.pso_sign(signature, sizeof signature);
    }

    const std::shared_ptr<IasCard> card;
};

/// Gets a session PIN for the one that is typed on the reader.
struct SessionPinEntry final : CPinPadDataHandler
{
    explicit SessionPinEntry(c_ias_applet& theApplet) : applet(theApplet) {}

    // Room for the command that PinPadDataModify copies in: five bytes of header and 16 of PIN
    // block. Both have to change together.
    unsigned long PinPadDataInit(unsigned long) override { return 21; }
    unsigned long PinPadDataModify(unsigned long, void* structure, unsigned long) override
    {
        auto* verify = static_cast<PIN_VERIFY_STRUCTURE*>(structure);
        const Bytes command = Bytes{0x00, 0x20, 0xFC, kUserPin, 16} + Bytes(16, 0xFF);
        // The high byte is the smallest number of digits and the low byte the largest: 4 to 16.
        verify->wPINMaxExtraDigit = 0x0410;
        std::copy(command.begin(), command.end(), verify->abData);
        // The challenge has to reach the card before the reader sends the PIN, so this is the last
        // step before the entry. A failure is returned as the applet's error instead of 0.
        return applet.pin_session_verify_init(kUserPin, challenge) ? 0 : applet.get_last_error();
    }
    void PinPadDataFinal(unsigned long, const void*, unsigned long) override
    {
        EXPECT_TRUE(applet.pin_session_verify_final(kUserPin, challenge, pin));
    }

    c_ias_applet& applet;
    // Init and final have to use the same challenge, so it lives in the object between the two
    // callbacks.
    uint8_t challenge[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    uint8_t pin[8] = {};
};

} // namespace

TEST(IasApplet, LongKeyIsImportedAndDeciphersWithBothProtocols)
{
    LongRsaKey key;
    c_ias_applet_key_rsa object;
    object.set_byte(kObjectReference, kLongKey);
    object.set_int(kKeyPurpose, kPurposeSignatureKey);
    key.fill(object);
    for (bool t0 : {false, true}) {
        SCOPED_TRACE(t0);
        IasProfile profile;
        // A modulus of 4096 bits has 512 bytes, more than the 255 that a short command carries, so
        // import and deciphering have to cope with long data under either protocol.
        profile.t0 = t0;
        User user(profile);
        ASSERT_TRUE(user.select() && user.beginSession() && user.verifyPin());
        ASSERT_TRUE(user.applet.put_data_update(object)) << std::hex << user.applet.get_last_error();

        const Bytes plain = bytesOf("session key");
        const Bytes cryptogram = key.encipher(plain);
        uint8_t output[512];
        uint64_t length = 0;
        ASSERT_TRUE(user.applet.mse_set(useKey<c_ias_crt_ct>(0x1A, kLongKey)));
        ASSERT_TRUE(user.applet.pso_decipher_rsa(cryptogram.data(), cryptogram.size(), output, &length, sizeof output));
        // The output buffer has the size of the modulus, but length counts only the message
        // without its padding, here 11 bytes.
        EXPECT_EQ(plain, Bytes(output, output + length));

        c_ias_applet_key_rsa read;
        const uint8_t* modulus = nullptr;
        read.set_byte(kObjectReference, kLongKey);
        // Only the reference is set in the object that is read; the card supplies the modulus.
        EXPECT_TRUE(user.applet.get_data(read) && read.get_bytes(kRsaModulus, &modulus, &length));
        EXPECT_EQ(LongRsaKey::kSize, length);
    }
}

TEST(IasApplet, LargeFileIsWrittenAndReadWithAndWithoutSession)
{
    constexpr uint16_t kId = 0x000A;
    // 33280 bytes, so the end lies beyond 0x7FFF, the highest offset that fits into the 15 bits of
    // an ordinary READ BINARY or UPDATE BINARY.
    constexpr uint16_t kSize = 0x8200;
    Bytes content(kSize);
    // The second term makes blocks of 256 bytes differ: byte 0 is 0 and byte 256 is 1. Without it
    // they would all be equal, and a block read from the wrong place would go unnoticed.
    for (size_t i = 0; i < content.size(); ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / 256);
    const struct
    {
        bool t0;
        bool isProtected;
    } rows[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "T=" << !row.t0 << (row.isProtected ? ", protected" : ", in plain"));
        IasProfile profile;
        profile.t0 = row.t0;
        User user(profile);
        ASSERT_TRUE(user.select() && user.verifyPin());
        // Only the protected rows open a session. The PIN was verified before it, and the update
        // below asks for user authentication, so that verification has to outlast the start of the
        // session.
        ASSERT_TRUE(!row.isProtected || user.beginSession());

        c_ias_amb_ef rules;
        CBuffer encodedRules;
        for (int rule : {kRuleDelete, kRuleUpdate})
            rules.set_rule(rule, c_ias_scb::encode(kScbUserAuthentication, 3));
        rules.set_rule(kRuleRead, c_ias_scb::encode_fixed(kScbAlways));
        ASSERT_TRUE(rules.encode(encodedRules));
        c_ias_fcp_ef file;
        file.set_byte(kFcpDescriptor, kDescriptorFile);
        file.set_u16(kFcpIdentifier, kId);
        file.set_bytes(kFcpAccessRules, encodedRules.GetData(), encodedRules.GetLength());
        file.set_u16(kFcpSize, kSize);
        file.set_byte(kFcpLifeCycle, kLifeCycleActive);
        ASSERT_TRUE(user.applet.create_file(file)) << std::hex << user.applet.get_last_error();

        uint16_t size = 0;
        ASSERT_TRUE(user.applet.select_file(kId, &file) && file.get_u16(kFcpSize, &size));
        EXPECT_EQ(kSize, size);
        ASSERT_TRUE(user.applet.update_binary(0, kSize, content.data()));
        CBuffer read;
        ASSERT_TRUE(user.applet.read_binary(kId, 0, kSize, read));
        EXPECT_TRUE(read.GetLength() == kSize && memcmp(read.GetData(), content.data(), kSize) == 0);

        // Without a file id the read goes to the file in use. Five bytes are asked for where three
        // are left: the call fails with the end of the file, but the buffer holds those three in
        // place of its old content.
        EXPECT_FALSE(user.applet.read_binary(kSize - 3, 5, read));
        EXPECT_EQ(kScardEof, user.applet.get_last_error());
        EXPECT_EQ(3u, read.GetLength());
        EXPECT_TRUE(user.applet.delete_file(kId));
        EXPECT_FALSE(user.applet.select_file(kId));
        EXPECT_EQ(kScardFileNotFound, user.applet.get_last_error());
    }
}

TEST(IasApplet, NextSignatureSucceedsWhateverAnotherProgramDid)
{
    const struct
    {
        // What the other program does between two transactions. The last one sends VERIFY without
        // data, which only asks for the state of the PIN and costs no try, but goes in plain while
        // a session is open.
        const char* what;
        SimulatedReader::Program program;
    } rows[] = {
        {"nothing", [](SimulatedCard&) {}},
        {"reset the card", [](SimulatedCard& card) { card.reset(); }},
        {"selected another applet", [](SimulatedCard& card) { card.transmit(FromHexText("00A4040C05F053494D02")); }},
        {"spoke in plain", [](SimulatedCard& card) { card.transmit(FromHexText("0020008100")); }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        User user;
        {
            // The lock ends with this block, before the other program gets its turn; a second one
            // covers the recovery.
            CChannelLocker lock(&user.channel, user.connection.get());
            ASSERT_TRUE(user.select() && user.beginSession() && user.verifyPin() && user.generate() && user.sign());
        }
        user.channel.between(row.program);
        CChannelLocker lock(&user.channel, user.connection.get());
        uint16_t count = 0;
        uint8_t identifier[16];
        uint64_t length = 0;
        // The applet is selected again only if the card no longer names it as the current one. The
        // counters aren't looked at, so both go into one variable.
        const bool selected =
            user.applet.get_reset_select_info(&count, &count, identifier, sizeof identifier, &length) &&
            Bytes(identifier, identifier + length) == user.card->applicationId();
        EXPECT_TRUE(selected || user.select());
        // Both run again because the session and the verified PIN may be gone. The key isn't
        // generated again: it outlasts a reset.
        EXPECT_TRUE(user.beginSession() && user.verifyPin());
        EXPECT_TRUE(user.sign()) << std::hex << user.applet.get_last_error();
    }
}

TEST(IasApplet, LostSessionCostsOneCommand)
{
    for (CardFault fault : {CardFault::Reset, CardFault::Lost, CardFault::Mac}) {
        SCOPED_TRACE(static_cast<int>(fault));
        User user;
        ASSERT_TRUE(user.select() && user.beginSession() && user.verifyPin() && user.generate());
        // The fault hits the next command, which is the first one of sign.
        user.card->fault(fault, 1);
        EXPECT_FALSE(user.sign());
        // The applet turns protection off itself when the session is lost, so the caller can
        // select in plain and begin again.
        EXPECT_EQ(kSmOff, user.provider.get_flags());
        EXPECT_TRUE(user.select() && user.beginSession() && user.verifyPin() && user.sign());
    }
}

TEST(IasApplet, NoSecretFollowsALostSession)
{
    const struct
    {
        const char* what;
        // Loses the session in one way each. The last row refuses only the command 0x82, so that
        // the new authentication fails while other commands would pass.
        void (*lose)(User&);
    } rows[] = {
        {"another program may have used the card", [](User& user) { user.connection->CardUsedByReader(); }},
        {"a refusal in plain", [](User& user) { user.card->fault(CardFault::Status, 1, kAnyIns, 0x6A82); }},
        {"a lost answer", [](User& user) { user.card->fault(CardFault::Lost, 1); }},
        {"a forged answer", [](User& user) { user.card->fault(CardFault::Mac, 1); }},
        {"a new session is refused",
         [](User& user) {
             user.card->fault(CardFault::Status, 1, 0x82, 0x6300);
             EXPECT_FALSE(user.applet.mutual_authenticate(1));
         }},
    };
    for (const auto& row : rows)
        for (const bool switchesOff : {false, true}) {
            SCOPED_TRACE(row.what);
            User user;
            // The transaction is held throughout, so no other program can cause what follows; the
            // loss comes from the row alone.
            const CChannelLocker lock(&user.channel, user.connection.get());
            ASSERT_TRUE(user.select() && user.beginSession());
            row.lose(user);
            (void)user.applet.select_file(kMasterFile);
            // The selection before this one may fail and uses up a fault that is still waiting, so
            // its result doesn't count. This one has to pass: commands without secrets go on in
            // plain.
            ASSERT_TRUE(user.applet.select_file(kMasterFile)); // in plain

            // The PIN is held back with an error of its own. The card then says that nothing is
            // verified, and the variable starts as true so that an answer which isn't written
            // can't pass.
            EXPECT_FALSE(user.verifyPin());
            EXPECT_EQ(kScardCommError, user.applet.get_last_error());
            bool verified = true;
            EXPECT_TRUE(user.applet.pin_verify_status(kUserPin, &verified));
            EXPECT_FALSE(verified);

            // Two ways lead out: the caller gives up protection in so many words, or makes a new
            // session. After either one the PIN is sent, and the flags tell which way was taken.
            if (switchesOff)
                user.provider.switch_off();
            else
                ASSERT_TRUE(user.applet.mutual_authenticate(1));
            EXPECT_TRUE(user.verifyPin());
            EXPECT_EQ(switchesOff ? kSmOff : kSmOn, user.provider.get_flags());
        }
}

TEST(IasApplet, SessionPinIsMadeThoughTheReaderEndsSecureMessaging)
{
    User user;
    const CChannelLocker lock(&user.channel, user.connection.get());
    ASSERT_TRUE(user.select() && user.beginSession());
    SessionPinEntry entry(user.applet);
    CPinPad pad(&user.channel, user.connection.get());
    user.channel.pinPad("reader").press("1234E");
    int outcome = PINPAD_RESULT_NONE;
    // The callbacks of SessionPinEntry run inside these calls, so entry.pin is filled only when
    // the whole chain has succeeded.
    ASSERT_TRUE(pad.Init(PINPAD_OP_VERIFY, &entry) && pad.Do(nullptr) && pad.Final(&outcome, false));
    EXPECT_EQ(PINPAD_RESULT_OK, outcome);
    // The session has ended during the entry, and secrets are held back after a loss. Without this
    // call the session PIN wouldn't be sent.
    user.provider.switch_off();
    EXPECT_TRUE(user.applet.pin_session_verify(kUserPin, entry.pin, sizeof entry.pin));
}

TEST(IasApplet, RepairsKeySet1WithKeySet2)
{
    IasProfile profile;
    profile.wrongKey1 = true;
    User user(profile);
    ASSERT_TRUE(user.select());
    EXPECT_FALSE(user.applet.mutual_authenticate(1));
    EXPECT_EQ(kScardWrongChv, user.applet.get_last_error());
    EXPECT_EQ(0x6300, user.applet.get_last_sw());

    // Key set 2 still works and opens the session in which the right keys are written to object 1.
    // The last authentication with set 1 shows that they arrived.
    ASSERT_TRUE(user.applet.mutual_authenticate(2));
    user.provider.set_flags(kSmOn);
    c_ias_applet_key_aes keys;
    keys.set_byte(kObjectReference, 1);
    keys.set_bytes(kAesEncryptionKey, test_keys::encryption().data(), 16);
    keys.set_bytes(kAesMacKey, test_keys::mac().data(), 16);
    EXPECT_TRUE(user.applet.put_data(keys));
    EXPECT_TRUE(user.applet.mutual_authenticate(1));
}

TEST(IasApplet, NoSecretGetsIntoTheLog)
{
    CRecordingLog log;
    // With these numbers the keys of the session are known.
    SetRandomSource([](void* data, size_t size) {
        // Requests for 32 bytes count up from 0x40, others from 0xB0. Together with the card's
        // numbers below, this makes each run the same.
        const Bytes numbers = test_keys::countUp(size == 32 ? 0x40 : 0xB0, size);
        memcpy(data, numbers.data(), size);
        return true;
    });
    IasProfile profile;
    // The card's random numbers in the order of their use: 8 and 32 bytes, then 8 that come back
    // as the session PIN.
    profile.firstRandom = test_keys::countUp(0xA0, 8) + test_keys::countUp(0x80, 32) + test_keys::countUp(0x70, 8);
    profile.pins.at(kUserPin).value = "73519264";
    User user(profile);
    EXPECT_TRUE(user.select() && user.beginSession() && user.verifyPin("73519264"));
    SetRandomSource(nullptr);

    uint8_t sessionPin[8];
    const Bytes challenge = test_keys::countUp(1, 8);
    EXPECT_TRUE(user.applet.pin_session_verify_init(kUserPin, challenge.data()));
    // Sends what a reader with a keypad would send between init and final, so the typed PIN passes
    // through the applet and could reach the log.
    EXPECT_TRUE(user.applet.send("pin_pad", {0x00, 0x20, 0xFC, kUserPin, {block("73519264").data(), 16}}));
    EXPECT_TRUE(user.applet.pin_session_verify_final(kUserPin, challenge.data(), sessionPin));
    EXPECT_EQ(test_keys::countUp(0x70, 8), Bytes(sessionPin, sessionPin + 8));
    EXPECT_TRUE(user.applet.pin_session_verify(kUserPin, sessionPin, sizeof sessionPin));

    EXPECT_TRUE(user.applet.ms_3des3_authenticate_key(test_keys::administrator().data(), 24));
    EXPECT_TRUE(user.applet.pin_change(kUserPin, block("73519264").data(), 16, block("82640917").data(), 16));
    // Sets the PIN back to its first value after the change, so both PINs have travelled as old
    // and as new.
    EXPECT_TRUE(user.applet.pin_unblock_ms_ext_auth(kUserPin, block("73519264").data(), 16));
    c_ias_applet_key_aes keys;
    keys.set_byte(kObjectReference, 1);
    keys.set_bytes(kAesEncryptionKey, test_keys::encryption().data(), 16);
    // This call is refused, but the key has been handed over by then, and the log must not show it
    // either.
    EXPECT_FALSE(user.applet.put_data(keys));

    // Shows that the log has recorded the commands; in an empty log the searches below would prove
    // nothing.
    EXPECT_NE(std::string::npos, log.GetText().find("pin_verify"));
    const Bytes secrets[] = {
        bytesOf("73519264"),
        bytesOf("82640917"),
        test_keys::encryption(),
        test_keys::mac(),
        test_keys::administrator(),
        test_keys::countUp(0x70, 8),
        FromHexText("5A58CB6741D5DF48A4A0860DE763F2ED"),
        FromHexText("7CC06D2676DF56C98AA58380D2754F3C"),
    };
    for (const Bytes& secret : secrets) {
        // The first eight bytes are enough to recognise a secret, and each has at least that many.
        // They are looked for as hex text and as raw characters.
        EXPECT_EQ(std::string::npos, log.GetText().find(ToHexText(secret.data(), 8))) << log.GetText();
        EXPECT_EQ(std::string::npos, log.GetText().find(std::string(secret.begin(), secret.begin() + 8)));
    }
}
