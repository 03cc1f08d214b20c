#include "token/stores/file_content.h"

#include "pkcs11/objects/data_object.h"
#include "pkcs11/objects/template.h"
#include "token/objects/object_attributes.h"
#include "token/objects/object_classes.h"
#include "token/require.h"
#include "token/stores/data_numbers.h"

#include <optional>

namespace {

// The values of CKA_USER_FLAGS.
constexpr CK_ULONG kContentUnread = 0;
constexpr CK_ULONG kContentKnown = 1;

constexpr CK_ATTRIBUTE_TYPE kContentAttributes[] = {CKA_LABEL, CKA_APPLICATION, CKA_OBJECT_ID, CKA_VALUE};

/// All that the object filler takes from the certificate itself. NSS finds a certificate by its issuer and serial
/// number, and its key by the identifier.
constexpr CK_ATTRIBUTE_TYPE kFieldsOfCertificate[] = {
    CKA_CHECK_VALUE,
    CKA_ID,
    CKA_ISSUER,
    CKA_SUBJECT,
    CKA_SERIAL_NUMBER,
    CKA_START_DATE,
    CKA_END_DATE,
    CKA_HASH_OF_SUBJECT_PUBLIC_KEY,
    CKA_HASH_OF_ISSUER_PUBLIC_KEY,
};

void LogContent(const void* content, size_t length)
{
    LogPrint(LOG_DEBUG, "Container file content :\n");
    LogDump(LOG_DEBUG, content, length);
}

} // namespace

CSecureBytes EncodeFileContent(const asn_node* element)
{
    CSecureBytes content(CP11Object::WriteEncoded(element));
    CP11Object::WriteEncoded(element, content.data());
    return content;
}

asn_node_ptr ParseContainerFile(CByteRun content)
{
    LogContent(content.data, content.size);
    return CP11Object::ParseEncoded(content.data, content.size);
}

const asn_node* FindPart(const asn_node_ptr& file, const CKeyContainer& container)
{
    return CP11Container::FindEncodedPart(file.get(), static_cast<uint32_t>(container.GetType()));
}

void ApplyContainerFile(const asn_node_ptr& file, CKeyContainer& container)
{
    CP11Object* certificate = container.GetCertificate();
    const auto asRead = certificate != nullptr ? CopyCertificate(*certificate) : nullptr;
    container.Decode(FindPart(file, container));
    if (asRead == nullptr || HaveSameValue(*asRead, *certificate, CKA_CHECK_VALUE))
        return;
    for (const CK_ATTRIBUTE_TYPE type : kFieldsOfCertificate)
        CopyValue(*asRead, *certificate, type);
}

CSecureBytes EncodeContainerFile(const CKeyContainer& container, const CKeyContainer* paired, CByteRun stored)
{
    CP11Template certificate;
    CP11Template publicKey;
    CP11Template privateKey;
    std::optional<CP11Container> other;
    if (paired != nullptr)
        other.emplace(paired->GetStoredForm());
    if (other && stored.size > 0) {
        const asn_node_ptr file = CP11Object::ParseEncoded(stored.data, stored.size);
        other->Decode(FindPart(file, *paired), &certificate, &publicKey, &privateKey);
    }

    LogPrint(LOG_DEBUG, "Encoding of first container(%p)\n", static_cast<const void*>(&container));
    asn_node_ptr first = container.GetStoredForm().Encode();
    asn_node_ptr second;
    if (other) {
        LogPrint(LOG_DEBUG, "Encoding of second container %p\n", static_cast<const void*>(paired));
        second = other->EncodeTemplates(&certificate, &publicKey, &privateKey);
    }
    LogPrint(LOG_DEBUG, "Merge containers\n");
    CSecureBytes content =
        EncodeFileContent(CP11Container::MergeEncodedContainer(std::move(first), std::move(second)).get());
    LogContent(content.data(), content.size());
    return content;
}

bool HasContent(const CP11Object& object) { return object.GetULong(CKA_USER_FLAGS) != kContentUnread; }

void ForgetContent(CP11Object& object)
{
    for (const CK_ATTRIBUTE_TYPE type : kContentAttributes)
        object.SetBytes(type, nullptr, 0);
    object.SetULong(CKA_USER_FLAGS, kContentUnread);
}

std::string RequireDataFileName(const CP11Object& object)
{
    std::string name = GetDataFileName(object);
    Require(!name.empty(), CKR_GENERAL_ERROR, "Missing 'CKA_USER_ID' attribute value.\n");
    Require(ParseDataFileName(name).has_value(), CKR_GENERAL_ERROR, "Unexpected 'CKA_USER_ID' attribute value.\n");
    return name;
}

std::unique_ptr<CP11Object> CopyForDataFile(const CP11Object& object, CByteRun name)
{
    std::unique_ptr<CP11Object> copy = CloneObject(object);
    copy->SetULong(CKA_USER_FLAGS, kContentKnown);
    copy->SetBytes(CKA_USER_ID, name.data, name.size);
    return copy;
}

bool DecodeDataFile(CByteRun content, CP11Object& object, const std::function<bool()>& needsLogin)
{
    try {
        Require(content.size > 0, CKR_DATA_INVALID);
        const asn_node_ptr element = CP11Object::ParseEncoded(content.data, content.size);
        CP11DataObject trial; // because a failure leaves half of the attributes behind
        trial.Decode(element.get());
        const bool isPrivate = trial.GetBool(CKA_PRIVATE) || (object.GetBool(CKA_PRIVATE) && needsLogin());
        const std::unique_ptr<CP11Object> before = CloneObject(object);
        object.Decode(element.get());
        CopyValue(*before, object, CKA_USER_ID);
        object.SetBool(CKA_PRIVATE, isPrivate);
    } catch (const CP11Exception&) {
        return false;
    }
    return object.SetULong(CKA_USER_FLAGS, kContentKnown);
}

CSecureBytes EncodeDataFile(const CP11Object& object, CK_ULONG freeMemory)
{
    const std::string name = GetDataFileName(object);
    LogPrint(LOG_INFO, "Data file ID : %s\n", name.c_str());
    // What the file holds would give way to an object that is empty but for the change.
    Require(HasContent(object), CKR_DEVICE_ERROR, "File (%s) was not read.\n", name.c_str());

    CSecureBytes content = EncodeFileContent(object.Encode().get());
    LogPrint(LOG_DEBUG, "Data file content :\n");
    LogPrint(LOG_DEBUG, "%zu bytes\n", content.size()); // they may be secret
    Require(freeMemory >= content.size(), CKR_DEVICE_MEMORY, "Not enough memory to store data object [ %d / %d ].\n",
            static_cast<int>(content.size()), static_cast<int>(freeMemory));
    return content;
}
