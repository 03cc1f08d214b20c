/// PINs that stay in memory between two calls are encrypted, under a key that each process draws for itself.
#pragma once

#include "common/bytes/secure_bytes.h"

// Both give no bytes when they fail, and for no bytes. Within one process, equal PINs are equal when encrypted, too.
[[nodiscard]] CSecureBytes EncryptPin(const uint8_t* pin, size_t length);
[[nodiscard]] CSecureBytes DecryptPin(const uint8_t* encrypted, size_t length);
