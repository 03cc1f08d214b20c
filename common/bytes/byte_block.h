/// The bytes behind CBlob, CBuffer and c_tlv.
#pragma once

#include <cstdint>
#include <initializer_list>

/// Zero bytes when `data` is null.
struct CByteRun
{
    const void* data;
    uint64_t size;
};

/// Owns its bytes or borrows the caller's. Owned ones are wiped before they are freed, and behind them stand zero bytes
/// that the length doesn't count: text has its terminator, whatever the size of its units.
/// A run may lie inside the block that it goes to. Without memory an operation fails and changes nothing.
class CByteBlock
{
public:
    CByteBlock() = default;
    ~CByteBlock() { Clear(); }

    CByteBlock(const CByteBlock&) = delete;
    CByteBlock& operator=(const CByteBlock&) = delete;

    uint8_t* GetData() const { return m_data; }
    uint64_t GetLength() const { return m_length; }
    bool IsBorrowed() const { return m_data != nullptr && m_capacity == 0; }

    void Clear();
    bool Borrow(const void* data, uint64_t length);
    /// Runs without any byte leave a block of length 0, not a null one.
    bool Assign(std::initializer_list<CByteRun> runs);
    /// At the end it leaves room for more, so that many small runs cost little.
    bool Insert(uint64_t position, std::initializer_list<CByteRun> runs);
    bool Append(std::initializer_list<CByteRun> runs) { return Insert(m_length, runs); }
    /// New bytes are zero.
    bool Resize(uint64_t length);
    /// Cuts in place; for owned bytes.
    void Truncate(uint64_t length);
    void Swap(CByteBlock& other);

private:
    bool Holds(const void* data) const;

    uint8_t* m_data = nullptr;
    uint64_t m_length = 0;
    uint64_t m_capacity = 0; // 0 for borrowed bytes
};

/// The first byte becomes the last one.
void ReverseBytes(void* data, uint64_t size);
