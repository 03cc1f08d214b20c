/// The eiD card with worn contacts.
#include "tests/base/token_eid/fixture/eid_module.h"
#include "tests/token/fixture/lost_answers.h"

TEST(EidWornContacts, CostOnlyWhatMustNotBeSentTwice)
{
    EidModule module(withKey());
    expectLittleHarmFromLostAnswers(module, kRsaKey, [](const Bytes& command) {
        const std::set<uint8_t> questions = {kInsInformation, 0x74, kInsSelectOrRead, 0xAA};
        return command[0] != 0xB4 && questions.count(command[1]) > 0;
    });
}
