/// Asks about the card while its holder takes their time over a PIN, so that the transaction doesn't look idle. PC/SC
/// Lite ends no idle transaction, and answers without the card.
#pragma once

#include "common/threads/thread.h"

class CCardConnection;

/// Asks for the card's status twice a second, from Start until its destructor, which waits for the thread.
class CTokenTransactionLoop final : public CTThread
{
public:
    /// The connection may be null.
    explicit CTokenTransactionLoop(CCardConnection* connection) : m_connection(connection) {}
    ~CTokenTransactionLoop() override;

private:
    uint64_t Entry() override;
    void Leave() override;

    CCardConnection* const m_connection;
    CTEvent m_stop{true, false};
};
