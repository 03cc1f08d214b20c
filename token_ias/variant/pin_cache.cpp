/// The signature-PIN cache of the editions that have one: its settings, and its talk with the dialog.
#include "token_ias/login/pin_cache.h"

#include "common/configurator.h"
#include "md/pins/pin_roles.h"
#include "pinui/ui_pin_manager_core.h"
#include "token/card_token.h"
#include "token/pins/dialog_result.h"
#include "token_ias/token_attributes.h"

#include <algorithm>

namespace {

constexpr CK_ULONG kMostUses = 1000;

/// 0 when the setting is missing.
CK_ULONG ReadLimit(const CP11CardToken& token, const char* key, const char* logName, CK_ULONG highest)
{
    const auto* files = reinterpret_cast<const char*>(token.GetBytes(CKA_IAS_TOKEN_CONFIGURATION_PATH));
    uint64_t limit = 0;
    // A configured 0 is treated like a missing setting, so initPinCache goes on to the next kind
    // of limit.
    if (!CConfigurator::GetNumberFromList(files, key, &limit) || limit == 0)
        return 0;
    LogPrint(LOG_INFO, "Config[%s] : %d (0x%.8lx)\n", logName, static_cast<int>(limit), limit);
    // The unlimited value must escape the cap, or it would shrink to an ordinary limit. With 1000
    // as the highest, a setting of 5000 gives 1000.
    return limit == kPinCacheUnlimited ? limit : std::min(limit, highest);
}

void SetLimit(CP11CardToken& token, EPinCacheType type, CK_ULONG limit)
{
    token.SetULong(CKA_IAS_PIN_CACHE_TYPE, type);
    token.SetULong(CKA_IAS_PIN_CACHE_VALUE, limit);
}

} // namespace

CPinCache::CPinCache(CP11CardToken& token, CCardAccess& card) : m_token(token)
{
    m_authenticator.emplace(nullptr, card);
}

void CPinCache::initPinCache()
{
    // The limit by uses wins; the time is read only when there is none. The entry's own use is
    // taken off, so a setting of 5 stores 4. The unlimited value is stored whole, since it would
    // not be recognised after the subtraction. With neither setting, type and limit keep what they
    // had.
    if (const CK_ULONG uses = ReadLimit(m_token, "P11PCUN", "PCUN", kMostUses))
        SetLimit(m_token, PIN_CACHE_BY_USES,
                 uses == kPinCacheUnlimited ? uses : uses - kPinCacheLimits.usesTakenByEntry);
    else if (const CK_ULONG seconds = ReadLimit(m_token, "P11PCUT", "PCUT", kPinCacheLimits.longestTime))
        SetLimit(m_token, PIN_CACHE_BY_TIME, seconds);
    m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, 0);
}

void CPinCache::resetPinCache()
{
    // Touches the attributes only; the held PIN is cleared by clearPinCache.
    SetLimit(m_token, PIN_CACHE_NONE, 0);
    m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, 0);
}

void CPinCache::clearPinCache()
{
    // Type and limit stay, so a PIN entered later is cached under the same settings.
    m_authenticator->Clear();
    m_token.SetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT, 0);
}

void CPinCache::setPinCacheParams(CUIPinManagerCore& manager)
{
    // Comes before the test for a held PIN, so that a refused one is not offered again.
    DropRefusedPin();
    const bool hasPin = !GetPin().empty();
    const CK_ULONG type = m_token.GetULong(CKA_IAS_PIN_CACHE_TYPE);
    if (type != PIN_CACHE_BY_TIME && type != PIN_CACHE_BY_USES)
        return;

    // Whether the cache is unlimited is decided by the limit, not by the running count.
    CK_ULONG left = kPinCacheUnlimited;
    if (m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE) != kPinCacheUnlimited)
        left = type == PIN_CACHE_BY_TIME ? GetSecondsLeft() : m_token.GetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT);
    manager.SetParam(type == PIN_CACHE_BY_TIME ? UI_CACHE_PIN_PP_REST_TIME : UI_CACHE_PIN_PP_REST_ATTEMPTS, left);
    // Preset to 0: unless the dialog changes it, getPinCacheResult clears the cache.
    manager.SetParam(UI_CACHE_PIN_PP_ACTIVE, uint64_t{0});

    // The cache is always offered here, but is marked valid only when a PIN is held and something
    // is left. A held PIN with 0 uses left is therefore not valid.
    const uint64_t offer = UI_PIN_PP_FLAG_CACHE_OFFERED | (hasPin && left != 0 ? UI_PIN_PP_FLAG_CACHE_VALID : 0);
    // The bits are added, so that those already in the operation word survive.
    manager.SetParam(UI_PIN_PP_OPERATION, manager.GetParamLong(UI_PIN_PP_OPERATION) | offer);
}

void CPinCache::getPinCacheResult(CUIPinManagerCore& manager, uint64_t operationWord)
{
    // Taken before the cache can be cleared or refilled below, because this PIN may still have to
    // be handed over at the end, even when the holder has just switched the cache off.
    const CSecureBytes cached = GetPin();
    const CSecureBytes entered = GetDialogValue(manager, UI_PIN_PP_VALUE_CURRENT);
    if (manager.GetParamLong(UI_CACHE_PIN_PP_ACTIVE) == 0) {
        clearPinCache();
    } else if (!entered.empty()) {
        RestartCount();
        static_cast<void>(m_authenticator->Init(ROLE_3, entered.data(), entered.size(), false)); // or typed again
        m_authenticator->NoteAcceptance(); // one that the card then refuses leaves the cache
    } else {
        // Active without a new entry means that the cached PIN serves again, which costs a use.
        CountUse();
    }
    // The limits hold here, not in the window: a PIN that was not offered is not handed over.
    if (entered.empty() && (operationWord & UI_PIN_PP_FLAG_CACHE_VALID))
        manager.SetParam(UI_PIN_PP_VALUE_CURRENT, cached.data(), cached.size());
}
