/*
 * Turns a token's settings into the provider for its PIN dialogs. createPinProvider asks
 * getPinProviderModule for a path, has the program checked, and only then makes a provider that
 * runs it. Otherwise the result is the plain provider or none. The rules name the attribute to
 * read and find the local signature.
 */
#include "token/pins/pin_provider.h"

#include "pinui/module/comm_ui_pin_provider.h"
#include "token/card_token.h"
#include "token/pins/pin_program.h"

namespace {

bool checkPinProviderModule(const CP11CardToken& token, const pin_provider_rules& rules, const std::string& path)
{
    return CMethodFrame(token.GetDialect(), __func__, path.c_str()).NamesResultBy(TrueFalse).Run([&] {
        return CheckPinProgram(path, rules.getLocalSignature(path));
    });
}

} // namespace

std::string getPinProviderModule(const CP11CardToken& token, const pin_provider_rules& rules)
{
    const char* className = token.GetDialect().className;
    LogEnter("%s::getPinProviderModule()\n", className);
    const char* moduleName = token.GetString(TOKEN_A_MODULE_NAME);
    // A std::string must not be built from null, so a missing module name becomes an empty text.
    const std::string module = moduleName != nullptr ? moduleName : "";
    std::string path = SelectPinProgram(token.GetString(rules.setting), module, GetFolderOf(module));
    LogLeave("%s::getPinProviderModule( %s )\n", className, TrueFalse(!path.empty()));
    return path;
}

std::unique_ptr<CUIPinProvider> createPinProvider(const CP11CardToken& token, const pin_provider_rules& rules,
                                                  bool silent, bool mayUseProgram)
{
    const char* className = token.GetDialect().className;
    LogEnter("%s::createPinProvider(%s)\n", className, silent ? "silent" : "");
    // Without leave to use a program, the setting is not read at all.
    const std::string path = mayUseProgram ? getPinProviderModule(token, rules) : kNoPinProgram;
    std::unique_ptr<CUIPinProvider> provider;
    // A program that fails the check counts as none: a silent call still gets the plain provider,
    // another gets null unless the rules ask for one.
    if (!path.empty() && path != kNoPinProgram && checkPinProviderModule(token, rules, path))
        provider = std::make_unique<CCommUIPinProvider>(path.c_str());
    else if (silent || rules.alwaysGivesProvider)
        provider = std::make_unique<CUIPinProvider>(silent);
    LogLeave("%s::createPinProvider( %p )\n", className, static_cast<void*>(provider.get()));
    return provider;
}
