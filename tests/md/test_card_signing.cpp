/// What signing and deciphering refuse, and which PIN a signature key asks for.
#include "pinui/module/ui_pin_manager.h"
#include "tests/md/filled_card.h"

#include <gmock/gmock.h>

namespace {

// Checks when signing and deciphering are refused, which PIN is asked for and at what moment.
// Typist stands in for the PIN dialog: it supplies PINs from a map and notes each request to
// verify or change as text. SignatureCard puts a signature key into container 0 and signs through
// a new wrapper per call, so whatever persists between two signatures lies in the shared card
// object or on the card. The tests compare the error, the signature and the noted requests. The
// constant here is what Typist returns on cancelling, and signing has to pass it on unchanged.
constexpr unsigned long kCancelled = 0x50;

/// Types what it is given, and notes what it was asked: "verify 3 with 10".
struct Typist final : CMDPinFactory
{
    unsigned long UnblockAuthenticator(CUIPinManager*, unsigned long, unsigned long, uint8_t*, unsigned long*) override
    {
        return kCancelled;
    }

    unsigned long ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t*,
                                      unsigned long*) override
    {
        // Has to come before the new PIN is entered in the map, because answer hands over the
        // map's value as the current PIN.
        const unsigned long result = answer("change", *manager, role, flags);
        // Kept in the map, so that a later request to verify gets the new PIN.
        pins[role] = "975310";
        manager->SetParam(UI_PIN_PP_VALUE_NEW, pins[role].data(), pins[role].size());
        return result;
    }

    unsigned long Authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t*,
                               unsigned long*) override
    {
        return answer("verify", *manager, role, flags);
    }

    unsigned long answer(const std::string& what, CUIPinManager& manager, unsigned long role, unsigned long flags)
    {
        asked += (asked.empty() ? "" : ", ") + what + " " + std::to_string(role) + " with " + std::to_string(flags);
        // An empty PIN is not handed over at all, which imitates a dialog that was confirmed
        // without input. A role missing from the map gets an empty entry here and is treated the
        // same way.
        if (!pins[role].empty())
            manager.SetParam(UI_PIN_PP_VALUE_CURRENT, pins[role].data(), pins[role].size());
        return cancels ? kCancelled : 0;
    }

    std::map<unsigned long, std::string> pins{{ROLE_USER, "1234"}, {ROLE_3, "123456"}};
    bool cancels = false;
    std::string asked;
};

/// A card whose first container holds a key for signatures only.
struct SignatureCard : FilledCard
{
    explicit SignatureCard(const IasProfile& profile = {}, PinPadMode pinPad = PinPadMode::None)
        : FilledCard(profile, "", pinPad)
    {
        // ASSERT can't be used in a constructor, so a failure is reported and the test goes on.
        EXPECT_EQ(0u, generateEc(256, kGeneratedSignatureKey));
        takeCommands();
    }

    unsigned long sign(CMDPinFactory* factory)
    {
        // With a null factory there is nobody to ask for a PIN.
        CMDWrapper signer(factory, card.get());
        // Zeroed per call, so that a failed signature can't be mistaken for an earlier one. 64
        // bytes are the two 32-byte halves of a P-256 signature.
        signature.assign(64, 0);
        uint64_t length = signature.size();
        return signer.SignData(0, "ECDSA_SHA256", hash.data(), hash.size(), signature.data(), &length)
                   ? 0
                   : signer.GetLastError();
    }

    bool hasSigned()
    {
        // Checks with the public key that the card tells, independently of the code that signed.
        return ecdsaVerify(MBEDTLS_ECP_DP_SECP256R1, publicKey<MD_ECC_PUBLIC_KEY>(0).point.bytes, hash, signature);
    }

    const Bytes hash = noise(32);
    Bytes signature;
};

IasProfile withLayout(uint8_t layout)
{
    IasProfile profile;
    profile.layout = layout;
    return profile;
}

} // namespace

TEST(SignData, RefusesAndTellsLengthsWithoutAskingForAPin)
{
    IasProfile profile;
    profile.keySlots.at(10).usage = kImportedExchangeKey;
    SignatureCard on(profile);
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    // Marks rows that pass no output buffer and just ask for the length.
    constexpr uint64_t kNoBuffer = 999;
    const struct
    {
        uint8_t index;
        const char* algorithm;
        uint64_t dataLength;
        uint64_t capacity;
        unsigned long error;
        // Unless a row says otherwise, the length must come back as it was passed in. The first
        // two rows expect 64, once without a buffer and once with a buffer of 63 bytes.
        uint64_t length = capacity;
    } rows[] = {
        {0, "ECDSA_SHA256", 32, kNoBuffer, 0, 64},           {0, "ECDSA_SHA256", 32, 63, kErrorMoreData, 64},
        {0, "ecdsa_sha256", 32, 64, kScardUnexpected},       {0, "RSA_PSS", 33, 64, kScardUnexpected},
        {0, nullptr, 32, 64, kScardInvalidParameter},        {0, "ECDSA_SHA256", 0, 64, kScardInvalidParameter},
        {1, "ECDSA_SHA256", 32, 64, kScardInvalidParameter}, // it only deciphers
        {2, "ECDSA_SHA256", 32, 64, kScardNoKeyContainer},   {16, "ECDSA_SHA256", 32, 64, kErrorNotFound},
    };
    Typist typist;
    CMDWrapper signer(&typist, on.card.get());
    Bytes buffer(512);
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // Capacity on the way in and length of the signature on the way out.
        uint64_t length = row.capacity;
        EXPECT_EQ(row.error == 0, signer.SignData(row.index, row.algorithm, buffer.data(), row.dataLength,
                                                  row.capacity == kNoBuffer ? nullptr : buffer.data(), &length));
        EXPECT_EQ(row.error, signer.GetLastError());
        EXPECT_EQ(row.length, length);
    }
    on.takeCommands();
    uint64_t length = buffer.size();
    EXPECT_FALSE(signer.SignData(0, "RSA_PKCS1", buffer.data(), 256, buffer.data(), &length));
    EXPECT_EQ(kScardInvalidParameter, signer.GetLastError());
    // The commands cover just the last call, since the record was emptied before it. The typist's
    // notes cover all rows, none of which may lead to a request.
    EXPECT_EQ("", on.takeCommands() + typist.asked);
}

TEST(SignData, AsksForTheSignaturePinBeforeSigningUnlessItIsVerified)
{
    for (const uint8_t layout : {2, 3}) {
        SignatureCard on(withLayout(layout));
        Typist typist;
        EXPECT_EQ(kScardSecurityViolation, on.sign(nullptr));
        EXPECT_EQ(0u, on.sign(&typist));
        // Looks for a plain VERIFY of PIN 83 with a block of 16 bytes.
        EXPECT_EQ(0u, on.countFrames("0020008310")) << "the PIN went in plain";
        EXPECT_TRUE(on.hasSigned());
        EXPECT_EQ(0u, on.sign(&typist));
        // One request for two signatures: the PIN stays verified although the second call uses
        // another wrapper.
        EXPECT_EQ("verify 3 with 10", typist.asked);
    }
}

TEST(SignData, SignsNothingWithoutTheRightSignaturePin)
{
    const struct
    {
        const char* typed;
        bool cancels;
        // An empty PIN gives the error of a missing verification, not that of a wrong PIN.
        unsigned long error;
    } rows[] = {{"123456", true, kCancelled}, {"654321", false, kScardWrongChv}, {"", false, kScardSecurityViolation}};
    SignatureCard on;
    for (const auto& row : rows) {
        Typist typist;
        typist.pins[ROLE_3] = row.typed;
        typist.cancels = row.cancels;
        EXPECT_EQ(row.error, on.sign(&typist));
        // Still the zeros set before the call, so nothing was signed.
        EXPECT_EQ(Bytes(64), on.signature);
    }
}

TEST(SignData, AsksForTheUsersPinAfterwardsOnACardWithoutSignaturePin)
{
    SignatureCard on(withLayout(1));
    Typist typist;
    EXPECT_EQ(0u, on.sign(&typist));
    EXPECT_EQ("verify 1 with 10", typist.asked);
    EXPECT_TRUE(on.wrapper().AuthenticatedStatus(ROLE_USER));

    // The signature has been made by then. The error tells that the user's verification was used
    // up and nobody was there to renew it.
    EXPECT_EQ(kScardCardNotAuthenticated, on.sign(nullptr));
    EXPECT_TRUE(on.hasSigned());

    typist.asked.clear();
    EXPECT_EQ(0u, on.sign(&typist));
    // The call without a factory left the user unverified, so this one asks once to be able to
    // sign and once more afterwards to restore the verification.
    EXPECT_EQ("verify 1 with 10, verify 1 with 10", typist.asked);
}

TEST(SignData, HasANewSignaturePinChangedFirst)
{
    IasProfile profile;
    // Makes the signature PIN count as not yet changed by its holder.
    profile.pins.at(0x83).changed = 0;
    SignatureCard on(profile);
    Typist typist;
    EXPECT_EQ(kScardSecurityViolation, on.sign(nullptr));
    EXPECT_EQ(0u, on.sign(&typist));
    EXPECT_TRUE(on.hasSigned());
    // A change alone is enough, with no request to verify after it.
    EXPECT_EQ("change 3 with 3", typist.asked);
    // The PIN counter in the cache file, which a changed PIN has to raise.
    EXPECT_EQ(1, on.read(kRootDirectory, kCacheFile).at(1));
    EXPECT_EQ(0u, on.verify(ROLE_3, "975310"));

    SignatureCard onPinPad(profile, PinPadMode::Direct);
    Typist cancelling;
    cancelling.cancels = true;
    EXPECT_EQ(kCancelled, onPinPad.sign(&cancelling));
    // On a PIN pad the flags are 11 instead of 3, which adds 8.
    EXPECT_EQ("change 3 with 11", cancelling.asked);
}

TEST(SignData, NeedsToKnowOfASignaturePinOnlyForSignatureKeys)
{
    SignatureCard on;
    const EcTestKey other(256);
    ASSERT_EQ(0u, on.import(other));
    // Makes the wrapper forget what it learned about the card, so that it has to ask again.
    on.reopen();
    // Waits for the first command CB. Signing with container 1 must not send it, or the fault
    // would be spent before the signature key needs it.
    on.watched->fault(CardFault::Status, 1, 0xCB, 0x6400);
    EXPECT_TRUE(on.signsWith(1, other));
    Typist typist;
    EXPECT_EQ(kErrorFunctionFailed, on.sign(&typist));
    // If it can't be found out whether there is a signature PIN, signing fails without asking for
    // one.
    EXPECT_EQ("", typist.asked);
}

TEST(DecryptData, RefusesAndTellsLengths)
{
    IasProfile profile;
    profile.keySlots = {
        {1, 0x11, 0x22, 1, 0xFF}, {2, 0x22, 0x22, 1, 0xFF}, {3, 0x11, 0x21, 1, 0xFF}, {4, 0x15, 0x22, 1, 0xFF}};
    FilledCard on(profile);
    on.forge = [](const Bytes&, Bytes& answer) { // the list of slots gives the last one an unknown size
        const Bytes slot{4, 0x15, 0x22};
        const auto found = std::search(answer.begin(), answer.end(), slot.begin(), slot.end());
        // Alters the size in the list of slots, not in the profile, so the slot itself stays
        // usual.
        if (found != answer.end())
            found[1] = 0x16;
    };
    on.reopen();
    // Has to run while the answers are still altered. The list read here keeps the unknown size
    // after the hook is removed.
    ASSERT_TRUE(on.card->key_items_read());
    on.forge = nullptr;
    ASSERT_EQ(0u, on.import(RsaTestKey(1024)));
    // Marks the containers 1 to 3 as valid without putting keys into them, as the checks below go
    // by the listed slot alone.
    for (uint8_t index = 1; index < 4; ++index)
        ASSERT_TRUE(on.card->key_map_item_update(index, on.card->get_key_info_list()->get_at(index), kKeyMapValid));
    constexpr char kPkcs1[] = "RSA_PKCS1_15_PAD";
    constexpr uint64_t kNoBuffer = 999;
    const struct
    {
        uint8_t index;
        const char* mechanism;
        uint64_t dataLength;
        uint64_t capacity;
        unsigned long error;
        uint64_t length = 0;
    } rows[] = {
        {0, kPkcs1, 128, kNoBuffer, 0, 128},
        {0, kPkcs1, 128, 127, kScardInvalidParameter, 128},
        {0, kPkcs1, 127, 128, kScardInsufficientBuffer},
        {0, "RSA_PKCS_OAEP_SHA1", 128, 128, kScardUnexpected},
        {0, kPkcs1, 128, 128, kScardInvalidParameter},       // the card finds no padding
        {1, kPkcs1, 128, kNoBuffer, kScardInvalidParameter}, // an EC key
        {2, kPkcs1, 128, kNoBuffer, kScardInvalidParameter}, // it only signs
        {3, kPkcs1, 128, kNoBuffer, kScardInvalidParameter}, // of an unknown size
    };
    Bytes block(128, 0x11);
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        uint64_t length = 0;
        uint8_t* output = row.capacity == kNoBuffer ? nullptr : block.data();
        // Unlike with signing, the capacity is an argument of its own and the length is purely an
        // output.
        EXPECT_EQ(row.error, on.errorOf(on.wrapper().DecryptData(row.index, row.mechanism, block.data(), row.dataLength,
                                                                 output, &length, row.capacity)));
        EXPECT_EQ(row.length, length);
    }

    // Inserting the card again ends the user's verification.
    on.insert();
    uint64_t length = 0;
    EXPECT_EQ(kScardSecurityViolation,
              on.errorOf(on.wrapper().DecryptData(0, kPkcs1, block.data(), 128, block.data(), &length, 128)));
    // The refusal must come before the command to decipher, whose instruction is 2A, is sent.
    EXPECT_THAT(on.takeCommands(), testing::Not(testing::HasSubstr("2A")));
}
