/// What the tests of objects and templates share: attributes written in hex, and the codes of refusals.
#pragma once

#include "common/bytes/hex_text.h"
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/objects/object.h"

#include <string>

/// The code of the CP11Exception that the work throws, or CKR_OK.
template <typename Work>
CK_RV GetCode(const Work& work)
{
    try {
        work();
    } catch (const CP11Exception& e) {
        return e.GetCode();
    }
    return CKR_OK;
}

/// Hex text without the blanks that make it readable.
inline std::string Plain(const char* hex)
{
    const std::vector<uint8_t> bytes = FromHexText(hex);
    return ToHexText(bytes.data(), bytes.size());
}

/// An empty text writes the empty value.
inline CK_RV Write(CP11Object& object, CK_ATTRIBUTE_TYPE type, const char* hex, EP11SetMode mode = P11_SET_CREATE)
{
    std::vector<uint8_t> value = FromHexText(hex);
    const CK_ATTRIBUTE attribute = {type, value.empty() ? nullptr : value.data(), value.size()};
    return GetCode([&] { object.SetAttribute(&attribute, mode); });
}

inline std::string Read(const CP11Base& holder, CK_ATTRIBUTE_TYPE type)
{
    CK_ULONG size = 0;
    const uint8_t* value = holder.GetBytes(type, &size);
    return ToHexText(value, size);
}

/// A CK_ULONG as it lies in memory.
inline std::string Number(CK_ULONG value) { return ToHexText(&value, sizeof value); }
