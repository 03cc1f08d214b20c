/// A constant is named by the row that has exactly its value.
#include "pkcs11/api/const_rows.h"

const char* FindConstName(const CConstantName* rows, CK_ULONG count, CK_ULONG value)
{
    const CConstantName* row = FindConstRow(rows, count, value);
    return row != nullptr ? row->name : nullptr;
}

const CAttributeEntry* FindAttributeEntry(CK_ATTRIBUTE_TYPE type) { return FindAttributeRow(type); }
