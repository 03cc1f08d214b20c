// Keys that an application brings.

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

} // namespace

void CKeyWriter::pushTokenPublicKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &key, handle, containerName).FailsWith(kDashFailure).Run([&] {
        if (RequireKeyType(key) == CKK_EC)
            *handle = importEcHalf(key).GetHandle();
        else if (CKeyContainer* container = m_containers.findContainer(key, ELookup::Silent))
            *handle = m_containers.attachPublicKey(key, *container).GetHandle();
        else
            *handle = keepWaiting(key).GetHandle();
    });
}

void CKeyWriter::pushTokenPrivateKey(const CP11Object& key, CK_OBJECT_HANDLE* handle, const char* containerName)
{
    CMethodFrame(kIasDialect, __func__, &key, handle, containerName).FailsWith(kDashFailure).Run([&] {
        *handle = (RequireKeyType(key) == CKK_EC ? importEcHalf(key) : importRsaPrivateKey(key)).GetHandle();
    });
}

CP11Object& CKeyWriter::keepWaiting(const CP11Object& key)
{
    return *m_containers.createContainer(key).GetMembers().front();
}

CP11Object& CKeyWriter::importRsaPrivateKey(const CP11Object& key)
{
    const CK_ULONG keyBits = verifyImportedKey(m_token, key);
    CKeyContainer* waiting = m_containers.findContainer(key, ELookup::Silent);
    const CK_ULONG type = HasSignatureUsage(key) && !HasCipherUsage(key) ? CKCT_SIGNATURE : CKCT_EXCHANGE;
    CKeyContainer& container = makeContainer(type, keyBits, false, [&](CKeyContainer& made) {
        m_containers.importTokenContainerKey(made, CopyPrivateKey(key));
        CP11PrivateKey& privateKey = *made.GetPrivateKey();
        made.ReplacePublicKey(waiting ? CopyPublicKey(*waiting->GetPublicKey()) : DeriveHiddenPublicKey(privateKey));
        CompleteImportedPair(made, m_filler);
    });

    GiveNextHandle(m_token, *container.GetPrivateKey());
    if (waiting != nullptr) {
        LogObjectHandle(*container.GetPublicKey());
        m_containers.removeContainer(*waiting);
    } else {
        GiveNextHandle(m_token, *container.GetPublicKey());
    }
    return *container.GetPrivateKey();
}

CP11Object& CKeyWriter::importEcHalf(const CP11Object& key)
{
    const CK_ULONG keyBits = verifyImportedKey(m_token, key);
    CKeyContainer* container = m_containers.findContainer(key, ELookup::Silent);
    if (container == nullptr)
        return keepWaiting(key);
    // Of the card's containers only one that has lost its public key is found. Its private key is on the card already.
    return container->IsOnCard() ? m_containers.attachPublicKey(key, *container)
                                 : importEcPair(key, keyBits, *container);
}

CP11Object& CKeyWriter::importEcPair(const CP11Object& key, CK_ULONG keyBits, CKeyContainer& waiting)
{
    const CK_ULONG exchangeType = ChooseContainerType(CKK_EC, keyBits, true);
    Require(exchangeType != kNoContainerType, CKR_KEY_TYPE_INCONSISTENT);
    const bool isPublic = key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY;
    CP11Object* stored = nullptr;
    makeContainer(HasCipherUsage(key) ? exchangeType : waiting.GetType(), keyBits, false, [&](CKeyContainer& made) {
        const CP11Object& otherHalf = *waiting.GetMembers().front();
        m_containers.importTokenContainerKey(made, CopyPublicKey(isPublic ? key : otherHalf),
                                             CopyPrivateKey(isPublic ? otherHalf : key));
        if (isPublic) {
            stored = made.GetPublicKey();
            m_filler.fillPublicKey(*stored);
        } else {
            stored = made.GetPrivateKey();
            m_filler.fillPrivateKey(*stored);
        }
        CopyValue(*made.GetPublicKey(), *made.GetPrivateKey(), CKA_ID);
        LabelIfUnlabelled(*stored, GetText(made, CKA_CONTAINER_LABEL));
    });
    GiveNextHandle(m_token, *stored);
    m_containers.removeContainer(waiting);
    return *stored;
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
