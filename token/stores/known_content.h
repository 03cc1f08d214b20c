/// How a token notices that another program has changed what one of its objects comes from.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"

#include <vector>

/// What the token last read from a place on the card, or wrote there. No bytes stand for a place that has nothing.
class CKnownContent
{
public:
    /// Comes after a reading, or the creation of a new file.
    void Learn(CByteRun content);
    /// Comes after a reading that the card has refused or failed.
    void Forget() { m_possible.clear(); }
    [[nodiscard]] bool IsKnown() const { return !m_possible.empty(); }
    /// Runs the steps that write this content, or that delete the old one. They throw when they fail. That may have
    /// left the old content, the new one or nothing, and each is the token's own doing.
    template <typename Steps>
    void Replace(CByteRun content, const Steps& write)
    {
        Expect(content);
        write();
        Learn(content);
    }
    /// The content may be this one, too, or none: a change that failed has left it.
    void Expect(CByteRun content);
    [[nodiscard]] bool IsSame(const CSecureBytes& content) const;

    /// What remains to compare with when the content itself must be forgotten.
    [[nodiscard]] CKnownContent MakeDigest() const;
    [[nodiscard]] bool HasCommon(const CKnownContent& other) const;

private:
    std::vector<CSecureBytes> m_possible = std::vector<CSecureBytes>(1);
};
