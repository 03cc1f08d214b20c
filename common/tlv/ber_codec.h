/// BER identifier and length octets, INTEGER and OBJECT IDENTIFIER contents (ITU-T X.690). Nothing here allocates.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// Deeper nesting counts as malformed: whoever parses by recursion would run out of stack.
constexpr int kBerMaxDepth = 64;

struct CBerTag
{
    uint32_t cls = 0;         // the two top bits of the first octet, in place
    uint32_t constructed = 0; // bit 0x20, in place
    uint64_t number = 0;

    bool operator==(const CBerTag& other) const
    {
        return cls == other.cls && constructed == other.constructed && number == other.number;
    }
};

// Encoders return the number of octets; without output they only count. Decoders return the octets used, or 0 when
// they end too early.

size_t EncodeBerTag(const CBerTag& tag, uint8_t* output);
size_t DecodeBerTag(const void* octets, size_t available, CBerTag* tag);
/// From hex text that starts with identifier octets ("7F49").
bool ParseBerTag(std::string_view hexText, CBerTag* tag);
inline bool ParseBerTag(const char* hexText, CBerTag* tag)
{
    return hexText != nullptr && ParseBerTag(std::string_view(hexText), tag);
}

size_t EncodeBerLength(uint32_t length, uint8_t* output);
/// The length is -1 for the indefinite form and negative when it doesn't fit; of more than four octets the last count.
size_t DecodeBerLength(const void* octets, size_t available, int32_t* length);

struct CBerElement
{
    CBerTag tag;
    const uint8_t* octets = nullptr;
    size_t size = 0; // of the whole element
    const uint8_t* value = nullptr;
    size_t length = 0; // of the value
};
/// The element at the start of a run; false when it is malformed, indefinite, or longer than the run.
bool ReadBerElement(const void* octets, size_t available, CBerElement* element);

/// The smallest two's-complement form, 1 to 4 octets.
size_t EncodeBerInt(int32_t value, uint8_t* output);

/// From dotted text, with any single character between the arcs; 0 when an arc is missing or has more than 32 bits, or
/// when there are fewer than two.
size_t EncodeBerOid(const char* text, size_t length, uint8_t* output);

constexpr size_t kBerOidTextSize = 272;
/// Returns the length of the text. Arcs hold 32 bits, and those behind the 255th character are left out.
size_t DecodeBerOid(const void* octets, size_t length, char (&text)[kBerOidTextSize]);
