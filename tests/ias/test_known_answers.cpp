/// Questions that are not put to the card twice in a transaction, and that their answers are the card's all the same.
#include "tests/ias/connected_card.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

namespace {

constexpr uint8_t kKey = 0x50; // EC, for signatures only
// The default card has no PIN 0x85. It is here so that "there is none" is compared as an answer
// too.
constexpr uint8_t kPins[] = {0x81, 0x82, 0x83, 0x85};

// Cards get PINs in blocks of fixed length: "1234" becomes 31 32 33 34 followed by FF up to
// kIasPinBlock. A longer text would be cut off.
Bytes block(const std::string& pin)
{
    Bytes bytes = bytesOf(pin);
    bytes.resize(kIasPinBlock, 0xFF);
    return bytes;
}

bool verify(ConnectedCard& on, uint8_t reference, const std::string& pin)
{
    // The temporary block lives until the call has returned, so handing out its data is fine here.
    return on.applet.pin_verify(reference, block(pin).data(), kIasPinBlock);
}

bool beginSession(ConnectedCard& on)
{
    // The result is kept while the provider is switched on, so that callers learn whether the
    // handshake itself worked.
    const bool begun = on.applet.mutual_authenticate(1);
    on.provider.set_flags(kSmOn);
    return begun;
}

bool generate(ConnectedCard& on)
{
    c_ias_applet_key_ecc key;
    // This is the curve P-256, which is why sign() below works with a hash of 32 bytes and a
    // signature of 64.
    const std::string curve = "1.2.840.10045.3.1.7";
    key.set_byte(kObjectReference, kKey);
    key.set_bytes(kEccOid, curve.data(), curve.size());
    return on.applet.generate_key_pair(key);
}

bool sign(ConnectedCard& on)
{
    c_ias_crt_dst crt;
    crt.set_byte(kCrtAlgorithm, 0x44);
    crt.set_byte(kCrtKeyReference, kKey);
    uint8_t bytes[64] = {1};
    // The order is fixed: choose the key, give the hash, then sign, and the first failure ends it.
    // The same array first holds the hash and then takes the signature.
    return on.applet.mse_set(crt) && on.applet.pso_hash_set(bytes, 32) && on.applet.pso_sign(bytes, sizeof bytes);
}

// Encodes the object again and gives it as text, so that two answers can be compared in full and
// not field by field. "none" stands for an object that couldn't be read.
template <typename Object>
std::string readObject(ConnectedCard& on, uint8_t reference)
{
    Object object;
    CBuffer encoded;
    object.set_byte(kObjectReference, reference);
    const bool read = on.applet.get_data(object) && object.encode(encoded);
    return read ? ToHexText(encoded.GetData(), encoded.GetLength()) : "none";
}

std::string readState(ConnectedCard& on, uint8_t reference)
{
    bool verified = false;
    if (!on.applet.pin_verify_status(reference, &verified))
        return std::to_string(on.applet.get_last_error());
    return verified ? "yes" : "no";
}

// Puts the key, and for each PIN its state and its description, into one text. A single comparison
// of two cards then covers all that might be remembered.
std::string askEverything(ConnectedCard& on)
{
    std::string answers = readObject<c_ias_applet_key_ecc>(on, kKey);
    for (const uint8_t reference : kPins)
        answers += " " + readState(on, reference) + " " + readObject<c_ias_applet_pin>(on, reference);
    return answers;
}

} // namespace

TEST(KnownAnswers, LastForOneEpoch)
{
    ConnectedCard on;
    const auto commandsOfQuestions = [&on] {
        // Drops what was sent before, so that only the questions below are counted.
        on.watched->takeCommands();
        readState(on, 0x81);
        readState(on, 0x83);
        readObject<c_ias_applet_pin>(on, 0x82);
        readObject<c_ias_applet_key_ecc>(on, kKey);
        return on.watched->takeCommands();
    };
    const std::string all = "20 20 CB CB C0"; // the key comes in two parts
    // The key has to exist before it can be asked for, and it is generated in a session with the
    // PIN verified.
    ASSERT_TRUE(beginSession(on) && on.verifyPin() && generate(on));
    // From here on the questions go without secure messaging, so no session plays a part in what
    // is remembered.
    on.provider.switch_off();
    EXPECT_EQ(all, commandsOfQuestions());
    EXPECT_EQ(all, commandsOfQuestions()); // outside a transaction anybody may have been there
    // The second round shows that nothing is carried from one transaction into the next: its first
    // questions all go to the card again.
    for (int transaction = 0; transaction < 2; ++transaction) {
        const CChannelLocker lock(&on.channel, on.connection.get());
        EXPECT_EQ(all, commandsOfQuestions());
        EXPECT_EQ("", commandsOfQuestions());
        // After this the same transaction has to start from nothing, although no command of this
        // applet has changed anything.
        on.connection->CardUsedByReader();
        EXPECT_EQ(all, commandsOfQuestions());
        // One command gets lost. Nobody knows whether the card has carried it out, so every
        // earlier answer is forgotten, not only that about PIN 0x81.
        on.watched->fault(CardFault::Lost, 1);
        EXPECT_FALSE(on.applet.pin_unverify(0x81));
        EXPECT_EQ(all, commandsOfQuestions());
    }
}

TEST(KnownAnswers, RememberThatThereIsNoSuchPinOnlyFromThisApplet)
{
    const auto select = [](ConnectedCard& on) {
        const Bytes id = on.watched->applicationId();
        EXPECT_TRUE(on.applet.select_file_name(id.data(), id.size()));
    };
    // Any description will do that isn't "none", as it proves that the applet with the PINs has
    // answered.
    const auto readPin = [](ConnectedCard& on) { EXPECT_NE("none", readObject<c_ias_applet_pin>(on, 0x81)); };
    // That PIN 0x85 is missing may be remembered beyond the transaction, but only when it is
    // certain which applet said so. An empty text in the last column means it was remembered; "20"
    // means the card is asked again.
    const struct
    {
        const char* what;
        // Runs inside the transaction before the first question. An ASSERT in here leaves only
        // this function, and the row goes on.
        std::function<void(ConnectedCard&)> before;
        std::function<void(ConnectedCard&)> after;
        const char* commandsOfNextTransaction;
    } rows[] = {
        {"nothing tells whose answer it was", {}, {}, "20"},
        {"under secure messaging", [](ConnectedCard& on) { ASSERT_TRUE(beginSession(on)); }, {}, ""},
        {"the same applet describes a PIN", {}, readPin, ""},
        {"an applet that was selected later describes a PIN",
         {},
         [&](ConnectedCard& on) {
             // The select comes between the answer and the description. The description therefore
             // says nothing about who gave the earlier answer.
             select(on);
             readPin(on);
         },
         "20"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // A new card for each row, or what one row has learnt would answer for the next.
        ConnectedCard on;
        const auto ask = [&on] {
            on.watched->takeCommands();
            // The answer must be the same whether it was sent for or remembered; only the commands
            // may differ.
            EXPECT_EQ(std::to_string(kNteNotFound), readState(on, 0x85));
            return on.watched->takeCommands();
        };
        EXPECT_EQ("20", ask());
        EXPECT_EQ("20", ask()); // outside a transaction another applet may be selected at any time
        {
            const CChannelLocker lock(&on.channel, on.connection.get());
            if (row.before)
                row.before(on);
            EXPECT_EQ("20", ask());
            EXPECT_EQ("", ask());
            if (row.after)
                row.after(on);
        }
        // The first transaction ended with the block above, so this is a new one, and only lasting
        // knowledge can save the command.
        const CChannelLocker lock(&on.channel, on.connection.get());
        EXPECT_EQ(row.commandsOfNextTransaction, ask());
    }
}

/// The same course on two cards: one in a transaction, and one outside, where the card is asked every time.
TEST(KnownAnswers, AreWhatTheCardWouldSay)
{
    using Step = bool (*)(ConnectedCard&);
    // Wrong PINs, changes and lost verifications are mixed with steps that succeed, since a
    // failure changes what is known too. Signing is listed twice to come up more often.
    const Step steps[] = {
        [](ConnectedCard& on) { return verify(on, 0x81, "1234"); },
        [](ConnectedCard& on) { return verify(on, 0x81, "1234"); },
        [](ConnectedCard& on) { return verify(on, 0x81, "0000"); },
        [](ConnectedCard& on) { return verify(on, 0x82, "12345678"); },
        [](ConnectedCard& on) { return verify(on, 0x83, "123456"); },
        [](ConnectedCard& on) { return on.applet.pin_unverify(0x81); },
        [](ConnectedCard& on) { return on.applet.pin_unverify(0x83); },
        [](ConnectedCard& on) { return on.applet.pin_session_verify(0x81, "00000000", 8); },
        [](ConnectedCard& on) { return on.applet.pin_change(0x81, block("0").data(), 16, block("1").data(), 16); },
        [](ConnectedCard& on) {
            // Sets the PIN back to "1234", so that a course which has changed or blocked it can
            // get on.
            return on.applet.pin_unblock(0x81, block("12345678").data(), 16, block("1234").data(), 16);
        },
        [](ConnectedCard& on) {
            // Select goes in plain, and a new session follows at once, because the steps after it
            // expect one.
            on.provider.switch_off();
            const Bytes id = on.watched->applicationId();
            return on.applet.select_file_name(id.data(), id.size()) && beginSession(on);
        },
        generate,
        sign,
        sign,
    };
    for (const uint8_t layout : {1, 3}) {
        IasProfile profile;
        profile.layout = layout; // with 1 a signature uses up the verification of the user's PIN
        profile.selectClearsPins = true;
        // No lock is held for this card, so its answers come fresh each time and are the measure
        // for the other.
        ConnectedCard asked(profile);
        ConnectedCard known(profile);
        const CChannelLocker lock(&known.channel, known.connection.get());
        ASSERT_TRUE(beginSession(asked) && beginSession(known));
        // The seed is fixed and this generator is defined by the standard, so the course is the
        // same in each run and a failure can be repeated.
        std::minstd_rand random(layout);
        std::vector<int> successes(std::size(steps));
        for (int i = 0; i < 300; ++i) {
            const size_t step = random() % std::size(steps);
            const bool done = steps[step](asked);
            successes[step] += done;
            // Stops at the first difference: from then on the two cards would be in different
            // states and no later comparison would mean anything.
            ASSERT_EQ(done, steps[step](known));
            // Asking after every step would always refresh what is known. Leaving it out about
            // half the time also tests several steps in a row without a question between them.
            if (random() % 2 == 0) {
                ASSERT_EQ(askEverything(asked), askEverything(known)) << "after step " << step;
            }
        }
        // Two cards that both refuse to sign would agree as well. The last entry counts the
        // successes of one of the signing steps and rules that out.
        EXPECT_GT(successes.back(), 0) << "nothing was signed";
    }
}

TEST(KnownAnswers, TheTriesOfAPinComeFromTheCard)
{
    ConnectedCard on;
    const CChannelLocker lock(&on.channel, on.connection.get());
    // After these two the state of the PIN is known without a question, but not its number of
    // tries.
    ASSERT_TRUE(on.verifyPin() && on.applet.pin_unverify(0x81));
    bool verified = true;
    uint8_t tries = 0;
    EXPECT_TRUE(on.applet.pin_verify_status(0x81, &verified, &tries));
    // The variable was 0, so the 3 must have been fetched although the transaction is the same.
    EXPECT_EQ(3, tries);
}

TEST(KnownAnswers, TheSessionIsAskedForOnlyOutsideATransaction)
{
    ConnectedCard on;
    const auto ask = [&on] {
        on.watched->takeCommands();
        bool running = false;
        EXPECT_TRUE(on.applet.secure_messaging_status(&running));
        return (running ? "yes " : "no ") + on.watched->takeCommands();
    };
    // Without a session there is nothing to ask about, so the no costs no command.
    EXPECT_EQ("no ", ask());
    ASSERT_TRUE(beginSession(on));
    EXPECT_EQ("yes 82", ask());
    const CChannelLocker lock(&on.channel, on.connection.get());
    // The session began before this transaction, and someone else may have used the card in
    // between. It counts as over without asking.
    EXPECT_EQ("no ", ask());
    ASSERT_TRUE(beginSession(on));
    // A session that began inside the transaction can't have been disturbed, so the yes needs no
    // command either.
    EXPECT_EQ("yes ", ask());
}
