#include "crypto/random.h"

#include "common/random_source.h"

bool CRandom::GenerateRandom(void* buffer, uint64_t length)
{
    return buffer != nullptr && (length == 0 || FillRandom(buffer, length));
}
