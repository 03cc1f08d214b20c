#include "token/token_information.h"

#include "common/edition.h"
#include "token/require.h"
#include "token/vendor/hw_feature_object.h"

#include <string>

namespace {

constexpr CK_ULONG kMaxSessions = 16;

} // namespace

CK_FLAGS pin_flags::GetForTries(uint64_t triesLeft, uint64_t maxTries) const
{
    if (triesLeft == 0)
        return locked;
    return (triesLeft != maxTries ? countLow : 0) | (triesLeft == 1 ? finalTry : 0);
}

void StoreDescription(CP11Token& token, const char* label, const char* model)
{
    Require(token.SetString(TOKEN_A_LABEL, label) && token.SetString(TOKEN_A_MODEL, model) &&
                token.SetString(TOKEN_A_MANUFACTURER, kEdition.manufacturer) &&
                token.SetBool(TOKEN_A_HW_VERSION_MAJOR, 1) && token.SetBool(TOKEN_A_HW_VERSION_MINOR, 0),
            CKR_HOST_MEMORY);
    StoreNumber(token, TOKEN_A_MAX_SESSIONS, kMaxSessions);
    StoreNumber(token, TOKEN_A_MAX_RW_SESSIONS, kMaxSessions);
    StoreNumber(token, TOKEN_A_PKCS11_FLAGS, CKF_RNG | CKF_LOGIN_REQUIRED | CKF_TOKEN_INITIALIZED);
}

void StoreSerialNumber(CP11Token& token, const char* label, const char* serialNumber)
{
    const std::string fullLabel = std::string(label) + ' ' + serialNumber;
    Require(token.SetString(TOKEN_A_LABEL, fullLabel.c_str()) && token.SetString(TOKEN_A_SERIAL_NUMBER, serialNumber),
            CKR_HOST_MEMORY);
}

void StoreFirmwareVersion(CP11Token& token, CK_BYTE major, CK_BYTE minor)
{
    Require(token.SetBool(TOKEN_A_FW_VERSION_MAJOR, major) && token.SetBool(TOKEN_A_FW_VERSION_MINOR, minor),
            CKR_HOST_MEMORY);
}

void StoreNumber(CP11Token& token, CK_ATTRIBUTE_TYPE type, CK_ULONG value)
{
    Require(token.SetULong(type, value), CKR_HOST_MEMORY);
}

CHWFeatureObject* FindHwFeature(CP11Token& token)
{
    for (CP11Object* object : token.GetObjects())
        if (auto* feature = dynamic_cast<CHWFeatureObject*>(object))
            return feature;
    return nullptr;
}
