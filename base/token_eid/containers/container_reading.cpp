// A container of the card becomes, for each of its keys, a certificate, a private key and a public key.

#include "base/token_eid/containers/card_map.h"
#include "base/token_eid/containers/container_kinds.h"
#include "base/token_eid/containers/container_name.h"
#include "base/token_eid/containers/containers.h"
#include "base/token_eid/containers/stored_files.h"
#include "base/token_eid/eid_dialect.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"

#include <algorithm>

namespace eid {
namespace {

/// An imported key has it in four bytes; applications and certificates write three.
constexpr uint8_t kPaddedUsualExponent[] = {0x00, 0x01, 0x00, 0x01};

CByteRun GetExponent(const BKMD_KEY_INFO& key)
{
    const CCardBuffer& stored = key.publicExponent;
    const bool isPadded =
        std::equal(stored.begin(), stored.end(), std::begin(kPaddedUsualExponent), std::end(kPaddedUsualExponent));
    return isPadded ? CByteRun{stored.GetData() + 1, stored.GetLength() - 1} : ToRun(stored);
}

void LogValue(const char* caption, const CCardBuffer& value)
{
    LogPrint(LOG_DEBUG, "%s\n", caption);
    LogDump(LOG_DEBUG, value.GetData(), value.GetLength());
}

/// Bytes that are no certificate leave the container without one.
void FillCertificate(const CCardBuffer& value, CP11CardToken& token, const CObjectFiller& filler,
                     CKeyContainer& container)
{
    LogPrint(LOG_DEBUG, "Certificate (%s) :\n", GetKind(container.GetType()).shortName);
    LogDump(LOG_DEBUG, value.GetData(), value.GetLength());
    std::unique_ptr<CP11Certificate> certificate;
    const CK_RV failure = GetFailureOf([&] {
        certificate = MakeCardCertificate(ToRun(value));
        certificate->SetString(CKA_LABEL, GetText(container, CKA_CONTAINER_LABEL));
        filler.fillCertificate(*certificate);
    });
    Require(failure != CKR_HOST_MEMORY, failure);
    if (failure != CKR_OK) {
        LogPrint(LOG_ERROR, "Certificate of container %d is damaged and is left out.\n", container.GetIndex());
        return container.SetUnreadCertificate(true);
    }
    GiveNextHandle(token, *certificate);
    container.ReplaceCertificate(std::move(certificate));
}

void FillKeys(const BKMD_KEY_INFO& key, CP11CardToken& token, const CObjectFiller& filler, CKeyContainer& container)
{
    LogValue("Key modulus :", key.modulus);
    LogValue("Key public exponent:", key.publicExponent);
    container.SetPublicValue(key.modulus.GetData(), key.modulus.GetLength());
    container.ReplacePrivateKey(std::make_unique<CP11RSAPrivateKey>());
    container.ReplacePublicKey(std::make_unique<CP11RSAPublicKey>());
    CP11Object& privateKey = *container.GetPrivateKey();
    CP11Object& publicKey = *container.GetPublicKey();

    const CByteRun exponent = GetExponent(key);
    for (CP11Object* half : {&privateKey, &publicKey}) {
        half->SetBytes(CKA_MODULUS, key.modulus.GetData(), key.modulus.GetLength());
        half->SetBytes(CKA_PUBLIC_EXPONENT, exponent.data, exponent.size);
    }
    DescribeCardKeys(container, key.keyFlags & kKeyMaySign, key.keyFlags & kKeyMayDecrypt);

    filler.fillPrivateKey(privateKey);
    token.setAllowedMechanisms(privateKey, kPrivateKeyPurposes);
    GiveNextHandle(token, privateKey);
    filler.fillPublicKey(publicKey);
    token.setAllowedMechanisms(publicKey, kPublicKeyPurposes);
    GiveNextHandle(token, publicKey);
}

bool hasDefaultCertificateId(const CP11Object& certificate)
{
    return CMethodFrame(kEidDialect, __func__, &certificate).Run([&] { return checkCertificateId(certificate); });
}

} // namespace

void CContainers::initContainers()
{
    CMethodFrame(kEidDialect, __func__).FailsWith(kEidDashFailure).Run([&] {
        const CContainerRecords records(m_card);
        for (const BKMD_CONTAINER_INFO& info : records.Get()) {
            if (!info.valid)
                continue;
            for (const container_kind* kind : {&kExchangeKind, &kSignatureKind})
                if (auto container = fillContainer(info, kind->type))
                    m_list.insert(info.isDefault ? m_list.begin() : m_list.end(), std::move(container));
        }
    });
}

std::unique_ptr<CKeyContainer> CContainers::fillContainer(const BKMD_CONTAINER_INFO& info, CK_ULONG type)
{
    auto container = std::make_unique<CKeyContainer>();
    const auto work = [&]() -> const void* {
        const container_kind& kind = GetKind(type);
        const std::string label = GetRecordName(info.record);
        LogPrint(LOG_INFO, "Container type : %s\n", kind.shortName);
        LogPrint(LOG_INFO, "Container label : %s\n", label.c_str());
        container->SetBool(CKA_CONTAINER_ID, info.containerIndex);
        container->SetULong(CKA_CONTAINER_TYPE, type);
        container->SetString(CKA_CONTAINER_LABEL, label.c_str());
        container->SetBool(CKA_CONTAINER_KEY_NUMBER, kind.keyNumber);

        const CCardBuffer& certificate = info.*kind.certificate;
        container->GetKnownCertificate().Learn(ToRun(certificate));
        if (!certificate.IsEmpty())
            FillCertificate(certificate, m_token, m_filler, *container);
        if (const BKMD_KEY_INFO& key = info.*kind.key; !key.modulus.IsEmpty() && !key.publicExponent.IsEmpty())
            FillKeys(key, m_token, m_filler, *container);
        if (container->GetMembers().empty())
            return nullptr;

        readContainerFile(*container);
        if (CP11Object* privateKey = container->GetPrivateKey())
            KeepPrivate(*privateKey);
        if (container->GetCertificate() != nullptr && hasDefaultCertificateId(*container->GetCertificate()))
            ShareKeyIdWithCertificate(*container);
        return container.get();
    };
    if (CMethodFrame(kEidDialect, __func__, &info, type).FailsWith(kEidDashFailure).Run(work) == nullptr)
        return nullptr;
    return container;
}

void CContainers::updateContainerObjects(bool all)
{
    CLogFrame("CP11Token_eiD::updateContainerObjects", "%s", NameRefresh(all)).Run([&] { showMembers(all); });
}

} // namespace eid
