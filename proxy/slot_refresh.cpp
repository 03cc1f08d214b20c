// How the table of slots follows the modules.

#include "common/log/log.h"
#include "proxy/module_slots.h"
#include "proxy/p11_module_manager.h"
#include "proxy/proxy_manager.h"

void CP11ProxyManager::RefreshSlots(const CP11ModuleManager& modules, CP11Module* only)
{
    for (CP11ProxySlot& slot : m_slots)
        if (only == nullptr || slot.GetModule() == only) {
            slot.SetActive(false);
            slot.ClearLabel();
        }

    for (CP11Module* module : modules) {
        if (only != nullptr && module != only)
            continue;
        VisitSlots(*module, CK_FALSE, [&](const module_slot& found) {
            if (CP11ProxySlot* known = FindSlot(module, found.id)) {
                known->SetActive(true);
                known->SetLabel(found.label);
            } else {
                AddSlot(module, found.id, found.description, found.label);
            }
        });
    }
    HideDuplicates();

    int position = 0;
    for (const CP11ProxySlot& slot : m_slots)
        LogPrint(LOG_DATA, "%.2d '%s' [%s] : %s\n", position++, slot.GetDescription().c_str(), slot.GetLabel().c_str(),
                 TrueFalse(slot.IsActive()));
}

void CP11ProxyManager::HideDuplicates()
{
    for (CP11ProxySlot& shown : m_slots) {
        if (!shown.IsActive())
            continue;
        shown.Show();
        // A slot that is hidden already takes part, too: it may stand behind an empty one, and this one has the token.
        for (CP11ProxySlot& other : m_slots)
            if (&other != &shown && other.GetLabel().empty() && other.GetDescription() == shown.GetDescription())
                other.HideBehind(shown);
    }
}
