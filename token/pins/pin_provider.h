/// Which provider shows a token's dialogs: the PIN program, when the settings name a genuine one.
#pragma once

#include "pinui/ui_pin_provider.h"
#include "pkcs11/api/cryptoki.h"

#include <memory>
#include <string>

class CP11CardToken;

/// What tokens do differently in this choice.
struct pin_provider_rules
{
    CK_ATTRIBUTE_TYPE setting; // the token's attribute that holds P11PinProvider
    /// The path of the signature that lies beside the program.
    std::string (*getLocalSignature)(const std::string& program);
    /// Without a program, a dialog that needs a window gets a plain provider that refuses it, instead of none.
    bool alwaysGivesProvider;
};

/// The program's path, "default" when the settings ask for none, and no text when they say nothing.
std::string getPinProviderModule(const CP11CardToken& token, const pin_provider_rules& rules);

/// The plain provider, which shows no window, or null, unless a program may be used and a genuine one is there.
std::unique_ptr<CUIPinProvider> createPinProvider(const CP11CardToken& token, const pin_provider_rules& rules,
                                                  bool silent, bool mayUseProgram);
