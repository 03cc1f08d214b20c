/// Creates and deletes the RSA keys of a container, and reads their public parts.
#pragma once

#include "base/cardlib/transport/card_buffer.h"

// SCARD_E_NO_KEY_CONTAINER     no such container
// SCARD_E_NO_FILE              the container has no key of this number
// SCARD_W_SECURITY_VIOLATION   the card wants a login, or does not allow it

// A container holds up to two keys.
constexpr uint8_t BK_MD_KEY_NUMBER_SIGNATURE = 0;
constexpr uint8_t BK_MD_KEY_NUMBER_EXCHANGE = 1;

/// The key flag of a key that may be used for key exchange.
constexpr uint8_t BK_MD_KEY_FLAG_EXCHANGE = 0x04;

struct BKMD_KEY_PARAMS
{
    uint8_t containerIndex = 0;
    uint8_t keyNumber = 0;
    uint8_t keyFlags = 0;
    uint64_t keyBits = 0;
    bool forImport = false; // BKMD_ContainerImportKey follows; else the card generates the key
    uint8_t access1 = 0;
    uint8_t access2 = 0;
    uint8_t publicExponent[8] = {}; // big-endian, at the right end
    bool hasPublicExponent = false;
};

struct BKMD_KEY_INFO
{
    // The caller sets these two.
    uint8_t containerIndex = 0;
    uint8_t keyNumber = 0;

    // Big-endian. The modulus is empty while the key waits for its import.
    CCardBuffer modulus;
    CCardBuffer publicExponent;

    uint8_t keyFlags = 0;
    uint8_t state = 0;
    uint64_t keyBits = 0;
    uint8_t access1 = 0;
    uint8_t access2 = 0;
};

enum BKMD_KEY_PART : uint32_t
{
    BK_MD_KEY_PART_MODULUS = 0,
    BK_MD_KEY_PART_EXPONENT = 1,
    BK_MD_KEY_PART_PROPERTIES = 2, // both access bytes, size, state and flags
    BK_MD_KEY_PART_ACCESS = 3,
};

inline void BKMD_InitKeyInfo(BKMD_KEY_INFO& key) { key = {}; }
/// Frees modulus and exponent before the record's end does.
void BKMD_FreeKeyInfo(const BKMD_CARD_DATA& card, BKMD_KEY_INFO& key);

/// Creates one key, on a card that BKMD_VerifyCardData finds genuine. The container map is the caller's job.
[[nodiscard]] BKMD_RESULT BKMD_CreateContainer(BKMD_CARD_DATA& card, const BKMD_KEY_PARAMS& params);

/// Deletes both keys and then, whatever came of that, the container's file in the vendor directory.
[[nodiscard]] BKMD_RESULT BKMD_DeleteContainer(BKMD_CARD_DATA& card, uint8_t containerIndex);

/// Reads one BKMD_KEY_PART of the key that the record names.
[[nodiscard]] BKMD_RESULT BKMD_ReadKeyInfo(BKMD_CARD_DATA& card, BKMD_KEY_INFO& key, uint32_t part);

namespace cardlib {

/// Whether the result of a key command says that the card has no such key.
constexpr bool IsKeyAbsent(BKMD_RESULT result)
{
    return result == SCARD_E_NO_KEY_CONTAINER || result == SCARD_E_NO_FILE;
}

/// A record that names a key and holds nothing yet.
BKMD_KEY_INFO NameKey(uint8_t containerIndex, uint8_t keyNumber);

} // namespace cardlib
