/*
 * Turns a card's key record into a slot that tells what its key may do, and asks the card for what
 * the record doesn't hold. A lookup by container index goes through the card's key map, copies the
 * record it finds and keeps the container's map flags with it. Those flags later decide whether
 * the kind of key is taken from the record or worked out from the public key on the card. Reading
 * a public key first addresses the slot in the key object, then lets the applet fill that object.
 */
#include "md/containers/key_slot.h"

#include "common/log/log.h"
#include "md/pins/pin_roles.h"
#include "md/refusal.h"

namespace {

// Serves both as the starting value and as the record's own way of saying that no environment is
// named.
constexpr uint8_t kNoEnvironment = 0xFF;

/// Of the modulus or the public point.
uint64_t ReadPublicLength(const md_key_slot& slot, c_ias_applet& applet, c_ias_applet_key&& key, uint32_t value)
{
    const uint8_t* data = nullptr;
    uint64_t length = 0;
    // The same object is request and answer: it goes out with the slot's reference and comes back
    // with the value whose length is wanted.
    slot.ReadPublicKey(applet, key);
    require_ias(key.get_bytes(value, &data, &length), kErrorNotFound);
    return length;
}

} // namespace

// The attributes are read from the member copy, not from the argument. One missing attribute is
// enough to throw, so a constructed slot has its reference, algorithm and usage.
md_key_slot::md_key_slot(const c_ias_key_info& record, uint8_t flags) : info(record), mapFlags(flags)
{
    require_ias(info.get_byte(kKeyReference, &reference) && info.get_byte(kKeyAlgorithm, &algorithm) &&
                    info.get_byte(kKeyUsage, &usage),
                kErrorNotFound);
}

void md_key_slot::Describe(MD_CONTAINER_INFO& container) const
{
    container.keyReference = reference;
    container.maySign = Allows(kKeyMaySign);
    container.mayDecipher = Allows(kKeyMayDecipher);
    container.mayGenerate = Allows(kKeyMayBeGenerated);
    container.mayImport = Allows(kKeyMayBeImported);
}

void md_key_slot::Address(c_ias_applet_key& key) const
{
    require_ias(key.set_byte(kObjectReference, reference) && key.set_int(kKeyPurpose, kPurposeSignatureKey),
                kErrorNotEnoughMemory);
}

void md_key_slot::ReadPublicKey(c_ias_applet& applet, c_ias_applet_key& key) const
{
    Address(key);
    require_ias(applet.get_data(key), applet);
}

// A remapped container holds a key of another kind than its slot, so the record's algorithm would
// give the wrong size. The length of the modulus or public point is measured instead.
s_ias_key_kind md_key_slot::ReadKeyKind(c_ias_applet& applet, uint8_t containerIndex) const
{
    s_ias_key_kind kind{};
    if (mapFlags & kKeyMapRemapped) {
        LogPrint(LOG_WARNING, "Remapped key container [bContainerIndex=%d]\n", containerIndex);
        if (IsEcc())
            kind = key_kind_by_public_length(kKeyKindEcc,
                                             ReadPublicLength(*this, applet, c_ias_applet_key_ecc(), kEccPublicPoint));
        else if (IsRsa())
            kind = key_kind_by_public_length(kKeyKindRsa,
                                             ReadPublicLength(*this, applet, c_ias_applet_key_rsa(), kRsaModulus));
    }
    // Covers the ordinary container, and also a remapped one whose public length matched no known
    // kind.
    return kind.algorithm != 0 ? kind : key_kind_by_algorithm(algorithm);
}

// Falls back to the user's role in three cases: the attribute is absent, it holds 0xFF, or the
// environment names no PIN. An environment that can't be read throws instead.
unsigned long md_key_slot::ReadGuardingRole(c_ias_card& card, e_ias_key_attribute environmentAttribute) const
{
    uint8_t number = kNoEnvironment;
    if (!info.get_byte(environmentAttribute, &number) || number == kNoEnvironment)
        return ROLE_USER;
    c_ias_applet_env environment;
    require_ias(card.env_read(number, environment), card);
    uint8_t pin = 0;
    return c_ias_card::get_pin_reference(environment, &pin) ? GetPinRole(pin) : ROLE_USER;
}

const c_ias_key_info_list& ProvideKeySlots(c_ias_card& card)
{
    // Version 0 marks a list that has not been read. The returned reference is to the card's own
    // list, so callers that keep a record copy it into an md_key_slot.
    require_ias(card.get_key_info_list()->get_version() != 0 || card.key_items_read(), card);
    return *card.get_key_info_list();
}

// Tells two failures apart: a lookup that fails throws the card's error, while an entry found
// without a key record gives an empty result.
std::optional<md_key_slot> FindContainerSlot(c_ias_card& card, uint8_t index, bool refresh)
{
    const c_ias_key_info* record = nullptr;
    uint8_t flags = 0;
    if (!card.key_map_item_find(index, &record, &flags, refresh))
        Refuse(card.get_last_error(), "Container not found [bContainerIndex=%d]\n", index);
    if (record == nullptr) {
        LogPrint(LOG_ERROR, "Container not valid [bContainerIndex=%d]\n", index);
        return std::nullopt;
    }
    return md_key_slot(*record, flags);
}

md_key_slot RequireContainerSlot(c_ias_card& card, uint8_t index, bool refresh)
{
    const std::optional<md_key_slot> slot = FindContainerSlot(card, index, refresh);
    require_ias(slot.has_value(), kScardNoKeyContainer);
    return *slot;
}
