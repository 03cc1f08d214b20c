/// What the card's containers hold: their names, their public keys, and the PINs that guard them.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/container_map.h"
#include "md/containers/curve_values.h"
#include "md/containers/key_slot.h"

#include <algorithm>

namespace {

// Joins three sources: the slot gives the kind of key, the key map gives the index and the flags,
// and the container map gives the name.
MD_CONTAINER_INFO DescribeSlot(c_ias_card& card, const md_key_slot& slot, CMapRecordWrapper& map)
{
    MD_CONTAINER_INFO container;
    slot.Describe(container);
    container.keyBits = key_kind_by_algorithm(slot.algorithm).bits;
    container.keyType = slot.algorithm & (slot.IsRsa() ? kKeyKindRsa : kKeyKindEcc);

    uint8_t flags = 0;
    // A slot that no container uses is still listed, with kNoContainerIndex in place of an index.
    if (!card.key_map_item_find(&slot.info, &container.containerIndex, &flags))
        container.containerIndex = kNoContainerIndex;
    container.isValid = (flags & kKeyMapValid) != 0;
    container.isRemapped = (flags & kKeyMapRemapped) != 0;

    MD_CMAP_RECORD_INFO record;
    // The container map is asked only for a container that the key map calls valid. A record that
    // can't be read costs the name and the default mark, not the whole entry.
    if (container.isValid && map.GetByIndex(container.containerIndex, &record)) {
        memcpy(container.name, record.name, sizeof container.name);
        container.isDefault = record.isDefault;
    }
    return container;
}

/// Always the length, and the bytes where there is room for them. No part of another value stays behind.
void CopyValue(const c_ias_applet_key& key, uint32_t id, MD_BUFFER& value)
{
    const uint8_t* data = nullptr;
    if (!key.get_bytes(id, &data, &value.length))
        value.length = 0;
    // On entry the size of bytes is the room the caller offers. For a modulus of 256 bytes, room
    // for 128 gives length 256 and no bytes, while room for 512 gives length 256 and bytes cut to
    // 256. A value that the key lacks gives length 0 and no bytes.
    if (value.bytes.size() >= value.length)
        value.bytes.assign(data, data + value.length);
    else
        value.bytes.clear();
}

void CopyCurveName(const c_ias_applet_key_ecc& key, char (&oid)[kCurveOidCapacity])
{
    const uint8_t* text = nullptr;
    uint64_t length = 0;
    // The length must be strictly smaller than the array, because copy_n returns the place behind
    // the last character and the terminating zero goes there.
    if (key.get_bytes(kEccOid, &text, &length) && length < sizeof oid)
        *std::copy_n(text, length, oid) = 0;
}

/// Returns the key reference.
uint8_t ReadContainerKey(c_ias_card& card, uint8_t index, bool refresh, uint8_t family, c_ias_applet_key& key)
{
    const md_key_slot slot = RequireContainerSlot(card, index, refresh);
    // The family is checked before the read, so an RSA key object is never filled from an EC slot,
    // nor the reverse.
    require_ias((slot.algorithm & family) != 0, kScardInvalidParameter);
    slot.ReadPublicKey(*card.get_applet(), key);
    return slot.reference;
}

} // namespace

bool CMDWrapper::GetContainersInfo(MD_CONTAINER_INFO* containers, uint64_t* count)
{
    LogEnter("CMDWrapper::GetContainersInfo(%p,%p)\n", static_cast<void*>(containers), static_cast<void*>(count));
    const auto checkArguments = [&] { require_ias(count != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        const c_ias_key_info_list& slots = ProvideKeySlots(*m_card);
        const uint32_t needed = slots.get_count();
        // A null array is a question for the size: *count gets the number of slots and the call
        // succeeds. An array that is too small also gets the number, but the call fails. With 12
        // slots and *count at 5, *count becomes 12 and no entry is written.
        if (containers == nullptr || *count < needed) {
            *count = needed;
            require_ias(containers == nullptr, kScardInvalidParameter);
            return;
        }
        // DescribeSlot looks up each slot in the key map, so the map has to be read before the
        // loop.
        require_ias(m_card->key_map_items_read(), *m_card);
        CBuffer content;
        // A missing map is no error here. The content stays empty, the view is empty too, and the
        // containers are listed without names from it.
        ReadContainerMap(content);
        CMapRecordWrapper map(content.GetData(), content.GetLength());
        // The reference shows the list as it is now, while needed was taken before the key map was
        // read. The smaller number stays within both the caller's array and the list.
        for (uint32_t position = 0; position < std::min(needed, slots.get_count()); ++position)
            containers[position] = DescribeSlot(*m_card, md_key_slot(*slots.get_at(position)), map);
    });
}

bool CMDWrapper::GetContainerValue(uint8_t index, MD_RSA_PUBLIC_KEY* key)
{
    LogEnter("CMDWrapper::GetContainerValue(%d,%p)\n", index, static_cast<void*>(key));
    const auto checkArguments = [&] { require_ias(key != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        c_ias_applet_key_rsa onCard;
        // The caller sizes the bytes of modulus and publicExponent beforehand, as CopyValue takes
        // that size for the room. An index that holds an EC key fails with kScardInvalidParameter.
        key->keyReference = ReadContainerKey(*m_card, index, RefreshesKeyMap(), kKeyKindRsa, onCard);
        CopyValue(onCard, kRsaModulus, key->modulus);
        CopyValue(onCard, kRsaPublicExponent, key->publicExponent);
    });
}

bool CMDWrapper::GetContainerValue(uint8_t index, MD_ECC_PUBLIC_KEY* key)
{
    LogEnter("CMDWrapper::GetContainerValue(%d,%p)\n", index, static_cast<void*>(key));
    const auto checkArguments = [&] { require_ias(key != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        c_ias_applet_key_ecc onCard;
        key->keyReference = ReadContainerKey(*m_card, index, RefreshesKeyMap(), kKeyKindEcc, onCard);
        CopyCurveName(onCard, key->params.oid);
        // The table pairs each number on the card with its member, so a number added there is
        // copied here too. Each has its own room and length.
        for (const md_curve_value& value : kCurveValues)
            CopyValue(onCard, value.onCard, key->params.*value.member);
        CopyValue(onCard, kEccPublicPoint, key->point);
    });
}

bool CMDWrapper::GetContainerRole(uint8_t index, uint32_t* role, bool sign)
{
    LogEnter("CMDWrapper::GetContainerRole(%d,%p,%s)\n", index, static_cast<void*>(role), TrueFalse(sign));
    const auto checkArguments = [&] { require_ias(role != nullptr, kScardInvalidParameter); };
    return Run(__func__, checkArguments, [&] {
        uint8_t state = kSignPinNone;
        // A state that can't be read counts as no signature PIN, and the call goes on.
        const bool hasSignaturePin = m_card->sign_pin_state_read(&state) && state != kSignPinNone;
        const md_key_slot slot = RequireContainerSlot(*m_card, index, RefreshesKeyMap());
        // All three conditions must hold: the caller wants to sign, the card has a signature PIN,
        // and the key is a signature key. If one fails, as with sign set on a card without that
        // PIN, the role comes from kKeyEnvironment.
        const bool needsSignaturePin = sign && hasSignaturePin && slot.info.is_signature_key();
        *role = static_cast<uint32_t>(
            slot.ReadGuardingRole(*m_card, needsSignaturePin ? kKeySignEnvironment : kKeyEnvironment));
        LogPrint(LOG_INFO, "Container [bContainerIndex=%d] role : %d\n", index, static_cast<int>(*role));
    });
}
