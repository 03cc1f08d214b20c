/// Counting and choosing key slots, and the records of containers on the card.
#include "md/container_map.h"
#include "tests/md/filled_card.h"

#include <gtest/gtest.h>

namespace {

// The expected texts in DescribesEverySlot show how to read a row. The first number is the key
// reference. In the second, 0x13 comes out as 16/2048, 0x15 as 16/4096 and 0x22 as 32/256. In the
// third, 0x19 comes out as sign and generate, 0x21 and 0x29 as sign and import, 0x22 as decipher
// and import. References start at 1, which lets the tables below use 0 for no slot.
IasProfile withOddSlots()
{
    IasProfile profile;
    profile.keySlots = {
        {1, 0x13, 0x11, 1, 5},    {2, 0x13, 0x19, 1, 5},    {3, 0x15, 0x19, 1, 0xFF},
        {4, 0x13, 0x29, 2, 5},    {5, 0x13, 0x21, 0xFF, 5}, {6, 0x13, 0x22, 1, 0xFF},
        {7, 0x15, 0x02, 1, 0xFF}, {8, 0x15, 0x22, 1, 0xFF}, {9, 0x22, 0x29, 1, 0xFF},
    };
    return profile;
}

/// Binds the slot to a container without putting a key there.
void bind(FilledCard& on, uint8_t index, uint8_t reference, uint8_t flags = kKeyMapValid | kKeyMapSignature)
{
    const CChannelLocker locker = on.lock();
    ASSERT_TRUE(on.card->key_map_items_read());
    ASSERT_TRUE(
        on.card->key_map_item_update(index, on.card->get_key_info_list()->find_by_key_reference(reference), flags));
}

// Creates a container record at a chosen index without giving it a key, and returns the error
// code, 0 on success.
unsigned long enter(FilledCard& on, uint8_t index, const std::string& name, uint8_t usage = kUsageSign)
{
    MD_CONTAINER_INFO container = containerRequest(kKeyKindRsa, 2048, usage);
    container.containerIndex = index;
    // copy() adds no terminating zero and cuts what is longer than the field, so an overlong name
    // arrives filling the whole field.
    name.copy(container.name, sizeof container.name);
    return on.errorOf(on.wrapper().CMapCreateContainer(&container));
}

} // namespace

TEST(FreeContainer, TakesTheFirstSlotThatFits)
{
    constexpr uint8_t kImportedSignatureKey = kUsageSign | kUsageImport;
    // An exact size wins over a remapped slot: 2048 bits go to slot 2, and only when that is taken
    // to slot 3, which has 4096 bits and is then remapped. 1024 bits have no slot of their own and
    // go to slot 3 at once. A size that no key can have, such as 2047, is not rounded up. 3072
    // bits for deciphering pass over slot 7, though it serves 4096 bits, and land in slot 8.
    const struct
    {
        uint8_t family;
        uint64_t bits;
        uint8_t usage;
        uint8_t used; // a slot, or 0
        uint8_t slot; // 0 for none
        bool remapped = false;
    } rows[] = {
        {kKeyKindRsa, 2048, kGeneratedSignatureKey, 0, 2},
        {kKeyKindRsa, 2048, kGeneratedSignatureKey, 2, 3, true},
        {kKeyKindRsa, 1024, kGeneratedSignatureKey, 0, 3, true},
        {kKeyKindRsa, 4096, kGeneratedSignatureKey, 3, 0},
        {kKeyKindRsa, 2048, kImportedSignatureKey, 0, 5},
        {kKeyKindRsa, 2048, kImportedExchangeKey, 0, 6},
        {kKeyKindRsa, 4096, kUsageDecipher, 0, 7},
        {kKeyKindRsa, 3072, kUsageDecipher, 0, 8, true},
        {kKeyKindRsa, 2047, kImportedExchangeKey, 0, 0},
        {kKeyKindEcc, 256, kImportedSignatureKey, 0, 0},
        {kKeyKindEcc, 2048, kImportedExchangeKey, 0, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        // A new card for each row, so that a slot bound in one row is free again in the next.
        FilledCard on(withOddSlots());
        // Bound without kKeyMapValid: a slot that belongs to a container counts as taken even
        // before the container is valid.
        if (row.used != 0)
            bind(on, 5, row.used, kKeyMapSignature);
        MD_CONTAINER_INFO request = containerRequest(row.family, row.bits, row.usage);
        EXPECT_EQ(row.slot != 0 ? 0ul : kScardNoKeyContainer, on.errorOf(on.wrapper().GetFreeContainer(&request)));
        // Without a fitting slot the reference in the request must stay 0.
        EXPECT_EQ(row.slot, request.keyReference);
        EXPECT_EQ(row.remapped, request.isRemapped);
    }
}

TEST(FreeContainer, TakesTheLowestIndexThatNeitherMapUses)
{
    FilledCard on(withOddSlots());
    ASSERT_EQ(0u, enter(on, 0, "first"));
    ASSERT_EQ(0u, enter(on, 3, "fourth"));
    bind(on, 1, 1);
    bind(on, 5, 2);
    // The container map holds 0 and 3 and the key map holds 1 and 5, which leaves these. Each
    // reservation uses up its index, so the next one moves on.
    for (const int expected : {2, 4, 6, 7, 8}) {
        ASSERT_EQ(0u, on.reserve(kKeyKindRsa, 2048, kUsageDecipher));
        EXPECT_EQ(expected, on.made.containerIndex);
    }
    // Only deciphering was asked for, yet import is reported as well: the flags tell what the slot
    // can do, not what the request said.
    EXPECT_TRUE(on.made.mayImport && on.made.mayDecipher && !on.made.maySign && !on.made.mayGenerate);
}

TEST(FreeContainer, IsAtLastOneWhoseKeyNeverCame)
{
    FilledCard on;
    const size_t count = on.containers().size();
    Bytes map(count * kMapRecordSize);
    for (size_t index = 0; index < count; ++index) {
        container_map_record record;
        record.flags = kContainerValid; // and no key size: perhaps another program's reservation
        StoreMapRecord(map.data(), index, record);
    }
    ASSERT_EQ(0u, on.write(kMscpDirectory, kContainerMapFile, map));
    // Every index has a valid record without a key size, and such a record must not be taken from
    // whoever reserved it.
    EXPECT_EQ(kScardNoKeyContainer, on.reserve(kKeyKindEcc, 256, kImportedExchangeKey));

    container_map_record record = LoadMapRecord(map.data(), 3);
    // With a key size in the record but no key behind it in the card, container 3 becomes the one
    // that may be reused.
    record.signatureKeyBits = 256;
    StoreMapRecord(map.data(), 3, record);
    ASSERT_EQ(0u, on.write(kMscpDirectory, kContainerMapFile, map));
    EXPECT_EQ(0u, on.import(EcTestKey(256)));
    EXPECT_EQ(3, on.made.containerIndex);
    record = LoadMapRecord(on.read(kMscpDirectory, kContainerMapFile).data(), 3);
    // The old size must be cleared when the new key goes to the other field: record 3 changes from
    // 256 and 0 to 0 and 256. Otherwise it would claim two keys.
    EXPECT_EQ(0, record.signatureKeyBits);
    EXPECT_EQ(256, record.exchangeKeyBits);
}

TEST(FreeContainer, LosesNoKeyToAZeroedContainerMap)
{
    FilledCard on;
    // Three different private values, so that signsWith can tell one key from another.
    const EcTestKey keys[] = {EcTestKey(256, Bytes(32, 1)), EcTestKey(256, Bytes(32, 2)), EcTestKey(256, Bytes(32, 3))};
    ASSERT_EQ(0u, on.import(keys[0]));
    ASSERT_EQ(0u, on.import(keys[1]));
    // Three zeroed records make containers 0 and 1 look free, and only the key map still knows of
    // their keys. The third import must therefore go to index 2 and overwrite neither.
    ASSERT_EQ(0u, on.write(kMscpDirectory, kContainerMapFile, Bytes(3 * kMapRecordSize)));
    ASSERT_EQ(0u, on.import(keys[2]));
    for (uint8_t index = 0; index < 3; ++index)
        EXPECT_TRUE(on.signsWith(index, keys[index])) << +index;
}

TEST(ContainerMapFile, ComesBackWithARecordForEveryKeyAfterItWasLost)
{
    FilledCard on;
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    ASSERT_EQ(0u, on.destroy(0));
    ASSERT_TRUE(on.wrapper().DeleteFile(kMscpDirectory, kContainerMapFile));

    ASSERT_EQ(0u, on.import(EcTestKey(256)));
    // Container 0 was destroyed before the file was lost, so it is free, while container 1 still
    // has its key.
    EXPECT_EQ(0, on.made.containerIndex);
    // Destroying needs a record, so this succeeds only if the new file got one for the key in
    // container 1 too.
    EXPECT_EQ(0u, on.destroy(1));
}

TEST(ContainerMapFile, GrowsByFreeRecordsAndNeverShrinks)
{
    FilledCard on;
    ASSERT_TRUE(on.wrapper().DeleteFile(kMscpDirectory, kContainerMapFile));
    EXPECT_EQ(kScardFileNotFound, on.errorOf(on.wrapper().CMapDestroyContainer(0)));
    ASSERT_EQ(0u, enter(on, 2, "AB"));
    // The container counter comes third and the file counter last, each in two bytes with the low
    // byte first: here 1 and 2.
    EXPECT_EQ(FromHexText("0000 0100 0200"), on.read(kRootDirectory, kCacheFile));
    // The two bytes are one character in UTF-8 and become the single UTF-16 unit E400 in the
    // record.
    ASSERT_EQ(0u, enter(on, 5, "\xC3\xA4", kUsageSign | kUsageDecipher));

    // A record has 86 bytes: 80 for the name in UTF-16, then flags, signature key size and
    // exchange key size, two bytes each. 0008 is 2048. A key that may also decipher has its size
    // in the exchange field alone.
    const Bytes signature = FromHexText("41004200") + Bytes(76) + FromHexText("0100 0008 0000");
    const Bytes exchange = FromHexText("E400") + Bytes(78) + FromHexText("0100 0000 0008");
    // Entering index 2 first writes two empty records, 172 bytes, and index 5 adds two more for 3
    // and 4.
    EXPECT_EQ(Bytes(172) + signature + Bytes(172) + exchange, on.read(kMscpDirectory, kContainerMapFile));

    EXPECT_TRUE(on.wrapper().CMapDestroyContainer(5));
    // The file still has six records after the last one was freed, so 5 was the highest index and
    // 6 is out of range.
    EXPECT_EQ(kScardInvalidValue, on.errorOf(on.wrapper().CMapDestroyContainer(6)));
    EXPECT_EQ(Bytes(172) + signature + Bytes(258), on.read(kMscpDirectory, kContainerMapFile));
    // Two calls succeeded since the last look and one was refused. Both counters rose by two, so
    // the refused call did not count.
    EXPECT_EQ(FromHexText("0000 0300 0400"), on.read(kRootDirectory, kCacheFile));
}

TEST(ContainerMapFile, TakesNoBadNameAndNoBrokenFile)
{
    FilledCard on;
    // The name field has room for 40 UTF-16 units with the terminating zero, so 39 characters fit
    // and 40 do not. The last name is not valid UTF-8.
    for (const std::string& name : {std::string(), std::string(40, 'n'), std::string(235, 'n'), std::string("\x80")})
        EXPECT_EQ(kScardInvalidValue, enter(on, 0, name));
    EXPECT_EQ(Bytes(), on.read(kMscpDirectory, kContainerMapFile));
    EXPECT_EQ(0u, enter(on, 0, std::string(39, 'n')));

    // 100 bytes are no whole number of records of 86. Such a file is reported and left as it is,
    // not repaired or overwritten.
    ASSERT_EQ(0u, on.write(kMscpDirectory, kContainerMapFile, noise(100)));
    EXPECT_EQ(kScardInvalidParameter, enter(on, 3, "name"));
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().CMapDestroyContainer(0)));
    EXPECT_EQ(noise(100), on.read(kMscpDirectory, kContainerMapFile));
    // Listing must still work, because the slots themselves are known without the map.
    EXPECT_EQ(16u, on.containers().size());
}

TEST(ContainerList, DescribesEverySlot)
{
    FilledCard on(withOddSlots());
    bind(on, 1, 3, kKeyMapValid | kKeyMapRemapped);
    bind(on, 0, 5, kKeyMapSignature);
    bind(on, 7, 9);
    // Two records only, so container 7 has a key but no record.
    container_map_record map[2] = {{{'o', 'l', 'd'}, kContainerValid},
                                   {{'m', 'e'}, kContainerValid | kContainerDefault}};
    ASSERT_TRUE(on.wrapper().WriteFile(kMscpDirectory, kContainerMapFile, map, sizeof map));

    // The unary plus prints the uint8_t members as numbers instead of characters.
    const auto describe = [](const MD_CONTAINER_INFO& one) {
        return (testing::Message() << +one.keyReference << " in " << +one.containerIndex << ": " << one.keyType << "/"
                                   << one.keyBits << (one.maySign ? " sign" : "")
                                   << (one.mayDecipher ? " decipher" : "") << (one.mayGenerate ? " generate" : "")
                                   << (one.mayImport ? " import" : "") << (one.isValid ? " valid" : "")
                                   << (one.isRemapped ? " remapped" : "") << (one.isDefault ? " default" : "") << " '"
                                   << one.name << "'")
            .GetString();
    };
    std::vector<MD_CONTAINER_INFO> all = on.containers();
    ASSERT_EQ(9u, all.size());
    EXPECT_EQ("3 in 1: 16/4096 sign generate valid remapped default 'me'", describe(all[2]));
    // Container 0 has a record named "old", but its key map entry is not valid, so neither the
    // name nor the valid flag shows.
    EXPECT_EQ("5 in 0: 16/2048 sign import ''", describe(all[4]));
    // A slot that is bound to no container has the index 255.
    EXPECT_EQ("6 in 255: 16/2048 decipher import ''", describe(all[5]));
    EXPECT_EQ("9 in 7: 32/256 sign import valid ''", describe(all[8]));

    ASSERT_TRUE(on.wrapper().DeleteFile(kMscpDirectory, kContainerMapFile));
    // Validity and remapping come from the key map and outlast the file. The name and the default
    // flag are lost with it.
    EXPECT_EQ("3 in 1: 16/4096 sign generate valid remapped ''", describe(on.containers()[2]));

    // One place too few: the call fails but reports the number it needs.
    uint64_t count = 8;
    EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().GetContainersInfo(all.data(), &count)));
    EXPECT_EQ(9u, count);
}

TEST(ContainerList, CountsOnlyValidContainersAsUsed)
{
    FilledCard on(withOddSlots());
    bind(on, 0, 2);
    bind(on, 1, 5, kKeyMapSignature);
    using Counts = std::array<uint64_t, 4>;
    // Each row expects all slots and free slots, then the same pair for a narrower choice. Kind 3
    // has five slots, the ones with 0x13. Slot 2 has a valid container, while slot 5 is bound to
    // one that is not valid, so four count as free. A kind without slots gives zeros and no error.
    const std::pair<unsigned long, Counts> rows[] = {{3, {5, 4, 3, 2}}, {7, {1, 1, 1, 1}}, {1, {}}, {0, {}}, {11, {}}};
    for (const auto& [kind, expected] : rows) {
        SCOPED_TRACE(kind);
        // The nines show that zeros were really written.
        Counts counts{9, 9, 9, 9};
        bool filled = false;
        EXPECT_TRUE(on.wrapper().GetContainersInfo(kind, &counts[0], &counts[1], &counts[2], &counts[3], &filled));
        EXPECT_TRUE(filled);
        EXPECT_EQ(expected, counts);
        EXPECT_TRUE(on.wrapper().GetContainersInfo(kind, &counts[0], &counts[1]));
        EXPECT_TRUE(on.wrapper().GetKeyInfo(kind, &counts[2], &counts[3], true));
        // Both shorter calls must give the first pair, the one for all slots.
        EXPECT_EQ((Counts{expected[0], expected[1], expected[0], expected[1]}), counts);
    }
}

TEST(ContainerList, TellsTheKeySizesOfAnAlgorithm)
{
    WrappedCard on;
    uint64_t minimum = 0;
    uint64_t maximum = 0;
    EXPECT_TRUE(on.wrapper().GetKeyInfo("RSA", &minimum, &maximum));
    EXPECT_EQ(std::pair(1024ul, 4096ul), std::pair(minimum, maximum));
    EXPECT_TRUE(on.wrapper().GetKeyInfo("ECC", &minimum, &maximum));
    EXPECT_EQ(std::pair(224ul, 521ul), std::pair(minimum, maximum));
    for (const char* wrong : {"rsa", "DSA", static_cast<const char*>(nullptr)})
        EXPECT_EQ(kScardInvalidParameter, on.errorOf(on.wrapper().GetKeyInfo(wrong, &minimum, &maximum)));

    // Slot 9 is the only EC slot in this profile, so the smallest and the largest size are both
    // 256.
    WrappedCard withoutEcExchange(withOddSlots());
    EXPECT_TRUE(withoutEcExchange.wrapper().GetKeyInfo("ECC", &minimum, &maximum));
    EXPECT_EQ(std::pair(256ul, 256ul), std::pair(minimum, maximum));
}

TEST(ContainerList, TellsWhichPinGuardsAKey)
{
    // Slot 2 shows what the answer depends on: it is ROLE_3 when signing in layout 3, but
    // ROLE_USER in layout 1 or when not signing.
    const struct
    {
        uint8_t layout;
        uint8_t slot;
        bool sign;
        uint32_t role;
    } rows[] = {
        {3, 1, true, ROLE_3},      {2, 2, true, ROLE_3},    {1, 2, true, ROLE_USER}, {3, 2, false, ROLE_USER},
        {3, 4, false, ROLE_ADMIN}, {3, 3, true, ROLE_USER}, {3, 5, true, ROLE_USER},
    };
    for (const auto& row : rows) {
        IasProfile profile = withOddSlots();
        profile.layout = row.layout;
        FilledCard on(profile);
        bind(on, 0, row.slot);
        uint32_t role = 0;
        EXPECT_TRUE(on.wrapper().GetContainerRole(0, &role, row.sign));
        EXPECT_EQ(row.role, role) << &row - rows;
        // Index 1 exists but has no key, while 9 lies beyond the nine slots, 0 to 8. The two cases
        // have different error codes.
        EXPECT_EQ(kScardNoKeyContainer, on.errorOf(on.wrapper().GetContainerRole(1, &role, row.sign)));
        EXPECT_EQ(kErrorNotFound, on.errorOf(on.wrapper().GetContainerRole(9, &role, row.sign)));
    }
}
