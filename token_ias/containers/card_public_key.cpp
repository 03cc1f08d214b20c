/*
 * Turns the public key of a card container into one card_public_key, whether RSA or EC, and hands
 * it on to the token's objects. ReadCardPublicKey picks the record type by key type, and Read
 * fetches that record and converts it before releasing it. ApplyCardPublicKey then writes the
 * result into either half of a key pair, while ChooseContainerType derives the container's type
 * from the same data.
 */
#include "token_ias/containers/card_public_key.h"

#include "token/objects/object_attributes.h"
#include "token/require.h"
#include "token_ias/containers/container_types.h"

namespace {

card_public_key Convert(const MD_RSA_PUBLIC_KEY& record)
{
    card_public_key key = {CKK_RSA, record.keyReference, record.modulus.bytes, record.publicExponent.bytes, {}};
    // Cards keep 65537 in four bytes; certificates and applications have it in three.
    if (key.exponent == std::vector<uint8_t>{0x00, 0x01, 0x00, 0x01})
        key.exponent.erase(key.exponent.begin());
    return key;
}

card_public_key Convert(const MD_ECC_PUBLIC_KEY& record)
{
    // The empty fourth member is the exponent, which an EC key does not have.
    return {CKK_EC, record.keyReference, record.point.bytes, {}, record.params.oid};
}

template <typename Record>
std::optional<card_public_key> Read(CMDWrapper& wrapper, uint8_t containerIndex)
{
    Record record;
    if (!wrapper.GetContainerValue(containerIndex, &record))
        return std::nullopt;
    // Alloc has to stand between the two calls: it works on what the first one put into the
    // record, and the second one fills the result.
    CMDWrapper::Alloc(&record);
    if (!wrapper.GetContainerValue(containerIndex, &record))
        return std::nullopt;
    card_public_key key = Convert(record);
    CMDWrapper::Release(&record);
    return key;
}

} // namespace

std::optional<card_public_key> ReadCardPublicKey(CMDWrapper& wrapper, uint8_t containerIndex, CK_KEY_TYPE keyType)
{
    // Any type other than CKK_RSA is read as an EC record, so the caller has to rule out other
    // kinds first.
    return keyType == CKK_RSA ? Read<MD_RSA_PUBLIC_KEY>(wrapper, containerIndex)
                              : Read<MD_ECC_PUBLIC_KEY>(wrapper, containerIndex);
}

void ApplyCardPublicKey(const card_public_key& key, CP11Object& half)
{
    if (key.keyType == CKK_RSA) {
        SetInternally(half, CKA_MODULUS, key.value.data(), key.value.size());
        SetInternally(half, CKA_PUBLIC_EXPONENT, key.exponent.data(), key.exponent.size());
        return;
    }
    // A curve that cannot be encoded raises no error here; the object then keeps the CKA_EC_PARAMS
    // it had.
    if (CBuffer params; CMDWrapper::ConstructEccParam(key.curve.c_str(), &params))
        half.SetBytes(CKA_EC_PARAMS, params.GetData(), params.GetLength());
    if (half.GetULong(CKA_CLASS) != CKO_PUBLIC_KEY)
        return;
    CBuffer point;
    Require(CMDWrapper::ConstructEccPublicKey(key.value.data(), key.value.size(), &point), CKR_DATA_INVALID);
    half.SetBytes(CKA_EC_POINT, point.GetData(), point.GetLength());
}

CK_ULONG ChooseContainerType(const card_public_key& key, bool isExchange)
{
    // For an EC key the byte count of the point decides the size.
    return ChooseContainerType(key.keyType, GetCurveBitsOfPoint(key.value.size()), isExchange);
}
