#include "fake_pin_pad.h"

fake_pin_pad g_fakePinPad;

class CPinPad::CPinPadThread
{};

CPinPad::CPinPad(CChannel* channel, CCardConnection* connection) : m_channel(channel), m_connection(connection) {}
CPinPad::~CPinPad() = default;

bool CPinPad::CheckPinPad(CChannel*, CCardConnection*, CPinPadConfig*) { return g_fakePinPad.isThere; }

bool CPinPad::HasCapability(unsigned long id) const { return id == g_fakePinPad.capability; }

bool CPinPad::Init(unsigned long operation, CPinPadDataHandler*)
{
    g_fakePinPad.operation = operation;
    return Report(g_fakePinPad.initError);
}

bool CPinPad::Do(CPinPadProcessHandler* processHandler)
{
    const bool started = Report(g_fakePinPad.doError);
    if (started && g_fakePinPad.play)
        g_fakePinPad.play(*processHandler);
    return started;
}

bool CPinPad::IsActive() const { return g_fakePinPad.isActive; }

void CPinPad::Cancel() { g_fakePinPad.isCancelled = true; }

bool CPinPad::Final(int* outcome, bool)
{
    *outcome = g_fakePinPad.outcome;
    return true;
}
