/// Signature containers take keys of every size and keep their type. No key is tied to the signature PIN.
#include "token_ias/variant/container_rules.h"

#include "token_ias/containers/container_types.h"

namespace {

/// The container map lists these as signature keys, also in a slot that may decipher. The set is uneven for curves of
/// 224 and 384 bits, and cards in use were written that way.
constexpr CK_ULONG kListedForSigning[] = {CKCT_SIGNATURE, CKCT_ECDSA_256, CKCT_ECDSA_512, CKCT_ECDSA_521,
                                          CKCT_ECDHE_384};

} // namespace

void checkContainerKeySize(CK_ULONG, CK_ULONG) {}

void adjustSlotUsage(CK_ULONG type, MD_CONTAINER_INFO& slot)
{
    for (const CK_ULONG listed : kListedForSigning)
        if (type == listed)
            slot.mayDecipher = false;
}

bool isSignaturePinKey(CMDWrapper&, uint8_t) { return false; }
