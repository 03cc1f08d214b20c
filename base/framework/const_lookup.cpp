/// The older generation names every vendor constant by the vendor row of its table, and has a few rows of its own.
#include "pkcs11/api/const_rows.h"

#include <cstring>
#include <iterator>

namespace {

constexpr CK_ULONG kVendorDefined = 0x80000000;

// These stand before the shared rows. The kinds decide how the values are stored on the card.
constexpr CAttributeEntry kOwnAttributes[] = {
    {CKA_OBJECT_ID, "CKA_OBJECT_ID", P11_KIND_BYTES},
    {CKA_ECDSA_PARAMS, "CKA_ECDSA_PARAMS", P11_KIND_BYTES},
    {CKA_WRAP_TEMPLATE, "CKA_WRAP_TEMPLATE", P11_KIND_BYTES},
    {CKA_UNWRAP_TEMPLATE, "CKA_UNWRAP_TEMPLATE", P11_KIND_BYTES},
    {CKA_OTP_COUNTER, "CKA_OTP_COUNTER", P11_KIND_BYTES},
};

CK_ULONG ToRowValue(CK_ULONG value) { return (value & kVendorDefined) != 0 ? kVendorDefined : value; }

} // namespace

const char* FindConstName(const CConstantName* rows, CK_ULONG count, CK_ULONG value)
{
    const CConstantName* row = FindConstRow(rows, count, ToRowValue(value));
    if (row == nullptr)
        return nullptr;
    return strcmp(row->name, "CKK_EC") == 0 ? "CKK_ECDSA" : row->name;
}

const CAttributeEntry* FindAttributeEntry(CK_ATTRIBUTE_TYPE type)
{
    const CAttributeEntry* own = FindConstRow(kOwnAttributes, std::size(kOwnAttributes), type);
    return own != nullptr ? own : FindAttributeRow(ToRowValue(type));
}
