#include "token_ias/dialogs/transaction_loop.h"

#include "common/log/log.h"
#include "reader/channel.h"

namespace {

constexpr uint64_t kInterval = 500;   // ms
constexpr uint64_t kGraceTime = 5000; // ms, for a question to the reader that is on its way

} // namespace

CTokenTransactionLoop::~CTokenTransactionLoop()
{
    m_stop.Set();
    Wait(kGraceTime);
    Terminate();
}

uint64_t CTokenTransactionLoop::Entry()
{
    LogEnter("CTokenTransactionLoop::Entry()\n");
    do {
        if (m_connection != nullptr)
            m_connection->GetCardStatus();
    } while (m_stop.Wait(kInterval) != kWaitObtained);
    LogLeave("CMDPinFactoryThread::Entry()\n");
    return 0;
}

void CTokenTransactionLoop::Leave()
{
    LogEnter("CTokenTransactionLoop::Leave()\n");
    LogLeave("CTokenTransactionLoop::Leave()\n");
}
