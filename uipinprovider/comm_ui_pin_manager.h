/// The PIN-entry program's end of its conversation with a card module.
#pragma once

#include "common/threads/mutex.h"
#include "pinui/comm_protocol.h"
#include "pinui/comm_server_thread.h"
#include "pinui/ui_pin_manager_core.h"

#include <atomic>
#include <deque>
#include <string>

/// Lives for one conversation. The main thread serves the module's commands and runs the dialog; another one takes its
/// notifications, which reach the dialog as events.
class CCommUIPinManager : public CCommProtocol, public CCommDataProcessor, public CUIPinManagerCore
{
public:
    CCommUIPinManager();
    ~CCommUIPinManager() override;

    /// Also takes COMM_PROVIDER_PARAM_CALLER_ID, which Run needs, and COMM_PROVIDER_PARAM_CUSTOMER.
    using CUIPinManagerCore::SetParam;
    bool SetParam(uint64_t id, const char* text) override;

    /// Returns when the card module has ended the conversation, or has gone. False when there was none.
    bool Run(CUIPinProvider* dialog);

    // The card module decides. False: it has refused, or can't be asked.
    bool OnOK() override;
    bool OnCancel() override;

    bool DataReadInit(uint64_t* expected) override;
    bool DataReadCheck(CCommDataBlob& in, uint64_t received) override;
    bool DataExecute(CCommDataBlob& in, CCommDataBlob& out) override;

private:
    uint64_t HoldConversation(const char* caller);
    uint64_t ServeCaller();
    void EndConversation();
    void OnCallerGone();

    /// Nothing: the request gets no response.
    std::optional<uint32_t> Execute(uint32_t command, CAttributeStore& list);
    uint32_t cmd_init(const CAttributeStore& list);
    uint32_t cmd_show(CAttributeStore& list);
    uint32_t cmd_final(const CAttributeStore& list);
    uint32_t cmd_notify(const CAttributeStore& list);
    /// Why something failed; never a success, which the other thread may have reported since.
    uint32_t GetFailure() const;

    /// One question on the event channel.
    bool Ask(uint32_t command, const CAttributeStore* values);

    // Events reach the dialog in order, and after the answer to a question that they belong to.
    void HandOn(const CAttribute& event);
    void Deliver(const CAttribute& event);
    void ReleaseEvents();

    CUIPinProvider* m_dialog = nullptr; // bound by the module's first request
    uint32_t m_caller = 0;              // the card module's process
    uint32_t m_sequence = 0;
    std::atomic<bool> m_hasEnded{false};

    CCommServer m_notifyServer;
    CCommServer m_commandServer;
    CCommClient m_eventClient; // for the main thread

    CTMutex m_eventLock; // never held during an exchange
    bool m_isAsking = false;
    std::deque<CAttribute> m_heldEvents;
};
