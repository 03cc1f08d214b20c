/// The owner of the bytes that an operation of the card library hands back.
#pragma once

#include "base/cardlib/transport/card_context.h"

/// The memory comes from a card context's callbacks, and is wiped before it goes back to them. It may outlive the
/// context. An operation that needs more memory and gets none returns SCARD_E_NO_MEMORY and keeps the old bytes.
class CCardBuffer
{
public:
    CCardBuffer() = default;
    CCardBuffer(CCardBuffer&& other) noexcept { Swap(other); }
    CCardBuffer& operator=(CCardBuffer&& other) noexcept;
    ~CCardBuffer() { Clear(); }

    /// Null when the buffer has never held a byte.
    uint8_t* GetData() { return m_data; }
    const uint8_t* GetData() const { return m_data; }
    size_t GetLength() const { return m_length; }
    bool IsEmpty() const { return m_length == 0; }

    const uint8_t* begin() const { return m_data; }
    const uint8_t* end() const { return m_data + m_length; }

    void Clear();
    /// Makes room for this many bytes in all.
    [[nodiscard]] BKMD_RESULT Reserve(const BKMD_CARD_DATA& card, size_t capacity);
    /// New bytes are zero.
    [[nodiscard]] BKMD_RESULT Resize(const BKMD_CARD_DATA& card, size_t length);
    /// When the buffer has to grow, it takes room for `spare` further bytes.
    [[nodiscard]] BKMD_RESULT Append(const BKMD_CARD_DATA& card, const void* data, size_t length, size_t spare = 0);
    void Truncate(size_t length);

private:
    void Swap(CCardBuffer& other) noexcept;

    uint8_t* m_data = nullptr;
    size_t m_length = 0;
    size_t m_capacity = 0;
    BKMD_FREE m_release = nullptr;
};
