/// Templates as the tests write them: `Aes() + Attrs{{CKA_TOKEN, true}}`.
#pragma once

#include "common/bytes/hex_text.h"
#include "pkcs11/api/cryptoki.h"

#include <cstring>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline Bytes Text(const char* text) { return {text, text + strlen(text)}; }

struct Attr
{
    Attr(CK_ATTRIBUTE_TYPE attribute, Bytes bytes) : type(attribute), value(std::move(bytes)) {}
    Attr(CK_ATTRIBUTE_TYPE attribute, const char* text) : Attr(attribute, Text(text)) {}
    Attr(CK_ATTRIBUTE_TYPE attribute, bool flag) : Attr(attribute, Bytes{flag}) {}
    Attr(CK_ATTRIBUTE_TYPE attribute, CK_ULONG number) : Attr(attribute, Bytes(sizeof number))
    {
        memcpy(value.data(), &number, sizeof number);
    }

    CK_ATTRIBUTE_TYPE type;
    Bytes value;
};

using Attrs = std::vector<Attr>;

inline Attrs operator+(Attrs first, const Attrs& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

/// The entries point into the attributes.
std::vector<CK_ATTRIBUTE> ToEntries(const Attrs& attributes);

inline const Attrs kOnToken = {{CKA_TOKEN, true}};
inline const Attrs kPrivate = {{CKA_PRIVATE, true}};
inline const Attrs kTrusted = {{CKA_TRUSTED, true}};

Attrs Data();
/// Its value is DER but no certificate, which only a session object's filler notices.
Attrs TokenCertificate();
Attrs Secret(CK_KEY_TYPE keyType, Bytes value);
Attrs Aes();

// Always the same two pairs: the 2048-bit key of RSA_KEY_FILE, and the P-256 key of RFC 6979, A.2.5.
Attrs RsaPublic();
Attrs RsaPrivate();
Attrs EcPublic();
Attrs EcPrivate();
Bytes P256();
Bytes EcPoint();
