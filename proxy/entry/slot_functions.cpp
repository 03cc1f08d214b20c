// The functions that take a slot id or report one.

#include "proxy/entry/forwarding.h"

#include <algorithm>
#include <vector>

namespace {

void RefreshSlots() { g_pProxy->GetManager().RefreshSlots(g_pProxy->GetModules()); }

std::vector<CK_SLOT_ID> GetSlotIds(bool withToken)
{
    std::vector<CK_SLOT_ID> ids;
    for (const CP11ProxySlot& slot : g_pProxy->GetManager().GetSlots())
        if (slot.IsActive() && (!withToken || (!slot.GetLabel().empty() && slot.GetModuleSlotId() != kNoSlot)))
            ids.push_back(slot.GetId());
    return ids;
}

} // namespace

CK_RV C_GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID_PTR pSlotList, CK_ULONG_PTR pulCount)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&]() -> CK_RV {
            RefreshSlots();
            if (pulCount == nullptr)
                return CKR_ARGUMENTS_BAD;
            const std::vector<CK_SLOT_ID> ids = GetSlotIds(tokenPresent == CK_TRUE);
            const CK_ULONG room = *pulCount;
            *pulCount = ids.size();
            if (pSlotList == nullptr)
                return CKR_OK;
            if (room < ids.size())
                return CKR_BUFFER_TOO_SMALL;
            std::copy(ids.begin(), ids.end(), pSlotList);
            return CKR_OK;
        },
        tokenPresent, pSlotList, pulCount);
}

CK_RV C_GetSlotInfo(CK_SLOT_ID slotID, CK_SLOT_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&] {
            RefreshSlots();
            const CP11ProxySlot* slot = g_pProxy->GetManager().GetProxySlot(slotID);
            if (!slot->IsActive())
                throw CP11Exception(CKR_SLOT_ID_INVALID);
            return slot->GetModule()->C_GetSlotInfo(slot->GetModuleSlotId(), pInfo);
        },
        slotID, pInfo);
}

CK_RV C_GetTokenInfo(CK_SLOT_ID slotID, CK_TOKEN_INFO_PTR pInfo)
{
    return RunEntry(
        __func__, EEntryLocks::Calls,
        [&] {
            RefreshSlots();
            const CP11ProxySlot* slot = g_pProxy->GetManager().GetProxySlotWithToken(slotID);
            return slot->GetModule()->C_GetTokenInfo(slot->GetModuleSlotId(), pInfo);
        },
        slotID, pInfo);
}

FORWARD(CallSlot, 3, C_GetMechanismList)
FORWARD(CallSlot, 3, C_GetMechanismInfo)
FORWARD(CallSlot, 4, C_InitToken)

CK_RV C_WaitForSlotEvent(CK_FLAGS flags, CK_SLOT_ID_PTR pSlot, CK_VOID_PTR pReserved)
{
    const CModuleCall call;
    if (!call.IsAdmitted())
        return CKR_GENERAL_ERROR;
    // Whoever polls would fill the log.
    if (flags == 0)
        LogEnter("C_WaitForSlotEvent(0x%.8lx,%p,%p)\n", flags, static_cast<void*>(pSlot), pReserved);
    const CK_RV rv = GetProxyResult([&]() -> CK_RV {
        if (pSlot == nullptr || pReserved != nullptr)
            return CKR_ARGUMENTS_BAD;
        *pSlot = g_pProxy->WaitForSlotEvent(flags);
        return CKR_OK;
    });
    if (rv != CKR_OK && rv != CKR_NO_EVENT)
        LogPrint(LOG_ERROR, "C_WaitForSlotEvent( 0x%.8lx ) [ %s ]\n", rv, GetCkrName(rv));
    if (flags == 0)
        LogLeave("C_WaitForSlotEvent( 0x%.8lx ) [ %s ]\n", rv, GetCkrName(rv));
    return rv;
}
