/// A card that answers nonsense, in any answer of any operation on files, containers and keys. Most of what this can
/// find, the address sanitizer finds.
#include "tests/md/filled_card.h"
#include "tests/pkcs11/recording_log.h"

#include <gtest/gtest.h>

namespace {

// The operation returns true on success. On false the wrapper must have an error code set, which
// runForged checks.
struct Operation
{
    const char* name;
    bool (*run)(FilledCard& on);
};

// The test names are made from this output, so a name may contain only letters, digits and
// underscores.
void PrintTo(const Operation& operation, std::ostream* out) { *out << operation.name; }

// The card has a remapped RSA key in its first container, and a remapped EC key for signatures in the second.

bool readInformation(FilledCard& on)
{
    CMDWrapper& md = on.wrapper();
    CBuffer first;
    CBuffer second;
    uint8_t version[3];
    uint64_t bytes = 0;
    card_cache_record counters;
    // The chain stops at the first failure, so no later call can replace its error code.
    return md.GetCardCPLCData(&first, &second) && md.GetCardSerialNumber(&first) && md.GetAppletInfo(&first, &second) &&
           md.GetAppletVersion(version, version + 1, version + 2) && md.GetFreeMemory(&bytes) &&
           md.ReadCacheFile(kAllCacheCounters, &counters) && md.GenerateRandom(version, sizeof version);
}

bool readFiles(FilledCard& on)
{
    CBuffer content;
    return on.wrapper().EnumFiles("mscp", &content) && on.wrapper().ReadFile("mscp", "kxc00", &content);
}

bool changeFiles(FilledCard& on)
{
    // Leaves the directory as it was, so that creating, writing and deleting are all covered by
    // one run.
    return on.wrapper().CreateFile("mscp", "new", 1, MD_FILE_USER_READ_WRITE) &&
           on.write("mscp", "new", noise(10)) == 0 && on.wrapper().DeleteFile("mscp", "new");
}

bool changeDirectories(FilledCard& on)
{
    return on.wrapper().CreateDirectory("new", MD_DIRECTORY_USER) && on.wrapper().DeleteDirectory("new");
}

// Reads the key twice: the first call finds the lengths, Alloc makes room for them, and the second
// call fills it. Since one answer in a run is forged, the two calls may be told different lengths.
template <typename PublicKey>
bool readKey(CMDWrapper& md, uint8_t index)
{
    PublicKey key;
    if (!md.GetContainerValue(index, &key))
        return false;
    CMDWrapper::Alloc(&key);
    return md.GetContainerValue(index, &key);
}

bool readContainers(FilledCard& on)
{
    CMDWrapper& md = on.wrapper();
    uint64_t count = 0;
    if (!md.GetContainersInfo(nullptr, &count))
        return false;
    // Sized by what the first call reported, so a second call that finds more containers must not
    // write beyond it.
    std::vector<MD_CONTAINER_INFO> all(count);
    uint32_t role = 0;
    return md.GetContainersInfo(all.data(), &count) && md.GetKeyInfo("RSA", &count, &count) &&
           md.GetKeyInfo(5, &count, &count, true) && md.GetContainerRole(1, &role, true) &&
           readKey<MD_RSA_PUBLIC_KEY>(md, 0) && readKey<MD_ECC_PUBLIC_KEY>(md, 1);
}

bool makeContainer(FilledCard& on)
{
    MD_KOV_DATA origin;
    return on.generateEc(256, kGeneratedSignatureKey, &origin) == 0;
}

bool destroyContainers(FilledCard& on) { return on.wrapper().DestroyAllContainers(); }

/// The buffers have exactly the size of a good result.
bool useKeys(FilledCard& on)
{
    const Bytes hash = noise(32);
    // An ECDSA signature with a 256-bit key is two numbers of 32 bytes.
    Bytes signature(64);
    uint64_t length = signature.size();
    if (!on.wrapper().SignData(1, "ECDSA_SHA256", hash.data(), hash.size(), signature.data(), &length))
        return false;
    EXPECT_LE(length, signature.size());
    // Makes sure that the decryption also runs in plain, whatever state signing left.
    on.wrapper().DeactivateSecureMessaging(false);
    // 128 bytes are one block of the 1024-bit key. It serves as input and output at once.
    Bytes block(128, 0x11);
    return on.wrapper().DecryptData(0, "RSA_PKCS1_15_PAD", block.data(), block.size(), block.data(), &length, 128) ||
           on.wrapper().GetLastError() == kScardInvalidParameter; // the block has no padding
}

constexpr Operation kOperations[] = {
    {"ReadInformation", readInformation},
    {"ReadFiles", readFiles},
    {"ChangeFiles", changeFiles},
    {"ChangeDirectories", changeDirectories},
    {"ReadContainers", readContainers},
    {"MakeContainer", makeContainer},
    {"DestroyContainers", destroyContainers},
    {"UseKeys", useKeys},
};

/// What a card might say in place of this answer. Secure messaging refuses all changes alike, so a few do there.
std::vector<Bytes> distortions(const Bytes& answer, bool isProtected)
{
    const Bytes ok{0x90, 0x00};
    const Bytes data = slice(answer, 0, answer.size() - 2);
    // Half a status word, far too much data, and success turned into its opposite: an answer
    // without data becomes an error, one with data loses it.
    std::vector<Bytes> all{{0x90}, data + noise(300) + ok, data.empty() ? Bytes{0x6A, 0x82} : ok};
    if (data.empty() || isProtected)
        return all;
    all.push_back(slice(data, 0, data.size() - 1) + ok);
    all.push_back(Bytes(data.size(), 0x00) + ok);
    all.push_back(Bytes(data.size(), 0xFF) + ok);
    constexpr size_t kHead = 6; // tags, lengths and counts
    // Each of the first six bytes is changed, then about eight more spread over the rest. With 100
    // bytes the step is 13, which adds the positions 6, 19, 32 and so on up to 97. The status word
    // stays as it was.
    for (size_t position = 0; position < data.size(); position += position < kHead ? 1 : data.size() / 8 + 1) {
        all.push_back(answer);
        // Even positions have all bits flipped, odd ones only the highest and the lowest.
        all.back()[position] ^= position % 2 == 0 ? 0xFF : 0x81;
    }
    return all;
}

class NonsenseAnswers : public testing::TestWithParam<Operation>
{
protected:
    void SetUp() override
    {
        // Only large slots, so that the 1024-bit RSA key and the 256-bit EC key must both be
        // remapped.
        m_profile.keySlots = {{1, 0x15, 0x33, 1, 0xFF}, {2, 0x25, 0x39, 1, 5}, {3, 0x22, kSignatureOnly, 1, 5}};
        FilledCard on(m_profile);
        ASSERT_EQ(0u, on.import(RsaTestKey(1024)));
        MD_ECC_KEY_DATA key{2, EcTestKey(256).curve};
        ASSERT_EQ(0u, on.reserve(kKeyKindEcc, 521, kGeneratedSignatureKey));
        ASSERT_TRUE(on.wrapper().CreateContainerKey(1, MD_KEY_GENERATE, &key, nullptr, 0));
        ASSERT_EQ(0u, on.store("mscp", "kxc00", noise(300)));
        // Every run starts from this saved state, so what a forged run does to the card cannot
        // reach the next one.
        m_state = on.watched->save();
    }

    /// Begins in plain, where nothing but the wrapper checks the answers.
    bool runForged(std::function<void(const Bytes& command, Bytes& answer)> forge)
    {
        FilledCard on(m_profile, m_state);
        EXPECT_EQ(0u, on.verify(ROLE_3, "123456"));
        on.wrapper().DeactivateSecureMessaging(false);
        const CRecordingLog log; // so that all that is logged is read
        const CChannelLocker locker = on.lock();
        // Set only after the login, so that the answers are counted from the first one of the
        // operation itself.
        on.forge = std::move(forge);
        const bool done = GetParam().run(on);
        // Failing is allowed, but not without an error code.
        EXPECT_TRUE(done || on.wrapper().GetLastError() != 0);
        // The log must be back at its outermost level, also after an operation that broke off
        // early.
        EXPECT_EQ(0, log.GetIndent());
        return done;
    }

private:
    IasProfile m_profile;
    std::string m_state;
};

} // namespace

TEST_P(NonsenseAnswers, GiveErrorCodesAtWorst)
{
    // One list for each answer, in the order of the answers. The first run only collects them and
    // changes nothing, so it has to succeed.
    std::vector<std::vector<Bytes>> forgeries;
    ASSERT_TRUE(runForged([&](const Bytes& command, Bytes& answer) {
        // These bits of the class byte mark a command under secure messaging.
        forgeries.push_back(distortions(answer, (command[0] & 0x0C) != 0));
    }));
    size_t refused = 0;
    for (size_t command = 0; command < forgeries.size(); ++command)
        for (const Bytes& forged : forgeries[command]) {
            SCOPED_TRACE("answer " + std::to_string(command) + " is " + ToHexText(forged.data(), forged.size()));
            // Starts at 0 in each run, so exactly one answer is replaced, the one with the same
            // position as in the first run.
            size_t count = 0;
            refused += !runForged([&](const Bytes&, Bytes& answer) {
                if (count++ == command)
                    answer = forged;
            });
        }
    // Some distortions do no harm and pass unnoticed, so not all need to be refused, but on
    // average more than one for each answer. With ten answers at least eleven runs must fail.
    EXPECT_GT(refused, forgeries.size());
}

INSTANTIATE_TEST_SUITE_P(, NonsenseAnswers, testing::ValuesIn(kOperations), testing::PrintToStringParamName());
