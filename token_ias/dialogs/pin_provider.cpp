/// Which provider shows the token's dialogs: the PIN program, when the settings name a genuine one.
#include "pinui/module/comm_ui_pin_provider.h"
#include "token/card_token.h"
#include "token/pin_program.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/token_attributes.h"

std::string CPinDialogs::getPinProviderModule(const CP11CardToken& token)
{
    LogEnter("CP11TokenIAS::getPinProviderModule()\n");
    const char* moduleName = token.GetString(TOKEN_A_MODULE_NAME);
    const std::string module = moduleName != nullptr ? moduleName : "";
    std::string path = SelectPinProgram(token.GetString(CKA_IAS_TOKEN_PIN_PROVIDER), module, GetFolderOf(module));
    LogLeave("CP11TokenIAS::getPinProviderModule( %s )\n", TrueFalse(!path.empty()));
    return path;
}

bool CPinDialogs::checkPinProviderModule(const std::string& path)
{
    return CLogFrame("CP11TokenIAS::checkPinProviderModule", "%p", path.c_str()).NamesResultBy(TrueFalse).Run([&] {
        return CheckPinProgram(path, GetFolderOf(path) + GetProgramStem(path) + ".sig");
    });
}

std::unique_ptr<CUIPinProvider> CPinDialogs::createPinProvider(bool silent) const
{
    LogEnter("CP11TokenIAS::createPinProvider(%s)\n", silent ? "silent" : "");
    const std::string path = getPinProviderModule(m_token);
    std::unique_ptr<CUIPinProvider> provider;
    if (!path.empty() && path != kNoPinProgram && checkPinProviderModule(path))
        provider = std::make_unique<CCommUIPinProvider>(path.c_str());
    else
        provider = std::make_unique<CUIPinProvider>(silent);
    LogLeave("CP11TokenIAS::createPinProvider( %p )\n", static_cast<void*>(provider.get()));
    return provider;
}
