/// The one source of random bytes: the operating system's.
#pragma once

#include <cstddef>

/// False when the system gives none; the buffer is then zero.
[[nodiscard]] bool FillRandom(void* data, size_t size);

/// The same in the form that mbed TLS asks for: 0 on success.
int FillRandomForMbedTls(void* unused, unsigned char* data, size_t size);

using RandomFunction = bool (*)(void* data, size_t size);

/// For tests: another source until the next call; null for the system's again.
void SetRandomSource(RandomFunction source);
