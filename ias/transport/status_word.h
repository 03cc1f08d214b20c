/// The status word that ends every answer of the card (ISO/IEC 7816-4), and what it means to callers.
#pragma once

#include <cstdint>

constexpr uint16_t kStatusOk = 0x9000;
constexpr uint64_t kStatusSize = 2;

/// 0 for success.
unsigned long get_status_error(uint16_t status);

/// The tries that a refused PIN has left, or -1 when the status doesn't tell.
int get_tries_left(uint16_t status);
