/// The messages between a card module and its PIN-entry program.
#pragma once

#include "common/attributes/attribute_store.h"
#include "common/error_numbers.h"
#include "pinui/comm_client.h"
#include "pinui/comm_data_blob.h"
#include "pinui/tlv_items.h"

#include <cstdint>
#include <functional>
#include <optional>

enum ECommCommand : uint32_t
{
    COMM_CMD_INIT = 0x1001, // on the command channel: all parameters
    COMM_CMD_SHOW = 0x1002, // answered when the dialog has closed
    COMM_CMD_FINAL = 0x1003,
    COMM_CMD_NOTIFY = 0x1004, // on the notify channel: an event or a changed parameter
    COMM_CMD_OK = 0x1005,     // on the event channel: the entered values
    COMM_CMD_CANCEL = 0x1006,
};
constexpr uint32_t COMM_CMD_RESPONSE_FLAG = 0x80000000;

enum ECommStatus : uint32_t
{
    COMM_STATUS_OK = 0,
    COMM_STATUS_NO_MEMORY = kErrorNotEnoughMemory,
    COMM_STATUS_BAD_PARAMETER = kErrorInvalidData,
    COMM_STATUS_UNKNOWN_COMMAND = kErrorBadCommand,
    COMM_STATUS_REFUSED = kErrorCanNotComplete, // the PIN, or the cancel
};

enum ECommTag : uint32_t
{
    COMM_TAG_COMMAND = 1,
    COMM_TAG_SEQUENCE = 2,
    COMM_TAG_PROCESS_ID = 3, // always the card module's
    COMM_TAG_STATUS = 4,
    COMM_TAG_ATTRIBUTE_LIST = 5,
    COMM_TAG_ATTRIBUTE = 6,
    COMM_TAG_ATTRIBUTE_ID = 7,
    COMM_TAG_ATTRIBUTE_TYPE = 8,
    COMM_TAG_ATTRIBUTE_VALUE = 9,
};

/// Builds, parses and exchanges messages; both ends derive from it. A list may be null for none; a message that brings
/// attributes is then refused. A failed parse leaves what it has read in the list.
class CCommProtocol
{
public:
    virtual ~CCommProtocol() = default;

    static bool BuildAttributeList(const CAttributeStore* list, TLV& out);
    static bool ParseAttributeList(TLV& in, CAttributeStore* list);

    static bool BuildRequest(uint32_t command, uint32_t sequence, uint32_t processId, const CAttributeStore* list,
                             TLV& out);
    /// The command already carries COMM_CMD_RESPONSE_FLAG.
    static bool BuildResponse(uint32_t command, uint32_t sequence, uint32_t processId, uint32_t status,
                              const CAttributeStore* list, TLV& out);
    static bool ParseRequest(TLV& in, uint32_t* command, uint32_t* sequence, uint32_t* processId,
                             CAttributeStore* list);
    /// Only the expected response with status 0 is a success.
    static bool ParseResponse(TLV& in, uint32_t expectedCommand, uint32_t expectedSequence, uint32_t expectedProcessId,
                              uint32_t* status, CAttributeStore* list);
    static bool PeekCommand(const void* body, uint64_t length, uint32_t* command);

    // The requesting side. After a failure the channel's last error is 0 when the message was at fault.
    static bool SendRequest(CCommClient* channel, uint32_t command, uint32_t sequence, uint32_t processId,
                            const CAttributeStore* list);
    static bool ReceiveResponse(CCommClient* channel, uint32_t expectedCommand, uint32_t expectedSequence,
                                uint32_t expectedProcessId, CAttributeStore* list);

    // The serving side. A frame is a body behind its size in 4 big-endian bytes.
    static constexpr uint64_t kPrefixSize = 4;
    /// Whether the frame is complete; grows the blob to the whole frame.
    static bool CheckFrame(CCommDataBlob& in, uint64_t received);
    /// Borrows the body; false for a frame without one, or with anything but whole items.
    static bool GetFrameBody(CCommDataBlob& in, TLV& body);
    static bool PutFrame(const TLV& body, CCommDataBlob& out);

    /// Executes a request and gives its status. The list brings the request's attributes and takes the response's.
    /// Nothing: the request gets no response.
    using CExecute = std::function<std::optional<uint32_t>(uint32_t command, CAttributeStore& list)>;
    static bool AnswerRequest(CCommDataBlob& in, CCommDataBlob& out, const CExecute& execute);
};
