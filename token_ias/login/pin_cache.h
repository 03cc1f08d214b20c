/// The signature PIN that the user has asked the token to remember, for some signatures or for some time.
#pragma once

#include "token_ias/login/token_authenticator.h"

#include <optional>

class CUIPinManagerCore;

/// What an edition makes of the settings P11PCUN and P11PCUT (variant/pin_cache_limits.cpp).
struct pin_cache_limits
{
    CK_ULONG usesTakenByEntry; // 1 when the signature for which the PIN is typed counts as one of its uses
    CK_ULONG longestTime;      // seconds
};
extern const pin_cache_limits kPinCacheLimits;

/// Its limit and its count are the token's attributes CKA_IAS_PIN_CACHE_TYPE, _VALUE and _VALUE_CURRENT. No operation
/// throws.
class CPinCache
{
public:
    // --- variant/pin_cache.cpp, which an edition without a cache replaces

    CPinCache(CP11CardToken& token, CCardAccess& card);

    /// Reads the limit from the settings, when the first session opens.
    void initPinCache();
    /// Forgets the limit and the count, but not the PIN, when the last session closes.
    void resetPinCache();
    /// Forgets the PIN, when the card has refused it.
    void clearPinCache();

    /// Before a dialog: tells it that it may offer to remember the PIN, and whether a remembered one may be used.
    void setPinCacheParams(CUIPinManagerCore& manager);
    /// After a dialog that ran with this operation word: remembers, counts or forgets as the user has chosen. When the
    /// user has accepted the remembered PIN, it is put into the manager as if it had been typed.
    void getPinCacheResult(CUIPinManagerCore& manager, uint64_t operationWord);

    // --- login/pin_cache_count.cpp

    /// Null in an edition without a cache.
    CTokenAuthenticator* GetAuthenticator() { return m_authenticator ? &*m_authenticator : nullptr; }
    /// Empty when none is held. Knows nothing of the limits.
    [[nodiscard]] CSecureBytes GetPin() const;

    /// The PIN has just been entered: its uses, or its time, begin anew.
    void RestartCount();
    /// Forgets the PIN when the card must not get it any more.
    void DropRefusedPin();
    /// Counts one use, when the limit is a number of uses.
    void CountUse();
    /// What is left of a limited time; 0 when it has not begun or is over.
    CK_ULONG GetSecondsLeft() const;

private:
    CP11CardToken& m_token;
    std::optional<CTokenAuthenticator> m_authenticator;
};
