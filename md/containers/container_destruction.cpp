/// How the card wrapper takes keys out of their containers.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/container_map.h"
#include "md/containers/key_slot.h"
#include "md/notified_step.h"
#include "md/pins/pin_status.h"
#include "md/variant/admin_rights.h"

namespace {

// An unknown state counts as not authenticated and leaves no line in the log. A known one is
// logged whichever way it went.
bool TellState(const char* who, std::optional<bool> authenticated)
{
    if (authenticated)
        LogPrint(LOG_INFO, "### %s %sauthenticated!\n", who, *authenticated ? "" : "NOT ");
    return authenticated.value_or(false);
}

void RequireUserOrAdmin(c_ias_applet& applet)
{
    // All three states are asked before the decision, so the log shows each known one even when
    // the first would be enough. One authenticated role suffices.
    const bool adminKey = TellState("ROLE_ADMIN(KEY)", QueryAdminKey(applet));
    const bool admin = TellState("ROLE_ADMIN(PIN)", QueryRolePin(applet, ROLE_ADMIN));
    const bool user = TellState("ROLE_USER(PIN)", QueryRolePin(applet, ROLE_USER));
    require_ias(adminKey || admin || user, kScardSecurityViolation);
}

/// Only a slot that takes imported keys can be emptied. Another keeps its key until the next one is generated.
void InvalidateKey(c_ias_applet& applet, CMDNotify& notify, uint8_t index, const md_key_slot& slot,
                   c_ias_applet_key&& key)
{
    slot.Address(key);
    // A refusal here stops the destruction before the key is invalidated, and the error is the one
    // that notify holds.
    require_ias(notify.OnKeyDestroyBegin(0, index, slot.IsForSigning()), notify);
    // For a slot that takes no imported keys the condition is true before invalidate is reached,
    // so the step succeeds without a call to the applet.
    RunAndTell(notify, &CMDNotify::OnKeyDestroyEnd,
               [&] { require_ias(!slot.Allows(kKeyMayBeImported) || applet.invalidate(key), applet); });
}

void DestroyWithCertificates(CMDWrapper& wrapper, uint8_t index)
{
    // DestroyContainer reports a missing file only after the key and its key map entry are dealt
    // with, so the rest can go on. Other errors end the work here, with the container map record
    // still in place.
    require_ias(wrapper.DestroyContainer(index) || wrapper.GetLastError() == kScardFileNotFound, wrapper);
    for (const bool exchange : {true, false}) {
        card_file_name certificate;
        CMDWrapper::ConstructCertificateFileName(index, exchange, certificate);
        (void)wrapper.DeleteFile(kMscpDirectory, certificate); // it has one of the two at most
    }
    // The record goes last. If a step above throws, the record stays valid, and
    // DestroyAllContainers can find the container by it in a later run.
    require_ias(wrapper.CMapDestroyContainer(index), wrapper);
}

/// An interrupted creation or destruction leaves a container that only the container map knows.
void DestroyWithoutKeys(CMDWrapper& wrapper, CBuffer& mapContent, uint32_t slotCount)
{
    // The view shows the map as it was read. CMapDestroyContainer works on a copy of its own,
    // which does no harm here because each index is visited once.
    CMapRecordWrapper map(mapContent.GetData(), mapContent.GetLength());
    // The bound keeps the index below the value that stands for no container. With 300 slots and
    // no such bound, a uint8_t would wrap from 255 to 0 and the loop would never end.
    for (uint8_t index = 0; index < std::min<uint32_t>(slotCount, kNoContainerIndex); ++index) {
        MD_CMAP_RECORD_INFO record;
        // An index past the end of the map fails here and is skipped, so the map may have fewer
        // records than the card has slots.
        if (!map.GetByIndex(index, &record) || !record.isValid)
            continue;
        card_file_name extension;
        CMDWrapper::ConstructContainerFileName(index, extension);
        (void)wrapper.DeleteFile(kP11Directory, extension); // it may never have had one
        DestroyWithCertificates(wrapper, index);
    }
}

} // namespace

bool CMDWrapper::DestroyContainer(uint8_t index)
{
    LogEnter("CMDWrapper::DestroyContainer(%d)\n", index);
    return Run(__func__, [&] {
        // An index without a slot is a success with nothing done, and this lets DestroyWithoutKeys
        // use the same path for containers that have no key.
        const std::optional<md_key_slot> slot = FindContainerSlot(*m_card, index, RefreshesKeyMap());
        if (!slot)
            return;
        CMDNotify notify(m_card);
        PrepareSecureChannel(&notify);
        RequireUserOrAdmin(Applet());
        if (slot->IsRsa())
            InvalidateKey(Applet(), notify, index, *slot, c_ias_applet_key_rsa());
        else if (slot->IsEcc())
            InvalidateKey(Applet(), notify, index, *slot, c_ias_applet_key_ecc());
        // The entry is cleared only after the key was dealt with. If that step throws, the key map
        // still leads to the key and the call can be repeated.
        require_ias(m_card->key_map_item_update(index, &slot->info, 0), *m_card);
        m_card->key_map_items_dump();

        card_file_name extension;
        ConstructContainerFileName(index, extension);
        // Both a missing directory and a missing file come out as kScardFileNotFound, the one code
        // that DestroyWithCertificates accepts. A caller that gets it must know that the key map
        // entry is already cleared.
        if (!DeleteFile(kP11Directory, extension)) // a card gets the directory only with its first file
            throw c_ias_exception(m_lastError == kScardDirNotFound ? kScardFileNotFound : m_lastError);
    });
}

bool CMDWrapper::DestroyAllContainers()
{
    LogEnter("CMDWrapper::DestroyAllContainers()\n");
    return Run(__func__, [&] {
        require_ias(m_card->key_map_items_read(), *m_card);
        int cursor = -1;
        while (const c_ias_key_info* record = m_card->get_key_info_list()->next(cursor)) {
            uint8_t index = 0;
            uint8_t flags = 0;
            if (m_card->key_map_item_find(record, &index, &flags))
                DestroyWithCertificates(*this, index);
        }
        // The map is read after the loop above, so the records that are still valid belong to
        // containers the key map didn't lead to. Without a map there are none to look for.
        CBuffer map;
        if (ReadContainerMap(map))
            DestroyWithoutKeys(*this, map, m_card->get_key_info_list()->get_count());
    });
}
