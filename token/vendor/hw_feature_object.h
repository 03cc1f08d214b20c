/// The hardware-feature object, which tells how many key containers of each kind the card has free.
#pragma once

#include "pkcs11/objects/object.h"

constexpr CK_HW_FEATURE_TYPE CKH_CP11_MEMORY_INFO = 0xCD2B0000;

// The kinds of keys, each with a key_memory_info.
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_RSA1024 = 0xCD2B7201;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_RSA1536 = 0xCD2B7202;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_RSA2048 = 0xCD2B7203;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_RSA3072 = 0xCD2B7204;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_RSA4096 = 0xCD2B7205;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_ECC224 = 0xCD2B7206;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_ECC256 = 0xCD2B7207;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_ECC384 = 0xCD2B7208;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_ECC512 = 0xCD2B7209;
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_KEYMEMINFO_ECC521 = 0xCD2B720A;
constexpr size_t kAllKeyKinds = CKA_CP11_KEYMEMINFO_ECC521 - CKA_CP11_KEYMEMINFO_RSA1024 + 1;

constexpr CK_ATTRIBUTE_TYPE CKA_CP11_MEMINFO_USERCERT = 0xCD2B7801; // a file_memory_info
constexpr CK_ATTRIBUTE_TYPE CKA_CP11_DEFRAG_USERCERT = 0xCD2B5801;  // takes any value and keeps none

struct key_memory_info
{
    CK_ULONG containers;
    CK_ULONG freeContainers;
};

struct file_memory_info
{
    CK_ULONG totalBytes;
    CK_ULONG freeBytes;
    CK_ULONG largestFreeBlock;
    CK_ULONG reserved;
};

/// Applications can read the figures; only the token can change them.
class CHWFeatureObject : public CP11Object
{
public:
    /// An object with the first `keyKinds` kinds of keys, all figures zero.
    explicit CHWFeatureObject(size_t keyKinds);

    void SetKeyMemoryInfo(CK_ATTRIBUTE_TYPE kind, key_memory_info info);
    void SetFileMemoryInfo(file_memory_info info);

protected:
    static const CP11Layer kLayer;
};
