// What C_GetTokenInfo tells, as the card reports it.

#include "token/token_information.h"
#include "common/edition.h"
#include "pkcs11/api/log_frame.h"
#include "pkcs11/slots/token.h"
#include "token/require.h"
#include "token/vendor/hw_feature_object.h"
#include "token_ias/card/applet_version.h"
#include "token_ias/card/card_access.h"

#include <algorithm>

namespace {

constexpr CK_ULONG kDefaultMinPinLength = 4;
constexpr CK_ULONG kDefaultMaxPinLength = 15;
constexpr uint8_t kLengthNotSet = 0xFF;

void StoreNames(CP11Token& token, CMDWrapper& wrapper)
{
    CBuffer text;
    Require(wrapper.GetCardSerialNumber(&text), CKR_DEVICE_ERROR);
    StoreSerialNumber(token, kEditionCard.tokenLabel, reinterpret_cast<const char*>(text.GetData()));
}

/// The bounds take in both the user's and the administrator's PIN.
void StorePinLengths(CP11Token& token, CMDWrapper& wrapper)
{
    StoreNumber(token, TOKEN_A_MIN_PIN_LEN, kDefaultMinPinLength);
    StoreNumber(token, TOKEN_A_MAX_PIN_LEN, kDefaultMaxPinLength);

    uint8_t shortest = UINT8_MAX;
    uint8_t longest = 0;
    for (const unsigned long role : {ROLE_ADMIN, ROLE_USER}) {
        uint8_t minimum = 0;
        uint8_t maximum = 0;
        if (!wrapper.GetRolePinInfoSize(role, &minimum, &maximum))
            return;
        shortest = std::min(shortest, minimum);
        if (maximum != kLengthNotSet)
            longest = std::max(longest, maximum);
    }
    StoreNumber(token, TOKEN_A_MIN_PIN_LEN, shortest);
    StoreNumber(token, TOKEN_A_MAX_PIN_LEN, longest);
}

void StoreKeySizes(CP11Token& token, CMDWrapper& wrapper, const char* algorithm, CK_ATTRIBUTE_TYPE minimumType,
                   CK_ATTRIBUTE_TYPE maximumType)
{
    uint64_t minimum = 0;
    uint64_t maximum = 0;
    Require(wrapper.GetKeyInfo(algorithm, &minimum, &maximum), CKR_DEVICE_ERROR);
    StoreNumber(token, minimumType, minimum);
    StoreNumber(token, maximumType, maximum);
}

CK_FLAGS ReadPinFlags(CMDWrapper& wrapper, unsigned long role, const pin_flags& names)
{
    bool isInitialized = false;
    uint8_t maxTries = 0;
    uint8_t triesLeft = 0;
    uint8_t changed = 0;
    Require(wrapper.IsRolePinInitialized(role, &isInitialized) &&
                wrapper.GetRolePinInfo(role, &maxTries, &triesLeft, nullptr, nullptr, &changed),
            CKR_DEVICE_ERROR);
    if (!isInitialized)
        return 0;

    return names.initialized | names.GetForTries(triesLeft, maxTries) | (changed == 0 ? names.toBeChanged : 0);
}

/// A kind of which the card tells nothing has no slots.
void StoreKeySlotCounts(CHWFeatureObject& feature, CMDWrapper& wrapper)
{
    for (size_t index = 0; index < kAllKeyKinds; ++index) {
        key_memory_info info{};
        if (!wrapper.GetKeyInfo(index + 1, &info.containers, &info.freeContainers, index == 0))
            info = {};
        feature.SetKeyMemoryInfo(CKA_CP11_KEYMEMINFO_RSA1024 + index, info);
    }
}

} // namespace

void CCardAccess::initTokenConstInfo()
{
    CLogFrame("CP11TokenIAS::initTokenConstInfo").Run([&] {
        const CChannelLocker lock = Lock();
        CMDWrapper wrapper = MakeWrapper();
        StoreNames(m_token, wrapper);
        const std::optional<applet_version> version = ReadAppletVersion(*this);
        Require(version.has_value(), CKR_DEVICE_ERROR);
        StoreFirmwareVersion(m_token, version->major, version->minor);
        StorePinLengths(m_token, wrapper);
        StoreKeySizes(m_token, wrapper, "RSA", TOKEN_A_MIN_RSA_KEY_SIZE, TOKEN_A_MAX_RSA_KEY_SIZE);
        StoreKeySizes(m_token, wrapper, "ECC", TOKEN_A_MIN_ECC_KEY_SIZE, TOKEN_A_MAX_ECC_KEY_SIZE);
    });
}

void CCardAccess::updateTokenPinInfo(bool holdsLogin, unsigned long acceptedRole)
{
    CLogFrame("CP11TokenIAS::updateTokenPinInfo").Run([&] {
        const CChannelLocker lock = Lock();
        CMDWrapper wrapper = MakeWrapper();
        CK_FLAGS flags = m_token.GetULong(TOKEN_A_PKCS11_FLAGS);
        const auto getPinFlags = [&, before = flags](unsigned long role, const pin_flags& names) {
            const bool isAsBefore = role == acceptedRole && (before & names.GetAll()) == names.initialized &&
                                    !wrapper.CardPinDefaultIsSupported(); // the accepted one may be such a PIN
            return isAsBefore ? names.initialized : ReadPinFlags(wrapper, role, names);
        };
        flags &= ~(kUserPinFlags.GetAll() | kSoPinFlags.GetAll() | CKF_LOGIN_REQUIRED);
        flags |= getPinFlags(ROLE_USER, kUserPinFlags);
        flags |= getPinFlags(ROLE_ADMIN, kSoPinFlags);
        if (!holdsLogin)
            flags |= CKF_LOGIN_REQUIRED;
        StoreNumber(m_token, TOKEN_A_PKCS11_FLAGS, flags);
    });
}

void CCardAccess::updateTokenMemoryInfo()
{
    CLogFrame("CP11TokenIAS::updateTokenMemoryInfo").Run([&] {
        const CChannelLocker lock = Lock();
        CMDWrapper wrapper = MakeWrapper();
        uint64_t freeBytes = 0;
        Require(wrapper.GetFreeMemory(&freeBytes), CKR_DEVICE_ERROR);
        StoreNumber(m_token, TOKEN_A_MAX_PUBLIC_MEM, CK_UNAVAILABLE_INFORMATION);
        StoreNumber(m_token, TOKEN_A_FREE_PUBLIC_MEM, freeBytes);
        StoreNumber(m_token, TOKEN_A_MAX_PRIVATE_MEM, CK_UNAVAILABLE_INFORMATION);
        StoreNumber(m_token, TOKEN_A_FREE_PRIVATE_MEM, freeBytes);
        if (CHWFeatureObject* feature = FindHwFeature(m_token))
            StoreKeySlotCounts(*feature, wrapper);
    });
}
