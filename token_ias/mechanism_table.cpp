#include "token_ias/mechanism_table.h"

#include "pkcs11/slots/token.h"

#include <algorithm>

namespace {

constexpr CK_FLAGS kPrimeCurves = CKF_EC_F_P | CKF_EC_ECPARAMETERS | CKF_EC_NAMEDCURVE | CKF_EC_UNCOMPRESS;

constexpr CK_ULONG kMaxListedRsaPairBits = 2048;

constexpr mechanism_row Ecdsa(CK_MECHANISM_TYPE type) { return {type, kCardSigns | kPrimeCurves, 224, 521, CKK_EC}; }

} // namespace

std::vector<mechanism_row> GetIasMechanisms(const CP11Token& token)
{
    return {
        {CKM_RSA_PKCS_KEY_PAIR_GEN, kCardGenerates, token.GetULong(TOKEN_A_MIN_RSA_KEY_SIZE),
         std::min(token.GetULong(TOKEN_A_MAX_RSA_KEY_SIZE), kMaxListedRsaPairBits), CKK_RSA},
        {CKM_EC_KEY_PAIR_GEN, kCardGenerates | kPrimeCurves, token.GetULong(TOKEN_A_MIN_ECC_KEY_SIZE),
         token.GetULong(TOKEN_A_MAX_ECC_KEY_SIZE), CKK_EC},
        RsaRow(CKM_RSA_PKCS, kCardSigns | kCardEncrypts),
        RsaRow(CKM_RSA_PKCS_OAEP, kCardEncrypts),
        RsaRow(CKM_RSA_PKCS_PSS),
        Ecdsa(CKM_ECDSA),
        Ecdsa(CKM_ECDSA_SHA1),
        Ecdsa(CKM_ECDSA_SHA224),
        Ecdsa(CKM_ECDSA_SHA256),
        Ecdsa(CKM_ECDSA_SHA384),
        Ecdsa(CKM_ECDSA_SHA512),
        RsaRow(CKM_SHA1_RSA_PKCS),
        RsaRow(CKM_SHA224_RSA_PKCS),
        RsaRow(CKM_SHA256_RSA_PKCS),
        RsaRow(CKM_SHA384_RSA_PKCS),
        RsaRow(CKM_SHA512_RSA_PKCS),
        RsaRow(CKM_SHA1_RSA_PKCS_PSS),
        RsaRow(CKM_SHA224_RSA_PKCS_PSS),
        RsaRow(CKM_SHA256_RSA_PKCS_PSS),
        RsaRow(CKM_SHA384_RSA_PKCS_PSS),
        RsaRow(CKM_SHA512_RSA_PKCS_PSS),
    };
}
