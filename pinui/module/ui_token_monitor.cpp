#include "pinui/module/ui_token_monitor.h"

#include "pinui/ui_pin_params.h"
#include "pinui/ui_pin_provider.h"
#include "pinui/ui_token.h"

namespace {

constexpr uint64_t kInterval = 1000;  // ms
constexpr uint64_t kGraceTime = 5000; // ms, for a question to the card that is on its way

} // namespace

CUITokenMonitor::~CUITokenMonitor()
{
    m_stop.Set();
    Wait(kGraceTime);
    Terminate();
}

uint64_t CUITokenMonitor::Entry()
{
    if (m_token == nullptr)
        return 0;
    while (m_token->IsPresent())
        if (m_stop.Wait(kInterval) == kWaitObtained)
            return 0;
    if (m_stop.Wait(0) != kWaitObtained)
        m_provider->OnEvent(UI_PIN_PP_EVENT_FORCE_STOP, uint64_t{0});
    return 0;
}
