/// The names of PKCS#11 constants for the log, and the kind of value that each attribute type holds.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstdint>

/// Decides how a template attribute is typed and how a value is written on the card.
enum EP11Kind : CK_ULONG
{
    P11_KIND_NONE = 0,
    P11_KIND_CLASS = 1,
    P11_KIND_BOOL = 2,
    P11_KIND_ULONG = 3,
    P11_KIND_STRING = 4,
    P11_KIND_BYTES = 5,
    P11_KIND_DER = 6,
    P11_KIND_DATE = 7,
    P11_KIND_CERT_TYPE = 8,
    P11_KIND_MECHANISM = 9,
    P11_KIND_KEY_TYPE = 10,
    P11_KIND_HW_FEATURE = 11,
    P11_KIND_ULONG_ARRAY = 12,
    P11_KIND_ATTR_ARRAY = 13,
    P11_KIND_MECH_ARRAY = 14,
};

/// Kinds whose values are one CK_ULONG.
constexpr bool IsNumberKind(EP11Kind kind)
{
    return kind == P11_KIND_CLASS || kind == P11_KIND_ULONG ||
           (kind >= P11_KIND_CERT_TYPE && kind <= P11_KIND_HW_FEATURE);
}
/// Kinds whose values are any number of them.
constexpr bool IsArrayKind(EP11Kind kind) { return kind >= P11_KIND_ULONG_ARRAY; }

struct CConstantName
{
    CK_ULONG value;
    const char* name;
};

struct CAttributeEntry
{
    CK_ATTRIBUTE_TYPE value;
    const char* name;
    EP11Kind kind;
};

constexpr CK_ULONG kNoConstant = ~0UL;

// Where two names share a value, the first row wins. Null or kNoConstant when there is no row.
const char* FindConstName(const CConstantName* rows, CK_ULONG count, CK_ULONG value);
CK_ULONG FindConstValue(const CConstantName* rows, CK_ULONG count, const char* name);
const CAttributeEntry* FindAttributeEntry(CK_ATTRIBUTE_TYPE type);
const CAttributeEntry* FindAttributeEntryByName(const char* name);

const char* GetCkrName(CK_RV code);
const char* GetCkoName(CK_OBJECT_CLASS objectClass);
const char* GetCkhName(CK_HW_FEATURE_TYPE feature);
const char* GetCkcName(CK_CERTIFICATE_TYPE type);
const char* GetCkkName(CK_KEY_TYPE type);
const char* GetCkmName(CK_MECHANISM_TYPE mechanism);
const char* GetCkaName(CK_ATTRIBUTE_TYPE type);

/// P11_KIND_NONE for vendor types and all others without a row.
EP11Kind GetCkaValueKind(CK_ATTRIBUTE_TYPE type);
CK_ULONG GetCkoValue(const char* name);
CK_ULONG GetCkaType(const char* name);

/// The values of a table in its order. `size` counts bytes; without an array it becomes the size of all, and a short
/// array gets as many as fit.
template <typename Row>
void ListConstValues(const Row* rows, CK_ULONG count, CK_ULONG* values, uint32_t* size)
{
    if (rows == nullptr)
        count = 0;
    if (values != nullptr && *size / sizeof *values < count)
        count = *size / sizeof *values;
    for (CK_ULONG i = 0; values != nullptr && i < count; ++i)
        values[i] = rows[i].value;
    *size = static_cast<uint32_t>(count * sizeof *values);
}
void GetCkoList(CK_ULONG* values, uint32_t* size);
void GetCkhList(CK_ULONG* values, uint32_t* size);
void GetCkcList(CK_ULONG* values, uint32_t* size);
void GetCkkList(CK_ULONG* values, uint32_t* size);
void GetCkmList(CK_ULONG* values, uint32_t* size);
void GetCkaList(CK_ULONG* values, uint32_t* size);
