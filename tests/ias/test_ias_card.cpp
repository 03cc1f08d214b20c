/// Keys, containers, environments and PINs, as the card object tells them.
#include "tests/ias/connected_card.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

// Everything but the layout keeps the profile's defaults, so the rows of a table that goes through
// here differ in nothing else.
IasProfile withLayout(uint8_t layout)
{
    IasProfile profile;
    profile.layout = layout;
    return profile;
}

// Gives 0 for a null key as well as for one without a reference, so a lookup that found nothing
// fails the comparison with 0x43 and doesn't crash the test.
uint8_t referenceOf(const c_ias_key_info* key)
{
    uint8_t reference = 0;
    return key != nullptr && key->get_byte(kKeyReference, &reference) ? reference : 0;
}

} // namespace

TEST(IasCard, ContainersNameTheirKeys)
{
    ConnectedCard user;
    c_ias_card& card = user.card;
    ASSERT_TRUE(user.verifyPin() && card.key_items_read());
    // The pointer comes from the list that key_items_read() has filled, and the PIN has to be
    // verified before the map can be written.
    const c_ias_key_info* place = card.get_key_info_list()->find_by_key_reference(0x43);
    ASSERT_TRUE(card.key_map_item_update(5, place, kKeyMapValid | kKeyMapExchange));

    // The second card starts from the saved state of the first and has a card object of its own.
    // What is found below was therefore stored on the card and not merely remembered by the object
    // that wrote it.
    ConnectedCard again(IasProfile(), user.watched->save());
    const c_ias_key_info* key = nullptr;
    uint8_t flags = 0;
    uint8_t index = 0;
    EXPECT_TRUE(again.card.key_map_item_find(5, &key, &flags, true));
    EXPECT_EQ(0x43, referenceOf(key));
    EXPECT_EQ(kKeyMapValid | kKeyMapExchange, flags);
    // The way back: the key found by container 5 has to lead to container 5 again, with the flags
    // that were stored.
    EXPECT_TRUE(again.card.key_map_item_find(key, &index, &flags));
    EXPECT_EQ(5, index);

    // In a transaction the map is read once.
    {
        const CChannelLocker lock(&again.channel, again.connection.get());
        // Taking the commands also empties the record, so that the next expectation covers just
        // the two calls that follow.
        again.watched->takeCommands();
        // One select and one read serve both calls: the search finds the map that
        // key_map_items_read() has just fetched in this transaction.
        EXPECT_TRUE(again.card.key_map_items_read() && again.card.key_map_item_find(5, nullptr, &flags, true));
        EXPECT_EQ("A4 B0", again.watched->takeCommands());
    }

    // A container whose key is gone keeps its flags without "valid".
    ASSERT_TRUE(again.verifyPin());
    again.watched->takeCommands();
    // A key is passed, but without kKeyMapValid among the flags it doesn't count: the search below
    // gives no key for this container.
    ASSERT_TRUE(again.card.key_map_item_update(5, key, kKeyMapExchange));
    EXPECT_EQ("A4 D6", again.watched->takeCommands());
    // Going by the update just made, this search still succeeds. Since key was not null before,
    // the null afterwards shows that the search resets it.
    EXPECT_TRUE(again.card.key_map_item_find(5, &key, &flags, false));
    EXPECT_EQ(nullptr, key);
    EXPECT_EQ(kKeyMapExchange, flags);
}

TEST(IasCard, ContainersThatDoNotExist)
{
    ConnectedCard user;
    c_ias_card& card = user.card;
    uint8_t index = 0;
    uint8_t flags = 1;
    // Container 16 is refused as not found, which is a different error from the one for a null key
    // further down.
    EXPECT_FALSE(card.key_map_item_find(16, nullptr, &flags, false));
    EXPECT_EQ(kErrorNotFound, card.get_last_error());
    EXPECT_FALSE(card.key_map_item_find(card.get_key_info_list()->get_at(0), &index, &flags));
    EXPECT_EQ(kErrorNotFound, card.get_last_error());
    // The index was 0 before the search. A key without a container turns it into 255, so that it
    // can't be taken for container 0.
    EXPECT_EQ(255, index);
    EXPECT_FALSE(card.key_map_item_find(nullptr, &index, &flags));
    EXPECT_EQ(kErrorInvalidParameter, card.get_last_error());
    // Nobody has verified a PIN on this card object, so the change has to fail with the card's
    // security error and not with one about the arguments.
    EXPECT_FALSE(card.key_map_item_update(0, card.get_key_info_list()->get_at(0), 0)) << "nobody is logged in";
    EXPECT_EQ(kScardSecurityViolation, card.get_last_error());
}

TEST(IasCard, CountsPlacesForKeys)
{
    // Each row is a card layout with what it should tell about places for signature keys. Layout 1
    // has no signature PIN and so counts none; the other two count two places, of which one is
    // taken below.
    const struct
    {
        uint8_t layout;
        uint8_t signPinState;
        uint32_t signTotal;
        uint32_t signFree;
    } rows[] = {{1, kSignPinNone, 0, 0}, {2, kSignPinWithoutPuk, 2, 1}, {3, kSignPinWithPuk, 2, 1}};
    for (const auto& row : rows) {
        SCOPED_TRACE(int(row.layout));
        ConnectedCard user(withLayout(row.layout));
        c_ias_card& card = user.card;
        uint8_t state = 0;
        // This is asked before any PIN is verified, so the state has to be readable without a
        // login.
        EXPECT_TRUE(card.sign_pin_state_read(&state));
        EXPECT_EQ(row.signPinState, state);

        ASSERT_TRUE(user.verifyPin());
        const c_ias_key_info_list& keys = *card.get_key_info_list();
        // Two containers get a key each, one for exchange and one for signatures. That takes two
        // of the six places and leaves four, in all three layouts. Where signature places are
        // counted, one of the two is used and one is left.
        ASSERT_TRUE(card.key_map_item_update(0, keys.find_by_key_reference(0x41), kKeyMapValid | kKeyMapExchange));
        ASSERT_TRUE(card.key_map_item_update(1, keys.find_by_key_reference(0x45), kKeyMapValid | kKeyMapSignature));
        uint32_t total = 0;
        uint32_t free = 0;
        uint32_t signTotal = 0;
        uint32_t signFree = 0;
        EXPECT_TRUE(card.key_items_info(0x13, &total, &free, &signTotal, &signFree));
        EXPECT_EQ(6u, total);
        EXPECT_EQ(4u, free);
        EXPECT_EQ(row.signTotal, signTotal);
        EXPECT_EQ(row.signFree, signFree);
    }
}

TEST(IasCard, FindsWhoGuardsWhat)
{
    using Search = bool (*)(c_ias_card&, c_ias_applet_env&);
    // A row gives the search, the number of the environment it should end at, and the PIN that
    // environment names. Rows that find nothing leave the PIN out, so that it stays 0.
    const struct
    {
        const char* what;
        // The lambdas capture nothing, which is why they convert to this plain function pointer
        // even though their parameters are auto.
        Search search;
        int expected; // 0: there is none
        uint8_t pin = 0;
    } rows[] = {
        {"the user", [](auto& card, auto& env) { return card.env_find_user_auth(0x81, env); }, 1, 0x81},
        {"the signature PIN", [](auto& card, auto& env) { return card.env_find_user_auth(0x83, env); }, 4, 0x81},
        {"by number", [](auto& card, auto& env) { return card.env_read(9, env); }, 9, 0x84},
        {"nobody's PIN", [](auto& card, auto& env) { return card.env_find_user_auth(0x8F, env); }, 0},
        {"user or administrator", [](auto& card, auto& env) { return card.env_find_user_auth_pair(0x82, 0x81, env); },
         3, 0x81},
        {"no such pair", [](auto& card, auto& env) { return card.env_find_user_auth_pair(0x81, 0x83, env); }, 0},
        {"user or administrator's key",
         [](auto& card, auto& env) { return card.env_find_user_and_admin_auth(0x81, env); }, 7, 0x81},
    };
    // One card object serves all rows, because the count at the end depends on what earlier rows
    // have already read.
    ConnectedCard user;
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        c_ias_applet_env environment;
        uint8_t number = 0;
        uint8_t pin = 0;
        EXPECT_EQ(row.expected != 0, row.search(user.card, environment));
        // Success must also clear the error: "user or administrator" comes right after a row that
        // failed and still expects 0.
        EXPECT_EQ(row.expected == 0 ? 1168 : 0, user.card.get_last_error());
        // The result is ignored on purpose of the comparison: without a reference in the object
        // number stays 0, which is just what a row without a match expects.
        environment.get_byte(kObjectReference, &number);
        EXPECT_EQ(row.expected, number);
        EXPECT_EQ(row.pin != 0, c_ias_card::get_pin_reference(environment, &pin));
        EXPECT_EQ(row.pin, pin);
    }
    c_ias_applet_env environment;
    // Reading a missing environment by its number gives kNteNotFound, whereas the searches above
    // end with 1168 when nothing matches.
    EXPECT_FALSE(user.card.env_read(11, environment));
    EXPECT_EQ(kNteNotFound, user.card.get_last_error());
    // Each was read once, also the one that doesn't exist.
    EXPECT_EQ("CB CB CB CB CB CB CB CB CB CB CB CB CB", user.watched->takeCommands());
}

TEST(IasCard, EnvironmentsGoByTheNumberThatWasAskedFor)
{
    ConnectedCard user;
    // Whatever is asked, the card gives this one environment. It holds 0x81 under tag 83 and 08
    // under tag 95, but nowhere the number 1.
    user.watched->forge = [](const Bytes&, Bytes& answer) { answer = FromHexText("FF2208A406830181950108 9000"); };
    c_ias_applet_env environment;
    uint8_t number = 0;
    EXPECT_TRUE(user.card.env_find_user_auth(0x81, environment) && environment.get_byte(kObjectReference, &number));
    // The search accepts the first answer because it names 0x81. The 1 can't come from the card's
    // bytes, so it must be the number in the request.
    EXPECT_EQ(1, number);
}

TEST(IasCard, TellsGenuineCardsFromOthers)
{
    ConnectedCard user;
    EXPECT_TRUE(user.card.verify_card_signature());
    // One data object and two files are all that the check reads, each once.
    EXPECT_EQ("CA A4 B0 A4 B0", user.watched->takeCommands());

    const struct
    {
        const char* what;
        const char* genuine;
        const char* changed;
    } rows[] = {
        {"the signature on another card", "profile.serial=6031000000010001", "profile.serial=6031000000010002"},
        {"other static data", "010101030100050100070100", "010101030100050100070101"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        // Every row starts from the genuine state again, so each forgery has a single change in
        // it.
        std::string state = user.watched->save();
        const size_t place = state.find(row.genuine);
        // Without this a change in the format of the saved state would make replace() throw
        // instead of telling what is wrong.
        ASSERT_NE(std::string::npos, place);
        // Both texts of a row are equally long, so the rest of the state stays where it was.
        state.replace(place, strlen(row.genuine), row.changed);
        ConnectedCard forged(IasProfile(), state);
        EXPECT_FALSE(forged.card.verify_card_signature());
        EXPECT_EQ(kNteBadSignature, forged.card.get_last_error());
    }
}

TEST(IasCard, MakesThePinsThatCardsAreDeliveredWith)
{
    IasProfile profile;
    // The serial number 6031000000010001 has seven zeros in a row. With at most 3 allowed for
    // 0x82, number 2 is expected to give the fixed text below, which repeats no character side by
    // side, while number 1 still follows the serial number.
    profile.pins.at(0x82).maxAdjacentChars = 3;
    ConnectedCard user(profile);
    uint8_t block[kIasPinBlock];
    EXPECT_FALSE(user.card.pin_default_construct(1, block)) << "without a serial number";
    EXPECT_EQ(kScardUnexpected, user.card.get_last_error());

    // The order matters: the serial number first, then the cache, and only then the PINs that are
    // made from them.
    user.card.set_value_bytes(kCardSerial, profile.serial.data(), profile.serial.size());
    ASSERT_TRUE(user.card.pin_default_cache_init());
    EXPECT_TRUE(user.card.pin_default_construct(1, block));
    // The number of the PIN takes the place of the first digit: 6031000000010001 becomes
    // 1031000000010001. Its 16 characters fill the block, so nothing is padded.
    EXPECT_EQ("1031000000010001", std::string(block, std::end(block)));
    EXPECT_TRUE(user.card.pin_default_construct(2, block));
    EXPECT_EQ("2SIMCARD-DEFAULT", std::string(block, std::end(block)));
    EXPECT_FALSE(user.card.pin_default_construct(3, block));

    uint64_t flags = 0;
    EXPECT_FALSE(user.card.pin_default_state_read(&flags)) << "this edition's cards don't tell";
    EXPECT_EQ(kErrorNotFound, user.card.get_last_error());
}
