/// Triple-DES keys by label, and the software provider through which secure messaging uses them.
#pragma once

#include "base/cardlib/secure/des_engine.h"

#include <array>

/// Key material of this length stands for a two-key key that is derived from it at every use.
constexpr size_t kKeyMaterialLength = 35;
constexpr size_t kLongestKeyLabel = 63;

/// The kind of key that every caller names.
constexpr uint32_t BK_MD_KEY_KIND_DES = 1;

/// A free entry is zero throughout.
struct BKMD_DESKEY
{
    bool inUse;
    char label[kLongestKeyLabel + 1];
    size_t length;
    size_t effectiveLength;
    bool derived;
    uint8_t bytes[kKeyMaterialLength];
};

/// The entries belong to the caller.
struct BKMD_DESKEYSTORAGE
{
    size_t count;
    BKMD_DESKEY* entries;
};

/// Has room for any key.
using BKMD_DESKEY_VALUE = std::array<uint8_t, kThreeKeyDesLength>;

struct BKMD_DESSWPROV
{
    /// Takes 16, 24 or 35 bytes into the first free entry, and cuts a long label. Null when it can't.
    using store_key = BKMD_DESKEY* (*)(BKMD_DESKEYSTORAGE* storage, const char* label, uint32_t kind,
                                       const uint8_t* key, size_t length);
    using run_ecb = BKMD_RESULT (*)(const BKMD_DESKEY* entry, uint8_t* data, size_t* length, bool encrypt);
    using run_cbc = BKMD_RESULT (*)(const BKMD_DESKEY* entry, uint8_t* data, size_t* length, const uint8_t* iv,
                                    size_t ivLength, bool encrypt);

    uintptr_t context[3];

    /// First removes the keys that have this label.
    store_key set_key;
    /// The length must be the key's. Of key material it gives the 16 derived bytes, whatever length is asked for.
    BKMD_RESULT (*get_key)(const BKMD_DESKEY* entry, BKMD_DESKEY_VALUE* value, size_t length);
    BKMD_RESULT(*get_key_by_label)
    (BKMD_DESKEYSTORAGE* storage, const char* label, BKMD_DESKEY_VALUE* value, size_t length);
    /// Keeps the keys that have this label.
    store_key add_key;
    /// The first key with this label, or null.
    BKMD_DESKEY* (*find_key)(BKMD_DESKEYSTORAGE* storage, const char* label);
    void (*clear_key)(BKMD_DESKEYSTORAGE* storage, BKMD_DESKEY* entry);
    /// Removes every key with this label.
    void (*delete_key)(BKMD_DESKEYSTORAGE* storage, const char* label);
    run_ecb des3_ecb;
    run_cbc des3_cbc;
    // Always SCARD_E_UNEXPECTED.
    run_ecb reserved_ecb;
    run_cbc reserved_cbc;
};

/// Fills the table. The three words are the caller's; no operation reads them.
[[nodiscard]] BKMD_RESULT BKMD_DESSWProv_InitCryptoProvider(BKMD_DESSWPROV* provider, uintptr_t context1,
                                                            uintptr_t context2, uintptr_t context3);
void BKMD_DESSWProv_FreeCryptoProvider(BKMD_DESSWPROV* provider);

// Both wipe every entry. The owner has set the storage's count and entries before.
[[nodiscard]] BKMD_RESULT BKMD_DESSWProv_InitDESKeyStorage(const BKMD_DESSWPROV* provider, BKMD_DESKEYSTORAGE* storage);
void BKMD_DESSWProv_FreeDESKeyStorage(const BKMD_DESSWPROV* provider, BKMD_DESKEYSTORAGE* storage);
