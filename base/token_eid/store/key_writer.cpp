#include "base/token_eid/store/key_writer.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/containers/card_map.h"
#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/containers/container_name.h"
#include "base/token_eid/eid_dialect.h"
#include "pkcs11/objects/template.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/containers/new_keys.h"
#include "token/error_lines.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"

namespace eid {
namespace {

constexpr uint64_t kSmallExponent = 3;

void RequireRsa(const CP11Object& key)
{
    Require(key.GetULong(CKA_KEY_TYPE) == CKK_RSA, CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
}

const container_kind& ChooseKind(const CP11Object& privateKey)
{
    return privateKey.GetBool(CKA_SIGN) && !privateKey.GetBool(CKA_DECRYPT) ? kSignatureKind : kExchangeKind;
}

uint8_t ChooseKeyFlags(const CP11Object& key)
{
    const bool isForExchange = HasCipherUsage(key) || key.GetBool(CKA_WRAP) || key.GetBool(CKA_UNWRAP);
    return (HasSignatureUsage(key) ? kKeyMaySign : 0) | (isForExchange ? kKeyMayDecrypt | BK_MD_KEY_FLAG_EXCHANGE : 0);
}

void LabelGeneratedKeys(const CKeyContainer& container)
{
    CP11Object& privateKey = *container.GetPrivateKey();
    if (LabelIfUnlabelled(privateKey, GetText(container, CKA_CONTAINER_LABEL)))
        LogPrint(LOG_INFO, "RSA private key label set to '%s'\n", GetText(privateKey, CKA_LABEL));
    if (LabelIfUnlabelled(*container.GetPublicKey(), GetText(privateKey, CKA_LABEL)))
        LogPrint(LOG_INFO, "RSA public key label set to '%s'\n", GetText(privateKey, CKA_LABEL));
}

CK_OBJECT_HANDLE NumberGeneratedKey(CP11CardToken& token, CP11Object& key, const char* half)
{
    key.SetHandle(token.nextObjectHandle());
    LogPrint(LOG_INFO, "RSA %s key(%p) handle :( 0x%.8lx )\n", half, static_cast<void*>(&key), key.GetHandle());
    return key.GetHandle();
}

} // namespace

void CKeyWriter::pushPrivateKey(const CP11Object& key, CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &key, handle).FailsWith(kEidDashFailure).Run([&] {
        RequireRsa(key);
        const CKeyContainer& container = makeContainer(key, CheckRsaKey(key), {nullptr, 0}, [&](CKeyContainer& made) {
            m_containers.importContainerKey(made, CopyPrivateKey(key));
            made.ReplacePublicKey(DeriveHiddenPublicKey(*made.GetPrivateKey()));
            CompleteImportedPair(made, m_filler);
        });
        *handle = GiveNextHandle(m_token, *container.GetPrivateKey()).GetHandle();
        GiveNextHandle(m_token, *container.GetPublicKey());
    });
}

void CKeyWriter::pushPublicKey(const CP11Object& key, const char* containerName, CK_OBJECT_HANDLE* handle)
{
    CMethodFrame(kEidDialect, __func__, &key, containerName, handle).FailsWith(kEidDashFailure).Run([&] {
        RequireRsa(key);
        CP11Template wanted;
        AddToSearch(wanted, CKA_CLASS, CKO_PUBLIC_KEY);
        AddRsaKeyToSearch(wanted, GetRun(key, CKA_MODULUS), GetRun(key, CKA_PUBLIC_EXPONENT));
        CKeyContainer* container =
            m_containers.findContainer({wanted, containerName, kNoVisiblePublicKey, EContainerPlace::Card});
        Require(container != nullptr, CKR_FUNCTION_NOT_SUPPORTED, "Container not found.\n");
        *handle = m_containers.attachPublicKey(key, *container).GetHandle();
    });
}

void CKeyWriter::generateKeyPair(CP11Object& publicTemplate, CP11Object& privateTemplate,
                                 CK_OBJECT_HANDLE* publicHandle, CK_OBJECT_HANDLE* privateHandle)
{
    const auto fill = [&](CKeyContainer& made) {
        made.ReplacePublicKey(CopyPublicKey(publicTemplate));
        made.ReplacePrivateKey(CopyPrivateKey(privateTemplate));
        readGeneratedKey(made);
        CompleteGeneratedPair(made, CKM_RSA_PKCS_KEY_PAIR_GEN, m_filler);
        LabelGeneratedKeys(made);
    };
    const auto work = [&] {
        *publicHandle = *privateHandle = CK_INVALID_HANDLE;
        RequireRsa(publicTemplate);
        RequireRsa(privateTemplate);
        SettleExponent(publicTemplate, privateTemplate, {kUsualExponent, kSmallExponent}, LOG_INFO);
        const CKeyContainer& container = makeContainer(privateTemplate, publicTemplate.GetULong(CKA_MODULUS_BITS),
                                                       GetRun(publicTemplate, CKA_PUBLIC_EXPONENT), fill);
        *publicHandle = NumberGeneratedKey(m_token, *container.GetPublicKey(), "public");
        *privateHandle = NumberGeneratedKey(m_token, *container.GetPrivateKey(), "private");
    };
    CMethodFrame(kEidDialect, __func__, &publicTemplate, &privateTemplate, publicHandle, privateHandle)
        .FailsWith(kEidDashFailure)
        .Run(work);
}

void CKeyWriter::readGeneratedKey(CKeyContainer& container) const
{
    m_card.ReadInfo(BK_MD_INFO_TYPE_CONTAINERS);
    const CContainerRecords records(m_card);
    Require(container.GetIndex() < records.Get().GetCount(), CKR_DEVICE_ERROR);
    const BKMD_KEY_INFO& key = records.Get()[container.GetIndex()].*GetKind(container.GetType()).key;
    Require(!key.modulus.IsEmpty() && !key.publicExponent.IsEmpty(), CKR_DEVICE_ERROR);

    container.SetPublicValue(key.modulus.GetData(), key.modulus.GetLength());
    for (CP11Object* half : container.GetMembers()) {
        SetInternally(*half, CKA_MODULUS, key.modulus.GetData(), key.modulus.GetLength());
        SetInternally(*half, CKA_PUBLIC_EXPONENT, key.publicExponent.GetData(), key.publicExponent.GetLength());
    }
}

CKeyContainer& CKeyWriter::makeContainer(const CP11Object& privateKey, CK_ULONG keyBits, CByteRun publicExponent,
                                         const std::function<void(CKeyContainer&)>& fill)
{
    RequireKeySize(m_token, CKK_RSA, keyBits);
    std::unique_ptr<CKeyContainer> described = m_containers.newContainer(keyBits);
    const container_kind& kind = ChooseKind(privateKey);
    LogContainerType(kind.type);
    described->SetULong(CKA_CONTAINER_TYPE, kind.type);
    described->SetString(CKA_CONTAINER_LABEL, generateContainerName(m_token.GetString(TOKEN_A_SERIAL_NUMBER)).c_str());
    described->SetBool(CKA_CONTAINER_KEY_NUMBER, kind.keyNumber);

    CKeyContainer& container =
        m_containers.createContainer(std::move(described), {ChooseKeyFlags(privateKey), keyBits, publicExponent});
    const auto work = [&] {
        fill(container);
        m_containers.writeContainerFile(container);
    };
    RunReported(work, [&](CK_RV) {
        if (GetFailureOf([&] { m_containers.destroyContainer(container); }) != CKR_OK)
            m_containers.removeContainer(container); // its keys have no handles, and must never be shown
    });
    return container;
}

} // namespace eid
