#include "common/bytes/blob_tokenizer.h"

#include <cstring>

CBlobTokenizer::CBlobTokenizer(const char* text) : CBlob(text), m_next(reinterpret_cast<char*>(GetData())) {}

CBlobTokenizer::CBlobTokenizer(const CBlob& text) : CBlob(text), m_next(const_cast<char*>(GetText())) {}

const char* CBlobTokenizer::NextToken(const char* delimiters)
{
    if (m_next == nullptr)
        return nullptr;
    if (m_saved != 0)
        *m_next = m_saved;
    char* token = m_next + strspn(m_next, delimiters);
    m_next = token + strcspn(token, delimiters);
    m_saved = *m_next;
    if (m_saved != 0)
        *m_next = 0;
    else
        m_next = nullptr;
    return *token != 0 ? token : nullptr;
}

const char* CBlobTokenizer::GetRemainder() const { return m_saved != 0 ? m_next + 1 : m_next; }
