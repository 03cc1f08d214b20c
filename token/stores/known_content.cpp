#include "token/stores/known_content.h"

#include "crypto/digest.h"

#include <algorithm>

namespace {

CSecureBytes Copy(CByteRun content)
{
    const auto* bytes = static_cast<const uint8_t*>(content.data);
    return CSecureBytes(bytes, bytes + content.size);
}

} // namespace

void CKnownContent::Learn(CByteRun content) { m_possible = {Copy(content)}; }

void CKnownContent::Expect(CByteRun content)
{
    m_possible.push_back(Copy(content));
    m_possible.emplace_back();
}

bool CKnownContent::IsSame(const CSecureBytes& content) const
{
    return std::count(m_possible.begin(), m_possible.end(), content) > 0;
}

CKnownContent CKnownContent::MakeDigest() const
{
    CKnownContent digests;
    digests.m_possible.clear();
    for (const CSecureBytes& content : m_possible) {
        const CSHA256 digest(content.data(), content.size());
        CSecureBytes& hash = digests.m_possible.emplace_back(digest.GetResult(nullptr, DIGEST_FORMAT_RAW));
        digest.GetResult(hash.data(), DIGEST_FORMAT_RAW);
    }
    return digests;
}

bool CKnownContent::HasCommon(const CKnownContent& other) const
{
    return std::any_of(m_possible.begin(), m_possible.end(),
                       [&](const CSecureBytes& content) { return other.IsSame(content); });
}
