/*
 * Checks the PIN commands from three sides: their exact bytes for the new and the old applet, the
 * meaning of each refusal, and a whole course of blocking, unblocking and changing on the
 * simulated card. Verify, Change and UnblockUser build operations that are put into tables and run
 * later against whichever card a test has made. Most cases also look for remains of the PIN in the
 * card's memory. The last test follows a session PIN from its making to the login with it.
 */
#include "tests/base/cardlib/test_cards.h"

namespace {

constexpr uint32_t kUser = BK_MD_ROLE_USER, kAdmin = BK_MD_ROLE_ADMIN;
constexpr uint32_t kPin = BKMD_AUTHENTICATION_PIN, kKey = BKMD_AUTHENTICATION_DESKEY;
constexpr uint32_t kSession = BKMD_AUTHENTICATION_SESSION_PIN, kGenerate = BKMD_AUTHENTICATION_PIN_GENERATE_SESSION;

using operation = std::function<BKMD_RESULT(BKMD_CARD_DATA&, int* tries)>;

operation Verify(uint32_t role, uint32_t kind, const std::string& value)
{
    // Captured by value, because the operation runs long after the strings it was made from are
    // gone.
    return [=](BKMD_CARD_DATA& card, int* tries) {
        return BKMD_Authenticate(card, role, kind, value.data(), value.size(), nullptr, tries, false);
    };
}

operation Change(uint32_t role, uint32_t kind, const std::string& value, const std::string& fresh)
{
    return [=](BKMD_CARD_DATA& card, int* tries) {
        return BKMD_ChangeAuthenticator(card, role, kind, value.data(), value.size(), fresh.data(), fresh.size(), 3,
                                        tries, false);
    };
}

operation UnblockUser(uint32_t kind, const std::string& value, const std::string& fresh)
{
    // The 3 is the number of tries for the new PIN; it comes back as the 03 in the expected
    // commands.
    return [=](BKMD_CARD_DATA& card, int* tries) {
        return BKMD_Unblock(card, kAdmin, kind, value.data(), value.size(), kUser, kPin, fresh.data(), fresh.size(), 3,
                            tries, false);
    };
}

} // namespace

TEST(PinCommands, HaveTheFormOfTheirApplet)
{
    const std::string padded1111 = "31313131" + Repeat("FF", 8), padded2222 = "32323232" + Repeat("FF", 8);
    // User PINs are filled up with FF to 12 bytes, admin PINs and keys go as they are. In a
    // change, the length of the old value and the tries come first, so Lc is 1A, 2 + 12 + 12, for
    // the user and 07, 2 + 2 + 3, for the admin. The new applet shares instruction 24 between
    // change and unblocking and marks the latter by adding 80 to the length, as in 82. The old one
    // has 28 and 26 for them. Instructions 24 and 26 thus mean different things to the two
    // applets.
    const struct
    {
        operation run;
        std::string newApplet, oldApplet, data;
    } rows[] = {
        {Verify(kUser, kPin, "111111"), "B02000000C", "B02000000C", "313131313131 FFFFFFFFFFFF"},
        {Verify(kAdmin, kPin, "111"), "B020010003", "B020010003", "313131"},
        {Verify(kAdmin, kKey, "11111111"), "B020020008", "B020020008", Repeat("31", 8)},
        {Verify(0x08, kKey, "11111111"), "B020020008", "B020020008", Repeat("31", 8)}, // by its alias
        {Verify(kUser, kSession, "11111111"), "B020100008", "B020100008", Repeat("31", 8)},
        {Change(kUser, kPin, "1111", "2222"), "B02400001A 0C03", "B02800001A 0C03", padded1111 + padded2222},
        {Change(kAdmin, kPin, "11", "222"), "B024010107 0203", "B028010107 0203", "3131 323232"},
        {Change(kAdmin, kKey, "11111111", std::string(25, '2')), "B024020223 0803", "B028020223 0803",
         Repeat("31", 8) + Repeat("32", 25)},
        {UnblockUser(kPin, "11", "2222"), "B024010010 8203", "B026010010 0203", "3131" + padded2222},
        {UnblockUser(kKey, "11111111", "2222"), "B024020016 8803", "B026020016 0803", Repeat("31", 8) + padded2222},
        {[](BKMD_CARD_DATA& card, int*) { return BKMD_Deauthenticate(card, BK_MD_ROLE_ALL); }, "B026FF00", "B024FF00",
         ""},
    };
    for (const auto& row : rows) {
        for (bool old : {false, true}) {
            CScriptedCard card({"9000"});
            card.LoadStaticInfo(old);
            EXPECT_EQ(kOk, row.run(card, nullptr));
            EXPECT_EQ(Tidy({(old ? row.oldApplet : row.newApplet) + row.data}), card.TakeSent());
            // The values consist of repeated digits, so two of them in a row are enough to find
            // any remainder.
            EXPECT_FALSE(card.HasLeftBehind(bytesOf("11")) || card.HasLeftBehind(bytesOf("22"))) << row.newApplet;
        }
    }
}

TEST(PinCommands, TellWhyAValueWasRefused)
{
    constexpr int untouched = 99;
    const std::string thirteen(13, '1');
    // One status can have two meanings: 63 with a count is a wrong PIN for four digits, but an
    // invalid one for a user PIN of three, which is below the limits. Blocked wins over a bad
    // length. The tries are the count from the status, -1 for 63FF, -2 for 6700 and 0 for 6283. Of
    // the values refused unsent, 128 bytes would look like the 80 mark of an unblocking, and 2 +
    // 127 + 127 is 256, one more than Lc can hold.
    const struct
    {
        const char* what;
        operation run;
        const char* answer; // null: nothing may be sent
        BKMD_RESULT result;
        // Keeps 99 where the operation has no count to report, which shows that it left the
        // caller's variable alone.
        int tries = untouched;
    } rows[] = {
        {"wrong", Verify(kUser, kPin, "1111"), "6302", SCARD_W_WRONG_CHV, 2},
        {"below the limits", Verify(kUser, kPin, "111"), "6301", SCARD_E_INVALID_CHV, 1},
        {"above the limits", Verify(kUser, kGenerate, "111111111"), "6700", SCARD_E_INVALID_CHV, -2},
        {"a PIN without limits", Verify(kAdmin, kPin, "111"), "63FF", SCARD_W_WRONG_CHV, -1},
        {"blocked", Verify(kUser, kPin, "111"), "6283", SCARD_W_CHV_BLOCKED, 0},
        {"the reader fails", Verify(kUser, kPin, "1111"), "", kReaderFailure},
        {"nowhere to put a session PIN", Verify(kUser, kGenerate, "1111"), "3131313131313131 9000", SCARD_E_UNEXPECTED},
        {"a short new PIN", Change(kUser, kPin, "1111", "111"), "6700", SCARD_E_INVALID_CHV, -2},
        {"a wrong old PIN", Change(kUser, kPin, "1111", "1111"), "6300", SCARD_W_WRONG_CHV, 0},
        {"longer than its block", Verify(kUser, kPin, thirteen), nullptr, SCARD_W_WRONG_CHV},
        {"longer than a command", Verify(kAdmin, kPin, std::string(256, '1')), nullptr, SCARD_E_INVALID_VALUE},
        {"a short session PIN", Verify(kUser, kSession, "1111111"), nullptr, SCARD_E_INVALID_PARAMETER},
        {"a short cryptogram", Verify(kAdmin, kKey, "1111111"), nullptr, SCARD_W_WRONG_CHV},
        {"no session PINs for the role", Verify(kAdmin, kGenerate, "1111"), nullptr, SCARD_E_INVALID_VALUE},
        {"no such role", Verify(0x40, kPin, "1111"), nullptr, SCARD_E_INVALID_VALUE},
        {"any kind", Verify(kUser, BKMD_AUTHENTICATION_ANY, "1111"), nullptr, SCARD_E_INVALID_VALUE},
        {"a long old PIN", Change(kUser, kPin, thirteen, "1111"), nullptr, SCARD_W_WRONG_CHV},
        {"a long new PIN", Change(kUser, kPin, "1111", thirteen), nullptr, SCARD_E_INVALID_PARAMETER},
        {"a short new key", Change(kAdmin, kKey, "11111111", std::string(16, '1')), nullptr, SCARD_W_WRONG_CHV},
        {"a change of a session PIN", Change(kUser, kSession, "11111111", "11111111"), nullptr, SCARD_E_INVALID_VALUE},
        {"a length like an unblocking", Change(kAdmin, kPin, std::string(128, '1'), "1"), nullptr,
         SCARD_E_INVALID_VALUE},
        {"two that overfill a command", Change(kAdmin, kPin, std::string(127, '1'), std::string(127, '1')), nullptr,
         SCARD_E_INVALID_VALUE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // Rows that may send nothing still get a 9000 ready, so a command sent by mistake would
        // succeed and be noticed.
        CScriptedCard card({row.answer != nullptr ? row.answer : "9000"});
        card.LoadStaticInfo();
        int tries = untouched;
        EXPECT_EQ(row.result, row.run(card, &tries));
        EXPECT_EQ(row.tries, tries);
        EXPECT_EQ(row.answer != nullptr ? 1u : 0u, card.TakeSent().size());
        EXPECT_FALSE(card.HasLeftBehind(bytesOf("111")));
    }
}

TEST(PinCommands, BlockUnblockAndChangeOnTheSimulatedCard)
{
    CConnectedCard card;
    int tries = 99;
    // The user PIN starts with three tries; once they are used up, even the right PIN is refused
    // as blocked.
    for (int left : {2, 1, 0}) {
        EXPECT_NE(kOk, Verify(kUser, kPin, "0000")(card, &tries));
        EXPECT_EQ(left, tries);
    }
    EXPECT_EQ(SCARD_W_CHV_BLOCKED, Verify(kUser, kPin, "1234")(card, &tries));
    EXPECT_EQ(kOk, UnblockUser(kPin, "12345678", "5555")(card, &tries));
    // The flag says that the PIN information held in card.info is out of date; reading it again
    // clears the flag.
    EXPECT_TRUE(card.info.pinStateChanged);
    EXPECT_EQ(kOk, BKMD_GetInfo(card, &card.info, BK_MD_INFO_TYPE_VARIABLE_PIN_INFO));
    EXPECT_FALSE(card.info.pinStateChanged);
    EXPECT_EQ(kOk, Change(kUser, kPin, "5555", "666666")(card, &tries));

    // Also under secure messaging, where the PIN is not to be seen.
    ASSERT_EQ(kOk, BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_IMPORT));
    EXPECT_EQ(kOk, BKMD_Authenticate(card, kUser, kPin, "666666", 6, nullptr, &tries, true));
    // The sent commands are kept as hex text, so the six digits would show up as 36 six times.
    EXPECT_EQ(std::string::npos, card.TakeSent().back().find("363636363636"));
    EXPECT_NE(0, card.chip.pins().roles() & kUser);
    EXPECT_EQ(kOk, BKMD_Deauthenticate(card, BK_MD_ROLE_ALL));
    EXPECT_EQ(0, card.chip.pins().roles());
}

TEST(PinCommands, ASessionPinLogsInAndStaysOnlyWithTheCaller)
{
    CConnectedCard card;
    CCardBuffer sessionPin;
    ASSERT_EQ(kOk, BKMD_Authenticate(card, kUser, kGenerate, "1234", 4, &sessionPin, nullptr, false));
    const Bytes value = ToBytes(sessionPin);
    ASSERT_EQ(8u, value.size());
    EXPECT_FALSE(card.HasLeftBehind(value));
    // Making the session PIN does not leave the user logged in; that takes the second call, with
    // the value itself.
    EXPECT_EQ(0, card.chip.pins().roles());

    EXPECT_EQ(kOk, BKMD_Authenticate(card, kUser, kSession, value.data(), value.size(), nullptr, nullptr, false));
    EXPECT_EQ(kUser, card.chip.pins().roles());
    // The caller's buffer held the last wanted copy, so after it is cleared the value must not be
    // found in released memory either.
    sessionPin.Clear();
    EXPECT_FALSE(card.HasLeftBehind(value));
}
