/// One row of a token's mechanism table.
#pragma once

#include "pkcs11/api/cryptoki.h"

class CP11Mechanism
{
public:
    CP11Mechanism(CK_MECHANISM_TYPE type, CK_FLAGS flags, CK_ULONG minKeySize, CK_ULONG maxKeySize)
        : m_type(type), m_info{minKeySize, maxKeySize, flags}
    {}
    virtual ~CP11Mechanism() = default;

    CK_MECHANISM_TYPE GetType() const { return m_type; }
    void GetInfo(CK_MECHANISM_INFO* info) const
    {
        if (info != nullptr)
            *info = m_info;
    }

    bool HasAnyFlag(CK_FLAGS flags) const { return (m_info.flags & flags) != 0; }

    /// The type that keys must have; all ones for any.
    CK_KEY_TYPE GetKeyType() const { return m_keyType; }
    void SetKeyType(CK_KEY_TYPE type) { m_keyType = type; }

    bool IsPSS() const;

private:
    CK_MECHANISM_TYPE m_type;
    CK_MECHANISM_INFO m_info;
    CK_KEY_TYPE m_keyType = ~0UL;
};
