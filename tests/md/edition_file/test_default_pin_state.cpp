/// The state of default PINs, on the cards of an edition that have a file for it.
#include "common/edition.h"
#include "tests/md/wrapped_card.h"

#include <gtest/gtest.h>

namespace {

constexpr s_ias_expected_file kPinCf{kLayoutPinCf, 0x3F00, 0x0011, "pincf"};

} // namespace

const s_ias_expected_file* const kEditionFile = &kPinCf;
const edition_card_identity kEditionCard{{0xA0, 0x00, 0x00, 0x00, 0x28, 0x80, 0x10, 0x45, 0x02, 0x00}, "", "", ""};

TEST(DefaultPinState, IsKeptForEachRoleApart)
{
    IasProfile profile;
    profile.edition = IasEdition::LX;
    profile.defaultPins = true;
    WrappedCard on(profile);
    EXPECT_EQ(kScardUnexpected, on.errorOf(on.wrapper().CardPinDefaultStateSet(ROLE_USER, true))); // not logged in
    uint8_t pin[kIasPinBlock];
    ASSERT_TRUE(on.wrapper().CardPinDefaultConstruct(ROLE_USER, pin) && on.applet().pin_verify(0x81, pin, sizeof pin));

    const struct
    {
        unsigned long role;
        bool changed;
        unsigned long defaultRoles;
    } steps[] = {{ROLE_3, true, 6}, {ROLE_USER, true, 4}, {ROLE_ADMIN, true, 0}, {ROLE_USER, false, 2}};
    for (const auto& step : steps) {
        unsigned long roles = 0xFF;
        EXPECT_TRUE(on.wrapper().CardPinDefaultStateSet(step.role, step.changed));
        EXPECT_TRUE(on.wrapper().CardPinDefaultStateGet(&roles));
        EXPECT_EQ(step.defaultRoles, roles);
        for (const unsigned long role : {ROLE_USER, ROLE_ADMIN, ROLE_3}) {
            bool initialized = false;
            EXPECT_TRUE(on.wrapper().IsRolePinInitialized(role, &initialized));
            EXPECT_EQ((roles & 1ul << role) == 0, initialized) << "role " << role;
        }
    }
}
