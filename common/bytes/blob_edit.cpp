/// Changes inside the contents of a blob.
#include "common/bytes/blob.h"

#include <algorithm>
#include <cctype>
#include <cstring>

bool CBlob::Pad(int side, uint8_t fill, uint32_t size)
{
    const uint32_t length = GetLength();
    if (size <= length)
        return size == length;
    const uint32_t missing = size - length;
    const uint32_t before = side == -1 ? missing : side == 1 ? 0 : missing / 2;
    CByteBlock next;
    if (!next.Resize(size))
        return false;
    memset(next.GetData(), fill, size);
    if (length > 0)
        memcpy(next.GetData() + before, GetData(), length);
    Adopt(next);
    return true;
}

template <typename Test>
bool CBlob::TrimWhile(int side, const Test& test)
{
    const uint8_t* start = GetData();
    const uint8_t* end = start + GetLength();
    if (side == 1)
        start = std::find_if_not(start, end, test);
    while (side == 0 && start != end && test(end[-1]))
        --end;
    const auto left = static_cast<uint32_t>(end - start);
    if (left == GetLength())
        return true;
    return left > 0 ? SetData(start, left, true) : SetData(nullptr, 0, true);
}

bool CBlob::Trim(uint8_t ch, int side)
{
    return TrimWhile(side, [ch](uint8_t byte) { return byte == ch; });
}

bool CBlob::TrimNonAlnum(int side)
{
    return TrimWhile(side, [](uint8_t byte) { return !isalpha(byte) && !(byte >= '0' && byte <= '9'); });
}

void CBlob::MakeUpper()
{
    std::transform(GetData(), GetData() + GetLength(), GetData(), [](uint8_t byte) {
        return static_cast<uint8_t>(byte >= 'a' && byte <= 'z' ? byte - 'a' + 'A' : byte);
    });
}

void CBlob::MakeLower()
{
    std::transform(GetData(), GetData() + GetLength(), GetData(), [](uint8_t byte) {
        return static_cast<uint8_t>(byte >= 'A' && byte <= 'Z' ? byte - 'A' + 'a' : byte);
    });
}

bool CBlob::ReplaceByte(uint8_t from, uint8_t to)
{
    std::replace(GetData(), GetData() + GetLength(), from, to);
    return true;
}

bool CBlob::Replace(const char* find, const char* replacement)
{
    if (find == nullptr || *find == 0 || replacement == nullptr || GetLength() == 0)
        return false;
    // A zero that counts as contents stays one; what follows it goes.
    const bool endsWithZero = GetData()[GetLength() - 1] == 0;
    const char* text = GetString();
    if (text == nullptr)
        return false;

    CByteBlock next;
    bool replaced = false;
    for (const char* match; (match = strstr(text, find)) != nullptr; text = match + strlen(find)) {
        if (!next.Append({{text, static_cast<uint64_t>(match - text)}, {replacement, strlen(replacement)}}))
            return false;
        replaced = true;
    }
    if (!replaced || !next.Append({{text, strlen(text)}, {nullptr, endsWithZero ? 1u : 0u}}) ||
        next.GetLength() > UINT32_MAX)
        return false;
    Adopt(next);
    return true;
}
