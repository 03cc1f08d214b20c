/*
 * Holds the checks that operations share: input, room for output, and what a key may do. They
 * report through Require, so a failed check leaves the calling step as an exception. RunStep then
 * ends the operation, except for the CKR_BUFFER_TOO_SMALL that HasRoom raises.
 */
#include "token/operations/operation_rules.h"

#include "crypto/keys/rsa_key.h"
#include "pkcs11/objects/key_object.h"
#include "token/error_lines.h"
#include "token/require.h"

void RequireInput(const CK_BYTE* data, CK_ULONG length) { Require(data != nullptr && length > 0, CKR_ARGUMENTS_BAD); }

void RequireInput(const CK_BYTE* data, CK_ULONG length, const CK_ULONG* outputLength)
{
    RequireInput(data, length);
    Require(outputLength != nullptr, CKR_ARGUMENTS_BAD);
}

bool HasRoom(CK_ULONG need, const CK_BYTE* output, CK_ULONG* length)
{
    // For a need of 256, a buffer of 300 passes and the length stays 300. A buffer of 128 gets the
    // length 256 and the exception; a null one gets 256 and false.
    if (output != nullptr && *length >= need)
        return true;
    *length = need;
    // The need is stored before this can throw, so the caller learns it from the failed call too.
    Require(output == nullptr, CKR_BUFFER_TOO_SMALL);
    return false;
}

bool IsCardKey(const CP11Token& token, CK_OBJECT_HANDLE hKey) { return token.GetSession(hKey, false) == nullptr; }

void LoadModulusSize(const CP11Object& key, CKeyContext& context)
{
    CK_ULONG length = 0;
    key.GetBytes(CKA_MODULUS, &length);
    // Counted in whole bytes: a modulus of 256 bytes gives 2048 bits, even if its top bits are
    // zero.
    RequireDone(context.SetParam(RSA_P_MODULUS_BITS, 8 * length), context);
}

void RequireKeyClass(const CP11Object& key, CK_OBJECT_CLASS wanted)
{
    const CK_OBJECT_CLASS objectClass = key.GetULong(CKA_CLASS);
    const bool isOfPair = objectClass == CKO_PUBLIC_KEY || objectClass == CKO_PRIVATE_KEY;
    // The wrong half of a pair is a key that can't do this; an object of another class is no key
    // for it at all.
    Require(objectClass == wanted, isOfPair ? CKR_KEY_FUNCTION_NOT_PERMITTED : CKR_KEY_HANDLE_INVALID, kWrongClassLine);
}

void RequireAllowed(const CP11Object& key, CK_MECHANISM_TYPE mechanism, bool tolerated)
{
    // An object that is not a CP11Key counts as not allowed.
    const auto* asKey = dynamic_cast<const CP11Key*>(&key);
    if (asKey != nullptr && asKey->IsMechanismAllowed(mechanism))
        return;
    LogPrint(tolerated ? LOG_WARNING : LOG_ERROR, "Mechanism is not allowed.\n");
    Require(tolerated, CKR_KEY_TYPE_INCONSISTENT);
}

void RequireUsage(const CP11Object& key, CK_ATTRIBUTE_TYPE usage)
{
    Require(key.GetBool(usage), CKR_KEY_FUNCTION_NOT_PERMITTED, kNotPermittedLine, GetCkaName(usage));
}
