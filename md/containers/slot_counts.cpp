/// How many keys the card has room for, and of which sizes.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/containers/key_slot.h"
#include "md/files/file_path.h"
#include "md/optional_output.h"

#include <algorithm>

namespace {

// One row for each name that GetKeyInfo accepts. The usages are asked about one after the other
// and their size ranges are merged.
constexpr struct key_algorithm
{
    const char* name;
    uint8_t family;
    uint8_t usages[2]; // a slot counts when it has all bits of one of them
} kAlgorithms[] = {
    {"RSA", kKeyKindRsa, {kKeyMaySign, kKeyMayDecipher}},
    {"ECC", kKeyKindEcc, {kKeyMaySign, kKeyMaySign | kKeyMayDecipher}},
};

// The comparison is exact, so "rsa" is not found. A null name fails in the same way as an unknown
// one, with kScardInvalidParameter.
const key_algorithm& RequireAlgorithm(const char* name)
{
    for (const key_algorithm& algorithm : kAlgorithms)
        if (name != nullptr && strcmp(name, algorithm.name) == 0)
            return algorithm;
    throw c_ias_exception(kScardInvalidParameter);
}

// Counts are gathered in 32 bits, as the card object takes them, and widened when told to the
// caller. Both start at 0, which is what the caller sees when nothing has been filled in.
struct slot_count
{
    uint32_t total = 0;
    uint32_t free = 0;

    void TellTo(uint64_t* totalOutput, uint64_t* freeOutput) const
    {
        Tell(totalOutput, total);
        Tell(freeOutput, free);
    }
};

} // namespace

// Gives the smallest and the largest key size over the slots of one algorithm. It runs outside the
// usual card access and enters OnCard only while the list of slots is still unread.
bool CMDWrapper::GetKeyInfo(const char* algorithm, uint64_t* minimum, uint64_t* maximum)
{
    LogEnter("CMDWrapper::GetKeyInfo(%s,%p,%p)\n", OrNull(algorithm), static_cast<void*>(minimum),
             static_cast<void*>(maximum));
    return RunWithoutCard(__func__, [&] {
        require_ias(m_card != nullptr, kScardInvalidParameter);
        const key_algorithm& wanted = RequireAlgorithm(algorithm);
        const c_ias_key_info_list& slots = *m_card->get_key_info_list();
        if (slots.get_version() == 0) // the slots never change: only the first question goes to the card
            OnCard([&] { ProvideKeySlots(*m_card); });

        // Zero stands for no size found yet. It is also what the caller is told when no slot of
        // this algorithm matches either usage.
        uint32_t smallest = 0;
        uint32_t largest = 0;
        for (const uint8_t usage : wanted.usages) {
            uint32_t from = 0;
            uint32_t to = 0;
            slots.key_sizes(wanted.family, usage, &from, &to);
            // A usage without slots reports 0 and must be passed over, or it would pull the
            // minimum down to 0. Ranges of 1024 to 2048 and 2048 to 4096 merge into 1024 and 4096.
            if (from != 0 && (smallest == 0 || from < smallest))
                smallest = from;
            largest = std::max(largest, to);
        }
        Tell(minimum, smallest);
        Tell(maximum, largest);
    });
}

// Counts the slots of one kind. Unlike the two GetContainersInfo methods below, it reports failure
// when the card object can't give the counts.
bool CMDWrapper::GetKeyInfo(unsigned long kind, uint64_t* total, uint64_t* free, bool refresh)
{
    LogEnter("CMDWrapper::GetKeyInfo(0x%.8lx,%p,%p,%s)\n", kind, static_cast<void*>(total), static_cast<void*>(free),
             TrueFalse(refresh));
    // Declared outside the steps so that the outputs are written after a failure too; they are 0
    // when the steps ended before the counting.
    slot_count count;
    const bool done = Run(__func__, [&] {
        // With refresh the key map is read anew before counting, and a failed read ends the steps.
        // Without it the left side is true and the card is not asked.
        require_ias(!refresh || m_card->key_map_items_read(), *m_card);
        require_ias(m_card->key_items_info(key_kind_by_number(kind).algorithm, &count.total, &count.free), *m_card);
    });
    count.TellTo(total, free);
    return done;
}

// Programs show the counts of these two, and take 0 for an answer where the card gives none.

bool CMDWrapper::GetContainersInfo(unsigned long kind, uint64_t* total, uint64_t* free)
{
    LogEnter("CMDWrapper::GetContainersInfo(0x%.8lx,%p,%p)\n", kind, static_cast<void*>(total),
             static_cast<void*>(free));
    return Run(__func__, [&] {
        // A failed count is deliberately not turned into an error: the zeros set here go out as
        // the answer and the call still succeeds.
        slot_count all;
        (void)m_card->key_items_info(key_kind_by_number(kind).algorithm, &all.total, &all.free);
        all.TellTo(total, free);
    });
}

bool CMDWrapper::GetContainersInfo(unsigned long kind, uint64_t* total, uint64_t* free, uint64_t* signatureTotal,
                                   uint64_t* signatureFree, bool* filled)
{
    LogEnter("CMDWrapper::GetContainersInfo(0x%.8lx,%p,%p,%p,%p,%p)\n", kind, static_cast<void*>(total),
             static_cast<void*>(free), static_cast<void*>(signatureTotal), static_cast<void*>(signatureFree),
             static_cast<void*>(filled));
    return Run(__func__, [&] {
        slot_count all;
        // Kept apart from the total for all slots, so that one question to the card object fills
        // both pairs.
        slot_count signature;
        (void)m_card->key_items_info(key_kind_by_number(kind).algorithm, &all.total, &all.free, &signature.total,
                                     &signature.free);
        all.TellTo(total, free);
        signature.TellTo(signatureTotal, signatureFree);
        // Set once the counts have been told. It is true as well when the card object gave none,
        // and it is not written when Run ends before this point.
        Tell(filled, true);
    });
}
