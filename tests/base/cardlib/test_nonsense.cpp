/// A card that answers nonsense gets error codes. The sanitizers see the rest.
#include "base/cardlib/transport/size_code.h"
#include "tests/base/cardlib/test_cards.h"

#include <random>

namespace {

/// A day in the life of a token; it goes on after every failure.
void UseEverything(BKMD_CARD_DATA& card)
{
    // Results are dropped from here on: a step that failed is followed by the next one, which
    // meets whatever state the failure left in the card data and in the shared buffer.
    for (uint32_t type : {1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 257})
        (void)BKMD_GetInfo(card, &card.info, type);
    BKMD_HasDeviceCertificate(card, nullptr);
    CCardBuffer buffer;
    (void)BKMD_Authenticate(card, 2, BKMD_AUTHENTICATION_PIN_GENERATE_SESSION, "1234", 4, &buffer, nullptr, false);
    (void)BKMD_ChangeAuthenticator(card, 2, BKMD_AUTHENTICATION_PIN, "1234", 4, "1234", 4, 3, nullptr, false);
    (void)BKMD_Authenticate(card, 2, BKMD_AUTHENTICATION_PIN, "1234", 4, nullptr, nullptr, false);

    Bytes data = MakeNoise(600, 1, 16);
    (void)BKMD_CreateFile(card, "bk_p11", "data00", data.data(), data.size(), BK_MD_ACCESS_PUBLIC);
    (void)BKMD_ReadFile(card, "bk_p11", "data00", &buffer);
    (void)BKMD_ReadDeviceCertificate(card, buffer);
    (void)BKMD_OperationChangeCache(card, BK_MD_OPERATION_CHANGE_CACHE_FILES);
    BKMD_CONTAINERS_INFO list;
    (void)BKMD_Usage_GetContainersInfo(BKMD_Usage_MakeTable(card), list);

    (void)BKMD_CreateContainer(card, MakeKeyParams(1, 0, 1024, true));
    (void)BKMD_OpenSM(card, "MK", 0, 0, BK_MD_SM_LEVEL_KEY_USE);
    (void)BKMD_RSASign(card, 0, 0, data.data(), 128, buffer, true);
    // The length goes in and comes out, and the block is deciphered in place, so data cannot be
    // const; 256 stays within its 600 bytes.
    size_t length = 256;
    (void)BKMD_RSADecrypt(card, 0, 0, data.data(), length);
    BKMD_CloseSM(card);
    (void)BKMD_FreeNonAuthenticated(card);
}

Bytes Spoil(Bytes answer, std::mt19937& random)
{
    const Bytes statuses[] = {Hex("9000"), Hex("9000"), Hex("6100"), Hex("6108"), Hex("6C08"), Hex("6A83")};
    // An answer needs at least its two status bytes, or this subtraction would wrap around.
    const size_t dataLength = answer.size() - 2;
    switch (random() % 4) {
    case 0:
        answer[random() % std::min<size_t>(answer.size(), 12)] = random(); // where the lengths and counts stand
        return answer;
    case 1:
        answer[random() % answer.size()] = random();
        return answer;
    case 2:
        // Keeps anything from none to all of the data; adding 1 also avoids a division by zero
        // when the answer was only a status.
        return slice(answer, 0, random() % (dataLength + 1)) + statuses[random() % 6];
    default:
        return slice(answer, 0, dataLength) +
               MakeNoise(random() % (random() % 2 ? 9 : 520), random(), 1 + random() % 256) + statuses[random() % 6];
    }
}

} // namespace

TEST(Nonsense, InAnyAnswerDoesNoHarm)
{
    EidProfile profile;
    profile.deviceCertificate = profile.recyclable = true;
    // What the card answers when all goes well, by the header of the command.
    std::map<Bytes, std::vector<Bytes>> answers;
    {
        CConnectedCard card(profile);
        // Records the answers of one good run in their order, under the first four bytes of the
        // command, for the spoiled runs below to replay.
        card.answer = [&](const Bytes& command) {
            return answers[slice(command, 0, 4)].emplace_back(card.chip.transmit(command));
        };
        UseEverything(card);
    }
    for (uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        // Declared before the card, as random is, because the card's callback refers to both and
        // they have to outlive it.
        std::map<Bytes, size_t> given;
        CTestCard card;
        card.transport.protocol = seed % 2 ? BK_MD_PROTOCOL_T0 : BK_MD_PROTOCOL_T1;
        card.answer = [&](const Bytes& command) {
            const auto known = answers.find(slice(command, 0, 4));
            // Answers to one header are replayed in turn and then from the start again: with two
            // recorded, the third use gets the first. A header that the good run never sent gets a
            // bare 9000.
            const Bytes answer =
                known != answers.end() ? known->second[given[known->first]++ % known->second.size()] : Hex("9000");
            // Seeds divisible by 15 spoil every answer, since a remainder by 1 is always 0. Seed
            // 14 spoils about one in 15, so its run gets further before it goes wrong.
            return random() % (1 + seed % 15) == 0 ? Spoil(answer, random) : answer;
        };
        UseEverything(card);
        // Lengths and statuses that the card makes up must not keep the library sending, nor let
        // it take memory or count PINs without a bound.
        EXPECT_LT(card.TakeSent().size(), 2000u);
        EXPECT_LE(CTestMemory::largest, 512u * 256);
        EXPECT_LE(card.info.pinCount, kMostPinEntries);
    }
}

TEST(Nonsense, InAStoredFileIsAnError)
{
    CConnectedCard card;
    card.LogIn();
    ASSERT_EQ(kOk, card.Create("bk_p11", "data00", MakeNoise(3000, 1, 8)));
    // A reference into the simulated card, so the changes below reach what the library will read
    // next.
    EidFiles::File& file = *card.chip.files().find("bk_p11", "data00");
    const Bytes good = file.stored;
    int accepted = 0;
    for (uint32_t seed = 0; seed < 300; ++seed) {
        file.stored = seed % 2 ? good : MakeNoise(1 + seed * 7, seed, 1 + seed % 256);
        file.stored[seed * 31 % file.stored.size()] ^= 1 << seed % 8;
        // Odd seeds keep the true length, so that only the flipped bit is wrong. Seed 2 claims 19
        // bytes for 15 stored ones, and seeds divisible by 4 claim the largest size.
        file.plainLength = seed % 2 ? 3000 : seed % 4 ? 1 + seed * 9 : kLargestCodedSize;
        CCardBuffer data;
        const BKMD_RESULT result = BKMD_ReadFile(card, "bk_p11", "data00", &data);
        ASSERT_TRUE(result == 0 || result == SCARD_E_UNEXPECTED) << seed;
        accepted += result == 0;
    }
    EXPECT_LE(accepted, 6); // a checksum of one byte lets one in 256 pass
    EXPECT_LT(CTestMemory::largest, 1000000u);
}
