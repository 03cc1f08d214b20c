#include "token_ias/ias_object_filler.h"

#include "md/card_wrapper.h"

std::vector<uint8_t> CIasObjectFiller::getKeyIdSource(const CP11Object& publicKey) const
{
    if (publicKey.GetULong(CKA_KEY_TYPE) != CKK_EC)
        return CObjectFiller::getKeyIdSource(publicKey);

    CK_ULONG length = 0;
    const uint8_t* wrapped = publicKey.GetBytes(CKA_EC_POINT, &length);
    CBuffer point;
    if (length == 0 || !CMDWrapper::ParseEccPublicKey(wrapped, length, &point))
        return {};
    return {point.GetData(), point.GetData() + point.GetLength()};
}
