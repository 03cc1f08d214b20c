/// A card module as the PIN-entry program sees it: three channels, and somebody who answers. This process plays both
/// ends.
#pragma once

#include "pinui/comm_address.h"
#include "pinui/comm_protocol.h"
#include "pinui/comm_server_thread.h"

#include <functional>
#include <string>
#include <unistd.h>

class CFakeModule : public CCommProtocol, private CCommDataProcessor
{
public:
    static constexpr uint32_t kNoAnswer = ~0u;

    CFakeModule()
    {
        Prepare(eventServer, COMM_PARAM_SERVER_PATH, ECommChannel::Event);
        Prepare(command, COMM_PARAM_CLIENT_PATH, ECommChannel::Command);
        Prepare(notify, COMM_PARAM_CLIENT_PATH, ECommChannel::Notify);
        eventServer.Initialize();
        m_eventThread.Start();
    }
    ~CFakeModule() override { eventServer.Finalize(); }

    static std::string GetId() { return std::to_string(getpid()); }

    /// The status for an OK or a cancel, which brings the entered values.
    std::function<uint32_t(uint32_t command, const CAttributeStore& values)> answer = [](auto...) { return 0; };

    bool Connect() { return notify.Connect() && command.Connect(); }

    /// The status of the program's answer; `list` brings the request's attributes and takes the answer's.
    uint32_t Request(CCommClient& channel, uint32_t what, CAttributeStore& list)
    {
        uint8_t prefix[kPrefixSize];
        if (!SendRequest(&channel, what, 1, 1, &list) || !channel.Receive(prefix, sizeof prefix))
            return kNoAnswer;
        CCommDataBlob frame;
        frame.Set(prefix, sizeof prefix);
        CheckFrame(frame, sizeof prefix);
        uint64_t size;
        uint8_t* data = frame.GetData(&size);
        TLV body;
        uint32_t tag, value, status;
        list.RemoveAll();
        return channel.Receive(data + kPrefixSize, size - kPrefixSize) && GetFrameBody(frame, body) &&
                       body.GetFirstLong(&tag, &value) > 0 && value == (what | COMM_CMD_RESPONSE_FLAG) &&
                       body.GetNextLong(&tag, &value) > 0 && body.GetNextLong(&tag, &value) > 0 &&
                       body.GetNextLong(&tag, &status) >= 0 && ParseAttributeList(body, &list)
                   ? status
                   : kNoAnswer;
    }
    uint32_t Request(uint32_t what)
    {
        CAttributeStore none;
        return Request(command, what, none);
    }
    uint32_t Notify(uint64_t id, uint64_t value)
    {
        CAttributeStore event;
        event.SetULong(id, value);
        return Request(notify, COMM_CMD_NOTIFY, event);
    }

    CCommServer eventServer;
    CCommClient command;
    CCommClient notify;

private:
    static void Prepare(CCommParamStore& channel, uint64_t nameParam, ECommChannel which)
    {
        channel.SetParamString(nameParam, GetCommChannelName(which, GetId().c_str()).c_str());
        channel.SetParamLong(COMM_PARAM_CLIENT_TIMEOUT, 5000);
    }

    bool DataReadInit(uint64_t* expected) override
    {
        *expected = kPrefixSize;
        return true;
    }
    bool DataReadCheck(CCommDataBlob& in, uint64_t received) override { return CheckFrame(in, received); }
    bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) override
    {
        return AnswerRequest(in, out, [this](uint32_t what, CAttributeStore& list) {
            const uint32_t status = answer(what, list);
            list.RemoveAll();
            return status;
        });
    }

    CCommServerThread m_eventThread{"CFakeModule", eventServer, *this};
};
