// A container of the card becomes a certificate, a public key and a private key.

#include "pkcs11/objects/ecc_key_object.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "token/card_token.h"
#include "token/containers/member_rules.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_filler.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/card_files.h"
#include "token_ias/containers/card_public_key.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/variant/container_rules.h"

namespace {

/// Leaves the container without one when its file is missing or empty, and for the time being when the card does not
/// tell.
void ReadCertificate(CMDWrapper& wrapper, CP11CardToken& token, const CObjectFiller& filler, CKeyContainer& container)
{
    card_file_name name;
    CBuffer value;
    // The exchange name is tried first, and the first file with content wins; the signature name
    // counts only when the other is missing, damaged or empty.
    for (const bool exchange : {true, false}) {
        CMDWrapper::ConstructCertificateFileName(container.GetIndex(), exchange, name);
        const EFileState state = ReadCardFile(wrapper, kMscpDirectory, name, value);
        if (state == EFileState::CardFailed) {
            // A security violation means that the file exists but wants a login. The mark lets
            // readRemainingFiles make the certificate private once it can be read.
            if (wrapper.GetLastError() == kScardSecurityViolation)
                container.SetUnreadCertificate(true);
            return container.GetKnownCertificate().Forget();
        }
        // Clears what an unsuccessful read may have left, which would otherwise pass for a
        // certificate in the next line.
        if (state != EFileState::Read)
            value.Clear();
        if (value.GetLength() > 0)
            break;
    }
    // Emptiness is learnt too: that there is no certificate is then a known fact, and
    // readRemainingFiles need not ask the card again.
    container.GetKnownCertificate().Learn({value.GetData(), value.GetLength()});
    if (value.GetLength() == 0)
        return;
    LogPrint(LOG_DEBUG, "Certificate (%s) :\n", name);
    LogDump(LOG_DEBUG, value.GetData(), value.GetLength());
    std::unique_ptr<CP11Certificate> certificate = MakeCardCertificate({value.GetData(), value.GetLength()});
    certificate->SetHandle(token.nextObjectHandle());
    certificate->SetString(CKA_LABEL, GetText(container, CKA_CONTAINER_LABEL));
    filler.fillCertificate(*certificate);
    container.ReplaceCertificate(std::move(certificate));
}

/// Gives the container its two key objects, with what follows from the key itself.
void ReadKeys(CMDWrapper& wrapper, const MD_CONTAINER_INFO& info, CP11CardToken& token, CKeyContainer& container)
{
    const bool isRsa = info.keyType == kKeyKindRsa;
    const auto key = ReadCardPublicKey(wrapper, info.containerIndex, isRsa ? CKK_RSA : CKK_EC);
    Require(key.has_value(), CKR_DEVICE_ERROR);
    // A key that may both sign and decipher counts as exchange, and so does one that may do
    // neither; only a key that signs and does not decipher makes a signature container.
    container.SetULong(CKA_CONTAINER_TYPE, ChooseContainerType(*key, !info.maySign || info.mayDecipher));
    container.SetBool(CKA_CONTAINER_KEY_NUMBER, key->keyReference);
    container.SetPublicValue(key->value.data(), key->value.size());

    // The objects must exist before the loop below, which gives both a handle and the card's
    // values.
    if (isRsa) {
        container.ReplacePublicKey(std::make_unique<CP11RSAPublicKey>());
        container.ReplacePrivateKey(std::make_unique<CP11RSAPrivateKey>());
    } else {
        container.ReplacePublicKey(std::make_unique<CP11ECCPublicKey>());
        container.ReplacePrivateKey(std::make_unique<CP11ECCPrivateKey>());
    }
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    for (CP11Object* half : {&publicKey, &privateKey}) {
        half->SetHandle(token.nextObjectHandle());
        ApplyCardPublicKey(*key, *half);
    }
    token.setAllowedMechanisms(publicKey, isRsa ? kPublicKeyPurposes : kEcPublicKeyPurposes);
    token.setAllowedMechanisms(privateKey, isRsa ? kPrivateKeyPurposes : kEcPrivateKeyPurposes);
}

/// What the keys have when the container's file says nothing else.
void DescribeKeys(const MD_CONTAINER_INFO& info, const CObjectFiller& filler, CKeyContainer& container)
{
    CP11Object& publicKey = *container.GetPublicKey();
    CP11Object& privateKey = *container.GetPrivateKey();
    // The slot's permissions are set first and the filler runs after them. The container's file is
    // applied later, in readMemberAttributes, and so can still change the outcome.
    DescribeCardKeys(container, info.maySign, info.mayDecipher);
    filler.fillPublicKey(publicKey);
    // Has to stand between the two filler calls: the public half has its identifier by then, and
    // the private half must get the same one before it is filled.
    if (info.keyType == kKeyKindEcc)
        CopyValue(publicKey, privateKey, CKA_ID);
    filler.fillPrivateKey(privateKey);
}

} // namespace

// Null means either a slot with neither keys nor certificate or a container that failed to read;
// initContainers leaves out both.
std::unique_ptr<CKeyContainer> CContainers::createContainer(const MD_CONTAINER_INFO& info)
{
    auto container = std::make_unique<CKeyContainer>();
    const auto work = [&]() -> const void* {
        CMDWrapper wrapper = m_card.MakeWrapper();
        container->SetBool(CKA_CONTAINER_ID, info.containerIndex);
        container->SetString(CKA_CONTAINER_LABEL, info.name);
        // Read before the keys, although a slot without keys is the one that depends on it: there
        // the certificate alone decides whether the container is worth keeping.
        ReadCertificate(wrapper, m_token, m_filler, *container);

        const bool hasKeys = info.keyType == kKeyKindRsa || info.keyType == kKeyKindEcc;
        if (hasKeys) {
            ReadKeys(wrapper, info, m_token, *container);
            DescribeKeys(info, m_filler, *container);
        } else if (container->GetCertificate() == nullptr) {
            return nullptr;
        }
        // The card is asked about the signature PIN only when there is a key that it could
        // protect.
        readMemberAttributes(*container, hasKeys && isSignaturePinKey(wrapper, info.containerIndex));
        return container.get();
    };
    try {
        if (CMethodFrame(kIasDialect, __func__, &info).FailsWith(kDashFailure).Run(work) != nullptr)
            return container;
    } catch (const CP11Exception&) {
        // Logged by the frame. One bad container must not cost the others.
    }
    return nullptr;
}

// The order matters: the file is applied first, so that the PIN rule and KeepPrivate have the last
// word over what it says about the private key. The certificate's identifier is checked at the
// end, when the attributes from the file are in place.
void CContainers::readMemberAttributes(CKeyContainer& container, bool needsSignaturePin)
{
    readContainerExtData(container);
    if (CP11Object* privateKey = container.GetPrivateKey()) {
        if (needsSignaturePin)
            privateKey->SetBool(CKA_ALWAYS_AUTHENTICATE, CK_TRUE);
        KeepPrivate(*privateKey);
    }
    if (container.GetCertificate() != nullptr && checkCertificateId(*container.GetCertificate()))
        ShareKeyIdWithCertificate(container);
}

void CContainers::readRemainingFiles(CKeyContainer& container)
{
    const bool isCertificateKnown = container.GetKnownCertificate().IsKnown();
    // Returns early only when both files are known. If just one is unknown, the container's own
    // file is read again in any case, but the certificate only when it is the unknown one.
    if (!container.IsOnCard() || (isCertificateKnown && m_knownFiles[container.GetIndex()].IsKnown()))
        return;
    const CP11Object* known = container.GetCertificate();
    // Must be settled before ReadCertificate runs, because that may put a new certificate object
    // in place of the one whose privacy is asked for here.
    const bool needsLogin = known != nullptr ? known->GetBool(CKA_PRIVATE) : container.HasUnreadCertificate();
    if (!isCertificateKnown) {
        CMDWrapper wrapper = m_card.MakeWrapper();
        ReadCertificate(wrapper, m_token, m_filler, container);
        // The keys were made while the certificate could not be read, so its subject reaches them
        // only now. The certificate itself is skipped as the source.
        if (const CP11Object* certificate = container.GetCertificate())
            for (CP11Object* member : container.GetMembers())
                if (member != certificate)
                    CopyValue(*certificate, *member, CKA_SUBJECT);
    }
    const CP11Object* privateKey = container.GetPrivateKey();
    // The private key's present mark stands in for asking the card again, and passing it on
    // restores it if the file says otherwise.
    readMemberAttributes(container, privateKey != nullptr && privateKey->GetBool(CKA_ALWAYS_AUTHENTICATE));
    // The unread mark goes only when a certificate has really arrived. If the card still refuses,
    // the mark stays and the next call tries again.
    if (needsLogin && container.GetCertificate() != nullptr) {
        container.GetCertificate()->SetBool(CKA_PRIVATE, CK_TRUE);
        container.SetUnreadCertificate(false);
    }
}
