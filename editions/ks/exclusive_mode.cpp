/// A sealing service may keep the card for itself, by a bit of the setting ExceptionP11.
#include "token_ias/variant/exclusive_mode.h"

#include "common/configurator.h"
#include "common/log/log.h"
#include "pkcs11/slots/token.h"
#include "token_ias/token_attributes.h"

bool isExclusiveModeNeeded(const CP11Token& token)
{
    // From the file as it is now, not from the flags that the token read when the card came.
    const auto* files = reinterpret_cast<const char*>(token.GetBytes(CKA_IAS_TOKEN_CONFIGURATION_PATH));
    uint64_t flags = 0;
    if (!CConfigurator::GetNumberFromList(files, "ExceptionP11", &flags) || !(flags & CKF_EX_EXCLUSIVE_MODE))
        return false;
    LogPrint(LOG_WARNING, "Shared exclusive mode needed!\n");
    return true;
}
