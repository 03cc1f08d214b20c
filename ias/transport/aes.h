/// The two things that secure messaging does with AES keys.
#pragma once

#include "common/bytes/byte_block.h"
#include "common/bytes/secure_bytes.h"
#include "crypto/keys/symmetric_ciphers.h"

#include <initializer_list>

constexpr size_t kAesBlock = 16;
constexpr size_t kIasMacLength = 8;

/// CBC over whole blocks, from an IV of zeros when it is null. Input and output may be the same.
bool aes_cbc(symmetric_direction direction, const CSecureBytes& key, const uint8_t* iv, const void* data,
             uint64_t length, void* output);

/// AES-CMAC, cut, over the runs one behind the other.
bool aes_mac(const CSecureBytes& key, std::initializer_list<CByteRun> runs, uint8_t* mac);

/// For MACs and cryptograms: the time that it takes does not tell where they differ.
[[nodiscard]] bool is_same_secret(const void* first, const void* second, size_t length);
