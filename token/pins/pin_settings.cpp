/*
 * Reads the PIN entry settings that arrive as texts and translates them for a PIN pad. The
 * functions that read a setting throw on a text they cannot use, whereas those for the PIN pad
 * fall back to a default. One table of languages serves both. Time-outs are kept in milliseconds
 * and turned back into seconds for the pad.
 */
#include "token/pins/pin_settings.h"

#include "common/bytes/blob_tokenizer.h"
#include "common/bytes/path_text.h"
#include "common/configurator.h"
#include "common/log/log.h"
#include "pkcs11/api/p11_exception.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

namespace {

struct dialog_language
{
    const char* code;
    uint16_t pinPadId;
};

constexpr uint16_t kCzech = 0x0405;
// The codes are in lower case and FindLanguage compares exactly, so its callers must lower the
// text first.
constexpr dialog_language kLanguages[] = {
    {"cz", kCzech}, {"cs", kCzech}, {"en", 0x0409}, {"sk", 0x041B}, {"de", 0x0407}, {"pl", 0x0415},
};

constexpr CK_ULONG kMillisecondsPerSecond = 1000;
constexpr long kShortestTimeout = 30;         // seconds
constexpr uint8_t kDefaultPinPadTimeout = 40; // seconds

constexpr char kBarredReadersKey[] = "P11NonPPadReaders";

std::string ToLower(std::string text)
{
    ToLowerAscii(text.data());
    return text;
}

std::string TrimBlanks(std::string text)
{
    // A text of blanks alone becomes empty: npos + 1 is 0, so this erase takes everything.
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
}

const dialog_language* FindLanguage(const std::string& code)
{
    for (const dialog_language& language : kLanguages)
        if (code == language.code)
            return &language;
    return nullptr;
}

} // namespace

std::string GetSettingText(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen)
{
    const auto* text = reinterpret_cast<const char*>(pPin);
    // Reads at most ulPinLen bytes, and stops earlier at a NUL.
    return text != nullptr ? std::string(text, strnlen(text, ulPinLen)) : std::string();
}

std::string ReadLanguageSetting(std::string text)
{
    ToLowerAscii(text.data());
    LogPrint(LOG_INFO, "Language : %s\n", text.c_str());
    if (!IsDialogLanguage(text))
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    return text == "cs" ? "cz" : text;
}

CK_ULONG ReadTimeoutSetting(const std::string& text, long mostSeconds)
{
    char* end = nullptr;
    const long seconds = strtol(text.c_str(), &end, 10);
    // Only a text that doesn't begin with a number is refused; "60x" counts as 60.
    if (end == text.c_str())
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    // "10" is raised to 30 seconds and gives 30000. mostSeconds must not be below 30, or
    // std::clamp is undefined.
    const CK_ULONG timeout = std::clamp<long>(seconds, kShortestTimeout, mostSeconds) * kMillisecondsPerSecond;
    LogPrint(LOG_INFO, "Timeout : %lu\n", timeout);
    return timeout;
}

CK_ULONG ReadSigPinPolicySetting(const std::string& text)
{
    if (text != "0" && text != "1")
        throw CP11Exception(CKR_ARGUMENTS_BAD);
    const int policy = text == "1";
    LogPrint(LOG_INFO, "SigPinPolicy : %d\n", policy);
    return policy;
}

bool IsDialogLanguage(const std::string& language) { return FindLanguage(language) != nullptr; }

uint16_t GetPinPadLanguage(const char* language)
{
    // Null is sorted out before ToLower, which needs a text.
    const dialog_language* found = language != nullptr ? FindLanguage(ToLower(language)) : nullptr;
    return found != nullptr ? found->pinPadId : kCzech;
}

uint8_t GetPinPadSeconds(CK_ULONG milliseconds)
{
    if (milliseconds == 0)
        return kDefaultPinPadTimeout;
    // Fractions of a second are dropped. The cap keeps the value in one byte: 300000 gives 255,
    // where a bare cast of 300 would give 44.
    return static_cast<uint8_t>(std::min<CK_ULONG>(milliseconds / kMillisecondsPerSecond, UINT8_MAX));
}

bool IsPinPadAllowed(const char* readerName, const char* configurationFiles, const ReaderMatch& matches)
{
    if (readerName == nullptr)
        return true;
    LogPrint(LOG_INFO, "Reader : %s\n", readerName);
    const std::optional<std::string> setting = CConfigurator::GetTextFromList(configurationFiles, kBarredReadersKey);
    // Without the setting, no reader is barred.
    if (!setting)
        return true;

    const std::string name = ToLower(readerName);
    CBlobTokenizer entries(setting->c_str());
    while (const char* entry = entries.NextToken(",")) {
        LogPrint(LOG_INFO, "Found  : %s\n", entry);
        if (matches(name, ToLower(TrimBlanks(entry))))
            return false;
    }
    return true;
}
