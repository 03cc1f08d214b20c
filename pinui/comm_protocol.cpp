#include "pinui/comm_protocol.h"

#include "pinui/generation.h"

#include <cstring>

namespace {

uint32_t ToPrefix(uint32_t bodySize)
{
    TLV::SwapByteOrder(&bodySize, sizeof bodySize);
    return bodySize;
}

uint32_t FromPrefix(const uint8_t* prefix)
{
    uint32_t bodySize;
    memcpy(&bodySize, prefix, sizeof bodySize);
    return ToPrefix(bodySize);
}

/// Numbers travel in 32 bits; texts without their zero byte, so that an empty one can't travel at all.
bool AppendValue(const CAttribute& attribute, TLV& entry)
{
    switch (attribute.GetType()) {
    case ATTR_TYPE_BYTE:
        return entry.AppendByte(COMM_TAG_ATTRIBUTE_VALUE, attribute.GetByte());
    case ATTR_TYPE_ULONG:
        return entry.AppendLong(COMM_TAG_ATTRIBUTE_VALUE, static_cast<uint32_t>(attribute.GetULong()));
    case ATTR_TYPE_LONG:
        return entry.AppendLong(COMM_TAG_ATTRIBUTE_VALUE, static_cast<uint32_t>(attribute.GetLong()));
    default:
        return attribute.GetSize() <= UINT32_MAX &&
               entry.Append(COMM_TAG_ATTRIBUTE_VALUE, static_cast<uint32_t>(attribute.GetSize()), attribute.GetValue());
    }
}

/// Reads the item at the entry's position.
bool TakeValue(TLV& entry, uint32_t id, uint32_t type, CAttributeStore& list)
{
    uint32_t tag;
    uint32_t length;
    const uint8_t* data;
    if (type == ATTR_TYPE_LONG && kPinuiGeneration.readsSignedNumbers)
        type = ATTR_TYPE_ULONG;
    switch (type) {
    case ATTR_TYPE_BYTE: {
        uint8_t value;
        return entry.GetNextByte(&tag, &value) >= 0 && list.SetByte(id, value);
    }
    case ATTR_TYPE_ULONG: {
        uint32_t value;
        return entry.GetNextLong(&tag, &value) >= 0 && list.SetULong(id, value);
    }
    case ATTR_TYPE_STRING:
        return entry.GetNext(&tag, &length, &data) >= 0 && list.SetString(id, nullptr) &&
               list.Find(id)->SetString(reinterpret_cast<const char*>(data), length);
    default:
        return entry.GetNext(&tag, &length, &data) >= 0 && list.SetBinary(id, data, length);
    }
}

bool ParseAttribute(const uint8_t* data, uint32_t size, CAttributeStore& list)
{
    TLV entry;
    uint32_t tag;
    uint32_t id;
    uint32_t type;
    return entry.SetBuffer(data, size, false) && entry.GetFirstLong(&tag, &id) > 0 && tag == COMM_TAG_ATTRIBUTE_ID &&
           entry.GetNextLong(&tag, &type) > 0 && tag == COMM_TAG_ATTRIBUTE_TYPE &&
           entry.IsNextTag(COMM_TAG_ATTRIBUTE_VALUE) == 1 && TakeValue(entry, id, type, list);
}

struct message_header
{
    uint32_t command;
    uint32_t sequence;
    uint32_t processId;
};

/// The number of bytes that follow, or -1.
int32_t ReadHeader(TLV& in, message_header* header)
{
    uint32_t tag;
    if (in.GetFirstLong(&tag, &header->command) <= 0 || tag != COMM_TAG_COMMAND ||
        in.GetNextLong(&tag, &header->sequence) <= 0 || tag != COMM_TAG_SEQUENCE)
        return -1;
    const int32_t remaining = in.GetNextLong(&tag, &header->processId);
    return tag == COMM_TAG_PROCESS_ID ? remaining : -1;
}

} // namespace

bool CCommProtocol::BuildAttributeList(const CAttributeStore* list, TLV& out)
{
    if (list == nullptr || list->GetCount() == 0)
        return true;
    TLV entries;
    for (const CAttribute* attribute : *list) {
        TLV entry;
        if (!entry.AppendLong(COMM_TAG_ATTRIBUTE_ID, static_cast<uint32_t>(attribute->GetId())) ||
            !entry.AppendLong(COMM_TAG_ATTRIBUTE_TYPE, attribute->GetType()) || !AppendValue(*attribute, entry) ||
            !entries.AppendTLV(COMM_TAG_ATTRIBUTE, entry))
            return false;
    }
    return out.AppendTLV(COMM_TAG_ATTRIBUTE_LIST, entries);
}

bool CCommProtocol::ParseAttributeList(TLV& in, CAttributeStore* list)
{
    if (in.GetRemaining() <= 0)
        return true;
    uint32_t tag;
    uint32_t length;
    const uint8_t* data;
    if (list == nullptr || in.GetNext(&tag, &length, &data) < 0 || tag != COMM_TAG_ATTRIBUTE_LIST)
        return false;

    TLV entries;
    if (!entries.SetBuffer(data, length, false))
        return false;
    entries.IsFirstTag(COMM_TAG_ATTRIBUTE); // starts the reading
    while (entries.GetRemaining() > 0)
        if (entries.GetNext(&tag, &length, &data) < 0 || tag != COMM_TAG_ATTRIBUTE ||
            !ParseAttribute(data, length, *list))
            return false;
    return true;
}

bool CCommProtocol::BuildRequest(uint32_t command, uint32_t sequence, uint32_t processId, const CAttributeStore* list,
                                 TLV& out)
{
    const bool built = out.SetLong(COMM_TAG_COMMAND, command) && out.AppendLong(COMM_TAG_SEQUENCE, sequence) &&
                       out.AppendLong(COMM_TAG_PROCESS_ID, processId) && BuildAttributeList(list, out);
    if (!built)
        out.Clear();
    return built;
}

bool CCommProtocol::BuildResponse(uint32_t command, uint32_t sequence, uint32_t processId, uint32_t status,
                                  const CAttributeStore* list, TLV& out)
{
    const bool built = BuildRequest(command, sequence, processId, nullptr, out) &&
                       out.AppendLong(COMM_TAG_STATUS, status) && BuildAttributeList(list, out);
    if (!built)
        out.Clear();
    return built;
}

bool CCommProtocol::ParseRequest(TLV& in, uint32_t* command, uint32_t* sequence, uint32_t* processId,
                                 CAttributeStore* list)
{
    message_header header;
    if (ReadHeader(in, &header) < 0 || !ParseAttributeList(in, list))
        return false;
    if (command != nullptr)
        *command = header.command;
    if (sequence != nullptr)
        *sequence = header.sequence;
    if (processId != nullptr)
        *processId = header.processId;
    return true;
}

bool CCommProtocol::ParseResponse(TLV& in, uint32_t expectedCommand, uint32_t expectedSequence,
                                  uint32_t expectedProcessId, uint32_t* status, CAttributeStore* list)
{
    message_header header;
    uint32_t tag;
    uint32_t received;
    if (ReadHeader(in, &header) <= 0 || in.GetNextLong(&tag, &received) < 0 || tag != COMM_TAG_STATUS ||
        received != COMM_STATUS_OK || !ParseAttributeList(in, list) || header.command != expectedCommand ||
        header.sequence != expectedSequence || header.processId != expectedProcessId)
        return false;
    if (status != nullptr)
        *status = received;
    return true;
}

bool CCommProtocol::PeekCommand(const void* body, uint64_t length, uint32_t* command)
{
    TLV items;
    uint32_t tag;
    uint32_t value;
    if (!items.SetBuffer(body, length, false) || items.GetFirstLong(&tag, &value) <= 0 || tag != COMM_TAG_COMMAND)
        return false;
    *command = value;
    return true;
}

bool CCommProtocol::SendRequest(CCommClient* channel, uint32_t command, uint32_t sequence, uint32_t processId,
                                const CAttributeStore* list)
{
    TLV body;
    if (channel == nullptr || !BuildRequest(command, sequence, processId, list, body) || body.GetSize() > UINT32_MAX)
        return false;
    const uint32_t prefix = ToPrefix(static_cast<uint32_t>(body.GetSize()));
    return channel->Send(&prefix, sizeof prefix) && channel->Send(body.GetData(), body.GetSize());
}

bool CCommProtocol::ReceiveResponse(CCommClient* channel, uint32_t expectedCommand, uint32_t expectedSequence,
                                    uint32_t expectedProcessId, CAttributeStore* list)
{
    uint8_t prefix[kPrefixSize];
    if (channel == nullptr || !channel->Receive(prefix, sizeof prefix))
        return false;
    CCommDataBlob frame;
    TLV body;
    return frame.Set(nullptr, FromPrefix(prefix)) && channel->Receive(frame.GetData(), FromPrefix(prefix)) &&
           body.SetBuffer(frame.GetData(), FromPrefix(prefix), false) &&
           ParseResponse(body, expectedCommand, expectedSequence, expectedProcessId, nullptr, list);
}

bool CCommProtocol::CheckFrame(CCommDataBlob& in, uint64_t received)
{
    uint64_t size;
    const uint8_t* data = in.GetData(&size);
    if (received < kPrefixSize || size < kPrefixSize)
        return false;
    const uint64_t frameSize = kPrefixSize + FromPrefix(data);
    if (size < frameSize)
        in.Resize(frameSize);
    return received == frameSize;
}

bool CCommProtocol::GetFrameBody(CCommDataBlob& in, TLV& body)
{
    uint64_t size;
    const uint8_t* data = in.GetData(&size);
    return size > kPrefixSize && body.SetBuffer(data + kPrefixSize, size - kPrefixSize, false);
}

bool CCommProtocol::PutFrame(const TLV& body, CCommDataBlob& out)
{
    if (body.GetSize() > UINT32_MAX || !out.Set(nullptr, kPrefixSize + body.GetSize()))
        return false;
    const uint32_t prefix = ToPrefix(static_cast<uint32_t>(body.GetSize()));
    memcpy(out.GetData(), &prefix, sizeof prefix);
    memcpy(out.GetData() + kPrefixSize, body.GetData(), body.GetSize());
    return true;
}

bool CCommProtocol::AnswerRequest(CCommDataBlob& in, CCommDataBlob& out, const CExecute& execute)
{
    TLV request;
    uint32_t command;
    uint32_t sequence;
    uint32_t processId;
    CAttributeStore list;
    if (!GetFrameBody(in, request) || !ParseRequest(request, &command, &sequence, &processId, &list))
        return false;
    const std::optional<uint32_t> status = execute(command, list);
    TLV response;
    return status && BuildResponse(command | COMM_CMD_RESPONSE_FLAG, sequence, processId, *status, &list, response) &&
           PutFrame(response, out);
}
