/*
 * Random bytes come from getrandom, or from whatever function SetRandomSource has put in its
 * place. Both public fill functions go through that one pointer, and a failure zeroes the whole
 * buffer, so a partial fill is never left behind.
 */
#include "common/random_source.h"

#include <cerrno>
#include <cstring>
#include <sys/random.h>

namespace {

bool FillFromSystem(void* data, size_t size)
{
    auto* next = static_cast<unsigned char*>(data);
    // getrandom may deliver fewer bytes than asked or be interrupted by a signal, so the loop goes
    // on from where it stopped.
    while (size > 0) {
        ssize_t got = getrandom(next, size, 0);
        if (got < 0 && errno == EINTR)
            continue;
        if (got <= 0)
            return false;
        next += got;
        size -= static_cast<size_t>(got);
    }
    return true;
}

RandomFunction g_source = FillFromSystem;

} // namespace

bool FillRandom(void* data, size_t size)
{
    if (g_source(data, size))
        return true;
    if (size > 0)
        memset(data, 0, size);
    return false;
}

int FillRandomForMbedTls(void*, unsigned char* data, size_t size) { return FillRandom(data, size) ? 0 : -1; }

void SetRandomSource(RandomFunction source) { g_source = source ? source : FillFromSystem; }
