// The searches in the container list.

#include "pkcs11/objects/template.h"
#include "token/card_token.h"
#include "token/containers/container_list.h"
#include "token/objects/certificate_fields.h"
#include "token/objects/object_attributes.h"
#include "token/require.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

bool IsShown(const CP11Object* member) { return member != nullptr && IsVisible(*member, true); }

bool HasName(const CKeyContainer& container, const char* name)
{
    const char* label = GetText(container, CKA_CONTAINER_LABEL);
    LogPrint(LOG_DEBUG, "Current container name : %s ( %d )\n", label, static_cast<int>(strlen(label)));
    return strcmp(label, name) == 0;
}

bool Fits(const CKeyContainer& container, const member_search& wanted)
{
    // The conditional picks the place where the container is not, and a search for exactly that
    // place is refused. For a container on the card this is Memory: a search for Card or Any goes
    // on, one for Memory ends here.
    if (wanted.place == (container.IsOnCard() ? EContainerPlace::Memory : EContainerPlace::Card) ||
        (wanted.name != nullptr && !HasName(container, wanted.name)))
        return false;
    // Each bit says that the container has what a search may want it to lack. A visible public key
    // and a certificate give 0x1000 | 0x4000 = 0x5000; a search with lacks 0x4000 then fails,
    // while one with 0x2000 passes. Hidden keys count as lacking, but a certificate counts whether
    // visible or not.
    const CK_ULONG has = (IsShown(container.GetPublicKey()) ? kNoVisiblePublicKey : 0) |
                         (IsShown(container.GetPrivateKey()) ? kNoVisiblePrivateKey : 0) |
                         (container.GetCertificate() != nullptr ? kNoCertificate : 0);
    const std::vector<CP11Object*> members = container.GetMembers();
    // One member must match all the wanted attributes by itself; they are not gathered from
    // several members.
    return !(has & wanted.lacks) && std::any_of(members.begin(), members.end(), [&](const CP11Object* member) {
        return member->MatchTemplate(&wanted.attributes);
    });
}

asn_x509_kind GetKind(const asn_x509& certificate)
{
    int32_t kind = 0;
    Require(asn_x509_get(&certificate, X509_KIND, &kind) > 0, CKR_ATTRIBUTE_VALUE_INVALID,
            "Can not detect certificate type.\n");
    LogPrint(LOG_INFO, "Certificate type : %d\n", kind);
    return static_cast<asn_x509_kind>(kind);
}

} // namespace

void AddToSearch(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CByteRun value)
{
    // The cast is needed because PKCS #11 declares the value pointer of an attribute without
    // const, also where the value is only read.
    const CK_ATTRIBUTE attribute = {type, const_cast<void*>(value.data), value.size};
    attributes.Merge(&attribute, 1);
}

void AddToSearch(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CK_ULONG value)
{
    // The number goes in as its bytes in memory, in the size of CK_ULONG, which is how PKCS #11
    // holds numeric attributes.
    AddToSearch(attributes, type, CByteRun{&value, sizeof value});
}

void AddRsaKeyToSearch(CP11Template& attributes, CByteRun modulus, CByteRun exponent)
{
    // The object class is left to the caller, so that the same attributes can find a public key or
    // a private one.
    AddToSearch(attributes, CKA_KEY_TYPE, CKK_RSA);
    AddToSearch(attributes, CKA_MODULUS, modulus);
    AddToSearch(attributes, CKA_PUBLIC_EXPONENT, exponent);
}

CKeyContainer* CContainerList::findFirst(ELookup mode, const std::function<bool(const CKeyContainer&)>& fits) const
{
    for (const auto& container : m_list)
        if (fits(*container))
            return container.get();
    // Reached only when nothing fits. In the mode Exception the condition is false and Require
    // throws, so the null below is only for Silent. As the list is walked from its front, its
    // order decides between several containers that fit.
    Require(mode == ELookup::Silent, CKR_OBJECT_HANDLE_INVALID);
    return nullptr;
}

CKeyContainer* CContainerList::findContainer(CK_OBJECT_HANDLE handle, ELookup mode) const
{
    const CMethodName method(m_token.GetDialect().className, __func__);
    return CLogFrame(method.Get(), "0x%.8lx,%s", handle, NameLookup(mode)).Run([&] {
        // A container may lack any of its members, so null is tested before the handle. Unlike the
        // search by index, this one also finds superseded containers.
        const auto hasHandle = [&](const CP11Object* member) { return member && member->GetHandle() == handle; };
        return findFirst(mode, [&](const CKeyContainer& container) {
            return hasHandle(container.GetCertificate()) || hasHandle(container.GetPrivateKey()) ||
                   hasHandle(container.GetPublicKey());
        });
    });
}

CKeyContainer* CContainerList::findContainer(uint8_t index, CK_ULONG type, ELookup mode) const
{
    const CMethodName method(m_token.GetDialect().className, __func__);
    return CLogFrame(method.Get(), "%d,0x%.8lx,%s", index, type, NameLookup(mode)).Run([&] {
        return findFirst(mode, [&](const CKeyContainer& container) {
            // Several entries may share an index after addNewContainer; leaving out the superseded
            // ones keeps an old entry from hiding the container that took its place.
            return container.GetIndex() == index && container.GetType() == type && !container.IsSuperseded();
        });
    });
}

CKeyContainer* CContainerList::findContainer(const member_search& wanted) const
{
    const CMethodName method(m_token.GetDialect().className, __func__);
    // The name may be null, so the frame logs its address, and the text follows only when there is
    // one.
    return CLogFrame(method.Get(), "%p,%p,0x%.8lx,%s", static_cast<const void*>(&wanted.attributes),
                     static_cast<const void*>(wanted.name), wanted.lacks, NameLookup(ELookup::Silent))
        .Run([&] {
            if (wanted.name != nullptr)
                LogPrint(LOG_DEBUG, "Requested container name : %s\n", wanted.name);
            return findFirst(ELookup::Silent, [&](const CKeyContainer& container) { return Fits(container, wanted); });
        });
}

bool CContainerList::addKeyOf(const asn_x509& certificate, CP11Template& attributes) const
{
    const std::vector<uint8_t> field = GetCertificateField(certificate, X509_KEY_ALGORITHM);
    Require(!field.empty(), CKR_ATTRIBUTE_VALUE_INVALID, "Invalid certificate public key algorithm.\n");
    // The text ends at the first zero byte, or at the end of the field when there is none. A
    // terminating zero left in the string would make both comparisons below fail.
    const std::string algorithm(field.begin(), std::find(field.begin(), field.end(), 0));
    const certificate_key key = GetCertificateKey(certificate);
    if (algorithm == kRsaKeyAlgorithm) {
        Require(!key.value.empty(), CKR_ATTRIBUTE_VALUE_INVALID, "Invalid certificate RSA public key value.\n");
        AddRsaKeyToSearch(attributes, {key.value.data(), key.value.size()}, {key.exponent.data(), key.exponent.size()});
        return true;
    }
    // Any algorithm other than RSA and EC is a failure, not an empty result. False comes only from
    // addEcKey, when the card has no such keys.
    Require(algorithm == kEcKeyAlgorithm, CKR_ATTRIBUTE_VALUE_INVALID,
            "Unknown or unsupported certificate public key value.\n");
    Require(asn_x509_get(&certificate, X509_EC_KEY) > 0, CKR_ATTRIBUTE_VALUE_INVALID,
            "Invalid certificate EC public key value.\n");
    return addEcKey(attributes, key.value);
}

CKeyContainer* CContainerList::findByKeyOf(const asn_x509& certificate, const char* name) const
{
    CP11Template attributes;
    AddToSearch(attributes, CKA_CLASS, CKO_PUBLIC_KEY);
    if (!addKeyOf(certificate, attributes))
        return nullptr;
    // Up to four searches run: by public key without and then with a certificate allowed, and the
    // same by private key. A match by public key therefore wins even if its container has a
    // certificate and another, matched only by private key, has none. Each turn replaces the class
    // in the same template, and lacks 0 puts no condition on the members.
    for (const CK_OBJECT_CLASS keyClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        AddToSearch(attributes, CKA_CLASS, keyClass);
        for (const CK_ULONG lacks : {kNoCertificate, CK_ULONG{0}})
            if (CKeyContainer* found = findContainer({attributes, name, lacks, EContainerPlace::Card}))
                return found;
    }
    return nullptr;
}

CKeyContainer* CContainerList::findContainerForCertificate(const CP11Object& certificate, const char* name,
                                                           asn_x509_kind* kind) const
{
    // The result leaves the frame through this variable, whose address is also among the logged
    // arguments. It stays null when no container fits.
    CKeyContainer* found = nullptr;
    const void* const unwanted = nullptr;
    const CMethodName method(m_token.GetDialect().className, __func__);
    CLogFrame(method.Get(), "%p,%p,%i,%p,%p,%p,%p", static_cast<const void*>(&certificate),
              static_cast<const void*>(name), 0, static_cast<void*>(&found), unwanted, unwanted,
              static_cast<void*>(kind))
        .FailsWith(m_token.GetDialect().dashFailure)
        .Run([&] {
            Require(certificate.GetULong(CKA_CERTIFICATE_TYPE) == CKC_X_509, CKR_FUNCTION_NOT_SUPPORTED,
                    "Unexpected 'CKA_CERTIFICATE_TYPE' attribute value.\n");
            const asn_x509_ptr parsed = ParseCertificate(certificate, CKR_ATTRIBUTE_VALUE_INVALID);
            const asn_x509_kind parsedKind = GetKind(*parsed);
            // The kind is stored before the search, so the caller has it even when no container is
            // found. If the certificate is of another type or cannot be parsed, the failure comes
            // earlier and the caller's variable is left alone.
            if (kind != nullptr)
                *kind = parsedKind;
            found = findByKeyOf(*parsed, name);
        });
    return found;
}
