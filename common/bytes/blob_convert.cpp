/// A blob's text forms: printf, hex, UTF-8, UTF-16 and UCS-4.
#include "common/bytes/blob.h"
#include "common/bytes/hex_dump.h"
#include "common/bytes/hex_text.h"
#include "common/bytes/text_test.h"
#include "common/bytes/utf_text.h"

#include <cstring>

namespace {

constexpr const char* kHex0xSeparators = " ,\r\n";

bool IsAllHex(const void* data, uint32_t length, const char* separators, bool prefixed)
{
    const char* text = static_cast<const char*>(data);
    // Separators at the end are for the decoder only.
    return text != nullptr && HexToBytes(text, length, nullptr, 0, separators, prefixed) > 0 &&
           strchr(separators, text[length - 1]) == nullptr;
}

} // namespace

bool CBlob::Format(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const bool done = FormatV(format, args);
    va_end(args);
    return done;
}

bool CBlob::FormatV(const char* format, va_list args)
{
    if (format == nullptr)
        return false;
    va_list again;
    va_copy(again, args);
    const int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    CByteBlock next; // the arguments may point into the contents
    if (length < 0 || length > kLongestFormatted || !next.Resize(static_cast<uint64_t>(length)))
        return false;
    vsnprintf(reinterpret_cast<char*>(next.GetData()), static_cast<size_t>(length) + 1, format, args);
    Adopt(next);
    return true;
}

bool CBlob::InsertFormat(int64_t position, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const bool done = InsertFormatV(position, format, args);
    va_end(args);
    return done;
}

bool CBlob::InsertFormatV(int64_t position, const char* format, va_list args)
{
    CBlob text;
    return text.FormatV(format, args) && InsertString(reinterpret_cast<const char*>(text.GetData()), position);
}

bool CBlob::IsHexText(const void* data, uint32_t length) { return IsAllHex(data, length, kHexSeparators, false); }

bool CBlob::IsHex0xText(const void* data, uint32_t length) { return IsAllHex(data, length, kHex0xSeparators, true); }

bool CBlob::IsUtf16Text(const void* data, uint32_t length) { return ::IsUtf16Text(data, length, EZeroUnit::Control); }

bool CBlob::IsFormat(int format) const
{
    switch (format) {
    case BLOB_FORMAT_UTF8:
        return IsUtf8Text(GetData(), GetLength());
    case BLOB_FORMAT_HEX:
        return IsHexText(GetData(), GetLength());
    case BLOB_FORMAT_HEX0X:
        return IsHex0xText(GetData(), GetLength());
    case BLOB_FORMAT_UTF16:
        return IsUtf16Text(GetData(), GetLength());
    case BLOB_FORMAT_UCS4:
        return IsUcs4Text(GetData(), GetLength());
    default:
        return false;
    }
}

/// The converter tells the size to allocate when it has no output, else the size that it wrote; 0 when it fails.
template <typename Converter>
bool CBlob::Convert(const Converter& convert)
{
    const size_t needed = GetLength() > 0 ? convert(static_cast<char*>(nullptr)) : 0;
    CByteBlock next;
    if (needed == 0 || needed > UINT32_MAX || !next.Resize(needed))
        return false;
    const size_t written = convert(reinterpret_cast<char*>(next.GetData()));
    if (written == 0)
        return false;
    next.Truncate(written);
    Adopt(next);
    return true;
}

bool CBlob::Decode(int format)
{
    auto fromHex = [this](const char* separators, bool prefixed) {
        return Convert([=](char* output) {
            const auto* text = reinterpret_cast<const char*>(GetData());
            const int64_t size = HexToBytes(text, GetLength(), output, SIZE_MAX, separators, prefixed);
            return size > 0 ? static_cast<size_t>(size) : 0;
        });
    };
    switch (format) {
    case BLOB_FORMAT_UTF8:
        return true;
    case BLOB_FORMAT_HEX:
        return fromHex(kHexSeparators, false);
    case BLOB_FORMAT_HEX0X:
        return fromHex(kHex0xSeparators, true);
    case BLOB_FORMAT_UTF16:
        return Convert([this](char* output) { return Utf16ToUtf8(GetData(), GetLength(), output); });
    case BLOB_FORMAT_UCS4:
        return Convert([this](char* output) { return Ucs4ToUtf8(GetData(), GetLength(), output); });
    default:
        return false;
    }
}

bool CBlob::Encode(int format, const char* separator, int width)
{
    auto toHex = [=](const char* prefix) {
        return Convert(
            [=](char* output) { return BytesToHex(GetData(), GetLength(), output, separator, prefix, width); });
    };
    switch (format) {
    case BLOB_FORMAT_UTF8:
        return Decode(IsFormat(BLOB_FORMAT_UTF16) ? BLOB_FORMAT_UTF16 : BLOB_FORMAT_UCS4);
    case BLOB_FORMAT_HEX:
        return toHex("");
    case BLOB_FORMAT_HEX0X:
        return toHex("0x");
    case BLOB_FORMAT_UTF16:
        return Convert([this](char* output) { return Utf8ToUtf16(GetData(), GetLength(), output); });
    case BLOB_FORMAT_UCS4:
        return Convert([this](char* output) { return Utf8ToUcs4(GetData(), GetLength(), output); });
    default:
        return false;
    }
}

void CBlob::HexDump() const
{
    char line[kHexDumpLineSize];
    for (size_t offset = 0; offset < GetLength(); offset += kHexDumpBytes) {
        FormatHexDumpLine(line, GetData(), GetLength(), offset);
        fputs(line, stdout);
    }
}
