/*
 * Refuses short signature keys, leaves the chosen slot as it is, and tells by the container's role
 * on the card whether its key is one of the signature PIN.
 */
#include "token_ias/variant/container_rules.h"

#include "token/require.h"
#include "token_ias/containers/container_types.h"

namespace {

constexpr CK_ULONG kMinSignatureKeyBits = 2048;

} // namespace

void checkContainerKeySize(CK_ULONG type, CK_ULONG keyBits)
{
    // A signature key of 1024 bits is refused and one of 2048 passes; other container types pass
    // with any size.
    Require(type != CKCT_SIGNATURE || keyBits >= kMinSignatureKeyBits, CKR_KEY_SIZE_RANGE);
}

void adjustSlotUsage(CK_ULONG, MD_CONTAINER_INFO&) {}

bool isSignaturePinKey(CMDWrapper& wrapper, uint8_t containerIndex)
{
    uint32_t role = ROLE_UNDEFINED;
    // A role that can't be read counts as no.
    return wrapper.GetContainerRole(containerIndex, &role, true) && role == ROLE_3;
}
