// Key pairs that the card generates.

#include "crypto/keys/ecc_key.h"
#include "token/card_token.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/key_checks.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/key_writer.h"

namespace {

CK_KEY_TYPE RequireKeyType(const CP11Object& key, const char* half)
{
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE);
    Require(keyType == CKK_RSA || keyType == CKK_EC, CKR_KEY_TYPE_INCONSISTENT,
            "Missing 'CKA_KEY_TYPE' attribute value for %s key.\n", half);
    return keyType;
}

CK_ULONG GetKeyBits(const CP11Object& publicKey)
{
    if (publicKey.GetULong(CKA_KEY_TYPE) == CKK_RSA)
        return publicKey.GetULong(CKA_MODULUS_BITS);
    CECC curve;
    return LoadCurveLogged(publicKey, curve);
}

/// Only a key that does nothing but sign gets a signature container.
CK_ULONG ChooseType(const CP11Object& privateKey, CK_ULONG keyBits)
{
    const bool isExchange =
        HasCipherUsage(privateKey) || privateKey.GetBool(CKA_WRAP) || privateKey.GetBool(CKA_UNWRAP);
    if (!isExchange && !HasSignatureUsage(privateKey))
        return kNoContainerType;
    return ChooseContainerType(privateKey.GetULong(CKA_KEY_TYPE), keyBits, isExchange);
}

} // namespace

void CKeyWriter::genTokenKeyPair(CP11Object& publicTemplate, CP11Object& privateTemplate,
                                 CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle)
{
    const auto work = [&] {
        *publicHandle = *privateHandle = CK_INVALID_HANDLE;
        const CK_KEY_TYPE keyType = RequireKeyType(publicTemplate, "public");
        Require(keyType == RequireKeyType(privateTemplate, "private"), CKR_KEY_TYPE_INCONSISTENT,
                "Different 'CKA_KEY_TYPE' attribute value for keys.\n");
        if (keyType == CKK_RSA)
            SettleExponent(publicTemplate, privateTemplate, {kUsualExponent}, LOG_DEBUG);
        const CK_ULONG keyBits = GetKeyBits(publicTemplate);
        RequireKeySize(m_token, keyType, keyBits);

        const CKeyContainer& container =
            makeContainer(ChooseType(privateTemplate, keyBits), keyBits, true, [&](CKeyContainer& made) {
                m_containers.generateTokenContainerKey(made, CopyPublicKey(publicTemplate),
                                                       CopyPrivateKey(privateTemplate));
                completeGeneratedKeys(made);
            });

        container.GetPublicKey()->SetHandle(*publicHandle = m_token.nextObjectHandle());
        container.GetPrivateKey()->SetHandle(*privateHandle = m_token.nextObjectHandle());
        LogPrint(LOG_INFO, "Public key(%p) handle :( 0x%.8lx )\n", static_cast<void*>(container.GetPublicKey()),
                 *publicHandle);
        LogPrint(LOG_INFO, "Private key(%p) handle :( 0x%.8lx )\n", static_cast<void*>(container.GetPrivateKey()),
                 *privateHandle);
        m_card.MakeWrapper().ReloadCardInfo();
    };
    CMethodFrame(kIasDialect, __func__, &publicTemplate, &privateTemplate, publicHandle, privateHandle)
        .FailsWith(kDashFailure)
        .Run(work);
}

void CKeyWriter::completeGeneratedKeys(const CKeyContainer& container) const
{
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    const bool isRsa = privateKey.GetULong(CKA_KEY_TYPE) == CKK_RSA;
    CompleteGeneratedPair(container, isRsa ? CKM_RSA_PKCS_KEY_PAIR_GEN : CKM_EC_KEY_PAIR_GEN, m_filler);

    if (LabelIfUnlabelled(privateKey, GetText(container, CKA_CONTAINER_LABEL)))
        LogPrint(LOG_INFO, "Private key label set to '%s'\n", GetText(privateKey, CKA_LABEL));
    if (LabelIfUnlabelled(publicKey, GetText(privateKey, CKA_LABEL)))
        LogPrint(LOG_INFO, "Public key label set to '%s'\n", GetText(publicKey, CKA_LABEL));
}
