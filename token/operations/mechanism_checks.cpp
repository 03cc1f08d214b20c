/*
 * Vets a requested mechanism against the token's table before an operation uses it.
 * CheckOperationMechanism refuses a null pointer, logs the request and passes it to
 * GetMechanismFor, so a mechanism that is then refused still appears in the log.
 */
#include "token/operations/mechanism_checks.h"

#include "token/require.h"

const CP11Mechanism& GetMechanismFor(const CP11Token& token, const CK_MECHANISM& mechanism, mechanism_purpose purpose)
{
    const CP11Mechanism& row = *token.FindMechanism(mechanism.mechanism);
    Require(row.HasAnyFlag(purpose.flag), CKR_MECHANISM_INVALID, "Mechanism purpose invalid ( %s not set ).\n",
            purpose.name);
    return row;
}

const CP11Mechanism& CheckOperationMechanism(const CP11CardToken& token, const CK_MECHANISM* mechanism,
                                             mechanism_purpose purpose)
{
    Require(mechanism != nullptr, CKR_ARGUMENTS_BAD);
    LogMechanism(token.GetDialect(), "Mechanism : %s \n", *mechanism);
    return GetMechanismFor(token, *mechanism, purpose);
}

void LogMechanism(const token_dialect& dialect, const char* format, const CK_MECHANISM& mechanism)
{
    // Leaves before the name lookup and the dialect's conversion when neither would be printed.
    if (!IsLogging(LOG_INFO))
        return;
    LogPrint(LOG_INFO, format, GetCkmName(mechanism.mechanism));
    LogPrint(LOG_INFO, "Parameter : %p (0x%.8lx)\n", mechanism.pParameter, dialect.toLogged(mechanism.ulParameterLen));
}

void RequireNoParameter(const CK_MECHANISM& mechanism)
{
    // Pointer and length must both be empty: a null pointer with length 4 is refused, and so is a
    // non-null one with length 0.
    Require(mechanism.pParameter == nullptr && mechanism.ulParameterLen == 0, CKR_MECHANISM_PARAM_INVALID);
}
