#include "token_ias/mechanism_table.h"

#include "pkcs11/slots/token.h"

#include <algorithm>

namespace {

constexpr CK_FLAGS kGenerates = CKF_HW | CKF_GENERATE_KEY_PAIR;
constexpr CK_FLAGS kSigns = CKF_HW | CKF_SIGN | CKF_VERIFY;
constexpr CK_FLAGS kEncrypts = CKF_HW | CKF_ENCRYPT | CKF_DECRYPT | CKF_WRAP | CKF_UNWRAP;
constexpr CK_FLAGS kPrimeCurves = CKF_EC_F_P | CKF_EC_ECPARAMETERS | CKF_EC_NAMEDCURVE | CKF_EC_UNCOMPRESS;

constexpr CK_ULONG kMaxListedRsaPairBits = 2048;

constexpr mechanism_row Rsa(CK_MECHANISM_TYPE type, CK_FLAGS flags = kSigns)
{
    return {type, flags, 512, 4096, CKK_RSA};
}
constexpr mechanism_row Ecdsa(CK_MECHANISM_TYPE type) { return {type, kSigns | kPrimeCurves, 224, 521, CKK_EC}; }

} // namespace

std::vector<mechanism_row> GetIasMechanisms(const CP11Token& token)
{
    return {
        {CKM_RSA_PKCS_KEY_PAIR_GEN, kGenerates, token.GetULong(TOKEN_A_MIN_RSA_KEY_SIZE),
         std::min(token.GetULong(TOKEN_A_MAX_RSA_KEY_SIZE), kMaxListedRsaPairBits), CKK_RSA},
        {CKM_EC_KEY_PAIR_GEN, kGenerates | kPrimeCurves, token.GetULong(TOKEN_A_MIN_ECC_KEY_SIZE),
         token.GetULong(TOKEN_A_MAX_ECC_KEY_SIZE), CKK_EC},
        Rsa(CKM_RSA_PKCS, kSigns | kEncrypts),
        Rsa(CKM_RSA_PKCS_OAEP, kEncrypts),
        Rsa(CKM_RSA_PKCS_PSS),
        Ecdsa(CKM_ECDSA),
        Ecdsa(CKM_ECDSA_SHA1),
        Ecdsa(CKM_ECDSA_SHA224),
        Ecdsa(CKM_ECDSA_SHA256),
        Ecdsa(CKM_ECDSA_SHA384),
        Ecdsa(CKM_ECDSA_SHA512),
        Rsa(CKM_SHA1_RSA_PKCS),
        Rsa(CKM_SHA224_RSA_PKCS),
        Rsa(CKM_SHA256_RSA_PKCS),
        Rsa(CKM_SHA384_RSA_PKCS),
        Rsa(CKM_SHA512_RSA_PKCS),
        Rsa(CKM_SHA1_RSA_PKCS_PSS),
        Rsa(CKM_SHA224_RSA_PKCS_PSS),
        Rsa(CKM_SHA256_RSA_PKCS_PSS),
        Rsa(CKM_SHA384_RSA_PKCS_PSS),
        Rsa(CKM_SHA512_RSA_PKCS_PSS),
    };
}
