#include "tests/card/card_tlv.h"

#include "common/bytes/byte_buffer.h"
#include "common/tlv/tlv.h"

Bytes element(const char* tag, const Bytes& value)
{
    const c_tlv made(tag, value.size(), value.empty() ? nullptr : value.data());
    return Bytes(made.get_data(), made.get_data() + made.get_length());
}

Bytes elementAt(const Bytes& elements, const char* path)
{
    const c_tlv run(elements.data(), elements.size(), 0);
    uint64_t length = 0;
    const uint8_t* found = run.find_item(path, &length);
    return found == nullptr ? Bytes{} : Bytes(found, found + length);
}

Bytes valueAt(const Bytes& elements, const char* path)
{
    const c_tlv run(elements.data(), elements.size(), 0);
    uint64_t length = 0;
    const uint8_t* found = run.find_value(path, &length);
    return found == nullptr ? Bytes{} : Bytes(found, found + length);
}

Bytes encodeObject(const c_ias_applet_object& object, std::initializer_list<uint32_t> ids)
{
    CBuffer buffer;
    object.encode(buffer, ids);
    return Bytes(buffer.GetData(), buffer.GetData() + buffer.GetLength());
}

Bytes valueOf(const c_ias_applet_object& object, uint32_t id)
{
    const uint8_t* data = nullptr;
    uint64_t length = 0;
    return object.get_bytes(id, &data, &length) ? Bytes(data, data + length) : Bytes{};
}
