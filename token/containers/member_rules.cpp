#include "token/containers/member_rules.h"

#include "crypto/digest.h"
#include "token/card_token.h"
#include "token/objects/certificate_fields.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/objects/object_shelf.h"
#include "token/require.h"

#include <cstring>

namespace {

constexpr uint64_t kDefaultContainerUsages = X509_EXTENDED_SMARTCARD_LOGON | X509_EXTENDED_REQUEST_AGENT;

const char* ChooseLabel(const CKeyContainer& container)
{
    const CP11Object* privateKey = container.GetPrivateKey();
    const CP11Object* publicKey = container.GetPublicKey();
    if (privateKey && publicKey && !IsEmpty(*privateKey, CKA_LABEL) &&
        HaveSameValue(*privateKey, *publicKey, CKA_LABEL))
        return GetText(*privateKey, CKA_LABEL);
    return GetText(container, CKA_CONTAINER_LABEL);
}

} // namespace

CP11Object& GiveNextHandle(CP11CardToken& token, CP11Object& object)
{
    object.SetHandle(token.nextObjectHandle());
    LogObjectHandle(object);
    return object;
}

bool HasVisibleMember(const CKeyContainer& container, const CKeyContainer* other)
{
    return container.GetVisibleCount() > 0 || (other != nullptr && other->GetVisibleCount() > 0);
}

void DescribeCardKeys(const CKeyContainer& container, bool maySign, bool mayDecipher)
{
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    for (CP11Object* key : {&publicKey, &privateKey}) {
        key->SetBool(CKA_TOKEN, CK_TRUE);
        key->SetString(CKA_LABEL, GetText(container, CKA_CONTAINER_LABEL));
        if (const CP11Object* certificate = container.GetCertificate())
            CopyValue(*certificate, *key, CKA_SUBJECT);
    }
    publicKey.SetBool(CKA_VERIFY, maySign);
    publicKey.SetBool(CKA_ENCRYPT, mayDecipher);
    privateKey.SetBool(CKA_PRIVATE, CK_TRUE);
    privateKey.SetBool(CKA_SENSITIVE, CK_TRUE);
    privateKey.SetBool(CKA_SIGN, maySign);
    privateKey.SetBool(CKA_DECRYPT, mayDecipher);
}

void KeepPrivate(CP11Object& privateKey)
{
    if (privateKey.GetBool(CKA_PRIVATE))
        return;
    LogPrint(LOG_WARNING, "Private card key (%p) handle ( 0x%.8lx ) has CKA_PRIVATE=CK_FALSE!\n",
             static_cast<void*>(&privateKey), privateKey.GetHandle());
    const CK_BBOOL isPrivate = CK_TRUE;
    SetInternally(privateKey, CKA_PRIVATE, &isPrivate, sizeof isPrivate);
}

std::unique_ptr<CP11Certificate> MakeCardCertificate(CByteRun value)
{
    auto certificate = std::make_unique<CP11X509Certificate>();
    certificate->SetBool(CKA_TOKEN, CK_TRUE);
    certificate->SetBytes(CKA_VALUE, value.data, value.size);
    return certificate;
}

std::unique_ptr<CP11Certificate> MakeCertificateMember(const CP11Object& certificate, const CKeyContainer& container,
                                                       const CObjectFiller& filler)
{
    std::unique_ptr<CP11Certificate> member = CopyCertificate(certificate);
    if (container.GetPrivateKey() != nullptr && IsEmpty(*member, CKA_ID))
        CopyValue(*container.GetPrivateKey(), *member, CKA_ID);
    filler.fillCertificate(*member);
    if (LabelIfUnlabelled(*member, ChooseLabel(container)))
        LogPrint(LOG_INFO, "Certificate label set to '%s'\n", GetText(*member, CKA_LABEL));
    return member;
}

bool checkCertIfSetDefaultContainer(const token_dialect& dialect, const CP11Object& certificate, uint64_t logLevel)
{
    bool isDefault = false;
    CMethodFrame(dialect, __func__, &certificate, &isDefault).FailsWith(dialect.dashFailure).Run([&] {
        const std::vector<uint8_t> record =
            GetCertificateField(*ParseCertificate(certificate, CKR_DATA_INVALID), X509_USAGE);
        if (record.empty())
            return;
        asn_x509_usage usage;
        Require(record.size() == sizeof usage, CKR_DATA_INVALID,
                "Unexpected 'CERT_A_EXT_KEY_USAGE' attribute value %i.\n", static_cast<int>(record.size()));
        memcpy(&usage, record.data(), sizeof usage);
        isDefault = (usage.extended_key_usage & kDefaultContainerUsages) != 0;
        if (isDefault)
            LogPrint(logLevel, "Cert should be default 0x%x.\n", static_cast<unsigned>(usage.extended_key_usage));
    });
    return isDefault;
}

bool checkCertificateId(const CP11Object& certificate)
{
    if (certificate.GetULong(CKA_CERTIFICATE_TYPE) != CKC_X_509)
        return false;
    if (IsEmpty(certificate, CKA_ID))
        return true;
    const asn_x509_ptr parsed = ParseCertificateIfPossible(certificate);
    if (parsed == nullptr)
        return false;
    const std::vector<uint8_t> key = GetCertificateKey(*parsed).value;
    uint8_t digest[MBEDTLS_MD_MAX_SIZE];
    const uint64_t length = CSHA1(key.data(), key.size()).GetResult(digest, DIGEST_FORMAT_RAW);
    return !key.empty() && HasValue(*certificate.FindAttribute(CKA_ID), digest, length);
}

void ShareKeyIdWithCertificate(const CKeyContainer& container)
{
    CP11Object* certificate = container.GetCertificate();
    const CP11Object* key = container.GetPrivateKey();
    if (key == nullptr || IsEmpty(*key, CKA_ID))
        return;
    LogPrint(LOG_WARNING, "Certificate (%p) handle ( 0x%.8lx ) set CKA_ID as key!\n", static_cast<void*>(certificate),
             certificate->GetHandle());
    CopyValue(*key, *certificate, CKA_ID);
}
