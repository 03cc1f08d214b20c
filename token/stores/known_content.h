/// How a token notices that another program has changed what one of its objects comes from.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

#include <vector>

/// What the token last read from a place on the card, or wrote there. No bytes stand for a place that has nothing.
class CKnownContent
{
public:
    /// Comes after a reading or writing.
    void Learn(CByteRun content);
    /// Comes before a write of this content, or a deletion. If that fails, it may have left the old content, the new
    /// one or nothing, and each is the token's own doing.
    void Expect(CByteRun content);
    [[nodiscard]] bool IsSame(const CSecureBytes& content) const;

private:
    std::vector<CSecureBytes> m_possible = std::vector<CSecureBytes>(1);
};
