// Keys that an application brings.

#include "md/card_wrapper.h"
#include "pkcs11/objects/ecc_key_object.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/error_lines.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/objects/object_shelf.h"
#include "token/require.h"
#include "token_ias/containers/key_checks.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/store/key_writer.h"

namespace {

CK_KEY_TYPE RequireKeyType(const CP11Object& key)
{
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE);
    Require(keyType == CKK_RSA || keyType == CKK_EC, CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
    return keyType;
}

/// `waiting` is the container of a public key that has waited for this private key; null when there is none.
CK_ULONG ChooseType(const CP11Object& key, CK_ULONG keyBits, const CKeyContainer* waiting)
{
    if (key.GetULong(CKA_KEY_TYPE) == CKK_RSA)
        return HasSignatureUsage(key) && !HasCipherUsage(key) ? CKCT_SIGNATURE : CKCT_EXCHANGE;
    const bool isExchange = HasCipherUsage(key) || (waiting != nullptr && IsExchangeType(waiting->GetType()));
    const CK_ULONG type = ChooseContainerType(CKK_EC, keyBits, isExchange);
    Require(type != kNoContainerType, CKR_KEY_TYPE_INCONSISTENT);
    return type;
}

std::unique_ptr<CP11PublicKey> DeriveHiddenEcPublicKey(const CP11Object& privateKey)
{
    const std::vector<uint8_t> point = GetPublicPoint(privateKey);
    CBuffer wrapped;
    Require(CMDWrapper::ConstructEccPublicKey(point.data(), point.size(), &wrapped), CKR_HOST_MEMORY);
    std::unique_ptr<CP11PublicKey> key = static_cast<const CP11ECCPrivateKey&>(privateKey).MakePublicKey();
    key->SetBytes(CKA_EC_POINT, wrapped.GetData(), wrapped.GetLength());
    key->SetBool(CKA_HIDDEN, CK_TRUE);
    return key;
}

} // namespace

void CKeyWriter::pushTokenPublicKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &key, handle, containerName).FailsWith(kDashFailure).Run([&] {
        const bool isEc = RequireKeyType(key) == CKK_EC;
        if (isEc)
            verifyImportedKey(m_token, key);
        CKeyContainer* container = m_containers.findContainer(key, ELookup::Silent);
        if (container == nullptr) {
            *handle = m_containers.createContainer(key).GetPublicKey()->GetHandle();
            return;
        }
        const std::unique_ptr<CP11PublicKey> labelled = CopyPublicKey(key);
        if (isEc)
            LabelIfUnlabelled(*labelled, GetText(*container, CKA_CONTAINER_LABEL));
        *handle = m_containers.attachPublicKey(*labelled, *container).GetHandle();
    });
}

void CKeyWriter::pushTokenPrivateKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &key, handle, containerName).FailsWith(kDashFailure).Run([&] {
        const bool isRsa = RequireKeyType(key) == CKK_RSA;
        const CK_ULONG keyBits = verifyImportedKey(m_token, key);
        CKeyContainer* waiting = m_containers.findContainer(key, ELookup::Silent);
        const CP11Object* publicKey = waiting != nullptr ? waiting->GetPublicKey() : nullptr;
        const CKeyContainer& container =
            makeContainer(ChooseType(key, keyBits, waiting), keyBits, false, [&](CKeyContainer& made) {
                if (isRsa)
                    importRsaKey(key, publicKey, made);
                else
                    importEcKey(key, publicKey, made);
            });

        *handle = GiveNextHandle(m_token, *container.GetPrivateKey()).GetHandle();
        if (waiting != nullptr) {
            LogObjectHandle(*container.GetPublicKey());
            m_containers.removeContainer(*waiting);
        } else {
            GiveNextHandle(m_token, *container.GetPublicKey());
        }
    });
}

void CKeyWriter::importRsaKey(const CP11Object& key, const CP11Object* waiting, CKeyContainer& container)
{
    m_containers.importTokenContainerKey(container, CopyPrivateKey(key));
    container.ReplacePublicKey(waiting != nullptr ? CopyPublicKey(*waiting)
                                                  : DeriveHiddenPublicKey(*container.GetPrivateKey()));
    CompleteImportedPair(container, m_filler);
}

void CKeyWriter::importEcKey(const CP11Object& key, const CP11Object* waiting, CKeyContainer& container)
{
    m_containers.importTokenContainerKey(
        container, waiting != nullptr ? CopyPublicKey(*waiting) : DeriveHiddenEcPublicKey(key), CopyPrivateKey(key));
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    m_filler.fillPublicKey(publicKey, &privateKey);
    m_filler.fillPrivateKey(privateKey);
    if (IsEmpty(privateKey, CKA_ID))
        CopyValue(publicKey, privateKey, CKA_ID);
    LabelIfUnlabelled(privateKey, GetText(container, CKA_CONTAINER_LABEL));
    LabelIfUnlabelled(publicKey, GetText(privateKey, CKA_LABEL));
}

CKeyContainer& CKeyWriter::makeContainer(CK_ULONG type, CK_ULONG keyBits, bool generate,
                                         const std::function<void(CKeyContainer&)>& fill)
{
    CKeyContainer& container = m_containers.createTokenContainer(type, keyBits, generate);
    const auto work = [&] {
        fill(container);
        m_containers.writeContainerExtData(container);
    };
    RunReported(work, [&](CK_RV) {
        try {
            m_containers.destroyTokenContainer(container);
        } catch (const CP11Exception&) {
            m_containers.removeContainer(container); // its keys have no handles, and must never be shown
        }
    });
    return container;
}
