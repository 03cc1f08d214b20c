/// What the operations of the card library return.
#pragma once

#include "common/error_numbers.h"

#include <cstdint>
#include <pcsclite.h>

/// 0 for success, else one of PC/SC's SCARD_ codes, or in a few places an error number such as kErrorFileExists. What
/// PC/SC or the transmit callback returns is handed on unchanged.
using BKMD_RESULT = uint32_t;

/// A failure without a code of its own.
constexpr BKMD_RESULT BK_MD_RESULT_FAILED = 1;
