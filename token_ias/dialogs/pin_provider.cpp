/// How the IAS token chooses the provider of its dialogs.
#include "token/pins/pin_provider.h"

#include "token/pins/pin_program.h"
#include "token_ias/dialogs/pin_dialogs.h"
#include "token_ias/token_attributes.h"

namespace {

std::string GetLocalSignature(const std::string& path) { return GetFolderOf(path) + GetProgramStem(path) + ".sig"; }

constexpr pin_provider_rules kProviderRules = {CKA_IAS_TOKEN_PIN_PROVIDER, GetLocalSignature, true};

} // namespace

std::string CPinDialogs::getPinProviderModule(const CP11CardToken& token)
{
    return ::getPinProviderModule(token, kProviderRules);
}

std::unique_ptr<CUIPinProvider> CPinDialogs::createPinProvider(bool silent, bool mayUseProgram) const
{
    return ::createPinProvider(m_token, kProviderRules, silent, mayUseProgram);
}
