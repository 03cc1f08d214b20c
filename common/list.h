/// The system's own doubly linked list.
#pragma once

#include <cstdint>
#include <new>

/// Keeps copies of its values in order and owns nothing that they point to.
template <typename T>
class CTList
{
    struct CTListLinks
    {
        CTListLinks* prev = nullptr;
        CTListLinks* next = nullptr;
    };
    struct CTListNode : CTListLinks
    {
        explicit CTListNode(const T& v) : value(v) {}
        T value;
    };

public:
    class iterator
    {
    public:
        iterator() = default;
        explicit iterator(CTListLinks* node) : m_node(node) {}
        iterator& operator++()
        {
            m_node = m_node->next;
            return *this;
        }
        T& operator*() const { return static_cast<CTListNode*>(m_node)->value; }
        bool operator==(const iterator& other) const { return m_node == other.m_node; }
        bool operator!=(const iterator& other) const { return m_node != other.m_node; }

    private:
        friend class CTList;
        CTListLinks* m_node = nullptr;
    };

    CTList() = default;
    ~CTList() { RemoveAll(); }

    // The sentinel lives in the object: a copied list would end in the old one.
    CTList(const CTList&) = delete;
    CTList& operator=(const CTList&) = delete;

    iterator Begin() const { return iterator(m_first); }
    iterator End() const { return iterator(const_cast<CTListLinks*>(&m_sentinel)); }

    // For range-based loops; don't erase inside one.
    iterator begin() const { return Begin(); }
    iterator end() const { return End(); }

    /// False, and nothing changed, when there is no memory.
    bool PushBack(const T& value) { return Insert(&m_sentinel, value); }
    bool PushFront(const T& value) { return Insert(m_first, value); }

    /// The iterator is dead afterwards: step on with a copy first.
    void Erase(iterator position)
    {
        CTListLinks* node = position.m_node;
        if (node == nullptr || node == &m_sentinel)
            return;
        node->next->prev = node->prev;
        (node->prev ? node->prev->next : m_first) = node->next;
        --m_count;
        delete static_cast<CTListNode*>(node);
    }

    /// Removes the first element with this value; false when there is none.
    bool Remove(const T& value)
    {
        for (iterator it = Begin(); it != End(); ++it)
            if (*it == value) {
                Erase(it);
                return true;
            }
        return false;
    }

    void RemoveAll()
    {
        while (m_first != &m_sentinel)
            Erase(Begin());
    }

    uint32_t GetCount() const { return m_count; }

private:
    bool Insert(CTListLinks* before, const T& value)
    {
        auto* node = new (std::nothrow) CTListNode(value);
        if (node == nullptr)
            return false;
        node->prev = before->prev;
        node->next = before;
        (node->prev ? node->prev->next : m_first) = node;
        before->prev = node;
        ++m_count;
        return true;
    }

    CTListLinks m_sentinel; // its prev is the last element
    CTListLinks* m_first = &m_sentinel;
    uint32_t m_count = 0;
};
