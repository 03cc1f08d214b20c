#include "pinui/comm_data_blob.h"

#include <algorithm>
#include <exception>

bool CCommDataBlob::Set(const void* data, uint64_t size)
{
    if (data != nullptr && size == 0)
        return false;
    CSecureBytes bytes;
    bool done = true;
    try {
        const auto* first = static_cast<const uint8_t*>(data);
        if (first != nullptr)
            bytes.assign(first, first + size);
        else
            bytes.resize(size);
    } catch (const std::exception&) {
        done = false; // no memory
    }
    m_bytes = std::move(bytes);
    return done;
}

uint8_t* CCommDataBlob::GetData(uint64_t* size)
{
    if (size != nullptr)
        *size = m_bytes.size();
    return m_bytes.empty() ? nullptr : m_bytes.data();
}

void CCommDataBlob::Resize(uint64_t size)
try {
    CSecureBytes bytes(size);
    std::copy_n(m_bytes.begin(), std::min<uint64_t>(size, m_bytes.size()), bytes.begin());
    m_bytes = std::move(bytes);
} catch (const std::exception&) {
    // no memory: the old bytes stay
}
