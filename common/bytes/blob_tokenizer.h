/// Splits a text at any of several characters.
#pragma once

#include "common/bytes/blob.h"

/// Tokens point into a copy of the text and live as long as the tokenizer. Empty tokens are skipped.
class CBlobTokenizer : public CBlob
{
public:
    explicit CBlobTokenizer(const char* text);
    /// There are no tokens when the blob isn't text.
    explicit CBlobTokenizer(const CBlob& text);

    CBlobTokenizer(const CBlobTokenizer&) = delete;
    CBlobTokenizer& operator=(const CBlobTokenizer&) = delete;

    const char* NextToken(const char* delimiters);
    /// What follows the last token and its delimiter.
    const char* GetRemainder() const;

private:
    char* m_next = nullptr;
    char m_saved = 0; // the delimiter that the last token's end overwrote
};
