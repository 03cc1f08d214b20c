#include "crypto/keys/pkcs1_encoding.h"

#include "common/random_source.h"
#include "crypto/digest.h"

#include <algorithm>
#include <new>

namespace {

// Version 1.5: a zero, the block type, at least eight bytes of padding, a zero, the data.
constexpr uint8_t kSignatureBlock = 0x01;
constexpr uint8_t kEncryptionBlock = 0x02;
constexpr size_t kShortestPadding = 8;
constexpr size_t kFrameSize = 3;

// Version 2.1: what ends the zeros in front of the salt or the message, and what ends a PSS block.
constexpr uint8_t kSeparator = 0x01;
constexpr uint8_t kPssTrailer = 0xBC;

/// 0 for MBEDTLS_MD_NONE.
size_t GetDigestSize(mbedtls_md_type_t digest) { return mbedtls_md_get_size(mbedtls_md_info_from_type(digest)); }

CSecureBytes Hash(mbedtls_md_type_t digest, const CSecureBytes& data)
{
    CSecureBytes hash(GetDigestSize(digest));
    if (mbedtls_md(mbedtls_md_info_from_type(digest), data.data(), data.size(), hash.data()) != 0)
        throw std::bad_alloc();
    return hash;
}

/// Combines the target by XOR with the mask that MGF1 makes of the seed.
void ApplyMask(mbedtls_md_type_t digest, const uint8_t* seed, size_t seedSize, uint8_t* target, size_t targetSize)
{
    CSecureBytes input(seed, seed + seedSize);
    input.resize(seedSize + sizeof(uint32_t));
    for (uint32_t counter = 0; targetSize > 0; ++counter) {
        for (size_t i = 0; i < sizeof counter; ++i)
            input[input.size() - 1 - i] = static_cast<uint8_t>(counter >> 8 * i);
        const CSecureBytes mask = Hash(digest, input);
        for (size_t i = 0; i < mask.size() && targetSize > 0; ++i, --targetSize)
            *target++ ^= mask[i];
    }
}

/// The padding is all FF.
std::optional<CSecureBytes> MakeBlock(uint8_t type, const CSecureBytes& data, size_t blockSize)
{
    if (data.size() + kFrameSize + kShortestPadding > blockSize)
        return std::nullopt;
    CSecureBytes block{0x00, type};
    block.resize(blockSize - data.size() - 1, 0xFF);
    block.push_back(0x00);
    block.insert(block.end(), data.begin(), data.end());
    return block;
}

/// Where the parts of a PSS encoding lie in a block: masked zeros, separator and salt; then the hash; then the trailer.
struct pss_layout
{
    pss_layout(size_t modulusBits, size_t digestSize, size_t shortestSalt)
        : blockSize((modulusBits + 7) / 8), start(modulusBits % 8 == 1 ? 1 : 0), hashAt(blockSize - digestSize - 1),
          firstByteMask(static_cast<uint8_t>(0xFF >> (8 * (blockSize - start) - (modulusBits - 1)))),
          fits(digestSize > 0 && blockSize >= start + shortestSalt + digestSize + 2)
    {}

    size_t blockSize;
    size_t start; // the encoding has one bit less than the modulus, which can be a whole byte less
    size_t hashAt;
    uint8_t firstByteMask;
    bool fits;
};

CSecureBytes HashWithSalt(mbedtls_md_type_t digest, const CSecureBytes& hash, const uint8_t* salt, size_t saltSize)
{
    CSecureBytes input(8);
    input.insert(input.end(), hash.begin(), hash.end());
    input.insert(input.end(), salt, salt + saltSize);
    return Hash(digest, input);
}

// Conditions on secret bytes are masks, all ones or all zeros, so that nothing branches on them.
size_t MaskIfNegative(size_t value) { return 0 - (value >> (8 * sizeof value - 1)); }
size_t MaskIfZero(uint8_t byte) { return MaskIfNegative(size_t{byte} - 1); }

std::optional<CSecureBytes> TakeMessage(const CSecureBytes& block, size_t separatorAt, size_t faults)
{
    if (faults != 0)
        return std::nullopt;
    return CSecureBytes(block.begin() + separatorAt + 1, block.end());
}

} // namespace

std::optional<CSecureBytes> EncodePkcs1Signature(mbedtls_md_type_t digest, const CSecureBytes& data, size_t blockSize)
{
    if (digest == MBEDTLS_MD_NONE)
        return MakeBlock(kSignatureBlock, data, blockSize);
    if (data.size() != GetDigestSize(digest))
        return std::nullopt;
    const auto size = static_cast<uint8_t>(data.size());
    CSecureBytes info(WriteDigestInfo(digest, data.data(), size, nullptr));
    WriteDigestInfo(digest, data.data(), size, info.data());
    return MakeBlock(kSignatureBlock, info, blockSize);
}

std::optional<CSecureBytes> EncodePss(mbedtls_md_type_t digest, const CSecureBytes& hash, size_t modulusBits)
{
    const size_t digestSize = GetDigestSize(digest);
    const pss_layout layout(modulusBits, digestSize, digestSize);
    if (!layout.fits || hash.size() != digestSize)
        return std::nullopt;
    CSecureBytes block(layout.blockSize);
    uint8_t* salt = &block[layout.hashAt - digestSize];
    if (!FillRandom(salt, digestSize))
        return std::nullopt;

    salt[-1] = kSeparator;
    const CSecureBytes salted = HashWithSalt(digest, hash, salt, digestSize);
    std::copy(salted.begin(), salted.end(), block.begin() + layout.hashAt);
    ApplyMask(digest, salted.data(), digestSize, &block[layout.start], layout.hashAt - layout.start);
    block[layout.start] &= layout.firstByteMask;
    block.back() = kPssTrailer;
    return block;
}

bool IsPssEncodingOf(const CSecureBytes& block, mbedtls_md_type_t digest, const CSecureBytes& hash, size_t modulusBits)
{
    const size_t digestSize = GetDigestSize(digest);
    const pss_layout layout(modulusBits, digestSize, 0);
    if (!layout.fits || hash.size() != digestSize || block.size() != layout.blockSize || block.back() != kPssTrailer ||
        (layout.start > 0 && block[0] != 0) || (block[layout.start] & ~layout.firstByteMask) != 0)
        return false;

    CSecureBytes front(block.begin() + layout.start, block.begin() + layout.hashAt);
    ApplyMask(digest, &block[layout.hashAt], digestSize, front.data(), front.size());
    front[0] &= layout.firstByteMask;
    const auto separator = std::find_if(front.begin(), front.end(), [](uint8_t byte) { return byte != 0; });
    if (separator == front.end() || *separator != kSeparator)
        return false;
    const CSecureBytes salted = HashWithSalt(digest, hash, &*separator + 1, front.end() - separator - 1);
    return std::equal(salted.begin(), salted.end(), block.begin() + layout.hashAt);
}

std::optional<CSecureBytes> EncodePkcs1Message(const CSecureBytes& message, size_t blockSize)
{
    std::optional<CSecureBytes> block = MakeBlock(kEncryptionBlock, message, blockSize);
    if (!block)
        return block;
    uint8_t* padding = block->data() + 2;
    const size_t paddingSize = blockSize - message.size() - kFrameSize;
    if (!FillRandom(padding, paddingSize))
        return std::nullopt;
    for (uint8_t* byte = padding; byte != padding + paddingSize; ++byte)
        while (*byte == 0)
            if (!FillRandom(byte, 1))
                return std::nullopt;
    return block;
}

std::optional<CSecureBytes> DecodePkcs1Message(const CSecureBytes& block)
{
    if (block.size() < kFrameSize + kShortestPadding)
        return std::nullopt;
    size_t searching = ~size_t{0};
    size_t separatorAt = 0;
    for (size_t i = 2; i < block.size(); ++i) {
        const size_t isSeparator = searching & MaskIfZero(block[i]);
        separatorAt |= i & isSeparator;
        searching &= ~isSeparator;
    }
    const size_t isPaddingShort = MaskIfNegative(separatorAt - (2 + kShortestPadding));
    return TakeMessage(block, separatorAt, block[0] | (block[1] ^ kEncryptionBlock) | searching | isPaddingShort);
}

std::optional<CSecureBytes> DecodeOaep(CSecureBytes block, mbedtls_md_type_t digest)
{
    // A zero, the masked seed, and under the seed's mask: the label's hash, zeros, the separator, the message.
    const size_t digestSize = GetDigestSize(digest);
    if (digestSize == 0 || block.size() < 2 * digestSize + 2)
        return std::nullopt;
    uint8_t* seed = &block[1];
    uint8_t* rest = seed + digestSize;
    const size_t restSize = block.size() - digestSize - 1;
    ApplyMask(digest, rest, restSize, seed, digestSize);
    ApplyMask(digest, seed, digestSize, rest, restSize);

    size_t faults = block[0];
    const CSecureBytes labelHash = Hash(digest, {});
    for (size_t i = 0; i < digestSize; ++i)
        faults |= rest[i] ^ labelHash[i];
    size_t searching = ~size_t{0};
    size_t separatorAt = 0;
    for (size_t i = 2 * digestSize + 1; i < block.size(); ++i) {
        const size_t endsZeros = searching & ~MaskIfZero(block[i]);
        separatorAt |= i & endsZeros;
        faults |= (block[i] ^ kSeparator) & endsZeros;
        searching &= ~endsZeros;
    }
    return TakeMessage(block, separatorAt, faults | searching);
}
