/// Items from and to files.
#include "pinui/tlv_items.h"

#include "common/bytes/blob.h"

bool TLV::AppendFile(uint32_t tag, const char* path)
{
    CBlob content;
    return content.LoadFromFile(path) &&
           Append(tag, content.GetLength(), content.GetLength() > 0 ? content.GetData() : nullptr);
}

bool TLV::LoadFile(const char* path)
{
    CBlob content;
    return content.LoadFromFile(path) && SetBuffer(content.GetData(), content.GetLength(), true);
}

bool TLV::SaveFile(const char* path) const
{
    if (m_size > UINT32_MAX)
        return false;
    const CBlob content(m_data, static_cast<uint32_t>(m_size), false);
    return content.SaveToFile(path) && m_size > 0;
}
