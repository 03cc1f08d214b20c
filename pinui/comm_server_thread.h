/// Serves a channel beside the thread that runs the dialog.
#pragma once

#include "common/threads/thread.h"
#include "pinui/comm_server.h"

/// Ends with its server. The destructor grants a request that is being executed 5 seconds.
class CCommServerThread final : public CTThread
{
public:
    /// The name is for the log. Server and processor outlive the thread.
    CCommServerThread(const char* name, CCommServer& server, CCommDataProcessor& processor)
        : m_name(name), m_server(server), m_processor(processor)
    {}
    ~CCommServerThread() override;

private:
    uint64_t Entry() override;
    void Leave() override;

    const char* const m_name;
    CCommServer& m_server;
    CCommDataProcessor& m_processor;
};
