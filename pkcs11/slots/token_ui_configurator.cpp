#include "pkcs11/slots/token_ui_configurator.h"

#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "pkcs11/api/p11_exception.h"
#include "pkcs11/slots/slot.h"
#include "pkcs11/slots/token.h"

namespace {

constexpr char kCustomer[] = "MD";

void Set(CUIPinManagerCore& manager, uint64_t id, const char* text)
{
    if (manager.SetParam(id, text))
        return;
    LogPrint(LOG_ERROR, "Attribute('%s') could not be set!\n", FindUIPinParam(id)->name);
    throw CP11Exception(CKR_GENERAL_ERROR);
}

} // namespace

void CP11TokenUIConfigurator::Configure(CUIPinManagerCore* manager) const
{
    Set(*manager, UI_PIN_PP_CUSTOMER, kCustomer);
    if (m_token == nullptr)
        return;
    Set(*manager, UI_PIN_PP_SLOT, m_token->GetSlot()->GetString(SLOT_A_NAME));
    Set(*manager, UI_PIN_PP_TOKEN_LABEL, m_token->GetString(TOKEN_A_LABEL));
    Set(*manager, UI_PIN_PP_TOKEN_SN, m_token->GetString(TOKEN_A_SERIAL_NUMBER));
}
