/*
 * Grows, fills and empties a byte buffer whose memory comes from a card context. The release
 * callback is kept beside the memory, so clearing needs no context.
 */
#include "base/cardlib/transport/card_buffer.h"

#include "common/bytes/secure_bytes.h"

#include <algorithm>
#include <utility>

CCardBuffer& CCardBuffer::operator=(CCardBuffer&& other) noexcept
{
    // The old bytes move into the temporary and are wiped when it ends. Assigning a buffer to
    // itself keeps its contents.
    CCardBuffer taken(std::move(other));
    Swap(taken);
    return *this;
}

void CCardBuffer::Swap(CCardBuffer& other) noexcept
{
    std::swap(m_data, other.m_data);
    std::swap(m_length, other.m_length);
    std::swap(m_capacity, other.m_capacity);
    std::swap(m_release, other.m_release);
}

void CCardBuffer::Clear()
{
    if (m_data != nullptr) {
        // Wipes the whole capacity, because Truncate leaves old bytes behind the length.
        SecureWipe(m_data, m_capacity);
        m_release(m_data);
    }
    m_data = nullptr;
    m_length = m_capacity = 0;
}

BKMD_RESULT CCardBuffer::Reserve(const BKMD_CARD_DATA& card, size_t capacity)
{
    if (capacity <= m_capacity)
        return 0;
    // The old block is released through this card's allocator, so a buffer must grow with the same
    // callbacks that it began with.
    void* grown = BKMD_Grow(card, m_data, m_capacity, capacity);
    if (grown == nullptr)
        return SCARD_E_NO_MEMORY;
    m_data = static_cast<uint8_t*>(grown);
    m_capacity = capacity;
    m_release = card.allocator.release;
    return 0;
}

BKMD_RESULT CCardBuffer::Resize(const BKMD_CARD_DATA& card, size_t length)
{
    if (BKMD_RESULT result = Reserve(card, length))
        return result;
    if (length > m_length)
        memset(m_data + m_length, 0, length - m_length);
    m_length = length;
    return 0;
}

BKMD_RESULT CCardBuffer::Append(const BKMD_CARD_DATA& card, const void* data, size_t length, size_t spare)
{
    // The data must not lie in this buffer, since growing releases the old block before the copy.
    if (length > m_capacity - m_length)
        if (BKMD_RESULT result = Reserve(card, m_length + length + spare))
            return result;
    std::copy_n(static_cast<const uint8_t*>(data), length, m_data + m_length);
    m_length += length;
    return 0;
}

void CCardBuffer::Truncate(size_t length) { m_length = std::min(m_length, length); }
