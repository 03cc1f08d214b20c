#include "base/cardlib/spare/key_access.h"

#include "base/cardlib/containers/key_import.h"
#include "base/cardlib/transport/applet_command.h"
#include "base/cardlib/transport/size_code.h"

#include <algorithm>

using namespace cardlib;

namespace {

constexpr uint8_t kInsSetAccess = 0x7E;
constexpr size_t kContainersAsked = 32;

constexpr uint8_t kPublicKeyBlob = 0x06;
constexpr uint8_t kBlobVersion = 0x02;
constexpr uint32_t kSignatureAlgorithm = 0x2400;
constexpr uint32_t kExchangeAlgorithm = 0xA400;

} // namespace

BKMD_RESULT BKMD_SetKeyAccess(BKMD_CARD_DATA& card, const BKMD_KEY_PARAMS& params, uint8_t selection)
{
    if (selection == 0 || selection > (BK_MD_KEY_ACCESS_1 | BK_MD_KEY_ACCESS_2))
        return SCARD_E_INVALID_VALUE;
    if (BKMD_RESULT result = Send(card, {kInsSetAccess, params.containerIndex, selection},
                                  {{(selection & BK_MD_KEY_ACCESS_1) != 0 ? &params.access1 : nullptr, 1},
                                   {(selection & BK_MD_KEY_ACCESS_2) != 0 ? &params.access2 : nullptr, 1}},
                                  kSecured))
        return result;
    return BKMD_CheckKeyStatus(card, kNoData);
}

BKMD_RESULT BKMD_GetPublicKeyBlob(BKMD_CARD_DATA& card, uint8_t containerIndex, uint8_t keyNumber, CCardBuffer& blob)
{
    blob.Clear();
    BKMD_KEY_INFO key = NameKey(containerIndex, keyNumber);
    for (uint32_t part : {BK_MD_KEY_PART_PROPERTIES, BK_MD_KEY_PART_EXPONENT, BK_MD_KEY_PART_MODULUS})
        if (BKMD_RESULT result = BKMD_ReadKeyInfo(card, key, part))
            return result;
    if (key.publicExponent.GetLength() > sizeof(key_blob_header::publicExponent) ||
        key.modulus.GetLength() != key.keyBits / 8)
        return SCARD_E_UNEXPECTED;

    const key_blob_header header = {
        kPublicKeyBlob,
        kBlobVersion,
        0,
        (key.keyFlags & BK_MD_KEY_FLAG_EXCHANGE) != 0 ? kExchangeAlgorithm : kSignatureAlgorithm,
        {'R', 'S', 'A', '1'},
        static_cast<uint32_t>(key.keyBits),
        static_cast<uint32_t>(BKMD_GetBigEndian(key.publicExponent.GetData(), key.publicExponent.GetLength())),
    };
    if (BKMD_RESULT result = blob.Resize(card, sizeof header + key.modulus.GetLength()))
        return result;
    memcpy(blob.GetData(), &header, sizeof header);
    std::reverse_copy(key.modulus.begin(), key.modulus.end(), blob.GetData() + sizeof header);
    return 0;
}

BKMD_RESULT BKMD_Usage_GetAllKeysInfo(const BKMD_USAGE_TABLE& table, BKMD_CONTAINERS_INFO& list)
{
    BKMD_RESULT result = list.Renew(table.allocator, kContainersAsked);
    for (uint8_t i = 0; result == 0 && i < list.GetCount(); ++i) {
        BKMD_CONTAINER_INFO& container = list[i];
        container.containerIndex = i;
        container.signatureKey = NameKey(i, BK_MD_KEY_NUMBER_SIGNATURE);
        container.exchangeKey = NameKey(i, BK_MD_KEY_NUMBER_EXCHANGE);
        result = table.readKeyInfo(table, container.signatureKey);
        if (result == 0)
            result = table.readKeyInfo(table, container.exchangeKey);
    }
    return result;
}

BKMD_RESULT BKMD_RSAReserved(BKMD_CARD_DATA&, uint8_t, uint8_t, const uint8_t*, size_t) { return SCARD_E_UNEXPECTED; }
