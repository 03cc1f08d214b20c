/// A PIN-entry program without a window: plays the script in PIN_PROGRAM_SCRIPT and keeps a journal of what the card
/// module sends in the file PIN_PROGRAM_JOURNAL.
///
/// Words of a script: exit (at once), late (by half a second), refuse-init (the next init request), ignore-init,
/// ignore-final; and for the dialog, in their order: pin=..., new=... (goes with the next pin), cancel, die, wait-stop,
/// hang (the dialog alone), freeze (all).
///
/// For tests of a token: describe (as the first word: the parameters go into the journal, a line each), remember (ticks
/// the box of the PIN cache), claim=... (sends this operation word back), result=... (ends the dialog with this
/// number).
#include "pinui/comm_address.h"
#include "pinui/comm_protocol.h"
#include "pinui/comm_server.h"
#include "pinui/ui_pin_params.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <sstream>
#include <string>
#include <thread>
#include <unistd.h>

namespace {

class CFakeProgram : public CCommProtocol, public CCommDataProcessor
{
public:
    CFakeProgram(const char* caller, const char* script, const char* journal)
        : m_caller(caller), m_process(static_cast<uint32_t>(atol(caller))), m_journal(fopen(journal, "a"))
    {
        std::istringstream words(script);
        for (std::string word; words >> word;)
            m_script.push_back(word);
    }
    ~CFakeProgram() override { fclose(m_journal); }

    int Run()
    {
        if (Take("exit"))
            return 0;
        if (Take("late"))
            usleep(500000);
        Prepare(m_notifyServer, ECommChannel::Notify);
        Prepare(m_commandServer, ECommChannel::Command);
        m_event.SetParamString(COMM_PARAM_CLIENT_PATH, GetCommChannelName(ECommChannel::Event, m_caller).c_str());
        m_event.SetParamLong(COMM_PARAM_CLIENT_TIMEOUT, 5000);
        m_event.SetPeerProcess(static_cast<pid_t>(m_process));
        if (!m_notifyServer.Initialize())
            return 2;
        std::thread notify([this] { m_notifyServer.Listen(this); });
        if (m_event.Connect() && m_commandServer.Initialize())
            m_commandServer.Listen(this);
        m_notifyServer.Finalize();
        notify.join();
        return 0;
    }

private:
    void Prepare(CCommServer& server, ECommChannel channel)
    {
        server.SetParamString(COMM_PARAM_SERVER_PATH, GetCommChannelName(channel, m_caller).c_str());
        server.SetPeerProcess(static_cast<pid_t>(m_process));
    }

    bool Take(const char* word)
    {
        if (m_script.empty() || m_script.front() != word)
            return false;
        m_script.pop_front();
        return true;
    }

    void Write(const std::string& line)
    {
        std::lock_guard<std::mutex> lock(m_lock);
        fprintf(m_journal, "%s\n", line.c_str());
        fflush(m_journal);
    }

    bool DataReadInit(uint64_t* expected) override
    {
        *expected = kPrefixSize;
        return !m_ended;
    }
    bool DataReadCheck(CCommDataBlob& in, uint64_t received) override { return CheckFrame(in, received); }

    bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) override
    {
        TLV request;
        uint32_t command, sequence, process;
        CAttributeStore values;
        if (!GetFrameBody(in, request) || !ParseRequest(request, &command, &sequence, &process, &values))
            return false;
        CAttributeStore results;
        const uint32_t status = Execute(command, sequence, values, results);
        TLV response;
        return BuildResponse(command | COMM_CMD_RESPONSE_FLAG, sequence, process, status, &results, response) &&
               PutFrame(response, out);
    }

    uint32_t Execute(uint32_t command, uint32_t sequence, const CAttributeStore& values, CAttributeStore& results)
    {
        const std::string number = std::to_string(sequence);
        switch (command) {
        case COMM_CMD_INIT:
            Write("init " + number + " " + std::to_string(values.GetULong(UI_PIN_PP_OPERATION)));
            if (Take("describe"))
                Describe(values);
            if (Take("ignore-init"))
                pause();
            return Take("refuse-init") ? COMM_STATUS_BAD_PARAMETER : COMM_STATUS_OK;
        case COMM_CMD_SHOW:
            Write("show " + number);
            results.SetULong(UI_PIN_PP_SHOW_RESULT, static_cast<uint32_t>(RunDialog(results)));
            return COMM_STATUS_OK;
        case COMM_CMD_FINAL:
            Write("final " + number);
            if (Take("ignore-final"))
                pause();
            m_ended = true;
            return COMM_STATUS_OK;
        case COMM_CMD_NOTIFY: {
            uint32_t index = ~0u;
            const CAttribute* event = values.GetNext(index);
            char line[64];
            snprintf(line, sizeof line, "notify %u %lx=%lu", sequence, event->GetId(), event->GetULong());
            Write(line);
            m_isStopped = m_isStopped || event->GetId() == UI_PIN_PP_EVENT_FORCE_STOP;
            return COMM_STATUS_OK;
        }
        default:
            return COMM_STATUS_UNKNOWN_COMMAND;
        }
    }

    void Describe(const CAttributeStore& parameters)
    {
        for (const CAttribute* parameter : parameters) {
            const std::string start = "parameter " + std::to_string(parameter->GetId()) + " ";
            if (parameter->GetType() == ATTR_TYPE_ULONG)
                Write(start + std::to_string(parameter->GetULong()));
            else if (parameter->GetType() == ATTR_TYPE_STRING && parameter->GetString() != nullptr)
                Write(start + parameter->GetString());
        }
    }

    int RunDialog(CAttributeStore& results)
    {
        while (!m_script.empty()) {
            const std::string word = m_script.front();
            const std::string value = word.substr(word.find('=') + 1);
            if (word.rfind("ignore", 0) == 0)
                break;
            m_script.pop_front();
            if (word == "die")
                _exit(3);
            if (word == "hang")
                pause();
            if (word == "freeze")
                raise(SIGSTOP);
            if (word == "cancel")
                return Ask(COMM_CMD_CANCEL, nullptr) ? UI_PIN_PP_RESULT_CANCEL : UI_PIN_PP_RESULT_UNKNOWN;
            if (word == "wait-stop")
                while (!m_isStopped)
                    usleep(1000);
            if (word == "remember")
                results.SetULong(UI_CACHE_PIN_PP_ACTIVE, 1);
            if (word.rfind("claim=", 0) == 0)
                results.SetULong(UI_PIN_PP_OPERATION, std::stoul(value));
            if (word.rfind("result=", 0) == 0)
                return std::stoi(value);
            if (word.rfind("new=", 0) == 0)
                results.SetBinary(UI_PIN_PP_VALUE_NEW, value.data(), value.size());
            if (word.rfind("pin=", 0) != 0)
                continue;
            results.SetBinary(UI_PIN_PP_VALUE_CURRENT, value.empty() ? nullptr : value.data(), value.size());
            const bool isAccepted = Ask(COMM_CMD_OK, &results);
            Write(word + (isAccepted ? " accepted" : " refused"));
            if (isAccepted)
                return UI_PIN_PP_RESULT_OK;
        }
        return UI_PIN_PP_RESULT_CANCEL;
    }

    bool Ask(uint32_t command, const CAttributeStore* values)
    {
        ++m_sequence;
        return SendRequest(&m_event, command, m_sequence, m_process, values) &&
               ReceiveResponse(&m_event, command | COMM_CMD_RESPONSE_FLAG, m_sequence, m_process, nullptr);
    }

    const char* const m_caller;
    const uint32_t m_process;
    std::deque<std::string> m_script;
    std::mutex m_lock;
    FILE* const m_journal;
    CCommServer m_notifyServer;
    CCommServer m_commandServer;
    CCommClient m_event;
    uint32_t m_sequence = 0;
    std::atomic<bool> m_ended{false};
    std::atomic<bool> m_isStopped{false};
};

} // namespace

int main(int count, char** arguments)
{
    alarm(60); // outlives no test
    const std::string option = "--caller=";
    if (count != 2 || std::string(arguments[1]).rfind(option, 0) != 0)
        return 4;
    return CFakeProgram(arguments[1] + option.size(), getenv("PIN_PROGRAM_SCRIPT"), getenv("PIN_PROGRAM_JOURNAL"))
        .Run();
}
