/// The rows of the name tables as they stand. Which row a lookup takes for a value is told in
/// `variant/const_lookup.cpp`.
#pragma once

#include "pkcs11/api/const_tables.h"

/// The first row with exactly this value, or null.
template <typename Row>
const Row* FindConstRow(const Row* rows, CK_ULONG count, CK_ULONG value)
{
    for (CK_ULONG i = 0; rows != nullptr && i < count; ++i)
        if (rows[i].value == value)
            return &rows[i];
    return nullptr;
}

/// The same in the table of attribute types.
const CAttributeEntry* FindAttributeRow(CK_ATTRIBUTE_TYPE type);
