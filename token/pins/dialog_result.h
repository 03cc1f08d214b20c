/// Running a PIN dialog for a token: its parameters, its course, and what its result means to the caller.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "pkcs11/api/cryptoki.h"

class CCardConnection;
class CUIPinManagerCore;
class CUIToken;

/// Logs that the manager has refused the parameter.
void LogRefusedDialogParam(uint64_t id);
/// Throws CKR_GENERAL_ERROR when the manager refuses it.
void SetDialogParam(CUIPinManagerCore& manager, uint64_t id, uint64_t value);

/// What was entered as UI_PIN_PP_VALUE_CURRENT or UI_PIN_PP_VALUE_NEW. Empty after an entry on the PIN pad.
CSecureBytes GetDialogValue(const CUIPinManagerCore& manager, uint64_t id);

/// For CUIToken::IsPresent. The connection may be null.
bool IsCardPresent(CCardConnection* connection);

/// The code for an EUIPinResult. The token is asked for its card when the dialog may have ended for lack of it.
/// The result comes from another process: only UI_PIN_PP_RESULT_OK gives CKR_OK.
[[nodiscard]] CK_RV GetDialogResultCode(int result, CUIToken& token);
