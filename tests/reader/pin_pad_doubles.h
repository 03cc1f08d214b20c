/// Readers that only play their keypads, and a card command for them.
#pragma once

#include "reader/pinpad.h"

#include <PCSC/reader.h>
#include <map>

/// A reader that tells its features and does nothing else.
class FeatureChannel : public CChannel
{
public:
    explicit FeatureChannel(const char* features) : CChannel(CHANNEL_TYPE_PCSC, "test"), m_features(features) {}

    bool Control(CCardConnection*, unsigned long code, const CBuffer&, CBuffer& out) override
    {
        return code == CM_IOCTL_GET_FEATURE_REQUEST && m_features != nullptr && (out = CBuffer(m_features), true);
    }

private:
    const char* m_features;
};

/// Answers each control as it is told; the others pass on to a card that promises an answer and never gives it.
class KeypadChannel final : public FeatureChannel
{
public:
    explicit KeypadChannel(const char* features, std::map<unsigned long, const char*> answers = {})
        : FeatureChannel(features), m_answers(std::move(answers))
    {}

    bool BeginExclusive(CCardConnection*) override { return true; }
    bool EndExclusive(CCardConnection*) override { return true; }
    bool Control(CCardConnection* connection, unsigned long code, const CBuffer& in, CBuffer& out) override
    {
        if (FeatureChannel::Control(connection, code, in, out))
            return true;
        controls.push_back(code);
        const auto answer = m_answers.find(code);
        out = CBuffer(answer != m_answers.end() ? answer->second : "61 01");
        return true;
    }
    bool Transmit(CCardConnection*, const CBuffer&, CBuffer& answer) override
    {
        answer = CBuffer("61 01");
        return ++commands < 100;
    }

    std::vector<unsigned long> controls;
    int commands = 0;

private:
    const std::map<unsigned long, const char*> m_answers;
};

constexpr char kDirect[] = "06 04 42 33 00 06  07 04 42 33 00 07";
constexpr char kStartFinish[] = "01 04 42 00 00 01  02 04 42 00 00 02  03 04 42 00 00 03  04 04 42 00 00 04"
                                "05 04 42 00 00 05";

class OneCommand : public CPinPadDataHandler
{
public:
    unsigned long PinPadDataInit(unsigned long) override { return length; }
    unsigned long PinPadDataModify(unsigned long operation, void* structure, unsigned long size) override
    {
        if ((operation & 0xFFFF) == PINPAD_OP_VERIFY) {
            auto* verify = static_cast<PIN_VERIFY_STRUCTURE*>(structure);
            verify->wPINMaxExtraDigit = limits;
            verify->ulDataLength += growth;
        } else {
            auto* modify = static_cast<PIN_MODIFY_STRUCTURE*>(structure);
            modify->wPINMaxExtraDigit = limits;
            modify->ulDataLength += growth;
            if (messages != 0)
                modify->bNumberMessage = messages;
        }
        return error;
    }
    void PinPadDataFinal(unsigned long, const void*, unsigned long) override {}

    unsigned long length = 2;
    int growth = 0;
    uint16_t limits = 0x0410;
    uint8_t messages = 0;
    unsigned long error = 0;
};

inline std::string GetStructure(const char* readerName, unsigned long operation, OneCommand& command)
{
    FeatureChannel channel(kDirect);
    CCardConnection connection(CHANNEL_TYPE_PCSC, readerName, CHANNEL_PROTOCOL_T1, CBuffer());
    CPinPad pad(&channel, &connection);
    unsigned long size = 0;
    const uint8_t* structure = pad.GetDataExternalCall(operation, &command, &size);
    if (structure == nullptr)
        return "error " + std::to_string(pad.GetLastError());
    CBuffer text(structure, size, true);
    text.ToHexText();
    return reinterpret_cast<const char*>(text.GetData());
}
