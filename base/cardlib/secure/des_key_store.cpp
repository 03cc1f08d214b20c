#include "base/cardlib/secure/des_key_store.h"

#include "common/bytes/secure_bytes.h"
#include "deployment_keys.h"

#include <algorithm>

namespace {

/// The key that an entry stands for, wiped at the end of its scope.
class CKeyInUse
{
public:
    explicit CKeyInUse(const BKMD_DESKEY& entry) : m_length(entry.effectiveLength)
    {
        // Of each eight bytes of key material the first four count.
        for (size_t i = 0; i < m_length; ++i)
            m_bytes[i] = entry.derived ? entry.bytes[i / 4 * 8 + i % 4] ^ deployment::kEidKeyMask[i] : entry.bytes[i];
    }

    const uint8_t* GetData() const { return m_bytes.data(); }
    size_t GetLength() const { return m_length; }

private:
    BKMD_DESKEY_VALUE m_bytes{};
    const CScopedWipe m_wipe{m_bytes};
    const size_t m_length;
};

bool CanStore(const BKMD_DESKEYSTORAGE* storage, const char* label, const uint8_t* key, size_t length)
{
    return storage != nullptr && label != nullptr && key != nullptr &&
           (length == kTwoKeyDesLength || length == kThreeKeyDesLength || length == kKeyMaterialLength);
}

template <typename Test>
BKMD_DESKEY* FindEntry(const BKMD_DESKEYSTORAGE& storage, const Test& fits)
{
    BKMD_DESKEY* end = storage.entries + storage.count;
    BKMD_DESKEY* entry = std::find_if(storage.entries, end, fits);
    return entry != end ? entry : nullptr;
}

BKMD_DESKEY* FindKey(BKMD_DESKEYSTORAGE* storage, const char* label)
{
    if (storage == nullptr || label == nullptr)
        return nullptr;
    return FindEntry(*storage,
                     [&](const BKMD_DESKEY& entry) { return entry.inUse && strcmp(entry.label, label) == 0; });
}

void ClearKey(BKMD_DESKEYSTORAGE* storage, BKMD_DESKEY* entry)
{
    if (storage != nullptr)
        SecureWipe(entry, sizeof *entry);
}

void DeleteKey(BKMD_DESKEYSTORAGE* storage, const char* label)
{
    while (BKMD_DESKEY* entry = FindKey(storage, label))
        ClearKey(storage, entry);
}

BKMD_DESKEY* AddKey(BKMD_DESKEYSTORAGE* storage, const char* label, uint32_t, const uint8_t* key, size_t length)
{
    if (!CanStore(storage, label, key, length))
        return nullptr;
    BKMD_DESKEY* entry = FindEntry(*storage, [](const BKMD_DESKEY& candidate) { return !candidate.inUse; });
    if (entry == nullptr)
        return nullptr;
    ClearKey(storage, entry);
    entry->inUse = true;
    memcpy(entry->label, label, strnlen(label, kLongestKeyLabel));
    memcpy(entry->bytes, key, length);
    entry->length = length;
    entry->derived = length == kKeyMaterialLength;
    entry->effectiveLength = entry->derived ? kTwoKeyDesLength : length;
    return entry;
}

BKMD_DESKEY* SetKey(BKMD_DESKEYSTORAGE* storage, const char* label, uint32_t kind, const uint8_t* key, size_t length)
{
    if (!CanStore(storage, label, key, length))
        return nullptr;
    DeleteKey(storage, label);
    return AddKey(storage, label, kind, key, length);
}

BKMD_RESULT GetKey(const BKMD_DESKEY* entry, BKMD_DESKEY_VALUE* value, size_t length)
{
    if (entry == nullptr || value == nullptr || (!entry->derived && length != entry->length))
        return SCARD_E_UNEXPECTED;
    const CKeyInUse key(*entry);
    std::copy_n(key.GetData(), key.GetLength(), value->begin());
    return 0;
}

BKMD_RESULT GetKeyByLabel(BKMD_DESKEYSTORAGE* storage, const char* label, BKMD_DESKEY_VALUE* value, size_t length)
{
    return GetKey(FindKey(storage, label), value, length);
}

BKMD_RESULT RunEcb(const BKMD_DESKEY* entry, uint8_t* data, size_t* length, bool encrypt)
{
    if (entry == nullptr)
        return SCARD_E_UNEXPECTED;
    const CKeyInUse key(*entry);
    return BKMD_DES_TripleEcb(key.GetData(), key.GetLength(), data, length, encrypt);
}

BKMD_RESULT RunCbc(const BKMD_DESKEY* entry, uint8_t* data, size_t* length, const uint8_t* iv, size_t ivLength,
                   bool encrypt)
{
    if (entry == nullptr)
        return SCARD_E_UNEXPECTED;
    const CKeyInUse key(*entry);
    return BKMD_DES_TripleCbc(key.GetData(), key.GetLength(), data, length, iv, ivLength, encrypt);
}

template <typename... Arguments>
BKMD_RESULT Refuse(Arguments...)
{
    return SCARD_E_UNEXPECTED;
}

} // namespace

BKMD_RESULT BKMD_DESSWProv_InitCryptoProvider(BKMD_DESSWPROV* provider, uintptr_t context1, uintptr_t context2,
                                              uintptr_t context3)
{
    if (provider == nullptr)
        return SCARD_E_INVALID_VALUE;
    *provider = {{context1, context2, context3},
                 SetKey,
                 GetKey,
                 GetKeyByLabel,
                 AddKey,
                 FindKey,
                 ClearKey,
                 DeleteKey,
                 RunEcb,
                 RunCbc,
                 Refuse,
                 Refuse};
    return 0;
}

void BKMD_DESSWProv_FreeCryptoProvider(BKMD_DESSWPROV* provider)
{
    if (provider != nullptr)
        *provider = {};
}

BKMD_RESULT BKMD_DESSWProv_InitDESKeyStorage(const BKMD_DESSWPROV* provider, BKMD_DESKEYSTORAGE* storage)
{
    if (provider == nullptr || storage == nullptr)
        return SCARD_E_INVALID_VALUE;
    BKMD_DESSWProv_FreeDESKeyStorage(provider, storage);
    return 0;
}

void BKMD_DESSWProv_FreeDESKeyStorage(const BKMD_DESSWPROV* provider, BKMD_DESKEYSTORAGE* storage)
{
    if (provider != nullptr && storage != nullptr)
        SecureWipe(storage->entries, storage->count * sizeof *storage->entries);
}
