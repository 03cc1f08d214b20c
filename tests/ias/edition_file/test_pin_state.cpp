/// Cards of an edition that have one more file: it tells which PINs still are the ones they were delivered with.
#include "tests/ias/connected_card.h"

#include <gtest/gtest.h>

namespace {

constexpr s_ias_expected_file kPinCf{kLayoutPinCf, 0x3F00, 0x0011, "pincf"};

} // namespace

const s_ias_expected_file* const kEditionFile = &kPinCf;

TEST(EditionFile, TellsWhichPinsWereNeverChanged)
{
    IasProfile profile;
    profile.edition = IasEdition::LX;
    profile.defaultPins = true;
    ConnectedCard user(profile);
    c_ias_card& card = user.card;
    EXPECT_EQ(15u, card.get_file_info_list()->get_count());
    uint64_t flags = 0;
    EXPECT_TRUE(card.pin_default_state_read(&flags));
    EXPECT_EQ(kPinDefaultUser | kPinDefaultAdmin, flags);

    uint8_t pin[kIasPinBlock];
    card.set_value_bytes(kCardSerial, profile.serial.data(), profile.serial.size());
    ASSERT_TRUE(card.pin_default_construct(1, pin) && user.applet.pin_verify(0x81, pin, sizeof pin));
    for (const uint64_t written : {kPinDefaultAdmin, kPinDefaultUser, uint64_t{0}}) {
        EXPECT_TRUE(card.pin_default_state_write(written));
        EXPECT_TRUE(card.pin_default_state_read(&flags));
        EXPECT_EQ(written, flags);
    }
    EXPECT_FALSE(card.pin_default_state_read(nullptr));
    EXPECT_EQ(kScardInvalidParameter, card.get_last_error());
}

TEST(EditionFile, IsNoObstacleWhenTheCardLacksIt)
{
    ConnectedCard user;
    uint64_t flags = 0;
    EXPECT_FALSE(user.card.pin_default_state_read(&flags));
    EXPECT_EQ(kScardFileNotFound, user.card.get_last_error());
}
