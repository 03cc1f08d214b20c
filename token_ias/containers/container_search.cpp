// The searches in the container list.

#include "md/card_wrapper.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/objects/template.h"
#include "token/certificate_fields.h"
#include "token/containers/member_attributes.h"
#include "token/object_shelf.h"
#include "token/require.h"
#include "token_ias/containers/containers.h"
#include "token_ias/containers/ec_key_link.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

constexpr const char* kFindContainer = "CP11TokenIAS::findContainer";

// What a container must lack.
constexpr CK_ULONG kNoVisiblePublicKey = 0x1000;
constexpr CK_ULONG kNoVisiblePrivateKey = 0x2000;
constexpr CK_ULONG kNoCertificate = 0x4000;

enum class EPlace
{
    Any,
    Card,
    Memory,
};

/// A search for a container by the attributes of one of its members.
struct member_search
{
    const CP11Template& attributes;
    const char* name; // of the container; null for any
    CK_ULONG lacks;
    EPlace place;
};

const char* NameMode(ELookup mode) { return mode == ELookup::Exception ? "EXCEPTION" : "SILENT"; }

CKeyContainer* RequireFound(CKeyContainer* found, ELookup mode)
{
    Require(found != nullptr || mode == ELookup::Silent, CKR_OBJECT_HANDLE_INVALID);
    return found;
}

template <typename Fits>
CKeyContainer* FindFirst(const CContainers::list& containers, ELookup mode, const Fits& fits)
{
    const auto found =
        std::find_if(containers.begin(), containers.end(), [&](const auto& container) { return fits(*container); });
    return RequireFound(found != containers.end() ? found->get() : nullptr, mode);
}

bool IsShown(const CP11Object* member) { return member != nullptr && IsVisible(*member, true); }

bool HasName(const CKeyContainer& container, const char* name)
{
    const char* label = GetText(container, CKA_CONTAINER_LABEL);
    LogPrint(LOG_DEBUG, "Current container name : %s ( %d )\n", label, static_cast<int>(strlen(label)));
    return strcmp(label, name) == 0;
}

bool Fits(const CKeyContainer& container, const member_search& wanted)
{
    if (wanted.place == (container.IsOnCard() ? EPlace::Memory : EPlace::Card) ||
        (wanted.name != nullptr && !HasName(container, wanted.name)))
        return false;
    const CK_ULONG has = (IsShown(container.GetPublicKey()) ? kNoVisiblePublicKey : 0) |
                         (IsShown(container.GetPrivateKey()) ? kNoVisiblePrivateKey : 0) |
                         (container.GetCertificate() != nullptr ? kNoCertificate : 0);
    const std::vector<CP11Object*> members = container.GetMembers();
    return !(has & wanted.lacks) && std::any_of(members.begin(), members.end(), [&](const CP11Object* member) {
        return member->MatchTemplate(&wanted.attributes);
    });
}

/// Null when there is none.
CKeyContainer* FindByMember(const CContainers::list& containers, const member_search& wanted)
{
    return CLogFrame(kFindContainer, "%p,%p,0x%.8lx,%s", static_cast<const void*>(&wanted.attributes),
                     static_cast<const void*>(wanted.name), wanted.lacks, NameMode(ELookup::Silent))
        .Run([&] {
            if (wanted.name != nullptr)
                LogPrint(LOG_DEBUG, "Requested container name : %s\n", wanted.name);
            return FindFirst(containers, ELookup::Silent,
                             [&](const CKeyContainer& container) { return Fits(container, wanted); });
        });
}

void Add(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CByteRun value)
{
    const CK_ATTRIBUTE attribute = {type, const_cast<void*>(value.data), value.size};
    attributes.Merge(&attribute, 1);
}

void Add(CP11Template& attributes, CK_ATTRIBUTE_TYPE type, CK_ULONG value)
{
    Add(attributes, type, CByteRun{&value, sizeof value});
}

void AddRsaKey(CP11Template& attributes, CByteRun modulus, CByteRun exponent)
{
    Add(attributes, CKA_KEY_TYPE, CKK_RSA);
    Add(attributes, CKA_MODULUS, modulus);
    Add(attributes, CKA_PUBLIC_EXPONENT, exponent);
}

/// Adds the attributes that the objects of the certificate's key have.
void AddKeyOf(const asn_x509& certificate, CP11Template& attributes)
{
    const std::vector<uint8_t> field = GetCertificateField(certificate, X509_KEY_ALGORITHM);
    Require(!field.empty(), CKR_ATTRIBUTE_VALUE_INVALID, "Invalid certificate public key algorithm.\n");
    const std::string algorithm(field.begin(), std::find(field.begin(), field.end(), 0));
    const certificate_key key = GetCertificateKey(certificate);
    if (algorithm == kRsaKeyAlgorithm) {
        Require(!key.value.empty(), CKR_ATTRIBUTE_VALUE_INVALID, "Invalid certificate RSA public key value.\n");
        AddRsaKey(attributes, {key.value.data(), key.value.size()}, {key.exponent.data(), key.exponent.size()});
        return;
    }
    Require(algorithm == kEcKeyAlgorithm, CKR_ATTRIBUTE_VALUE_INVALID,
            "Unknown or unsupported certificate public key value.\n");
    Require(asn_x509_get(&certificate, X509_EC_KEY) > 0, CKR_ATTRIBUTE_VALUE_INVALID,
            "Invalid certificate EC public key value.\n");
    CBuffer point;
    Require(CMDWrapper::ConstructEccPublicKey(key.value.data(), key.value.size(), &point), CKR_ATTRIBUTE_VALUE_INVALID);
    Add(attributes, CKA_KEY_TYPE, CKK_EC);
    Add(attributes, CKA_EC_POINT, {point.GetData(), point.GetLength()});
}

asn_x509_kind GetKind(const asn_x509& certificate)
{
    int32_t kind = 0;
    Require(asn_x509_get(&certificate, X509_KIND, &kind) > 0, CKR_ATTRIBUTE_VALUE_INVALID,
            "Can not detect certificate type.\n");
    LogPrint(LOG_INFO, "Certificate type : %d\n", kind);
    return static_cast<asn_x509_kind>(kind);
}

CKeyContainer* FindByKeyOf(const CContainers::list& containers, const asn_x509& certificate, const char* name)
{
    CP11Template attributes;
    Add(attributes, CKA_CLASS, CKO_PUBLIC_KEY);
    AddKeyOf(certificate, attributes);
    for (const CK_OBJECT_CLASS keyClass : {CKO_PUBLIC_KEY, CKO_PRIVATE_KEY}) {
        Add(attributes, CKA_CLASS, keyClass);
        for (const CK_ULONG lacks : {kNoCertificate, CK_ULONG{0}})
            if (CKeyContainer* found = FindByMember(containers, {attributes, name, lacks, EPlace::Card}))
                return found;
    }
    return nullptr;
}

} // namespace

CKeyContainer* CContainers::findContainer(CK_OBJECT_HANDLE handle, ELookup mode) const
{
    return CLogFrame(kFindContainer, "0x%.8lx,%s", handle, NameMode(mode)).Run([&] {
        const auto hasHandle = [&](const CP11Object* member) { return member && member->GetHandle() == handle; };
        return FindFirst(m_list, mode, [&](const CKeyContainer& container) {
            return hasHandle(container.GetCertificate()) || hasHandle(container.GetPrivateKey()) ||
                   hasHandle(container.GetPublicKey());
        });
    });
}

CKeyContainer* CContainers::findContainer(uint8_t index, CK_ULONG type, ELookup mode) const
{
    return CLogFrame(kFindContainer, "%d,0x%.8lx,%s", index, type, NameMode(mode)).Run([&] {
        return FindFirst(m_list, mode, [&](const CKeyContainer& container) {
            return container.GetIndex() == index && container.GetType() == type && !container.IsSuperseded();
        });
    });
}

CKeyContainer* CContainers::findContainer(const CP11Object& key, ELookup mode) const
{
    return CLogFrame(kFindContainer, "%p,%s", static_cast<const void*>(&key), NameMode(mode)).Run([&] {
        if (key.GetULong(CKA_KEY_TYPE) == CKK_EC) {
            CEcKeyHalf half(key);
            return FindFirst(m_list, mode, [&](const CKeyContainer& container) { return half.Completes(container); });
        }
        CP11Template attributes;
        AddRsaKey(attributes, GetRun(key, CKA_MODULUS), GetRun(key, CKA_PUBLIC_EXPONENT));
        if (key.GetULong(CKA_CLASS) == CKO_PUBLIC_KEY)
            return RequireFound(FindByMember(m_list, {attributes, nullptr, kNoVisiblePublicKey, EPlace::Any}), mode);
        return RequireFound(FindByMember(m_list, {attributes, nullptr, kNoVisiblePrivateKey, EPlace::Memory}), mode);
    });
}

CKeyContainer* CContainers::findPairedContainer(const CKeyContainer& container) const
{
    if (!container.IsOnCard())
        return nullptr;
    return findContainer(container.GetIndex(), getPairedContainerType(container.GetType()), ELookup::Silent);
}

CKeyContainer* CContainers::findContainerForCertificate(const CP11Object& certificate, const char* name,
                                                        asn_x509_kind* kind) const
{
    CKeyContainer* found = nullptr;
    const void* const unwanted = nullptr;
    CLogFrame("CP11TokenIAS::findContainerForCertificate", "%p,%p,%i,%p,%p,%p,%p",
              static_cast<const void*>(&certificate), static_cast<const void*>(name), 0, static_cast<void*>(&found),
              unwanted, unwanted, static_cast<void*>(kind))
        .FailsWith(kDashFailure)
        .Run([&] {
            Require(certificate.GetULong(CKA_CERTIFICATE_TYPE) == CKC_X_509, CKR_FUNCTION_NOT_SUPPORTED,
                    "Unexpected 'CKA_CERTIFICATE_TYPE' attribute value.\n");
            const asn_x509_ptr parsed = ParseCertificate(certificate, CKR_ATTRIBUTE_VALUE_INVALID);
            const asn_x509_kind parsedKind = GetKind(*parsed);
            if (kind != nullptr)
                *kind = parsedKind;
            found = FindByKeyOf(m_list, *parsed, name);
        });
    return found;
}
