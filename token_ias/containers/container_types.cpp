/*
 * Answers questions about container types from one constant table that ties each type to its
 * algorithm, curve size and use. The lookups walk the table and the other functions build on them:
 * the paired type, for one, is found by taking a type's row and choosing again with the use
 * reversed. Nothing here changes state, and unknown input gives a special value instead of an
 * exception.
 */
#include "token_ias/containers/container_types.h"

#include "common/log/log.h"

namespace {

// Fills the first two members of a row, the number and its name for the log, from one spelling.
#define TYPE(constant) constant, #constant
// No two rows agree in algorithm, curve size and use. The searches return the first match, and
// pairing a type twice leads back to it because of that.
constexpr container_type kTypes[] = {
    {TYPE(CKCT_EXCHANGE), CKK_RSA, 0, true},    {TYPE(CKCT_SIGNATURE), CKK_RSA, 0, false},
    {TYPE(CKCT_ECDSA_224), CKK_EC, 224, false}, {TYPE(CKCT_ECDSA_256), CKK_EC, 256, false},
    {TYPE(CKCT_ECDSA_384), CKK_EC, 384, false}, {TYPE(CKCT_ECDSA_512), CKK_EC, 512, false},
    {TYPE(CKCT_ECDSA_521), CKK_EC, 521, false}, {TYPE(CKCT_ECDHE_224), CKK_EC, 224, true},
    {TYPE(CKCT_ECDHE_256), CKK_EC, 256, true},  {TYPE(CKCT_ECDHE_384), CKK_EC, 384, true},
    {TYPE(CKCT_ECDHE_512), CKK_EC, 512, true},  {TYPE(CKCT_ECDHE_521), CKK_EC, 521, true},
};
#undef TYPE

} // namespace

const container_type* FindContainerType(CK_ULONG type)
{
    for (const container_type& row : kTypes)
        if (row.type == type)
            return &row;
    return nullptr;
}

CK_ULONG ChooseContainerType(CK_KEY_TYPE keyType, CK_ULONG keyBits, bool isExchange)
{
    for (const container_type& row : kTypes)
        if (row.keyType == keyType && row.isExchange == isExchange && (keyType == CKK_RSA || row.curveBits == keyBits))
            return row.type;
    return kNoContainerType;
}

CK_ULONG GetCurveBitsOfPoint(CK_ULONG pointLength)
{
    // An uncompressed point is one byte followed by two coordinates, each rounded up to whole
    // bytes. For 521 bits that is 1 + 2 * 66 = 133, for 256 bits 65. RSA rows are passed over, as
    // their size of 0 would fit a length of 1.
    for (const container_type& row : kTypes)
        if (row.keyType == CKK_EC && pointLength == 1 + 2 * ((row.curveBits + 7) / 8))
            return row.curveBits;
    return 0;
}

bool IsExchangeType(CK_ULONG type)
{
    const container_type* row = FindContainerType(type);
    return row != nullptr && row->isExchange;
}

CK_ULONG getPairedContainerType(CK_ULONG type)
{
    const container_type* row = FindContainerType(type);
    // An RSA row hands over a size of 0, which ChooseContainerType ignores for RSA. CKCT_ECDSA_521
    // gives CKCT_ECDHE_521 and the reverse.
    return row ? ChooseContainerType(row->keyType, row->curveBits, !row->isExchange) : CK_UNAVAILABLE_INFORMATION;
}

void logContainerType(CK_ULONG type)
{
    const container_type* row = FindContainerType(type);
    LogPrint(LOG_INFO, "Container type : 0x%.8lx ( %s )\n", type, row ? row->name : "");
}
