/// The zlib streams in which the card keeps its larger files.
#pragma once

#include "common/bytes/secure_bytes.h"

/// Holds one result, and wipes it: files may contain secrets. After a failure it is empty.
class c_zlib_pack
{
public:
    c_zlib_pack() = default;
    c_zlib_pack(const void* data, uint64_t size, bool compresses)
    {
        (void)(compresses ? compress(data, size) : decompress(data, size));
    }

    [[nodiscard]] bool compress(const void* data, uint64_t size);
    /// Fails for more content than a file can be given.
    [[nodiscard]] bool decompress(const void* data, uint64_t size);

    const uint8_t* get_data() const { return m_result.empty() ? nullptr : m_result.data(); }
    uint64_t get_size() const { return m_result.size(); }
    void clear() { m_result = CSecureBytes(); }

private:
    template <typename Convert>
    bool convert(const Convert& zlibFunction, const void* data, uint64_t size, uint64_t capacity);

    CSecureBytes m_result;
};
