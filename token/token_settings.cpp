#include "token/token_settings.h"

#include "common/bytes/blob.h"
#include "common/configurator.h"
#include "common/edition.h"
#include "common/log/log.h"
#include "pkcs11/slots/token.h"
#include "token/pins/pin_settings.h"

namespace {

const char* GetFiles(const CP11Token& token)
{
    return reinterpret_cast<const char*>(token.GetBytes(kConfigurationPathAttribute));
}

void TakeNumber(CP11Token& token, const char* key, CK_ATTRIBUTE_TYPE type)
{
    if (const auto number = ReadNumberSetting(token, key)) {
        LogPrint(LOG_INFO, "Config[%s] : %d (0x%.8lx)\n", key, static_cast<int>(*number), *number);
        token.SetULong(type, *number);
    }
}

void TakeLanguage(CP11Token& token, const std::string& ignored)
{
    CBlob language(ReadTextSetting(token, "Language").value_or("").c_str());
    language.MakeLower();
    if (language.GetString() == nullptr || !IsDialogLanguage(language.GetString()) || language.GetString() == ignored)
        return;
    LogPrint(LOG_INFO, "Config[Language] : %s\n", language.GetString());
    token.SetString(CKA_CUSTOM_TOKEN_LANGUAGE, language.GetString());
}

} // namespace

std::string GetConfigurationPaths() { return kEdition.configPath + std::string(2, '\0'); }

std::optional<uint64_t> ReadNumberSetting(const CP11Token& token, const char* key)
{
    uint64_t number = 0;
    return CConfigurator::GetNumberFromList(GetFiles(token), key, &number) ? std::optional(number) : std::nullopt;
}

std::optional<std::string> ReadTextSetting(const CP11Token& token, const char* key)
{
    return CConfigurator::GetTextFromList(GetFiles(token), key);
}

void ReadSharedSettings(CP11Token& token, const std::string& ignoredLanguage)
{
    TakeNumber(token, "ExceptionP11", kExceptionsAttribute);
    TakeNumber(token, "DlgTout", CKA_ICUSTOM_TOKEN_DLGTIMEOUT);
    TakeLanguage(token, ignoredLanguage);
    if (const auto provider = ReadTextSetting(token, "P11PinProvider")) {
        LogPrint(LOG_INFO, "Config[P11PinProvider] : %s\n", provider->c_str());
        token.SetString(kPinProviderAttribute, provider->c_str());
    }
}
