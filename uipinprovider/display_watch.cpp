#include "uipinprovider/display_watch.h"

#include "common/log/log.h"

#include <unistd.h>

namespace {

constexpr uint64_t kSecond = 1000; // ms
constexpr int64_t kGraceTime = 5;  // s
constexpr int kExitStatus = 255;   // The program always ends with this status.

} // namespace

CDisplayWatch::~CDisplayWatch()
{
    m_stop.Set();
    Wait(kWaitForever);
}

void CDisplayWatch::Expect(uint64_t timeout)
{
    m_secondsLeft = static_cast<int64_t>(timeout / kSecond) + 1 + kGraceTime;
}

uint64_t CDisplayWatch::Entry()
{
    while (m_stop.Wait(kSecond) == kWaitTimeout)
        if (m_secondsLeft > 0 && --m_secondsLeft == 0) {
            LogPrint(LOG_ERROR, "The display doesn't answer any more.\n");
            _exit(kExitStatus);
        }
    return 0;
}
