/// Looks at what freed memory still holds.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

/// How many bytes were left in a block of this size that has just been freed; -1 when the allocator gives another one.
inline int CountLeftBytes(const void* former, size_t size)
{
    constexpr size_t kAllocatorLinks = 64;
    void* volatile block = malloc(size); // volatile: the compiler must not know where it comes from
    auto* again = static_cast<const uint8_t*>(block);
    int left = again == former ? 0 : -1;
    for (size_t i = kAllocatorLinks; left >= 0 && i < size; ++i)
        left += again[i] != 0;
    free(block);
    return left;
}
