/// The settings that the tokens of all cards read from the configuration files when a card is inserted.
#pragma once

#include "token/vendor/vendor_constants.h"

#include <cstdint>
#include <optional>
#include <string>

class CP11Token;

// The attributes in which a token keeps them. Each token has names of its own for these.
constexpr CK_ATTRIBUTE_TYPE kExceptionsAttribute = 0x80008001;
constexpr CK_ATTRIBUTE_TYPE kConfigurationPathAttribute = 0x80008002;
constexpr CK_ATTRIBUTE_TYPE kPinProviderAttribute = 0x80008003;

/// The first value of kConfigurationPathAttribute: the module's one file with its NUL, then an empty path.
std::string GetConfigurationPaths();

// From the first of the token's files that has the key.
std::optional<uint64_t> ReadNumberSetting(const CP11Token& token, const char* key);
std::optional<std::string> ReadTextSetting(const CP11Token& token, const char* key);

/// Logs and stores ExceptionP11, DlgTout, Language and P11PinProvider. What is missing stays as it was, and so does
/// the language when it is unknown or the ignored one.
void ReadSharedSettings(CP11Token& token, const std::string& ignoredLanguage = "");
