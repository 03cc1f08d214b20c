#include "base/cardlib/files/lzhuf_trees.h"

#include <algorithm>
#include <iterator>

namespace lzhuf {

void CRing::Reset()
{
    std::fill(std::begin(m_text), std::end(m_text), 0);
    std::fill_n(m_text, kFirstPlace, ' ');
}

void CRing::Put(int place, uint8_t byte)
{
    m_text[place] = byte;
    if (place < kLongestMatch - 1)
        m_text[kRingSize + place] = byte;
}

void CMatchTree::Reset()
{
    std::fill(std::begin(m_left), std::end(m_left), kNone);
    std::fill(std::begin(m_right), std::end(m_right), kNone);
    std::fill(std::begin(m_parent), std::end(m_parent), kNone);
}

void CMatchTree::SetLeft(int node, int child)
{
    m_left[node] = child;
    m_parent[child] = node;
}

void CMatchTree::SetRight(int node, int child)
{
    m_right[node] = child;
    m_parent[child] = node;
}

void CMatchTree::Unlink(int node, int successor)
{
    const int parent = m_parent[node];
    if (m_right[parent] == node)
        SetRight(parent, successor);
    else
        SetLeft(parent, successor);
    m_parent[node] = kNone;
}

match CMatchTree::Insert(const CRing& ring, int place)
{
    const uint8_t* key = ring.At(place);
    m_left[place] = m_right[place] = kNone;
    match best{0, 0};
    int node = kFirstRoot + key[0];
    for (bool goesRight = true;;) {
        uint16_t& link = goesRight ? m_right[node] : m_left[node];
        if (link == kNone) {
            link = place;
            m_parent[place] = node;
            return best;
        }
        node = link;

        const uint8_t* other = ring.At(node);
        const int length = static_cast<int>(std::mismatch(key + 1, key + kLongestMatch, other + 1).first - key);
        const int position = Wrap(place - node) - 1;
        if (length >= kShortestMatch && (length > best.length || (length == best.length && position < best.position)))
            best = {length, position};
        if (length == kLongestMatch)
            break;
        goesRight = key[length] > other[length];
    }
    // The same string is there already: the newer one takes its place.
    SetLeft(place, m_left[node]);
    SetRight(place, m_right[node]);
    Unlink(node, place);
    return best;
}

void CMatchTree::Remove(int place)
{
    if (m_parent[place] == kNone)
        return;
    if (m_left[place] == kNone || m_right[place] == kNone) {
        Unlink(place, m_right[place] == kNone ? m_left[place] : m_right[place]);
        return;
    }
    // The greatest of the smaller strings takes its place.
    int successor = m_left[place];
    if (m_right[successor] != kNone) {
        while (m_right[successor] != kNone)
            successor = m_right[successor];
        SetRight(m_parent[successor], m_left[successor]);
        SetLeft(successor, m_left[place]);
    }
    SetRight(successor, m_right[place]);
    Unlink(place, successor);
}

void CSymbolTree::Reset()
{
    for (int symbol = 0; symbol < kSymbols; ++symbol) {
        m_frequency[symbol] = 1;
        m_son[symbol] = kNodes + symbol;
    }
    m_frequency[kNodes] = UINT16_MAX;
    JoinLeaves();
}

void CSymbolTree::Adopt(int node, int son)
{
    m_son[node] = son;
    m_parent[son] = node;
    if (son < kNodes)
        m_parent[son + 1] = node;
}

void CSymbolTree::JoinLeaves()
{
    for (int son = 0, count = kSymbols; count < kNodes; son += 2, ++count) {
        const uint16_t sum = m_frequency[son] + m_frequency[son + 1];
        int node = count;
        for (; sum < m_frequency[node - 1]; --node) {
            m_frequency[node] = m_frequency[node - 1];
            m_son[node] = m_son[node - 1];
        }
        m_frequency[node] = sum;
        m_son[node] = son;
    }
    for (int node = 0; node < kNodes; ++node)
        Adopt(node, m_son[node]);
}

void CSymbolTree::HalveFrequencies()
{
    int leaves = 0;
    for (int node = 0; node < kNodes; ++node) {
        if (IsAtSymbol(m_son[node])) {
            m_frequency[leaves] = (m_frequency[node] + 1) / 2;
            m_son[leaves++] = m_son[node];
        }
    }
    JoinLeaves();
}

CSymbolTree::code CSymbolTree::GetCode(int symbol) const
{
    code path{0, 0};
    for (int node = m_parent[kNodes + symbol]; node != kRoot; node = m_parent[node])
        path.bits |= static_cast<uint32_t>(node & 1) << path.length++;
    return path;
}

void CSymbolTree::Update(int symbol)
{
    if (m_frequency[kRoot] == kFrequencyLimit)
        HalveFrequencies();
    for (int node = m_parent[kNodes + symbol]; node != kRoot; node = m_parent[node]) {
        // To keep the order, the node changes places with the last one that is rarer now.
        const uint16_t raised = m_frequency[node] + 1;
        int last = node;
        while (m_frequency[last + 1] < raised)
            ++last;
        if (last != node) {
            const int son = m_son[node];
            Adopt(node, m_son[last]);
            Adopt(last, son);
            node = last;
        }
        m_frequency[node] = raised;
    }
    ++m_frequency[kRoot];
}

} // namespace lzhuf
