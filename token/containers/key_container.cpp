#include "token/containers/key_container.h"

#include "token/objects/object_attributes.h"

#include <algorithm>
#include <utility>

namespace {

std::vector<uint8_t> WithoutLeadingZeros(const uint8_t* value, size_t length)
{
    return {std::find_if(value, value + length, [](uint8_t byte) { return byte != 0; }), value + length};
}

} // namespace

std::unique_ptr<CP11Certificate> CKeyContainer::ReplaceCertificate(std::unique_ptr<CP11Certificate> certificate)
{
    SetCertificate(certificate.get());
    return std::exchange(m_ownCertificate, std::move(certificate));
}

std::unique_ptr<CP11PublicKey> CKeyContainer::ReplacePublicKey(std::unique_ptr<CP11PublicKey> key)
{
    SetPublicKey(key.get());
    return std::exchange(m_ownPublicKey, std::move(key));
}

std::unique_ptr<CP11PrivateKey> CKeyContainer::ReplacePrivateKey(std::unique_ptr<CP11PrivateKey> key)
{
    SetPrivateKey(key.get());
    return std::exchange(m_ownPrivateKey, std::move(key));
}

std::unique_ptr<CP11PublicKey> CKeyContainer::DetachPublicKey()
{
    m_detachedKey = CopyPublicKey(*GetPublicKey());
    return ReplacePublicKey(nullptr);
}

bool CKeyContainer::HasDetached(const CP11Object& publicKey) const
{
    return GetPublicKey() == nullptr && m_detachedKey != nullptr && m_detachedKey->GetHandle() == publicKey.GetHandle();
}

CP11Container CKeyContainer::GetStoredForm() const
{
    CP11Container stored(*this);
    if (GetPublicKey() == nullptr)
        stored.SetPublicKey(m_detachedKey.get());
    return stored;
}

std::vector<CP11Object*> CKeyContainer::GetMembers() const
{
    std::vector<CP11Object*> members = {GetCertificate(), GetPrivateKey(), GetPublicKey()};
    members.erase(std::remove(members.begin(), members.end(), nullptr), members.end());
    return members;
}

void CKeyContainer::SetPublicValue(const uint8_t* value, size_t length)
{
    m_publicValue = WithoutLeadingZeros(value, length);
}

bool CKeyContainer::HasPublicValue(const std::vector<uint8_t>& value) const
{
    return (m_mayHaveNoKey && value.empty()) || m_publicValue == WithoutLeadingZeros(value.data(), value.size());
}
