/// The rules for key containers in which the editions differ.
#pragma once

#include "md/card_wrapper.h"
#include "pkcs11/api/cryptoki.h"

/// Throws CKR_KEY_SIZE_RANGE for a key that a container of this type must not have. The card has not been asked yet.
void checkContainerKeySize(CK_ULONG type, CK_ULONG keyBits);

/// Sees the free key slot that was found for a container of this type. When `mayDecipher` is still set afterwards, a
/// signature container becomes an exchange container.
void adjustSlotUsage(CK_ULONG type, MD_CONTAINER_INFO& slot);

/// Whether the private key of this container gets CKA_ALWAYS_AUTHENTICATE.
[[nodiscard]] bool isSignaturePinKey(CMDWrapper& wrapper, uint8_t containerIndex);
