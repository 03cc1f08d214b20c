// The token's parts, and its mechanism table.

#include "token/card_token.h"

#include "token/require.h"

namespace {

constexpr mechanism_row Digest(CK_MECHANISM_TYPE type) { return {type, CKF_DIGEST, 0, 0, kAnyKeyType}; }

/// What every token does in software, after the rows of its card.
constexpr mechanism_row kSoftwareMechanisms[] = {
    Digest(CKM_MD5),
    Digest(CKM_SHA_1),
    Digest(CKM_SHA224),
    Digest(CKM_SHA256),
    Digest(CKM_SHA384),
    Digest(CKM_SHA512),
    {CKM_AES_KEY_GEN, CKF_GENERATE, 16, 32, CKK_AES},
    {CKM_AES_ECB, kSecretKeyPurposes, 16, 32, CKK_AES},
    {CKM_AES_CBC, kSecretKeyPurposes, 16, 32, CKK_AES},
    {CKM_AES_CBC_PAD, kSecretKeyPurposes, 16, 32, CKK_AES},
    {CKM_DES_KEY_GEN, CKF_GENERATE, 8, 8, CKK_DES},
    {CKM_DES2_KEY_GEN, CKF_GENERATE, 16, 16, CKK_DES2},
    {CKM_DES3_KEY_GEN, CKF_GENERATE, 24, 24, CKK_DES3},
    {CKM_DES_ECB, kSecretKeyPurposes, 8, 8, CKK_DES},
    {CKM_DES_CBC, kSecretKeyPurposes, 8, 8, CKK_DES},
    {CKM_DES_CBC_PAD, kSecretKeyPurposes, 8, 8, CKK_DES},
    {CKM_DES3_ECB, kSecretKeyPurposes, 16, 24, CKK_DES3},
    {CKM_DES3_CBC, kSecretKeyPurposes, 16, 24, CKK_DES3},
    {CKM_DES3_CBC_PAD, kSecretKeyPurposes, 16, 24, CKK_DES3},
    {CKM_CAMELLIA_KEY_GEN, CKF_GENERATE, 16, 32, CKK_CAMELLIA},
    {CKM_CAMELLIA_ECB, kSecretKeyPurposes, 16, 32, CKK_CAMELLIA},
    {CKM_CAMELLIA_CBC, kSecretKeyPurposes, 16, 32, CKK_CAMELLIA},
    {CKM_CAMELLIA_CBC_PAD, kSecretKeyPurposes, 16, 32, CKK_CAMELLIA},
};

void Append(CTList<CP11Mechanism*>& table, const mechanism_row& row)
{
    auto mechanism = std::make_unique<CP11Mechanism>(row.type, row.flags, row.minKeySize, row.maxKeySize);
    mechanism->SetKeyType(row.keyType);
    Require(table.PushBack(mechanism.get()), CKR_HOST_MEMORY);
    mechanism.release();
}

} // namespace

void CP11CardToken::setParts(CTokenStore& store, CCardKeys& cardKeys, const CObjectFiller& filler)
{
    m_store = &store;
    m_cardKeys = &cardKeys;
    m_filler = &filler;
}

void CP11CardToken::initMechanisms(const std::vector<mechanism_row>& cardRows, const char* name)
{
    CMethodFrame(m_dialect, name).Run([&] {
        releaseMechanisms();
        for (const mechanism_row& row : cardRows)
            Append(m_mechanisms, row);
        for (const mechanism_row& row : kSoftwareMechanisms)
            Append(m_mechanisms, row);
    });
}

void CP11CardToken::setAllowedMechanisms(CP11Object& key, CK_FLAGS purposes) const
{
    bool hasType = false;
    const CK_KEY_TYPE keyType = ToCipherKeyType(key.GetULong(CKA_KEY_TYPE, &hasType));
    std::vector<CK_MECHANISM_TYPE> allowed;
    if (hasType && keyType != kAnyKeyType)
        for (const CP11Mechanism* mechanism : m_mechanisms)
            if (mechanism->GetKeyType() == keyType && mechanism->HasAnyFlag(purposes))
                allowed.push_back(mechanism->GetType());
    key.SetBytes(CKA_ALLOWED_MECHANISMS, allowed.data(), allowed.size() * sizeof(CK_MECHANISM_TYPE));
}

bool CP11CardToken::hasKeyPairType(CK_KEY_TYPE keyType) const
{
    for (const CP11Mechanism* mechanism : m_mechanisms)
        if (mechanism->GetKeyType() == keyType && mechanism->HasAnyFlag(CKF_GENERATE_KEY_PAIR))
            return true;
    return false;
}
