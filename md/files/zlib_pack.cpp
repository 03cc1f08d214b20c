#include "md/files/zlib_pack.h"

#include "md/card_file_names.h"

#include <zlib.h>

template <typename Convert>
bool c_zlib_pack::convert(const Convert& zlibFunction, const void* data, uint64_t size, uint64_t capacity)
{
    clear();
    if (data == nullptr || size == 0)
        return false;
    CSecureBytes work(capacity);
    uLongf length = capacity;
    if (zlibFunction(work.data(), &length, static_cast<const Bytef*>(data), size) != Z_OK)
        return false;
    m_result.assign(work.data(), work.data() + length);
    return true;
}

bool c_zlib_pack::compress(const void* data, uint64_t size)
{
    return convert(::compress, data, size, compressBound(size));
}

bool c_zlib_pack::decompress(const void* data, uint64_t size)
{
    return convert(::uncompress, data, size, kMaxCardFileSize);
}
