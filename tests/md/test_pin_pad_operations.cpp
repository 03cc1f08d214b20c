/// PINs that are typed on the reader: the commands that the wrapper makes for it, and session PINs.
#include "tests/md/pin_calls.h"

#include <PCSC/reader.h>
#include <gtest/gtest.h>

using namespace pin_calls;

namespace {

// In hex text, two digits make a byte, so both constants are one 16-byte PIN block as it looks
// before the reader has put any digits in. Which of them a PIN gets depends on its own object:
// plain FF filling, or the pattern once a complexity rule or a limit on adjacent characters is
// set.
const std::string kPlain(32, 'F');
const std::string kPattern = "F1E1F2E2F3E3F4E4F5E5F6E6F7E7F8E8";

/// One entry as the token runs it: it says where the digits go, and a new wrapper serves each call.
struct Entry final : CPinPadDataHandler
{
    // The context is made by the card's own wrapper, while the callbacks below use other wrappers.
    // Whatever an operation must remember therefore has to lie in the context. It is made before
    // any key is pressed, with the card in the state it has at that moment.
    Entry(WrappedCard& card, unsigned long role, unsigned long flags, unsigned long unblockRole = ROLE_ADMIN) : on(card)
    {
        EXPECT_TRUE(on.wrapper().PinPadOperationCtxInit2(&context, role, unblockRole, flags));
    }

    // The keys are queued before the pad starts, since nobody can type while Do waits. An E closes
    // each number: "1234E13579E13579E" is the current PIN, the new one and its repetition. The pad
    // calls back into this object for the size, the contents and the result of the command.
    int run(unsigned long operation, const std::string& keys)
    {
        // Held until the outcome is known, so that no other program gets between building the
        // command and evaluating its answer.
        const CChannelLocker transaction = on.lock();
        on.channel.pinPad(WrappedCard::kReader).press(keys);
        CPinPad pad(&on.channel, on.connection.get());
        int outcome = PINPAD_RESULT_NONE;
        // The chain stops at the first step that fails. The outcome then stays PINPAD_RESULT_NONE,
        // which no caller here expects, so a failed Init can't pass for a typed PIN.
        EXPECT_TRUE(pad.Init(operation | PINPAD_OP_FLAG_NO_RETRY, this) && pad.Do(nullptr) &&
                    pad.Final(&outcome, false));
        return outcome;
    }

    // The wrapper gets a bare pointer, and the context stays with this entry. As each callback
    // comes here anew, a value that one wrapper kept only in itself would be gone at the next
    // step.
    std::unique_ptr<CMDWrapper> wrapper()
    {
        auto made = std::make_unique<CMDWrapper>(on.card.get());
        EXPECT_TRUE(made->PinPadOperationCtxSet(context.get()));
        return made;
    }

    unsigned long PinPadDataInit(unsigned long operation) override { return wrapper()->PinPadDataInit(operation); }
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override
    {
        // The high byte is the least number of digits and the low byte the most: 0x04 and 0x10 are
        // 4 and 16.
        constexpr uint16_t kFourToSixteen = 0x0410;
        // Only the low 16 bits name the operation. Flags above them mustn't turn a verification
        // into a change, because the two structures have different layouts.
        if ((operation & 0xFFFF) == PINPAD_OP_VERIFY) {
            static_cast<PIN_VERIFY_STRUCTURE*>(structure)->wPINMaxExtraDigit = kFourToSixteen;
        } else {
            // After a key has authenticated, neither the current PIN nor a PUK is typed, and the
            // command holds a single block. The new PIN then begins at offset 0 instead of behind
            // a first block, and the reader asks twice, for the PIN and its repetition. Otherwise
            // the confirmation and message settings stay as they came in.
            const bool newOnly = context->flags & MD_PIN_FLAG_ANY_UNBLOCK_STATE;
            auto* modify = static_cast<PIN_MODIFY_STRUCTURE*>(structure);
            modify->wPINMaxExtraDigit = kFourToSixteen;
            modify->bInsertionOffsetNew = newOnly ? 0 : kIasPinBlock;
            modify->bConfirmPIN = newOnly ? 1 : modify->bConfirmPIN;
            modify->bNumberMessage = newOnly ? 2 : modify->bNumberMessage;
        }
        // The wrapper comes last, so it gets a structure whose lengths and offsets are already
        // set.
        return wrapper()->PinPadDataModify(operation, structure, size);
    }
    void PinPadDataFinal(unsigned long operation, const void* data, unsigned long length) override
    {
        wrapper()->PinPadDataFinal(operation, data, length);
    }

    // Only a reference: the card must outlive the entry.
    WrappedCard& on;
    std::unique_ptr<PinPadOperationCtx> context;
};

// One limit is enough to change the padding of this PIN from FF to the pattern, while the other
// PINs stay plain. A reference that the profile doesn't hold throws.
IasProfile withRulesFor(uint8_t reference)
{
    IasProfile profile;
    profile.pins.at(reference).maxAdjacentChars = 4;
    return profile;
}

} // namespace

// Nothing is typed here. The structure is taken as the reader would get it, and the command behind
// its header is compared byte for byte. A length of 10 means one block and 20 means two. In the
// two UNBLOCK rows with two blocks, the PUK's padding comes first and the new PIN's second, so
// exchanging roles 3 and 4 exchanges plain and pattern.
TEST(PinPadOperations, TheCommandInTheReadersStructure)
{
    const std::string delivered = "31303331303030303030303130303031"; // the role's digit over the serial number
    const struct
    {
        unsigned long operation;
        unsigned long role;
        unsigned long unblockRole;
        unsigned long flags;
        std::string command;
    } rows[] = {
        {PINPAD_OP_VERIFY, ROLE_3, ROLE_4, 0, "0020008310" + kPlain},
        {PINPAD_OP_VERIFY, ROLE_3, ROLE_4, MD_PIN_FLAG_RETURN_VALUE, "0020FC8310" + kPlain},
        {PINPAD_OP_VERIFY, ROLE_4, ROLE_3, 0, "0020008410" + kPattern},
        {PINPAD_OP_MODIFY, ROLE_4, ROLE_3, 0, "0024008420" + kPattern + kPattern},
        {PINPAD_OP_UNBLOCK | PINPAD_OP_FLAG_PUK, ROLE_3, ROLE_4, 0, "002C008320" + kPattern + kPlain},
        {PINPAD_OP_UNBLOCK, ROLE_4, ROLE_3, 0, "002C008420" + kPlain + kPattern},
        {PINPAD_OP_UNBLOCK, ROLE_4, ROLE_3, MD_PIN_FLAG_ANY_UNBLOCK_STATE, "002C108410" + kPattern},
        {PINPAD_OP_MODIFY_NEW, ROLE_4, ROLE_3, 0, "002C008420" + kPattern + kPattern},
        {PINPAD_OP_MODIFY_NEW, ROLE_USER, ROLE_4, MD_PIN_FLAG_NOT_INITIALIZED, "0024008120" + delivered + kPlain},
    };
    // Only PIN 84 gets the pattern, so a block that was padded by the wrong PIN's rules shows up
    // in the text.
    WrappedCard on(withRulesFor(0x84), "", PinPadMode::Direct);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.command);
        Entry entry(on, row.role, row.flags, row.unblockRole);
        const CChannelLocker transaction = on.lock();
        CPinPad pad(&on.channel, on.connection.get());
        unsigned long size = 0;
        const uint8_t* structure = pad.GetDataExternalCall(row.operation, &entry, &size);
        ASSERT_NE(nullptr, structure);
        // The fixed part before the command is 19 bytes in a verify structure and 24 in a modify
        // structure. Everything after it is compared, so surplus bytes at the end would fail too.
        const size_t header = row.operation == PINPAD_OP_VERIFY ? 19 : 24;
        EXPECT_EQ(row.command, ToHexText(structure + header, size - header));
    }
}

// The data calls return their error directly, whereas the context calls return false and leave it
// as the last error, hence errorOf around these.
TEST(PinPadOperations, WhatCannotBeServed)
{
    WrappedCard on;
    CMDWrapper& wrapper = on.wrapper();
    // 37 bytes hold a command with two blocks: 5 for the header and 16 for each block. An
    // operation that isn't known gets size 0.
    EXPECT_EQ(37u, wrapper.PinPadDataInit(0x80001004));
    EXPECT_EQ(0u, wrapper.PinPadDataInit(0x1005));
    // 19 bytes of header and 21 of command are just right for a verification. The first refusal is
    // thus due to the missing context and not to the size. A change would need 24 + 37 = 61 bytes,
    // which is why it fails further down.
    Bytes structure(19 + 21);
    EXPECT_EQ(kScardInvalidHandle, wrapper.PinPadDataModify(PINPAD_OP_VERIFY, structure.data(), structure.size()));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(wrapper.PinPadOperationCtxSet(nullptr)));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(wrapper.PinPadOperationCtxRelease(nullptr)));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(wrapper.PinPadOperationCtxInit(nullptr, ROLE_USER, 0)));

    std::unique_ptr<PinPadOperationCtx> context;
    // The card has no PIN for role 5, yet a context must exist after the failure: the next line
    // sets it, and a null one was refused above.
    EXPECT_EQ(kNteBadData, on.errorOf(wrapper.PinPadOperationCtxInit2(&context, ROLE_5, ROLE_ADMIN, 0)));
    ASSERT_TRUE(wrapper.PinPadOperationCtxSet(context.get()));
    EXPECT_EQ(kScardInsufficientBuffer, wrapper.PinPadDataModify(PINPAD_OP_MODIFY, structure.data(), structure.size()));
    EXPECT_EQ(0u, wrapper.PinPadDataModify(0x1005, structure.data(), structure.size()));
    // Still all zeros, so the refused and unknown operations have written nothing, not even a
    // part.
    EXPECT_EQ(Bytes(structure.size()), structure);
    // Releasing takes the context over and must also make the wrapper forget its pointer. The next
    // call then reports an invalid handle instead of using freed memory.
    EXPECT_TRUE(wrapper.PinPadOperationCtxRelease(std::move(context)));
    EXPECT_EQ(kScardInvalidHandle, wrapper.PinPadDataModify(PINPAD_OP_VERIFY, structure.data(), structure.size()));
}

TEST(PinPadOperations, VerifyChangeAndUnblock)
{
    // The second round changes the reader's way of working and the card's protocol together.
    for (const PinPadMode mode : {PinPadMode::Direct, PinPadMode::StartFinish}) {
        IasProfile profile = withRulesFor(0x81);
        profile.t0 = mode == PinPadMode::StartFinish;
        WrappedCard on(profile, "", mode);
        EXPECT_EQ(PINPAD_RESULT_WRONG_PIN, Entry(on, ROLE_USER, 0).run(PINPAD_OP_VERIFY, "1111E"));
        EXPECT_EQ(PINPAD_RESULT_OK, Entry(on, ROLE_USER, 0).run(PINPAD_OP_VERIFY, "1234E"));
        EXPECT_TRUE(on.wrapper().AuthenticatedStatus(ROLE_USER));

        EXPECT_EQ(PINPAD_RESULT_OK, Entry(on, ROLE_USER, 0).run(PINPAD_OP_MODIFY, "1234E13579E13579E"));
        // This PIN doesn't come through the reader, so it proves that the card really holds the
        // new value and that both ways pad it alike.
        EXPECT_EQ(0, on.verify(ROLE_USER, "13579"));
        EXPECT_EQ(PINPAD_RESULT_OK, Entry(on, ROLE_USER, 0).run(PINPAD_OP_UNBLOCK, "12345678E2468E2468E"));
        EXPECT_FALSE(on.applet().is_session_lost()); // the entry has switched it off
        EXPECT_EQ(0, on.verify(ROLE_USER, "2468"));

        // The key has to be authenticated before the entry below, which sends no PUK that could
        // justify the unblocking.
        ASSERT_EQ(0, authenticateKey(on.wrapper()));
        Entry byKey(on, ROLE_USER, MD_PIN_FLAG_ANY_UNBLOCK_STATE);
        EXPECT_EQ(PINPAD_RESULT_OK, byKey.run(PINPAD_OP_UNBLOCK, "9753E9753E"));
        EXPECT_EQ(0, on.verify(ROLE_USER, "9753"));
    }
}

TEST(PinPadOperations, ReplaceTheDeliveredPinWithoutAskingForIt)
{
    IasProfile profile;
    profile.defaultPins = true;
    WrappedCard on(profile, "", PinPadMode::Direct);
    Entry entry(on, ROLE_ADMIN, MD_PIN_FLAG_NOT_INITIALIZED);
    // This selects another application by name after the context was made. The entry can't count
    // on the applet still being selected and has to select it again.
    on.channel.between([](SimulatedCard& card) { card.transmit(FromHexText("00A4040C05F053494D02")); });
    // Only the new PIN and its repetition are typed; the current value must come from the wrapper.
    EXPECT_EQ(PINPAD_RESULT_OK, entry.run(PINPAD_OP_MODIFY_NEW, "135790E135790E"));
    EXPECT_EQ(0, on.verify(ROLE_ADMIN, "135790"));
}

TEST(PinPadOperations, ASessionPinStandsForTheTypedOne)
{
    WrappedCard on({}, "", PinPadMode::Direct);
    CMDWrapper& wrapper = on.wrapper();
    // Lies outside the block because it is used after the entry and its context are gone.
    uint8_t sessionPin[8] = {};
    {
        const CChannelLocker transaction = on.lock();
        ASSERT_EQ(0, on.verify(ROLE_3, "123456")); // so secure messaging runs when the entry begins
        Entry entry(on, ROLE_USER, MD_PIN_FLAG_RETURN_VALUE);
        // A length of 0 means that there is nothing to fetch yet. It also answers a buffer that is
        // too small, as with 4 bytes below, and the value must survive that so that the call with
        // 8 bytes still gets it.
        EXPECT_EQ(0u, entry.wrapper()->PinPadOperationCtxGetData(sessionPin, 8));
        EXPECT_EQ(PINPAD_RESULT_OK, entry.run(PINPAD_OP_VERIFY, "1234E"));
        EXPECT_EQ(0u, entry.wrapper()->PinPadOperationCtxGetData(sessionPin, 4));
        EXPECT_EQ(8u, entry.wrapper()->PinPadOperationCtxGetData(sessionPin, 8));
    }
    // The login by the typed PIN hasn't outlasted the transaction, so the success that follows is
    // due to the session PIN alone.
    EXPECT_FALSE(wrapper.AuthenticatedStatus(ROLE_USER));
    EXPECT_TRUE(wrapper.AuthenticateRoleSessionPin(ROLE_USER, sessionPin, 8));
    EXPECT_TRUE(wrapper.AuthenticatedStatus(ROLE_USER));

    ASSERT_EQ(0, on.verify(ROLE_3, "123456")); // leaves a session behind, which the next transaction has lost
    EXPECT_TRUE(wrapper.AuthenticateRoleSessionPin(ROLE_USER, sessionPin, 8));
    EXPECT_TRUE(wrapper.InvalidateRoleSessionPin(ROLE_USER));
    // The same eight bytes that worked just before are refused now, while the real PIN still
    // works.
    EXPECT_EQ(kScardWrongChv, on.errorOf(wrapper.AuthenticateRoleSessionPin(ROLE_USER, sessionPin, 8)));
    EXPECT_EQ(0, on.verify());
}

// Detection and use are separate questions. The reader must have a PIN pad and the card must name
// a PIN, and a role counts only if the card also has that PIN. The last row is therefore detected
// but gives no role.
TEST(PinPadOperations, WhichRoleHasASessionPin)
{
    const struct
    {
        const char* what;
        PinPadMode reader;
        uint8_t layout;
        const char* parameters;
        bool detected;
        const char* roles;
    } rows[] = {
        {"the usual card", PinPadMode::Direct, 3, "DF3601819000", true, "1"},
        {"no PIN pad", PinPadMode::None, 3, "DF3601819000", false, ""},
        {"no reference", PinPadMode::Direct, 3, "DF36009000", false, ""},
        {"a further PIN", PinPadMode::Direct, 2, "DF3601859000", true, "5"},
        {"which a card with a signature PUK has not", PinPadMode::Direct, 3, "DF3601859000", true, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.what);
        IasProfile profile;
        profile.layout = row.layout;
        WrappedCard on(profile, "", row.reader);
        // Replaces the answer to one data request. Its value is a PIN reference, 81 for role 1 and
        // 85 for role 5, and the last two bytes are the status. The row is captured by reference
        // and outlives the card.
        on.forge = [&row](const Bytes& command, Bytes& answer) {
            if (command[1] == 0xCA && command[3] == 0x36)
                answer = FromHexText(row.parameters);
        };
        EXPECT_EQ(row.detected, on.wrapper().DetectSessionPin());
        std::string roles;
        // Runs from 0 to 8 to include the numbers just outside the valid roles.
        for (unsigned long role = 0; role <= 8; ++role)
            if (on.wrapper().IsSessionPinRole(role))
                roles += std::to_string(role);
        EXPECT_EQ(row.roles, roles);
    }
}
