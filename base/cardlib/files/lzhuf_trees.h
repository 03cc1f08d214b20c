/// The two trees of LZHUF: one finds repeated strings, the other gives frequent symbols short codes.
#pragma once

#include <cstdint>

namespace lzhuf {

constexpr int kRingSize = 4096;
constexpr int kLongestMatch = 60;
constexpr int kShortestMatch = 3;
/// Where the first byte goes. What lies before it is filled with blanks.
constexpr int kFirstPlace = kRingSize - kLongestMatch;

constexpr int Wrap(int place) { return place & (kRingSize - 1); }

// A symbol is a byte, or above those the length of a match.
constexpr int kLiterals = 256;
constexpr int kSymbols = kLiterals + kLongestMatch - kShortestMatch + 1;

/// The last 4096 bytes.
class CRing
{
public:
    void Reset();
    void Put(int place, uint8_t byte);
    /// The string of kLongestMatch bytes that starts there.
    const uint8_t* At(int place) const { return m_text + place; }

private:
    uint8_t m_text[kRingSize + kLongestMatch - 1]; // its start stands again behind its end
};

struct match
{
    int length;   // 0 when there is none
    int position; // the distance, less 1
};

/// Binary search trees over the strings of the ring, one for each first byte.
class CMatchTree
{
public:
    void Reset();
    /// Also finds the longest earlier string that this one starts with; of equally long ones, the nearest on its way.
    match Insert(const CRing& ring, int place);
    void Remove(int place);

private:
    static constexpr int kNone = kRingSize;
    static constexpr int kFirstRoot = kRingSize + 1; // a root has only a right child

    void SetLeft(int node, int child);
    void SetRight(int node, int child);
    /// The successor hangs where the node hung, and the node leaves the tree.
    void Unlink(int node, int successor);

    uint16_t m_left[kRingSize + 1];
    uint16_t m_right[kFirstRoot + kLiterals];
    uint16_t m_parent[kRingSize + 1];
};

/// The adaptive Huffman tree. Its nodes stand in the order of their frequencies, and brothers side by side.
class CSymbolTree
{
public:
    struct code
    {
        uint32_t bits;
        int length;
    };

    void Reset();
    code GetCode(int symbol) const;

    /// A walk starts at the root and takes one bit at each step, until it is at a symbol.
    int StartWalk() const { return m_son[kRoot]; }
    int Step(int walk, int bit) const { return m_son[walk + bit]; }
    static bool IsAtSymbol(int walk) { return walk >= kNodes; }
    static int GetSymbol(int walk) { return walk - kNodes; }

    /// Counts one more use of the symbol.
    void Update(int symbol);

private:
    static constexpr int kNodes = 2 * kSymbols - 1;
    static constexpr int kRoot = kNodes - 1;
    static constexpr uint16_t kFrequencyLimit = 0x8000;

    void Adopt(int node, int son);
    /// Builds the inner nodes over the leaves, which stand at the start.
    void JoinLeaves();
    void HalveFrequencies();

    uint16_t m_frequency[kNodes + 1]; // the last one ends every search
    uint16_t m_son[kNodes];           // the first of the two sons; of a leaf, kNodes + its symbol
    uint16_t m_parent[kNodes + kSymbols];
};

} // namespace lzhuf
