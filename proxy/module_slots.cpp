#include "proxy/module_slots.h"

#include "proxy/p11_module.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

template <size_t Size>
std::string ToText(const CK_UTF8CHAR (&field)[Size])
{
    const char* text = reinterpret_cast<const char*>(field);
    return std::string(text, strnlen(text, Size));
}

std::vector<CK_SLOT_ID> GetSlotIds(CP11Module& module, CK_BBOOL tokenPresent)
{
    CK_ULONG count = 0;
    if (module.C_GetSlotList(tokenPresent, nullptr, &count) != CKR_OK)
        return {};
    std::vector<CK_SLOT_ID> ids;
    CK_RV rv;
    do {
        ids.resize(count);
        rv = module.C_GetSlotList(tokenPresent, ids.data(), &count);
    } while (rv == CKR_BUFFER_TOO_SMALL && count > ids.size()); // a reader has come since
    ids.resize(rv == CKR_OK ? std::min(count, ids.size()) : 0);
    return ids;
}

} // namespace

void VisitSlots(CP11Module& module, CK_BBOOL tokenPresent, const std::function<void(const module_slot&)>& visit)
{
    for (CK_SLOT_ID id : GetSlotIds(module, tokenPresent)) {
        CK_SLOT_INFO slot{};
        CK_TOKEN_INFO token{};
        if (module.C_GetSlotInfo(id, &slot) != CKR_OK)
            continue;
        const bool hasToken = slot.flags & CKF_TOKEN_PRESENT;
        if (hasToken) {
            module.C_GetTokenInfo(id, &token);
            module.ClearLastResult(); // a token that tells nothing is no failure
        }
        visit({id, hasToken, ToText(slot.slotDescription), ToText(token.label)});
    }
}
