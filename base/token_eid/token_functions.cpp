// The eiD token's mechanisms, and its small functions that need no card.

#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/token_eid.h"
#include "base/token_eid/vendor/vendor_attributes.h"
#include "token/operations/random_bytes.h"
#include "token/require.h"

namespace {

constexpr mechanism_row kCardMechanisms[] = {
    {CKM_RSA_PKCS_KEY_PAIR_GEN, kCardGenerates, 0, 0, CKK_RSA}, // GetMechanismInfo tells the card's key sizes
    RsaRow(CKM_RSA_PKCS, kCardSigns | kCardEncrypts),
    RsaRow(CKM_RSA_X_509, kCardSigns | kCardEncrypts),
    RsaRow(CKM_SHA1_RSA_PKCS),
    RsaRow(CKM_SHA224_RSA_PKCS),
    RsaRow(CKM_SHA256_RSA_PKCS),
    RsaRow(CKM_SHA384_RSA_PKCS),
    RsaRow(CKM_SHA512_RSA_PKCS),
    RsaRow(CKM_RSA_PKCS_PSS),
    RsaRow(CKM_SHA1_RSA_PKCS_PSS),
    RsaRow(CKM_SHA224_RSA_PKCS_PSS),
    RsaRow(CKM_SHA256_RSA_PKCS_PSS),
    RsaRow(CKM_SHA384_RSA_PKCS_PSS),
    RsaRow(CKM_SHA512_RSA_PKCS_PSS),
    RsaRow(CKM_RSA_PKCS_OAEP, kCardEncrypts),
};

} // namespace

void CP11Token_eiD::setMechanisms()
{
    initMechanisms({std::begin(kCardMechanisms), std::end(kCardMechanisms)}, __func__);
}

void CP11Token_eiD::GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* pInfo)
{
    CMethodFrame(kEidDialect, __func__, type, pInfo).Run([&] {
        if (IsLogging())
            LogPrint(LOG_INFO, "Mechanism : %s \n", GetCkmName(type));
        CP11CardToken::GetMechanismInfo(type, pInfo);
        if (type == CKM_RSA_PKCS_KEY_PAIR_GEN) {
            pInfo->ulMinKeySize = GetULong(TOKEN_A_MIN_RSA_KEY_SIZE);
            pInfo->ulMaxKeySize = GetULong(TOKEN_A_MAX_RSA_KEY_SIZE);
        }
    });
}

void CP11Token_eiD::getVendorAttribute(CP11Session& session, CP11Object* object, CK_ATTRIBUTE& attribute)
{
    eid::getVendorAttribute({*this, m_card, m_loginState, m_dialogs, m_store}, session, object, attribute);
}

void CP11Token_eiD::SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen)
{
    CMethodFrame(kEidDialect, __func__, hSession, pSeed, ulSeedLen).Run([] {
        throw CP11Exception(CKR_RANDOM_SEED_NOT_SUPPORTED);
    });
}

void CP11Token_eiD::GenerateRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR RandomData, CK_ULONG ulRandomLen)
{
    const auto work = [&] {
        Require(RandomData != nullptr, CKR_ARGUMENTS_BAD);
        GetSession(hSession);
        FillWithRandom(RandomData, ulRandomLen);
    };
    runOperation(__func__, work, hSession, RandomData, ulRandomLen);
}

void CP11Token_eiD::notify_init()
{
    CMethodFrame(kEidDialect, __func__).Run([] {});
}
