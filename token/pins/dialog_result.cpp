/*
 * Translates between the PIN dialog and PKCS #11. Parameters go into the dialog's manager, where a
 * refusal is logged and thrown; values come out as secure copies; and the dialog's result becomes
 * a return code, for which the token may be asked whether it is still there.
 */
#include "token/pins/dialog_result.h"

#include "common/log/log.h"
#include "pinui/ui_pin_manager_core.h"
#include "pinui/ui_token.h"
#include "pkcs11/api/p11_exception.h"
#include "reader/channel.h"

void LogRefusedDialogParam(uint64_t id)
{
    LogPrint(LOG_ERROR, "Attribute('%s') could not be set!\n", FindUIPinParam(id)->name);
}

void SetDialogParam(CUIPinManagerCore& manager, uint64_t id, uint64_t value)
{
    if (manager.SetParam(id, value))
        return;
    LogRefusedDialogParam(id);
    throw CP11Exception(CKR_GENERAL_ERROR);
}

CSecureBytes GetDialogValue(const CUIPinManagerCore& manager, uint64_t id)
{
    uint64_t size = 0;
    const uint8_t* value = manager.GetParamBinary(id, &size);
    // A value that is not there gives the same empty result as one of size 0.
    return value != nullptr ? CSecureBytes(value, value + size) : CSecureBytes();
}

bool IsCardPresent(CCardConnection* connection)
{
    // No connection counts as no card, but without the warning.
    if (connection == nullptr)
        return false;
    const bool isPresent = connection->GetCardStatus() == CARD_STATUS_PRESENT;
    if (!isPresent)
        LogPrint(LOG_WARNING, "Token not present!\n");
    return isPresent;
}

CK_RV GetDialogResultCode(int result, CUIToken& token)
{
    switch (result) {
    case UI_PIN_PP_RESULT_OK:
        return CKR_OK;
    case UI_PIN_PP_RESULT_CANCEL:
        // A cancel with the token gone is reported as its removal, not as the user's choice.
        return token.IsPresent() ? CKR_FUNCTION_CANCELED : CKR_DEVICE_REMOVED;
    case UI_PIN_PP_RESULT_TIMEOUT:
        return CKR_FUNCTION_CANCELED;
    case UI_PIN_PP_RESULT_LOCKED:
        return CKR_PIN_LOCKED;
    case UI_PIN_PP_RESULT_WRONG_PIN_ONE_LEFT:
    // The caller doesn't learn from the code that only one try is left.
    case UI_PIN_PP_RESULT_WRONG_PIN:
        return CKR_PIN_INCORRECT;
    default:
        // Results not listed above count as failures, unless the missing token explains them.
        return token.IsPresent() ? CKR_FUNCTION_FAILED : CKR_DEVICE_REMOVED;
    }
}
