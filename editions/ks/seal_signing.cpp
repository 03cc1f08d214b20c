/// Seals without anybody at the screen: the signature PIN of a login is kept, and serves within the cache's limits.
#include "token_ias/variant/seal_signing.h"

#include "pkcs11/objects/certificate_object.h"
#include "pkcs11/objects/container.h"
#include "token/card_token.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/containers/certificate_rules.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/login/pin_cache.h"

namespace {

bool HoldsSealCertificate(const CP11Container& container)
{
    return container.GetCertificate() != nullptr && isSealCertificate(*container.GetCertificate());
}

bool HasExpired(const CP11CardToken& token, const CPinCache& cache)
{
    switch (token.GetULong(CKA_IAS_PIN_CACHE_TYPE)) {
    case PIN_CACHE_BY_USES:
        return token.GetULong(CKA_IAS_PIN_CACHE_VALUE_CURRENT) == 0;
    case PIN_CACHE_BY_TIME:
        return token.GetULong(CKA_IAS_PIN_CACHE_VALUE) != kPinCacheUnlimited && cache.GetSecondsLeft() == 0;
    default:
        return false;
    }
}

/// Counts one seal, or forgets the PIN and throws CKR_PIN_EXPIRED.
void ApplyLimits(CP11CardToken& token, CPinCache& cache)
{
    if (!HasExpired(token, cache))
        return cache.CountUse();
    CTokenAuthenticator& kept = *cache.GetAuthenticator();
    kept.DeAuthenticate(false);
    kept.Clear();
    if (token.GetULong(CKA_IAS_PIN_CACHE_TYPE) == PIN_CACHE_BY_USES) // so that the next signature may ask for the PIN
        cache.RestartCount();
    throw CP11Exception(CKR_PIN_EXPIRED);
}

} // namespace

void afterSignatureLogin(CPinCache& cache, const CTokenAuthenticator& verified)
{
    *cache.GetAuthenticator() = verified;
}

signing_pin chooseSigningPin(CP11CardToken& token, CPinCache& cache, const CP11Container& container, unsigned long role,
                             signing_pin usual)
{
    if (role != ROLE_3)
        return usual;
    CTokenAuthenticator& kept = *cache.GetAuthenticator();
    if (HoldsSealCertificate(container)) {
        ApplyLimits(token, cache);
        // Without a limit of our own the PIN serves for as long as the card keeps it verified.
        usual.needsRecheck = token.GetULong(CKA_IAS_PIN_CACHE_TYPE) == PIN_CACHE_NONE;
        if (!cache.GetPin().empty())
            return {&kept, false, usual.needsRecheck};
    }
    Require(kept.GetRole() != ROLE_UNDEFINED || !CPinDialogs::getPinProviderModule(token).empty(), CKR_PIN_EXPIRED,
            "QCache provider -> empty.\n");
    return usual;
}

void afterSigning(CCardAccess& card, const signing_pin& pin)
{
    if (pin.needsRecheck && !card.MakeWrapper().AuthenticatedStatus(pin.authenticator->GetRole()))
        pin.authenticator->Clear();
}
