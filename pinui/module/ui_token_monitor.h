/// Watches that the card stays in the reader while a dialog is shown.
#pragma once

#include "common/threads/thread.h"

class CUIPinProvider;
class CUIToken;

/// Closes the dialog when the token has gone. Stopped by its destructor.
class CUITokenMonitor final : public CTThread
{
public:
    /// Without a token there is nothing to watch.
    CUITokenMonitor(CUIToken* token, CUIPinProvider* provider) : m_token(token), m_provider(provider) {}
    ~CUITokenMonitor() override;

private:
    uint64_t Entry() override;

    CUIToken* const m_token;
    CUIPinProvider* const m_provider;
    CTEvent m_stop{true, false};
};
