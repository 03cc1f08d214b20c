#include "freed_memory.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <new>

namespace {

std::atomic<const char*> g_secret{nullptr};
std::atomic<int> g_finds{0};

void Release(void* memory)
{
    const char* secret = g_secret;
    if (secret != nullptr && memory != nullptr &&
        memmem(memory, malloc_usable_size(memory), secret, strlen(secret)) != nullptr)
        ++g_finds;
    free(memory);
}

void* Allocate(size_t size)
{
    if (void* memory = malloc(size))
        return memory;
    throw std::bad_alloc();
}

} // namespace

CFreedMemoryWatch::CFreedMemoryWatch(const char* secret)
{
    g_finds = 0;
    g_secret = secret;
}
CFreedMemoryWatch::~CFreedMemoryWatch() { g_secret = nullptr; }
int CFreedMemoryWatch::GetFinds() const { return g_finds; }

// Weak: under the sanitizers their own set takes this one's place, and nothing is watched.
#define WATCHED __attribute__((weak))
WATCHED void* operator new(size_t size) { return Allocate(size); }
WATCHED void* operator new[](size_t size) { return Allocate(size); }
WATCHED void* operator new(size_t size, const std::nothrow_t&) noexcept { return malloc(size); }
WATCHED void* operator new[](size_t size, const std::nothrow_t&) noexcept { return malloc(size); }
WATCHED void operator delete(void* memory) noexcept { Release(memory); }
WATCHED void operator delete[](void* memory) noexcept { Release(memory); }
WATCHED void operator delete(void* memory, size_t) noexcept { Release(memory); }
WATCHED void operator delete[](void* memory, size_t) noexcept { Release(memory); }
