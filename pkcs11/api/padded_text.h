/// The text fields of PKCS#11's information structures.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstddef>
#include <cstring>

/// Fills a field with the text and blanks behind it; there is no terminating zero. Null gives all blanks.
template <size_t Size>
void SetPaddedText(CK_UTF8CHAR (&field)[Size], const char* text)
{
    memset(field, ' ', Size);
    if (text != nullptr)
        memcpy(field, text, strnlen(text, Size));
}
