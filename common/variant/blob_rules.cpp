/// What a blob takes for text, and how much it formats.
#include "common/bytes/blob.h"
#include "common/bytes/text_test.h"

const int CBlob::kLongestFormatted = 8191;

bool CBlob::IsUtf8Text(const void* data, uint32_t length) { return ::IsUtf8Text(data, length); }

bool CBlob::IsUcs4Text(const void* data, uint32_t length) { return ::IsUcs4Text(data, length); }

void CBlob::Reverse()
{
    if (GetLength() == 0 || !MakeOwned())
        return;
    const uint32_t unit = IsFormat(BLOB_FORMAT_UCS4) ? 4 : IsFormat(BLOB_FORMAT_UTF16) ? 2 : 1;
    const uint32_t size = GetLength() - GetLength() % unit;
    ReverseBytes(GetData(), size);
    for (uint32_t i = 0; unit > 1 && i < size; i += unit)
        ReverseBytes(GetData() + i, unit);
}
