/// Memory for PINs and keys: wiped before it is freed, also when a container grows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <vector>

/// Overwrites memory with zeros; the compiler can't leave it out.
inline void SecureWipe(void* data, size_t size)
{
    if (data != nullptr && size > 0)
        explicit_bzero(data, size);
}

template <typename T>
struct CWipingAllocator
{
    using value_type = T;

    CWipingAllocator() = default;
    template <typename U>
    CWipingAllocator(const CWipingAllocator<U>&)
    {}

    T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* data, size_t count)
    {
        SecureWipe(data, count * sizeof(T));
        std::allocator<T>().deallocate(data, count);
    }

    bool operator==(const CWipingAllocator&) const { return true; }
    bool operator!=(const CWipingAllocator&) const { return false; }
};

using CSecureBytes = std::vector<uint8_t, CWipingAllocator<uint8_t>>;

/// Wipes a local array or structure at the end of its scope.
class CScopedWipe
{
public:
    CScopedWipe(void* data, size_t size) : m_data(data), m_size(size) {}
    template <typename T>
    explicit CScopedWipe(T& object) : CScopedWipe(&object, sizeof object)
    {}
    ~CScopedWipe() { SecureWipe(m_data, m_size); }

    CScopedWipe(const CScopedWipe&) = delete;
    CScopedWipe& operator=(const CScopedWipe&) = delete;

private:
    void* m_data;
    size_t m_size;
};
