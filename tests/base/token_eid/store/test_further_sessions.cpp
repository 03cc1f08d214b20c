// A further first session asks the card only for what may have changed since the last one.

#include "tests/base/token_eid/store/store_helpers.h"

namespace {

// The length 0x0F counts the 15 bytes that follow: the PIN and 11 bytes of 0xFF as filling, which
// fits a PIN of four characters.
const Bytes kVerifyUserPin = Bytes{0xB0, 0x20, 0x00, 0x00, 0x0F} + bytesOf(kUserPin) + Bytes(11, 0xFF);
const Bytes kForgetUser = {0xB0, 0x26, 0x02, 0x00};

// Opens a first session and closes it again, so that the next one can go by what this one has
// read.
void readCard(EidModule& module) { EXPECT_EQ(CKR_OK, module.open().close()); }

void putCounters(EidModule& module, const Bytes& counters)
{
    module.card().inside().files().put("", "cardcf", counters);
}

} // namespace

TEST(EidFurtherSession, AsksAgainWhatTheCardHasNotAnswered)
{
    EidModule module(withKey());
    // Drops the commands recorded so far, so that the count below covers just the first session
    // and the reading of its objects.
    module.card().takeCommands();
    const Picture objects = pictureOf(module.open());
    const int count = module.card().takeCommands().size();
    for (const CardFault fault : {CardFault::Status, CardFault::Lost})
        for (int command = 1; command <= count; ++command) {
            SCOPED_TRACE(command);
            module.insertCard();
            module.card().fault(fault, command, kAnyIns, 0x6A83); // as for a file that is not there
            CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
            // The result is ignored on purpose: depending on the command that fails, the session
            // may open or not. What counts is that the next session shows the full picture, so a
            // failed reading must not be remembered as a file that does not exist.
            C_OpenSession(module.kSlot, kReadOnly, nullptr, nullptr, &handle);
            C_CloseAllSessions(module.kSlot);
            module.card().clearFaults();
            ASSERT_EQ(objects, pictureOf(module.open()));
        }
}

TEST(EidFurtherSession, AsksAgainForAFileThatWasSpoiltOnTheWay)
{
    EidModule module(withKey());
    // Flips one bit in the answer whenever a command names a file that begins with "kxc", so the
    // certificate arrives damaged while the card still reports success.
    module.card().forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == kInsSelectOrRead && slice(command, 13, 3) == bytesOf("kxc"))
            answer[100] ^= 1;
    };
    // The session opens without the certificate. The damaged content must not be kept, or the
    // certificate would still be missing in the next session.
    EXPECT_EQ((Names{"public rsa"}), namesOf(module.open()));
    ASSERT_EQ(CKR_OK, C_CloseAllSessions(module.kSlot));
    module.card().forge = nullptr;
    EXPECT_EQ((Names{"public rsa", "certificate rsa"}), namesOf(module.open()));
}

TEST(EidFurtherSession, RemembersNothingThatTakesALogin)
{
    EidModule module(withKey());
    fileOf(module, kMscp, "kxc00").access = BK_MD_ACCESS_PRIVATE;
    module.card().transmitUnseen(kVerifyUserPin); // another program has left it so
    readCard(module);
    // The card now refuses the private file. The next session has to ask for it again and fail,
    // instead of showing what was read while the card knew the user.
    module.card().transmitUnseen(kForgetUser);
    CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
    EXPECT_EQ(CKR_DEVICE_ERROR, C_OpenSession(module.kSlot, kReadOnly, nullptr, nullptr, &handle));
}

TEST(EidFurtherSession, SeesLabelsForWhichNoCounterWasRaised)
{
    EidModule module(withKey());
    EidFiles& files = module.card().inside().files();
    // The second round shows that a label already read in the first is not taken for the current
    // one.
    for (const char* label : {"first", "second"}) {
        const Session session = module.openAsUser();
        ASSERT_EQ(CKR_OK, session.set(session.find({{CKA_CLASS, CKO_PUBLIC_KEY}}).at(0), {{CKA_LABEL, label}}));
        ASSERT_EQ(CKR_OK, session.close());
        // The next change has been interrupted, and left the file in its copy.
        const Bytes content = contentOf(module, kVendor, "cont00");
        files.put(kVendor, "~cont00", content);
        spoil(module, kVendor, "cont00");
        const Session next = module.open();
        EXPECT_EQ(1u, next.find({{CKA_LABEL, label}}).size());
        ASSERT_EQ(CKR_OK, next.close());
        // Puts the whole file back, so that the next round can change its label again.
        files.put(kVendor, "cont00", content);
    }
}

TEST(EidFurtherSession, GoesByNoCounterThatBeginsAnewOrIsLost)
{
    EidModule module(withKey());
    putCounters(module, {0, 0, 0, 0, 0xFF, 0xFF});
    readCard(module);
    // The counter stood at 0xFFFF and goes round to zero. It is lower than before, yet the change
    // must be noticed and the emptied map read.
    module.card().raiseCounters(BK_MD_OPERATION_CHANGE_CACHE_FILES);
    const std::vector<container_map_record> map = mapOf(module);
    putMap(module, {});
    EXPECT_EQ(Names{}, namesOf(module.open()));

    ASSERT_EQ(CKR_OK, C_CloseAllSessions(module.kSlot));
    putMap(module, map);
    // The last session saw counters of zero. A counter file that cannot be read must not pass for
    // those same zeros, or the restored map would go unnoticed.
    spoil(module, "", "cardcf"); // it had zeros before
    EXPECT_EQ(2u, module.open().find().size());
}

TEST(EidFurtherSession, AsksEverythingWhenTheSettingsSaySo)
{
    EidSetup setup = withKey();
    setup.settings = "ExceptionP11=0x10000000";
    EidModule module(setup);
    readCard(module);
    // The test raises no counter for this change, so it is the setting that makes the next session
    // read the map again.
    putMap(module, {});
    EXPECT_EQ(Names{}, namesOf(module.open()));
}
