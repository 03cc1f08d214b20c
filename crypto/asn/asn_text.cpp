#include "common/bytes/text_test.h"
#include "common/bytes/utf_text.h"
#include "crypto/asn/asn_internal.h"

#include <algorithm>
#include <climits>
#include <memory>

namespace {

using text_encoder = size_t (*)(const void* text, size_t size, char* output);
using text_decoder = size_t (*)(const void* text, size_t size, void* output);

int EncodeText(text_encoder convert, const void* input, uint64_t length, uint8_t* output)
{
    const size_t needed = input != nullptr ? convert(input, length, nullptr) : 0;
    if (needed <= 1 || needed > INT_MAX)
        return -1;
    return static_cast<int>(output != nullptr ? convert(input, length, reinterpret_cast<char*>(output)) : needed);
}

int DecodeText(text_decoder convert, const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    const size_t needed = IsValidUtf8(content, length) ? convert(content, length, nullptr) : 0;
    if (needed == 0 || needed > INT_MAX || size == nullptr || (output != nullptr && *size < needed))
        return -1;
    *size = output != nullptr ? convert(content, length, output) : needed;
    return static_cast<int>(*size);
}

constexpr uint32_t kReversedMarks = 0xF0;

/// Big-endian text, as BMPString has it, in machine order.
std::unique_ptr<uint8_t[]> SwapUnits(const uint8_t* text, size_t size)
{
    std::unique_ptr<uint8_t[]> swapped(asn_new_content(text, size));
    for (size_t i = 0; swapped && i + 1 < size; i += 2)
        std::swap(swapped[i], swapped[i + 1]);
    return swapped;
}

int GetBmpText(const uint8_t* text, size_t size, char* output)
{
    if (size >= 2 && text[0] == 0xFE && text[1] == 0xFF) {
        text += 2;
        size -= 2;
    }
    const auto units = SwapUnits(text, size);
    return units ? static_cast<int>(Utf16ToUtf8(units.get(), size, output)) : -1;
}

int CopyText(const uint8_t* text, size_t size, char* output)
{
    if (output == nullptr)
        return static_cast<int>(size) + 1;
    *std::copy(text, text + size, output) = 0;
    return static_cast<int>(size);
}

} // namespace

int asn_utf16_to_utf8(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeText(Utf16ToUtf8, input, length, output);
}

int asn_ucs4_to_utf8(const void* input, uint64_t length, uint8_t* output)
{
    return EncodeText(Ucs4ToUtf8, input, length, output);
}

int asn_utf8_to_utf16(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeText(Utf8ToUtf16, content, length, output, size);
}

int asn_utf8_to_ucs4(const uint8_t* content, uint64_t length, void* output, uint64_t* size)
{
    return DecodeText(Utf8ToUcs4, content, length, output, size);
}

int asn_node_get_text(const asn_node* node, char* output)
{
    if (node == nullptr || node->constructed != 0)
        return -1;
    const uint8_t* text = node->content;
    const auto size = static_cast<size_t>(node->length);
    if (size == 0)
        return 0;

    if (asn_node_is(node, 0, 0, 30) && size % 2 == 0)
        return GetBmpText(text, size, output);

    uint32_t marks = 0;
    if (IsUtf16Text(text, size, EZeroUnit::Ordinary, &marks)) {
        const auto units = SwapUnits(text, size);
        const void* source = (marks & kReversedMarks) != 0 ? text : units.get();
        return units ? static_cast<int>(Utf16ToUtf8(source, size, output)) : -1;
    }
    if (IsValidUtf8(text, size))
        return CopyText(text, size, output);
    const auto units = SwapUnits(text, size);
    if (!units || !IsUtf16Text(units.get(), size, EZeroUnit::Ordinary))
        return -1;
    return static_cast<int>(Utf16ToUtf8(units.get(), size, output));
}
