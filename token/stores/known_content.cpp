#include "token/stores/known_content.h"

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
