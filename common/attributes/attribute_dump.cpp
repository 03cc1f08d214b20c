#include "common/attributes/attribute_store.h"
#include "common/bytes/hex_text.h"
#include "common/log/log.h"

#include <algorithm>
#include <cstdio>
#include <string>

namespace {

constexpr uint64_t kBytesPerLine = 16;
constexpr int kValueIndent = 3;

void DumpBytes(FILE* file, int width, const uint8_t* data, uint64_t size)
{
    for (uint64_t start = 0; start < size; start += kBytesPerLine) {
        const uint64_t count = std::min(size - start, kBytesPerLine);
        char hex[3 * kBytesPerLine];
        BytesToHex(data + start, count, hex, ":");
        std::string characters(reinterpret_cast<const char*>(data + start), count);
        std::replace_if(
            characters.begin(), characters.end(), [](unsigned char ch) { return ch < 0x20 || ch >= 0x80; }, '.');
        fprintf(file, "%*s%-48s | %s\n", width, "", hex, characters.c_str());
    }
}

void DumpValue(FILE* file, int width, const CAttribute& attribute)
{
    switch (attribute.GetType()) {
    case ATTR_TYPE_BYTE:
        fprintf(file, "%*s0x%.2x ( %d )\n", width, "", attribute.GetByte(), attribute.GetByte());
        break;
    case ATTR_TYPE_BOOL:
        fprintf(file, "%*s%s\n", width, "", TrueFalseCapitals(attribute.GetBool()));
        break;
    case ATTR_TYPE_INT:
        fprintf(file, "%*s0x%.8x ( %d )\n", width, "", attribute.GetInt(), attribute.GetInt());
        break;
    case ATTR_TYPE_UINT:
        fprintf(file, "%*s0x%.8x ( %d )\n", width, "", attribute.GetUInt(), static_cast<int>(attribute.GetUInt()));
        break;
    case ATTR_TYPE_ULONG: {
        auto low = static_cast<uint32_t>(attribute.GetULong());
        fprintf(file, "%*s0x%.8x ( %d )\n", width, "", low, static_cast<int>(low));
        break;
    }
    case ATTR_TYPE_LONG:
        fprintf(file, "%*s0x%.8lx ( %d )\n", width, "", attribute.GetLong(), static_cast<int>(attribute.GetLong()));
        break;
    case ATTR_TYPE_STRING:
        fprintf(file, "%*s%s\n", width, "", attribute.GetString() ? attribute.GetString() : "");
        break;
    default:
        DumpBytes(file, width, attribute.GetValue(), attribute.GetSize());
    }
}

} // namespace

void CAttributeStore::Dump(int width, const char* path) const
{
    const bool toFile = path != nullptr && *path != 0;
    FILE* file = toFile ? fopen(path, "we") : stdout;
    if (file == nullptr)
        return;
    for (const CAttribute* attribute : m_attributes) {
        fprintf(file, "%*s%s\n", width, "", attribute->GetName() ? attribute->GetName() : "( no name )");
        DumpValue(file, width + kValueIndent, *attribute);
    }
    if (toFile)
        fclose(file);
}
