/// What a blob of the older generation takes for text, and how much it formats.
#include "common/bytes/blob.h"
#include "common/bytes/text_test.h"

#include <climits>

const int CBlob::kLongestFormatted = INT_MAX;

bool CBlob::IsUtf8Text(const void* data, uint32_t length) { return IsValidUtf8(data, length); }

bool CBlob::IsUcs4Text(const void*, uint32_t) { return false; }

void CBlob::Reverse()
{
    if (GetLength() != 0 && MakeOwned())
        ReverseBytes(GetData(), GetLength());
}
