/// Importing, generating and destroying the keys of containers.
#include "tests/md/filled_card.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint8_t kAnyUse = kUsageSign | kUsageDecipher | kUsageGenerate | kUsageImport;

IasProfile withSlots(std::vector<IasKeySlot> slots)
{
    IasProfile profile;
    profile.keySlots = std::move(slots);
    return profile;
}

int mapFlags(FilledCard& on, uint8_t index)
{
    uint8_t flags = 0;
    EXPECT_TRUE(on.card->key_map_item_find(index, nullptr, &flags, true));
    return flags;
}

template <typename KeyData>
unsigned long put(WrappedCard& on, uint32_t operation, KeyData data, uint8_t slot)
{
    data.keyReference = slot;
    return on.errorOf(on.wrapper().CreateContainerKey(0, operation, &data, nullptr, 0));
}

Bytes bytesOf(const CByteRun& run)
{
    const auto* bytes = static_cast<const uint8_t*>(run.data);
    return Bytes(bytes, bytes + run.size);
}

/// Whether the card itself has something in the slot.
bool holdsKey(FilledCard& on, const char* reference)
{
    return on.watched->save().find(std::string("key.") + reference) != std::string::npos;
}

} // namespace

TEST(ContainerKeys, GiveTheirPublicPartInTwoSteps)
{
    FilledCard on;
    const RsaTestKey rsa(1024);
    const EcTestKey ec(384);
    ASSERT_EQ(0u, on.import(rsa));
    ASSERT_EQ(0u, on.import(ec));
    on.insert(); // nobody is logged in

    MD_RSA_PUBLIC_KEY key;
    key.modulus.bytes.resize(127);
    key.publicExponent.bytes.resize(8);
    ASSERT_TRUE(on.wrapper().GetContainerValue(0, &key));
    EXPECT_EQ(0x47, key.keyReference);
    EXPECT_EQ(128u, key.modulus.length);
    EXPECT_EQ(Bytes(), key.modulus.bytes);
    EXPECT_EQ((Bytes{1, 0, 1}), key.publicExponent.bytes);
    EXPECT_EQ(bytesOf(rsa.data().modulus), on.publicKey<MD_RSA_PUBLIC_KEY>(0).modulus.bytes);

    MD_ECC_PUBLIC_KEY point = on.publicKey<MD_ECC_PUBLIC_KEY>(1);
    EXPECT_EQ(ec.point, point.point.bytes);
    EXPECT_STREQ("1.3.132.0.34", point.params.oid);
    for (const auto value : {&MD_ECC_PARAMS::p, &MD_ECC_PARAMS::a, &MD_ECC_PARAMS::b, &MD_ECC_PARAMS::g,
                             &MD_ECC_PARAMS::n, &MD_ECC_PARAMS::h})
        EXPECT_EQ((ec.curve.*value).bytes, (point.params.*value).bytes);

    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().GetContainerValue(1, &key)));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().GetContainerValue(0, &point)));
    EXPECT_EQ(kScardNoKeyContainer, on.errorOf(on.wrapper().GetContainerValue(2, &key)));
}

TEST(ContainerKeys, AreMappedByTheirSlotAndSignInTheirOwnLength)
{
    const RsaTestKey rsa(1024);
    const EcTestKey ec224(224);
    const EcTestKey ec256(256);
    const struct
    {
        uint8_t algorithm;
        uint8_t usage;
        uint32_t operation;
        const EcTestKey* ec; // else the RSA key
        int flags;
        uint64_t signatureLength;
    } rows[] = {
        {0x11, kAnyUse, MD_KEY_IMPORT, nullptr, 0x82, 128},   {0x15, 0x21, MD_KEY_IMPORT, nullptr, 0x85, 128},
        {0x15, kAnyUse, MD_KEY_GENERATE, nullptr, 0x86, 128}, {0x11, 0x11, MD_KEY_GENERATE, nullptr, 0x81, 128},
        {0x21, kAnyUse, MD_KEY_IMPORT, &ec224, 0x82, 56},     {0x22, 0x21, MD_KEY_IMPORT, &ec256, 0x81, 64},
        {0x22, kAnyUse, MD_KEY_IMPORT, &ec224, 0x86, 56},     {0x25, kAnyUse, MD_KEY_GENERATE, &ec256, 0x86, 64},
        {0x25, 0x13, MD_KEY_GENERATE, &ec256, 0x82, 132}, // a slot with a curve of its own
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        FilledCard on(withSlots({{1, row.algorithm, row.usage, 1, kNoEnvironment}}));
        ASSERT_EQ(0u, row.ec ? put(on, row.operation, row.ec->data(), 1) : put(on, row.operation, rsa.data(), 1));
        EXPECT_EQ(row.flags, mapFlags(on, 0));
        Bytes buffer(200);
        uint64_t length = buffer.size();
        EXPECT_TRUE(
            on.wrapper().SignData(0, row.ec ? "ECDSA_SHA256" : "RSA_PKCS1", buffer.data(), 32, buffer.data(), &length));
        EXPECT_EQ(row.signatureLength, length);
        EXPECT_EQ(Bytes(6), on.read(kRootDirectory, kCacheFile));
    }
}

TEST(ContainerKeys, StayOffTheCardWhenSomethingIsWrong)
{
    FilledCard on(withSlots({{1, 0x11, kAnyUse, 1, 0xFF}, {2, 0x22, kAnyUse, 1, 0xFF}, {3, 0x11, 0x03, 1, 0xFF}}));
    const RsaTestKey rsa(1024);
    const EcTestKey ec(256);
    EXPECT_EQ(kScardInvalidParameter, put(on, 3, rsa.data(), 1));
    EXPECT_EQ("", on.takeCommands());
    EXPECT_EQ(kScardNoKeyContainer, put(on, MD_KEY_IMPORT, rsa.data(), 4));
    EXPECT_EQ(kScardNoKeyContainer, put(on, MD_KEY_IMPORT, rsa.data(), 3));
    EXPECT_EQ(kScardNoKeyContainer, put(on, MD_KEY_GENERATE, rsa.data(), 3));

    MD_RSA_KEY_DATA wrongRsa = rsa.data();
    wrongRsa.privateExponent = wrongRsa.exponent1;
    EXPECT_EQ(kScardInvalidParameter, put(on, MD_KEY_IMPORT, wrongRsa, 1));
    wrongRsa = rsa.data();
    wrongRsa.coefficient = {};
    EXPECT_EQ(kScardInvalidParameter, put(on, MD_KEY_IMPORT, wrongRsa, 1));

    EcTestKey wrongEc = ec;
    wrongEc.point.back() ^= 1;
    EXPECT_EQ(kScardInvalidParameter, put(on, MD_KEY_IMPORT, wrongEc.data(), 2));
    wrongEc = ec;
    wrongEc.privateValue = ec.curve.n.bytes;
    EXPECT_EQ(kScardInvalidParameter, put(on, MD_KEY_IMPORT, wrongEc.data(), 2));
    EXPECT_EQ(kScardInvalidParameter, put(on, MD_KEY_GENERATE, MD_ECC_KEY_DATA{}, 2));

    ASSERT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    EXPECT_EQ(kScardSecurityViolation, put(on, MD_KEY_IMPORT, ec.data(), 2));
    EXPECT_THAT(on.takeCommands(), Not(testing::ContainsRegex("DB|47")));
    EXPECT_EQ(0, mapFlags(on, 0));
}

TEST(ContainerKeys, TravelWithoutThePrivateExponentAndWithOneLostZeroRestored)
{
    /// Sees the commands before they are protected.
    struct Provider final : c_ias_sm_provider
    {
        bool wrap(const s_ias_command& command, CBuffer& frame) override
        {
            if (command.ins == 0xDB)
                sent += ToHexText(command.data.data, command.data.size);
            return real->wrap(command, frame);
        }
        bool unwrap(uint8_t ins, CBuffer& answer) override { return real->unwrap(ins, answer); }

        explicit Provider(c_ias_applet& of) : applet(of), real(of.get_sm_provider())
        {
            set_epoch(real->get_epoch());
            set_flags(kSmOn);
            applet.set_sm_provider(this);
        }
        ~Provider() override { applet.set_sm_provider(real); }

        c_ias_applet& applet;
        c_ias_sm_provider* real;
        std::string sent;
    };
    const auto hex = [](const Bytes& bytes) { return ToHexText(bytes.data(), bytes.size()); };
    FilledCard on;
    const CChannelLocker locker = on.lock(); // one session serves for all
    on.wrapper().DeactivateSecureMessaging(false);
    ASSERT_EQ(0u, on.verify());
    Provider provider(on.applet());
    const RsaTestKey rsa(1024);
    ASSERT_EQ(0u, on.import(rsa));
    EXPECT_THAT(provider.sent, HasSubstr(hex(bytesOf(rsa.data().coefficient))));
    EXPECT_THAT(provider.sent, Not(HasSubstr(hex(bytesOf(rsa.data().privateExponent)))));

    ASSERT_EQ(0u, on.import(EcTestKey(256, Bytes(31, 0x77))));
    EXPECT_THAT(provider.sent, HasSubstr("2000" + hex(Bytes(31, 0x77))));
    ASSERT_EQ(0u, on.import(EcTestKey(521, Bytes(32, 0x66))));
    EXPECT_THAT(provider.sent, HasSubstr("20" + hex(Bytes(32, 0x66))));
}

TEST(ContainerKeys, TellALongRsaKeyThatTheCardCannotGenerate)
{
    FilledCard on;
    EXPECT_EQ(kScardUnexpected, on.generateRsa(3072, kGeneratedExchangeKey));
    EXPECT_EQ(0, mapFlags(on, on.made.containerIndex));
    on.watched->fault(CardFault::Status, 1, 0x47, 0x6985);
    EXPECT_EQ(kNtePerm, on.generateRsa(1024, kGeneratedExchangeKey));
}

TEST(ContainerKeys, GetARecordOfTheirOriginInNonRepudiationSlotsOrBySetting)
{
    const struct
    {
        uint8_t usage;
        bool enabled;
        bool refusesTerminal;
        bool recorded;
    } rows[] = {
        {kGeneratedSignatureKey, false, false, true},
        {kGeneratedExchangeKey, true, false, true},
        {kGeneratedExchangeKey, false, false, false},
        {kGeneratedSignatureKey, false, true, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        FilledCard on;
        on.wrapper().SetKovEnabled(row.enabled);
        if (row.refusesTerminal)
            on.watched->fault(CardFault::Status, 1, 0x2A, 0x6300);
        MD_KOV_DATA origin;
        ASSERT_EQ(0u, on.generateEc(256, row.usage, &origin));
        EXPECT_EQ(row.recorded, !origin.output.empty());
        EXPECT_EQ(nullptr, on.applet().get_apdu_logger());
        EXPECT_EQ(65u, on.publicKey<MD_ECC_PUBLIC_KEY>(0).point.bytes.size());

        const EcTestKey next(256);
        ASSERT_EQ(0u, on.import(next));
        EXPECT_TRUE(on.signsWith(1, next));
    }
}

TEST(ContainerKeys, AreDestroyedWithTheirExtensionFile)
{
    FilledCard on;
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_EQ(0u, on.generateEc(256, kGeneratedSignatureKey));
    ASSERT_EQ(0u, on.store(kP11Directory, "cont00", {1}));
    ASSERT_EQ(0u, on.store(kP11Directory, "cont02", {1}));

    ASSERT_TRUE(on.wrapper().DeauthenticateRolePin(ROLE_USER, true));
    EXPECT_EQ(kScardSecurityViolation, on.errorOf(on.wrapper().DestroyContainer(0)));
    EXPECT_TRUE(holdsKey(on, "4B"));

    ASSERT_EQ(0u, on.verify(ROLE_ADMIN, "12345678"));
    EXPECT_TRUE(on.wrapper().DestroyContainer(0));
    EXPECT_FALSE(holdsKey(on, "4B"));
    EXPECT_EQ(kScardFileNotFound, on.errorOf(on.wrapper().DestroyContainer(1)));
    EXPECT_EQ(0, mapFlags(on, 0) | mapFlags(on, 1));
    EXPECT_TRUE(on.wrapper().DestroyContainer(2)); // it has no key
    EXPECT_EQ("cont02", on.list(kP11Directory));
    EXPECT_EQ(kErrorNotFound, on.errorOf(on.wrapper().DestroyContainer(16)));
}

TEST(ContainerKeys, AreDestroyedOnACardWithoutTheDirectoryOfExtensionFiles)
{
    FilledCard on;
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_TRUE(on.wrapper().DeleteDirectory(kP11Directory));

    EXPECT_EQ(0u, on.destroy(0));
    EXPECT_TRUE(on.wrapper().DestroyAllContainers());
    EXPECT_EQ(Bytes(2 * kMapRecordSize), on.read(kMscpDirectory, kContainerMapFile));
}

TEST(ContainerKeys, AreAllDestroyedWithTheirCertificatesAndRecords)
{
    FilledCard on;
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_EQ(0u, on.import(RsaTestKey(1024)));
    for (const char* file : {"kxc00", "ksc01", "msroots"})
        ASSERT_EQ(0u, on.store(kMscpDirectory, file, {1}));
    ASSERT_EQ(0u, on.store(kP11Directory, "cont01", {1}));

    on.wrapper().DeactivateSecureMessaging(false);
    on.forge = [](const Bytes& command, Bytes& answer) {
        if (command[1] == 0xB0)
            answer = {0x64, 0x00};
    };
    EXPECT_EQ(kErrorFunctionFailed, on.errorOf(on.wrapper().DestroyAllContainers())); // the key map can't be read
    on.forge = nullptr;

    EXPECT_TRUE(on.wrapper().DestroyAllContainers());
    EXPECT_FALSE(holdsKey(on, "47") || holdsKey(on, "4B"));
    EXPECT_EQ("cmapfile msroots", on.list(kMscpDirectory));
    EXPECT_EQ("", on.list(kP11Directory));
    EXPECT_EQ(Bytes(2 * kMapRecordSize), on.read(kMscpDirectory, kContainerMapFile));
}
