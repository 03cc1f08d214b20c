/// The settings of PIN entry: those that a program passes to C_Login as texts, and what they mean for a PIN pad.
#pragma once

#include "pkcs11/api/cryptoki.h"

#include <cstdint>
#include <functional>
#include <string>

/// The PIN argument as a text. It need not end with a NUL.
std::string GetSettingText(const CK_UTF8CHAR* pPin, CK_ULONG ulPinLen);

// Each of these logs the setting, and throws CKR_ARGUMENTS_BAD for a text that is none.

/// The language as the token keeps it: in lower case, and Czech as "cz".
std::string ReadLanguageSetting(std::string text);
/// Milliseconds, from a text that counts seconds.
CK_ULONG ReadTimeoutSetting(const std::string& text, long mostSeconds = INT32_MAX);
CK_ULONG ReadSigPinPolicySetting(const std::string& text);

/// Whether the dialogs speak this language, which is given in lower case.
bool IsDialogLanguage(const std::string& language);

/// wLangId of a PIN pad. Czech for null and for an unknown language.
uint16_t GetPinPadLanguage(const char* language);
/// bTimerOut of a PIN pad, for the time-out of the dialogs.
uint8_t GetPinPadSeconds(CK_ULONG milliseconds);

/// Gets a reader's name and an entry of the setting, both in lower case, the entry without blanks at its ends.
using ReaderMatch = std::function<bool(const std::string& readerName, const std::string& entry)>;

/// False when an entry of P11NonPPadReaders matches the reader. The files are a list for CConfigurator.
bool IsPinPadAllowed(const char* readerName, const char* configurationFiles, const ReaderMatch& matches);
