/// Visits every element of a BER run, however deep.
#pragma once

#include "common/tlv/ber_codec.h"

/// In depth-first order, a constructed element before what it holds. A malformed element ends its level, and the walk
/// goes on behind the element that holds the level.
class CBerWalk
{
public:
    CBerWalk(const void* octets, size_t size);
    bool Next(CBerElement* element);
    /// After the walk: whether the elements filled all levels without a gap.
    bool IsWellFormed() const { return m_wellFormed; }

private:
    const uint8_t* m_next;
    const uint8_t* m_ends[kBerMaxDepth]; // of the open levels
    int m_depth = 0;
    bool m_wellFormed = true;
};
