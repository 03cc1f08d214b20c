#include "common/bytes/blob.h"
#include "crypto/asn/asn_node.h"

asn_node* asn_parse_file(const char* path)
{
    CBlob file;
    return file.LoadFromFile(path) ? asn_parse(file.GetData(), file.GetLength()) : nullptr;
}

int asn_encode_file(const asn_node* node, const char* path)
{
    if (node == nullptr)
        return 0;
    const int size = asn_encode(node, true);
    CBlob file;
    uint8_t* data = file.Alloc(static_cast<uint32_t>(size));
    if (data == nullptr)
        return 0;
    asn_encode(node, true, data);
    return file.SaveToFile(path) ? size : 0;
}
