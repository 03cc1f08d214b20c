/// The IAS card with worn contacts.
#include "tests/token/fixture/lost_answers.h"
#include "tests/token_ias/fixture/test_module.h"

TEST(WornContacts, CostOnlyWhatMustNotBeSentTwice)
{
    TestModule module(withKeys());
    expectLittleHarmFromLostAnswers(module, kRsaKey, [](const Bytes& command) {
        const bool asksForPinState = command[1] == 0x20 && command[2] == 0x00 && command.size() <= 5;
        const std::set<uint8_t> questions = {0x84, 0xA4, 0xB0, 0xCA, 0xCB};
        return command[0] == 0x00 && (asksForPinState || questions.count(command[1]) > 0);
    });
}
