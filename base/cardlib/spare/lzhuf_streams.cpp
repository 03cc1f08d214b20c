#include "base/cardlib/spare/lzhuf_streams.h"

#include <algorithm>
#include <utility>

namespace {

/// Null unless the context is such a stream.
template <typename Stream>
Stream* As(void* context)
{
    const bool fits = context != nullptr && *static_cast<const size_t*>(context) == sizeof(Stream);
    return fits ? static_cast<Stream*>(context) : nullptr;
}

bool WriteBlock(BKMD_LZHUF_FILE_STREAM& stream)
{
    const size_t length = std::exchange(stream.filled, 0);
    return fwrite(stream.block, 1, length, stream.file) == length;
}

} // namespace

int64_t BKMD_LZHUF_ReadFile(uint8_t* buffer, size_t count, void* context)
{
    auto* stream = As<BKMD_LZHUF_FILE_STREAM>(context);
    if (stream == nullptr)
        return BK_MD_LZHUF_BAD_ARGUMENT;
    if (stream->taken == stream->filled) {
        stream->filled = fread(stream->block, 1, sizeof stream->block, stream->file);
        stream->taken = 0;
        if (ferror(stream->file) != 0)
            return BK_MD_LZHUF_FAILED;
    }
    count = std::min(count, stream->filled - stream->taken);
    std::copy_n(stream->block + stream->taken, count, buffer);
    stream->taken += count;
    return static_cast<int64_t>(count);
}

int64_t BKMD_LZHUF_WriteFile(const uint8_t* buffer, size_t count, void* context)
{
    auto* stream = As<BKMD_LZHUF_FILE_STREAM>(context);
    if (stream == nullptr)
        return BK_MD_LZHUF_BAD_ARGUMENT;
    if (buffer == nullptr)
        return WriteBlock(*stream) && fflush(stream->file) == 0 ? 0 : BK_MD_LZHUF_FAILED;
    for (size_t i = 0; i < count; ++i) {
        stream->block[stream->filled++] = buffer[i];
        if (stream->filled == sizeof stream->block && !WriteBlock(*stream))
            return BK_MD_LZHUF_FAILED;
    }
    return static_cast<int64_t>(count);
}

int64_t BKMD_LZHUF_ReadMemory(uint8_t* buffer, size_t count, void* context)
{
    auto* stream = As<BKMD_LZHUF_MEMORY_STREAM>(context);
    if (stream == nullptr)
        return BK_MD_LZHUF_BAD_ARGUMENT;
    count = std::min(count, stream->length - stream->position);
    std::copy_n(stream->data + stream->position, count, buffer);
    stream->position += count;
    return static_cast<int64_t>(count);
}

int64_t BKMD_LZHUF_WriteMemory(const uint8_t* buffer, size_t count, void* context)
{
    auto* stream = As<BKMD_LZHUF_MEMORY_STREAM>(context);
    if (stream == nullptr)
        return BK_MD_LZHUF_BAD_ARGUMENT;
    if (stream->data != nullptr) {
        if (count > stream->length - stream->position)
            return BK_MD_LZHUF_FAILED;
        std::copy_n(buffer, count, stream->data + stream->position);
    }
    stream->position += count;
    return static_cast<int64_t>(count);
}
