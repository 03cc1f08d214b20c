#include "pinui/comm_server_thread.h"

#include "common/log/log.h"
#include "pinui/generation.h"

CCommServerThread::~CCommServerThread()
{
    Wait(5000); // a PIN may still be on its way to the card
    Terminate();
}

uint64_t CCommServerThread::Entry()
{
    LogEnter("%s::Entry()\n", m_name);
    if (!m_server.Listen(&m_processor))
        LogPrint(LOG_ERROR, kPinuiGeneration.listenFailure, m_server.GetLastError(),
                 static_cast<int>(m_server.GetLastError()));
    LogLeave("%s::Entry( )\n", m_name);
    return 0;
}

void CCommServerThread::Leave()
{
    LogEnter("%s::Leave()\n", m_name);
    LogLeave("%s::Leave( )\n", m_name);
}
