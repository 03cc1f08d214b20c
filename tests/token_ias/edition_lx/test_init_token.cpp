/// C_InitToken, with and without the administrator's key.
#include "tests/md/filled_card.h"
#include "tests/token/fixture/two_programs.h"
#include "tests/token_ias/edition_lx/managed_card.h"
#include "tests/token_ias/login/scripted_holder.h"

namespace {

// The scripts for the dialog and the PIN pad below spell these digits out again, so a change here
// has to be made there too.
constexpr char kNewSoPin[] = "975310";

// The login holds for the whole program, so callers may drop the result: the session stays open
// and initToken() still finds the administrator. EXPECT is used because an ASSERT needs a function
// that returns void.
Session openAsAdministrator(const TestModule& module)
{
    const Session session = module.open();
    EXPECT_EQ(CKR_OK, loginWithKey(session));
    return session;
}

// Counts what this session may see. Private objects are included only after the user's login.
size_t countObjects(const Session& session) { return session.find().size(); }

// Adds three objects: one public and one private note, and a root certificate without a key. The
// session has to be the user's because of the private note.
void addDataAndAuthority(const Session& session)
{
    for (const bool isPrivate : {false, true})
        session.add({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_PRIVATE, isPrivate}, {CKA_VALUE, "note"}});
    session.add(TestKey::rsa(2).certificate("root", CertificateKind::Root));
}

} // namespace

// Three of the six cases pass: no session, with or without the key, and one session with the key.
// Two sessions are refused even to the administrator.
TEST(LxInitToken, AllowsOneSessionAndOnlyTheAdministrators)
{
    for (const int sessions : {0, 1, 2})
        for (const bool withKey : {false, true}) {
            SCOPED_TRACE(testing::Message() << sessions << " sessions, key " << withKey);
            TestModule module(withSettings("ExceptionP11=0x1")); // which lets sessions pass in the other editions
            // The key is proved by another program, so the right lies on the card while this
            // program's own count of sessions stays as the loop sets it.
            if (withKey)
                loginWithKey(module.open(kReadWrite, module.plugOtherProgram()));
            for (int i = 0; i < sessions; ++i)
                module.open();
            EXPECT_EQ(sessions == 0 || (sessions == 1 && withKey) ? CKR_OK : CKR_SESSION_EXISTS, initToken(kSoPin));
        }
}

TEST(LxInitToken, ErasesEveryObjectWhoeverHasPutItThere)
{
    // The second pass swaps the programs: the administrator's session is then the other program's,
    // and this one calls initToken() without any session of its own.
    for (const bool withSession : {true, false}) {
        SCOPED_TRACE(withSession);
        TestModule module(withKeys());
        const CK_SLOT_ID otherProgram = module.plugOtherProgram();
        const Session session = module.open(kReadWrite, withSession ? TestModule::kSlot : otherProgram);
        const Session holder = module.openAsUser(withSession ? otherProgram : TestModule::kSlot);
        addDataAndAuthority(holder);
        // Must come before initToken(): in the second pass this session belongs to the program
        // that makes the call, and would not be the administrator's.
        ASSERT_EQ(CKR_OK, holder.close());
        ASSERT_EQ(CKR_OK, loginWithKey(session));

        EXPECT_EQ(CKR_OK, initToken(kNewSoPin, "Initial"));
        // In the first pass the session was open all the time, so it must also forget the objects
        // it knew before.
        EXPECT_EQ(0u, countObjects(withSession ? session : module.open()));
        EXPECT_TRUE(hasAdminRight(module.card()));
        EXPECT_TRUE(hasValue(module.card(), kAdmin, kNewSoPin));
        module.restart();
        EXPECT_EQ(0u, countObjects(module.openAsUser())); // a card without default PINs keeps the user's
    }
}

TEST(LxInitToken, ErasesAlsoWhatNoSessionWouldShow)
{
    FilledCard before(editionProfile());
    ASSERT_EQ(0u, before.reserve(kKeyKindEcc, 256, kGeneratedSignatureKey)); // its key has gone, or never came
    for (const char* file : {"ksc00", "msroots", "msca"})
        ASSERT_EQ(0u, before.store(kMscpDirectory, file, noise(40)));
    for (const char* file : {"cont00", "data00", "data42", "msca", "other"})
        ASSERT_EQ(0u, before.store(kP11Directory, file, noise(40)));
    // This one has another access than the files above, and has to go as well.
    ASSERT_EQ(0u, before.store(kP11Directory, "data01", noise(40), MD_FILE_USER_READ_WRITE));

    ModuleSetup setup;
    // The card's state is handed over as text, from the wrapper's fixture to a module and back
    // again below.
    setup.state = before.watched->save();
    TestModule module(setup);
    openAsAdministrator(module);
    EXPECT_EQ(CKR_OK, initToken(kNewSoPin));

    FilledCard after(editionProfile(), module.card().save());
    EXPECT_EQ("cmapfile", after.list(kMscpDirectory));
    // The file "other" stays, since its name is none of those used for objects. Erasing goes by
    // name and does not empty the directory.
    EXPECT_EQ("other", after.list(kP11Directory));
    const Bytes map = after.read(kMscpDirectory, kContainerMapFile);
    // The map keeps its length and is filled with zeros, which also clears the container that was
    // reserved without a key.
    EXPECT_EQ(Bytes(before.read(kMscpDirectory, kContainerMapFile).size()), map);
}

TEST(LxInitToken, RaisesTheCountersBeforeItErasesAnything)
{
    TestModule module(withKeys());
    openAsAdministrator(module);
    // The first state is the card before the call, the second the card after its first change.
    const std::vector<std::string> states = statesDuring(module.card(), [] { return initToken(kNewSoPin); });
    const std::string& before = states[0];
    // Finds the first character that differs. The line break before it must be the one that starts
    // the entry of file 3F00.0002, so this file was written first. Other programs can then notice
    // the change even if the erasing is broken off.
    const size_t change = std::mismatch(before.begin(), before.end(), states[1].begin()).first - before.begin();
    EXPECT_EQ(before.find("\nfile.3F00.0002"), before.rfind('\n', change));
}

TEST(LxInitToken, LeavesNoPrivateContentOfAChangeThatWasInterrupted)
{
    const Bytes contents[] = {noise(400), noise(600)};
    TestModule module;
    module.openAsUser().add({{CKA_CLASS, CKO_DATA}, {CKA_TOKEN, true}, {CKA_PRIVATE, true}, {CKA_VALUE, contents[0]}});
    const auto change = [&](const Session& session) {
        return session.set(session.find({{CKA_CLASS, CKO_DATA}}).at(0), {{CKA_VALUE, contents[1]}});
    };
    std::set<std::string> checked;
    // The change is broken off by removing the card at one point after another, and each state
    // left behind is then initialized and searched.
    sweepCard(module, editionProfile(), CardFault::Remove, kAnyIns, change, [&](const Session&, CK_RV) {
        const std::string state = module.card().save();
        // Many points of removal leave the same state, and checking it once is enough.
        if (!checked.insert(state).second)
            return;
        // A new card with the saved state is inserted, so the check works on exactly what the
        // interruption left.
        module.insertCard(std::make_shared<RecordedCard>(editionProfile(), state));
        openAsAdministrator(module);
        EXPECT_EQ(CKR_OK, initToken(kNewSoPin));
        // Twenty bytes from inside the content are searched for, which also finds a remainder
        // whose beginning has been overwritten.
        for (const Bytes& content : contents)
            EXPECT_EQ(std::string::npos, module.card().save().find(ToHexText(&content[100], 20)));
        module.restart();
        addDataAndAuthority(module.openAsUser()); // by the next holder
        module.restart();
        // Three objects are what the next holder added. More would be leftovers of the interrupted
        // change, fewer would mean that it still gets in the way.
        EXPECT_EQ(3u, countObjects(module.openAsUser()));
    });
}

TEST(LxInitToken, SetsOnlyTheOfficersPinForALabelThatBeginsLikeInitSO)
{
    // Neither spelling is exactly "InitSO"; "initialize" shares just the first four letters with
    // it, in another case.
    for (const char* label : {"initSO", "initialize"}) {
        TestModule module(withKeys(withDefaultPins()));
        const Session session = openAsAdministrator(module);
        // The user needs a PIN of their own before the call, because the default one does not
        // allow the login at the end.
        ASSERT_EQ(CKR_OK, session.initPin(kUserPin));
        EXPECT_EQ(CKR_OK, initToken(kNewSoPin, label));
        ASSERT_EQ(CKR_OK, session.logout());
        EXPECT_EQ(CKR_OK, session.login(CKU_SO, kNewSoPin));
        module.restart();
        // A signature after the restart shows that the keys and the user's PIN have both survived.
        EXPECT_EQ(CKR_OK, signWith(module.openAsUser(), kEcKey));
    }
}

TEST(LxInitToken, GivesTheUserTheDefaultPinAgain)
{
    ModuleSetup setup = withDefaultPins();
    setup.profile.serial.back() = 0xAB; // the default PIN then has letters, which the policy allows in no other
    setup.profile.pinPolicy = 2;
    setup.profile.pins.at(kAdmin).maxAdjacentChars = 9; // a PIN with rules is padded in another way
    TestModule module(setup);
    const Session session = openAsAdministrator(module);
    ASSERT_EQ(CKR_OK, session.initPin("2468"));
    ASSERT_EQ("0001", defaultPinNotes(module.card()));
    // The refused PIN must not spoil the next call, which is made in the same session.
    EXPECT_EQ(CKR_DEVICE_ERROR, initToken("111111"));

    EXPECT_EQ(CKR_OK, initToken(kNewSoPin));
    // The marks have changed places: "0001" was the officer's default alone, "0100" is the user's.
    // The user is back at the start while the officer has the new PIN.
    EXPECT_EQ("0100", defaultPinNotes(module.card()));
    // The last two characters come from the last byte of the serial number set above.
    EXPECT_TRUE(hasValue(module.card(), kUser, "10310000000100AB"));
    // Both flags are masked out together, so the comparison also demands that the user's PIN does
    // not count as initialized.
    EXPECT_EQ(CKF_TOKEN_INITIALIZED, module.tokenInfo().flags & (CKF_TOKEN_INITIALIZED | CKF_USER_PIN_INITIALIZED));
    ASSERT_EQ(CKR_OK, session.logout());
    EXPECT_EQ(CKR_OK, session.login(CKU_SO, kNewSoPin));
}

TEST(LxInitToken, IsNoticedByProgramsThatHoldTheOldPins)
{
    TestModule module;
    const CK_SLOT_ID otherSlot = module.plugOtherProgram();
    const Session theirs = module.openAsUser(otherSlot);
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close()); // their token learns where the card's counter stands
    openAsAdministrator(module);
    ASSERT_EQ(CKR_OK, initToken(kNewSoPin));
    ASSERT_EQ(CKR_OK, module.open(kReadWrite, otherSlot).close());
    // Their login is gone although they did nothing but open and close another session. The same
    // counter serves as for C_InitPIN.
    EXPECT_EQ(CKS_RW_PUBLIC_SESSION, theirs.state());
}

// A PIN of 17 digits is tried without and with the key, one of 3 digits with it. The state is
// saved before the login, so the length has to be checked before the first object is erased or a
// counter raised.
TEST(LxInitToken, ChangesNothingForAPinOfAWrongLength)
{
    TestModule module(withKeys(withDefaultPins()));
    const std::string before = module.card().save();
    EXPECT_EQ(CKR_PIN_LEN_RANGE, initToken("13579135791357913"));
    openAsAdministrator(module);
    EXPECT_EQ(CKR_PIN_LEN_RANGE, initToken("13579135791357913"));
    EXPECT_EQ(CKR_PIN_LEN_RANGE, initToken("135"));
    EXPECT_EQ(before, module.card().save());
}

TEST(LxInitToken, ReportsWhatTheCardRefuses)
{
    const struct
    {
        const char* label;
        uint8_t instruction;
        int count;
        // Shows how far the call came. If the first reset is refused, both defaults remain,
        // "0101"; if only the second is, the officer's PIN has already been replaced, "0100".
        const char* notes;
        // Used by the rows that name no code. Only for the label "initSO" does the same refusal
        // become CKR_PIN_INVALID.
        CK_RV code = CKR_DEVICE_ERROR;
    } rows[] = {
        {"", kResetRetryCounter, 1, "0101"},
        {"", kResetRetryCounter, 2, "0100"},
        {"", kUpdateBinary, 1, "0101"},
        {"initSO", kResetRetryCounter, 1, "0101", CKR_PIN_INVALID},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        TestModule module(withDefaultPins());
        openAsAdministrator(module);
        module.card().fault(CardFault::Status, row.count, row.instruction, 0x6A80);
        EXPECT_EQ(row.code, initToken(kNewSoPin, row.label));
        EXPECT_EQ(row.notes, defaultPinNotes(module.card()));
    }
}

// Success here does not mean that the new PIN is in force: the administrator's PIN cannot be
// reset, so it keeps its default value and its mark.
TEST(LxInitToken, PassesOverAPinThatNobodyCanUnblock)
{
    TestModule module(withPin(kAdmin, &IasPinProfile::unblockingMethod, 0, withDefaultPins()));
    openAsAdministrator(module);
    EXPECT_EQ(CKR_OK, initToken(kNewSoPin));
    EXPECT_EQ("0101", defaultPinNotes(module.card()));
    EXPECT_TRUE(hasValue(module.card(), kAdmin, kDefaultSoPin));
}

TEST(LxInitToken, WithoutTheKeyReplacesOnlyADefaultPinAndErasesNothing)
{
    TestModule module(withKeys(withDefaultPins()));
    EXPECT_EQ(CKR_OK, initToken(kNewSoPin));
    // From "0101" to "0100": the officer's default is replaced and the user's is left alone.
    EXPECT_EQ("0100", defaultPinNotes(module.card()));
    EXPECT_FALSE(isAnyVerified(module.card()));

    // The PIN is no longer the default, so the value given is now compared with it. The right one
    // is accepted below without changing or erasing anything.
    EXPECT_EQ(CKR_PIN_INCORRECT, initToken("86428642"));
    EXPECT_EQ(CKR_OK, initToken(kNewSoPin));
    EXPECT_EQ(3u, module.open().find({{CKA_CLASS, CKO_CERTIFICATE}}).size());
}

TEST(LxInitToken, AsksOnlyForTheNewPin)
{
    const struct
    {
        bool withKey;
        bool defaultPins;
        PinPadMode pinPad;
    } rows[] = {
        {true, true, PinPadMode::None},   {true, false, PinPadMode::None},   {false, true, PinPadMode::None},
        {true, true, PinPadMode::Direct}, {true, false, PinPadMode::Direct},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const ScriptedHolder holder;
        // A reader with a PIN pad takes the PIN itself, so the scripted dialog is set up only for
        // the other rows.
        const bool isOnPinPad = row.pinPad != PinPadMode::None;
        ModuleSetup setup = isOnPinPad ? ModuleSetup() : holder.at();
        setup.profile.defaultPins = row.defaultPins;
        setup.pinPad = row.pinPad;
        TestModule module(setup);
        if (row.withKey)
            openAsAdministrator(module);
        // The new PIN is typed twice, each time ended by E, and no old PIN is asked for.
        if (isOnPinPad)
            module.pinPad().press("975310E975310E");
        else
            holder.will("new=975310 pin=");

        EXPECT_EQ(CKR_OK, initToken(nullptr));
        if (!isOnPinPad) {
            EXPECT_EQ(UI_PIN_PP_OP_INITIALIZE | UI_PIN_PP_TYPE_PUK, holder.takeDialog().operation());
        }
        EXPECT_TRUE(hasValue(module.card(), kAdmin, kNewSoPin));
        // The officer's mark is gone in each row. The user's depends on the card: default PINs
        // leave "0100", a card without them "0000".
        EXPECT_EQ(row.defaultPins ? "0100" : "0000", defaultPinNotes(module.card()));
    }
}

TEST(LxInitToken, ErasesNothingWhenItsDialogIsCancelled)
{
    const ScriptedHolder holder;
    TestModule module(holder.at(withKeys()));
    openAsAdministrator(module);
    // Saved after the login and compared after the cancelled dialog. The PIN must therefore be
    // asked for before anything is written, the counters included.
    const std::string before = module.card().save();
    holder.will("cancel");
    EXPECT_EQ(CKR_FUNCTION_CANCELED, initToken(nullptr));
    EXPECT_EQ(before, module.card().save());
}
