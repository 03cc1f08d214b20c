/// Further operations on the keys of containers.
#pragma once

#include "base/cardlib/containers/container_usage.h"

// Which access bytes are to be written.
constexpr uint8_t BK_MD_KEY_ACCESS_1 = 0x01;
constexpr uint8_t BK_MD_KEY_ACCESS_2 = 0x02;

/// A secured command. Of the parameters it takes the container's index and the access bytes.
[[nodiscard]] BKMD_RESULT BKMD_SetKeyAccess(BKMD_CARD_DATA& card, const BKMD_KEY_PARAMS& params, uint8_t selection);

/// An "RSA1" public-key blob; empty after a failure.
[[nodiscard]] BKMD_RESULT BKMD_GetPublicKeyBlob(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber,
                                                CCardBuffer& blob);

/// The keys of the containers 0 to 31, whatever the container map says. The records hold nothing else but their index.
[[nodiscard]] BKMD_RESULT BKMD_Usage_GetAllKeysInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list);

/// Always SCARD_E_UNEXPECTED.
[[nodiscard]] BKMD_RESULT BKMD_RSAReserved(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber,
                                           const uint8_t* data, size_t length);
