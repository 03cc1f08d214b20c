/*
 * Walks nested elements with a stack of end pointers instead of recursion. Next reads at the
 * current position within the innermost end, opens a level for a constructed element and closes it
 * when its end is reached. A flaw only clears a flag, so the caller must ask for it separately.
 */
#include "common/tlv/ber_walk.h"

CBerWalk::CBerWalk(const void* octets, size_t size) : m_next(static_cast<const uint8_t*>(octets))
{
    if (size > 0)
        m_ends[m_depth++] = m_next + size;
}

bool CBerWalk::Next(CBerElement* element)
{
    while (m_depth > 0) {
        const uint8_t* const end = m_ends[m_depth - 1];
        if (m_next == end || !ReadBerElement(m_next, static_cast<size_t>(end - m_next), element)) {
            // Arriving exactly at the end is the normal close of a level; anything else is a flaw,
            // and the rest of the level is skipped.
            m_wellFormed = m_wellFormed && m_next == end;
            m_next = end;
            --m_depth;
            continue;
        }
        const uint8_t* const behind = element->value + element->length;
        if (element->tag.constructed == 0 || element->length == 0) {
            m_next = behind;
        } else if (m_depth == kBerMaxDepth) {
            // An element too deep to open is still reported, but its contents are passed over.
            m_wellFormed = false;
            m_next = behind;
        } else {
            m_ends[m_depth++] = behind;
            m_next = element->value;
        }
        return true;
    }
    return false;
}
