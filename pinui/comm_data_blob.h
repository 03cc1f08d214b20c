/// The bytes of one frame while a server reads or sends it.
#pragma once

#include "common/bytes/secure_bytes.h"

#include <cstdint>

/// Wiped when it shrinks, grows or ends.
class CCommDataBlob
{
public:
    virtual ~CCommDataBlob() = default;

    /// Zero bytes without data; data of size 0 is refused. Without memory the blob ends up empty.
    virtual bool Set(const void* data, uint64_t size);
    /// Null when the blob is empty.
    virtual uint8_t* GetData(uint64_t* size = nullptr);
    /// Keeps the first bytes; new ones are zero. Without memory nothing changes.
    virtual void Resize(uint64_t size);

private:
    CSecureBytes m_bytes;
};
