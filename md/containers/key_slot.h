/// One of the card's places for a key, as the operations on containers and keys see it.
#pragma once

#include "ias/card/ias_card.h"
#include "md/key_records.h"

#include <optional>

/// A copy: it stays good when the card object reads its lists again. Failures are thrown as c_ias_exception.
struct md_key_slot
{
    /// Throws kErrorNotFound for an incomplete record.
    explicit md_key_slot(const c_ias_key_info& record, uint8_t flags = 0);

    bool IsRsa() const { return (algorithm & kKeyKindRsa) != 0; }
    bool IsEcc() const { return (algorithm & kKeyKindEcc) != 0; }
    bool Allows(uint8_t usageBit) const { return (usage & usageBit) != 0; }
    /// What the hooks are told.
    bool IsForSigning() const { return !Allows(kKeyMayDecipher); }

    /// Fills in the key reference and what the slot allows.
    void Describe(MD_CONTAINER_INFO& container) const;
    /// Makes the object stand for the key in this slot.
    void Address(c_ias_applet_key& key) const;
    void ReadPublicKey(c_ias_applet& applet, c_ias_applet_key& key) const;
    /// The kind of the key itself, which in a remapped container is not that of the slot.
    s_ias_key_kind ReadKeyKind(c_ias_applet& applet, uint8_t containerIndex) const;
    /// The role whose PIN guards the security environment that the attribute names; the user where it names none.
    unsigned long ReadGuardingRole(c_ias_card& card, e_ias_key_attribute environmentAttribute) const;

    c_ias_key_info info;
    uint8_t reference = 0;
    uint8_t algorithm = 0;
    uint8_t usage = 0;
    uint8_t mapFlags; // of its container
};

/// The card's list of key slots, which is read when that has not been done yet.
const c_ias_key_info_list& ProvideKeySlots(c_ias_card& card);

/// Nothing for a container without a key. `refresh` reads the key map first.
std::optional<md_key_slot> FindContainerSlot(c_ias_card& card, uint8_t index, bool refresh);
/// Throws kScardNoKeyContainer for a container without a key.
md_key_slot RequireContainerSlot(c_ias_card& card, uint8_t index, bool refresh);
