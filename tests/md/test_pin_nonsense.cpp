/// A card that answers nonsense while it is opened and its PINs are used. Faults show under the address sanitizer.
#include "tests/md/pin_calls.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

using namespace pin_calls;

namespace {

using Damage = std::function<void(Bytes& data)>; // of an answer without its status word

/// Which damages make sense depends on the length of the answer.
std::vector<Damage> damagesFor(size_t length)
{
    std::vector<Damage> damages = {
        [](Bytes& data) { data.clear(); },
        [](Bytes& data) { data.resize(data.size() / 2); },
        [](Bytes& data) { data.push_back(0x01); },
        [](Bytes& data) { data.resize(600, 0x7F); },
    };
    constexpr size_t kLongestRecord = 48; // what is longer is a cryptogram or a certificate, and fails as a whole
    // A record of 48 bytes has every byte set to both values, which makes 96 damages beside the
    // four above. In 100 bytes only the positions 0, 29, 58 and 87 are hit, which makes eight.
    for (size_t i = 0; i < length; i += length <= kLongestRecord ? 1 : 29)
        for (const uint8_t value : {0x00, 0xFF})
            damages.push_back([=](Bytes& data) { data.at(i) = value; });
    return damages;
}

using Operation = std::function<unsigned long(WrappedCard&)>;

/// Runs the operation once for each damage to each answer that it gets. It must end, and leave a card object that can
/// log in. Returns how often it failed.
int runWithEveryDamage(const Operation& operation)
{
    IasProfile profile;
    // Lets the RefusedChange course have its new PIN turned down, which is six times the same
    // digit.
    profile.pins.at(0x83).maxAdjacentChars = 3;
    // One card goes through all the rounds, and failed logins must not block its PINs on the way.
    for (auto& [reference, pin] : profile.pins)
        pin.tries = pin.maxTries = 0xFF;
    WrappedCard on(profile, "", PinPadMode::Direct);
    std::vector<size_t> lengths;
    // The first run changes nothing and only notes how much data each answer has, without the two
    // status bytes.
    on.forge = [&](const Bytes&, Bytes& answer) { lengths.push_back(answer.size() - 2); };
    // Not always 0, since one course expects a refusal. A damaged run therefore counts as failed
    // when its result differs from this one.
    const unsigned long soundResult = operation(on);

    int failures = 0;
    const CRecordingLog log;
    for (size_t target = 0; target < lengths.size(); ++target)
        for (const Damage& damage : damagesFor(lengths[target])) {
            // Taken away before the card is inserted again, so that the answers to insert() are
            // neither damaged nor counted.
            on.forge = nullptr;
            on.insert();
            // The counter lives in the lambda and starts at 0 for each damage.
            on.forge = [&, count = size_t{0}](const Bytes&, Bytes& answer) mutable {
                if (count++ != target)
                    return;
                // The status word is put back after the damage, so the card still seems to have
                // answered as before and only the data are wrong.
                const Bytes status = slice(answer, answer.size() - 2, 2);
                answer.resize(answer.size() - 2);
                damage(answer);
                answer += status;
            };
            failures += operation(on) != soundResult;
            EXPECT_EQ(0, log.GetIndent());
            // The damage is still installed, but its counter has passed the target, so this login
            // gets true answers. It fails only if the card object kept something wrong from the
            // damaged one.
            EXPECT_EQ(0, on.verify()) << "after answer " << target;
            if (testing::Test::HasFailure())
                return failures;
        }
    return failures;
}

unsigned long askAboutThePin(WrappedCard& on)
{
    uint8_t a, b, c, d, e;
    bool initialized = false;
    const CChannelLocker transaction = on.lock();
    return on.errorOf(on.wrapper().GetRolePinInfo(ROLE_3, &a, &b, &c, &d, &e) &&
                      on.wrapper().GetRolePinInfoSize(ROLE_3, &a, &b) &&
                      on.wrapper().IsRolePinInitialized(ROLE_3, &initialized));
}

unsigned long beginSessionPin(WrappedCard& on)
{
    // Declared before the wrapper and so destroyed after it, because the wrapper is handed a bare
    // pointer to the context.
    std::unique_ptr<PinPadOperationCtx> context;
    CMDWrapper wrapper(on.card.get());
    const CChannelLocker transaction = on.lock();
    if (!wrapper.DetectSessionPin() || !wrapper.IsSessionPinRole(ROLE_USER) ||
        !wrapper.PinPadOperationCtxInit(&context, ROLE_USER, MD_PIN_FLAG_RETURN_VALUE) ||
        !wrapper.PinPadOperationCtxSet(context.get()))
        return kScardUnexpected;
    Bytes structure(19 + 21);
    // The error is kept before the final call, which follows whether or not the modification
    // succeeded.
    const unsigned long error = wrapper.PinPadDataModify(PINPAD_OP_VERIFY, structure.data(), structure.size());
    wrapper.PinPadDataFinal(PINPAD_OP_VERIFY, nullptr, 0);
    return error;
}

unsigned long recordKeyOrigin(WrappedCard& on)
{
    std::unique_ptr<CMDKovSession> session;
    MD_KOV_DATA data;
    const CChannelLocker transaction = on.lock();
    // No key is made between start and finish; the commands that these two send are what gets
    // damaged.
    return on.errorOf(on.wrapper().KOV_Initialize(&session, 2) && on.wrapper().KOV_Finalize(session.get(), &data));
}

const struct Course
{
    const char* name;
    // Returns an error code or, for Initialize, 1 when no object came back. runWithEveryDamage
    // only compares the value with that of the sound run.
    Operation operation;
} kCourses[] = {
    {"Initialize",
     [](WrappedCard& on) { return CMDWrapper::Initialize(&on.channel, on.connection.get(), true) == nullptr; }},
    {"Questions", askAboutThePin},
    {"Verify", [](WrappedCard& on) { return on.verify(ROLE_3, "123456"); }},
    {"RefusedChange", [](WrappedCard& on) { return change(on.wrapper(), ROLE_3, "123456", "111111"); }},
    {"Unblock", [](WrappedCard& on) { return unblock(on.wrapper(), ROLE_3, "87654321", "123456"); }},
    {"AdminKey",
     [](WrappedCard& on) {
         // Unblocking depends on the authentication, so its error is returned at once and not
         // covered by a later one.
         const unsigned long error = authenticateKey(on.wrapper());
         return error != 0 ? error : unblockByKey(on.wrapper(), ROLE_3, "123456");
     }},
    {"Repair", [](WrappedCard& on) { return on.errorOf(on.wrapper().CorrectMutualAuth()); }},
    {"SessionPin", beginSessionPin},
    {"KeyOrigin", recordKeyOrigin},
};

void PrintTo(const Course& course, std::ostream* out) { *out << course.name; }

using PinNonsense = testing::TestWithParam<Course>;

} // namespace

// At least one damage must change the result. Otherwise the course would not look at its answers
// at all.
TEST_P(PinNonsense, GivesErrorCodes) { EXPECT_GT(runWithEveryDamage(GetParam().operation), 0); }

INSTANTIATE_TEST_SUITE_P(InAnyAnswer, PinNonsense, testing::ValuesIn(kCourses), testing::PrintToStringParamName());
