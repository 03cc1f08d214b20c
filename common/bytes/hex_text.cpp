#include "common/bytes/hex_text.h"

#include <cstring>

int GetHexDigit(char digit)
{
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    if (digit >= 'A' && digit <= 'F')
        return digit - 'A' + 10;
    if (digit >= 'a' && digit <= 'f')
        return digit - 'a' + 10;
    return -1;
}

namespace {

bool IsSeparator(char ch, const char* separators) { return ch != 0 && strchr(separators, ch) != nullptr; }

/// Writes characters, or only counts them.
class CTextWriter
{
public:
    explicit CTextWriter(char* output) : m_output(output) {}
    void Put(char ch)
    {
        if (m_output != nullptr)
            m_output[m_size] = ch;
        ++m_size;
    }
    void Put(const char* text)
    {
        while (text != nullptr && *text != 0)
            Put(*text++);
    }
    size_t GetSize() const { return m_size; }

private:
    char* m_output;
    size_t m_size = 0;
};

} // namespace

int64_t HexToBytes(const char* text, size_t length, void* output, size_t capacity, const char* separators,
                   bool prefixed)
{
    const char* const end = text + length;
    int64_t count = 0;
    for (;; ++count) {
        while (text != end && IsSeparator(*text, separators))
            ++text;
        if (text == end)
            return count;
        if (prefixed) {
            if (end - text < 2 || text[0] != '0' || (text[1] != 'x' && text[1] != 'X'))
                return -1;
            text += 2;
        }
        if (end - text < 2)
            return -1;
        int high = GetHexDigit(text[0]);
        int low = GetHexDigit(text[1]);
        if (high < 0 || low < 0)
            return -1;
        if (output != nullptr && static_cast<size_t>(count) < capacity)
            static_cast<uint8_t*>(output)[count] = static_cast<uint8_t>(high << 4 | low);
        text += 2;
    }
}

size_t BytesToHex(const void* data, size_t size, char* output, const char* separator, const char* prefix, int width)
{
    static const char kDigits[] = "0123456789ABCDEF";
    const auto* bytes = static_cast<const uint8_t*>(data);
    CTextWriter writer(output);
    size_t lineFeeds = 0;
    for (size_t i = 0; i < size; ++i) {
        writer.Put(prefix);
        writer.Put(kDigits[bytes[i] >> 4]);
        writer.Put(kDigits[bytes[i] & 15]);
        if (width > 0 && (writer.GetSize() - lineFeeds) % static_cast<size_t>(width) == 0) {
            writer.Put('\n');
            ++lineFeeds;
        } else if (i + 1 < size) {
            writer.Put(separator);
        }
    }
    size_t length = writer.GetSize();
    writer.Put('\0');
    return output != nullptr ? length : length + 1;
}

std::string ToHexText(const void* data, size_t size)
{
    std::string text(2 * size, '\0');
    BytesToHex(data, size, text.data());
    return text;
}

std::vector<uint8_t> FromHexText(const char* text)
{
    size_t length = strlen(text);
    int64_t size = HexToBytes(text, length, nullptr, 0);
    std::vector<uint8_t> bytes(size > 0 ? static_cast<size_t>(size) : 0);
    HexToBytes(text, length, bytes.data(), bytes.size());
    return bytes;
}
