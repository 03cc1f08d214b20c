/// The error of the PKCS#11 layer.
#pragma once

#include "pkcs11/api/cryptoki.h"

/// Thrown by value where the reason is known; the exported functions turn it into their result.
class CP11Exception
{
public:
    explicit CP11Exception(CK_RV code) : m_code(code) {}
    CK_RV GetCode() const { return m_code; }
    void SetCode(CK_RV code) { m_code = code; }

private:
    CK_RV m_code;
};
