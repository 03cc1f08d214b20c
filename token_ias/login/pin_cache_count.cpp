/// The remembered signature PIN, and how its uses and its time are counted.
#include "token_ias/login/pin_cache.h"

#include "token/card_token.h"
#include "token_ias/token_attributes.h"

#include <ctime>

namespace {

/// In seconds since the machine's start, its sleep included: somebody may set the time of day back.
CK_ULONG GetNow()
{
    timespec now = {};
    clock_gettime(CLOCK_BOOTTIME, &now);
    return static_cast<CK_ULONG>(now.tv_sec);
}

} // namespace

void CPinCache::RestartCount()
{
    const CK_ULONG type = m_token.GetULong(CKA_IAS_PIN_CACHE_TYPE);
    if (type == PIN_CACHE_BY_USES)
        m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE));
    else if (type == PIN_CACHE_BY_TIME)
        m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, GetNow());
}

void CPinCache::DropRefusedPin()
{
    if (!GetPin().empty() && GetFailureOf([&] { m_authenticator->RequireNotRefused(); }) != CKR_OK)
        clearPinCache();
}

void CPinCache::CountUse()
{
    const CK_ULONG uses = m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT);
    if (m_token.GetULong(CKA_IAS_PIN_CACHE_TYPE) == PIN_CACHE_BY_USES && uses != kPinCacheUnlimited && uses != 0)
        m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, uses - 1);
}

CK_ULONG CPinCache::GetSecondsLeft() const
{
    const CK_ULONG start = m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT);
    const CK_ULONG end = start + m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE);
    const CK_ULONG now = GetNow();
    return start != 0 && end > now ? end - now : 0;
}

CSecureBytes CPinCache::GetPin() const
{
    CSecureBytes pin;
    if (m_authenticator)
        GetFailureOf([&] { pin = m_authenticator->GetPin(); });
    return pin;
}
