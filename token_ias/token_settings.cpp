#include "token_ias/token_settings.h"

#include "common/bytes/blob_tokenizer.h"
#include "common/configurator.h"
#include "common/linux/process_info.h"
#include "common/log/log.h"
#include "pkcs11/slots/token.h"
#include "token/pin_settings.h"
#include "token_ias/token_attributes.h"

#include <strings.h>

namespace {

constexpr size_t kMaxProgramName = 260;

const char* GetFiles(const CP11Token& token)
{
    return reinterpret_cast<const char*>(token.GetBytes(CKA_IAS_TOKEN_CONFIGURATION_PATH));
}

std::optional<uint64_t> ReadNumber(const CP11Token& token, const char* key)
{
    uint64_t number = 0;
    return CConfigurator::GetNumberFromList(GetFiles(token), key, &number) ? std::optional(number) : std::nullopt;
}

std::optional<std::string> ReadText(const CP11Token& token, const char* key)
{
    return CConfigurator::GetTextFromList(GetFiles(token), key);
}

void TakeNumber(CP11Token& token, const char* key, CK_ATTRIBUTE_TYPE type)
{
    if (const auto number = ReadNumber(token, key)) {
        LogPrint(LOG_INFO, "Config[%s] : %d (0x%.8lx)\n", key, static_cast<int>(*number), *number);
        token.SetULong(type, *number);
    }
}

void TakeLanguage(CP11Token& token)
{
    CBlob language(ReadText(token, "Language").value_or("").c_str());
    language.MakeLower();
    if (language.GetString() == nullptr || !IsDialogLanguage(language.GetString()))
        return;
    LogPrint(LOG_INFO, "Config[Language] : %s\n", language.GetString());
    token.SetString(CKA_CUSTOM_TOKEN_LANGUAGE, language.GetString());
}

/// Sets the attribute when the key's list, separated by commas, names the program. Case doesn't count.
void NoteListedProgram(CP11Token& token, const char* key, const char* program, CK_ATTRIBUTE_TYPE type)
{
    CBlobTokenizer names(ReadText(token, key).value_or("").c_str());
    while (const char* name = names.NextToken(","))
        if (strcasecmp(name, program) == 0)
            token.SetULong(type, 1);
}

} // namespace

void ReadTokenSettings(CP11Token& token)
{
    TakeNumber(token, "ExceptionP11", CKA_IAS_TOKEN_EXCEPTIONS);
    TakeNumber(token, "DlgTout", CKA_ICUSTOM_TOKEN_DLGTIMEOUT);
    TakeLanguage(token);
    if (const auto provider = ReadText(token, "P11PinProvider")) {
        LogPrint(LOG_INFO, "Config[P11PinProvider] : %s\n", provider->c_str());
        token.SetString(CKA_IAS_TOKEN_PIN_PROVIDER, provider->c_str());
    }
    if (const auto version = ReadNumber(token, "KOVV")) {
        LogPrint(LOG_INFO, "Config[KOVVer] : %d\n", static_cast<int>(*version));
        token.SetULong(CKA_IAS_KOV_VERSION, *version);
    }

    char program[kMaxProgramName];
    if (!GetExecutablePath(false, program, sizeof program))
        return;
    NoteListedProgram(token, "APCUP", program, CKA_IAS_PIN_APCUP);
    NoteListedProgram(token, "APCUPL", program, CKA_IAS_PIN_APCUPL);
}
