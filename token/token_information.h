/// Helpers with which a token fills what C_GetTokenInfo tells. A value that is refused is CKR_HOST_MEMORY.
#pragma once

#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/token.h"

#include <cstdint>
#include <initializer_list>

class CHWFeatureObject;

/// The flags of CK_TOKEN_INFO that tell of one PIN.
struct pin_flags
{
    CK_FLAGS initialized;
    CK_FLAGS countLow;
    CK_FLAGS finalTry;
    CK_FLAGS locked;
    CK_FLAGS toBeChanged;

    constexpr CK_FLAGS GetAll() const { return initialized | countLow | finalTry | locked | toBeChanged; }
    /// Those that follow from the PIN's counter.
    CK_FLAGS GetForTries(uint64_t triesLeft, uint64_t maxTries) const;
};

constexpr pin_flags kUserPinFlags = {CKF_USER_PIN_INITIALIZED, CKF_USER_PIN_COUNT_LOW, CKF_USER_PIN_FINAL_TRY,
                                     CKF_USER_PIN_LOCKED, CKF_USER_PIN_TO_BE_CHANGED};
constexpr pin_flags kSoPinFlags = {CKF_TOKEN_INITIALIZED, CKF_SO_PIN_COUNT_LOW, CKF_SO_PIN_FINAL_TRY, CKF_SO_PIN_LOCKED,
                                   CKF_SO_PIN_TO_BE_CHANGED};

/// All that is known before the card is asked: names, limits of sessions, hardware version and the first flags.
void StoreDescription(CP11Token& token, const char* label, const char* model);
/// The serial number, and the label that is made of the two.
void StoreSerialNumber(CP11Token& token, const char* label, const char* serialNumber);
void StoreFirmwareVersion(CP11Token& token, CK_BYTE major, CK_BYTE minor);
void StoreNumber(CP11Token& token, CK_ATTRIBUTE_TYPE type, CK_ULONG value);

/// Updates the memory information after a change of the card. The change is made, whether the card can then be asked
/// for its free memory or not; if not, that is unknown until the next change.
template <typename CardAccess>
void FollowMemoryChange(CP11Token& token, CardAccess& card)
{
    if (GetFailureOf([&] { card.updateTokenMemoryInfo(); }) == CKR_OK)
        return;
    for (const CK_ATTRIBUTE_TYPE type : {TOKEN_A_FREE_PUBLIC_MEM, TOKEN_A_FREE_PRIVATE_MEM})
        token.SetULong(type, CK_UNAVAILABLE_INFORMATION);
}

/// Among the objects that the token shows; null while no session is open.
CHWFeatureObject* FindHwFeature(CP11Token& token);
