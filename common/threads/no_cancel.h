/// Keeps a cancellation of the calling thread pending for the length of a scope.
#pragma once

#include <pthread.h>

class CTNoCancel
{
public:
    CTNoCancel() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_state); }
    ~CTNoCancel() { pthread_setcancelstate(m_state, nullptr); }

    CTNoCancel(const CTNoCancel&) = delete;
    CTNoCancel& operator=(const CTNoCancel&) = delete;

private:
    int m_state = PTHREAD_CANCEL_ENABLE;
};
