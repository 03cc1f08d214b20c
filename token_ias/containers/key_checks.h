/// The checks of key material that an application brings. Failures are logged and thrown as CP11Exception.
#pragma once

#include "token/containers/new_keys.h"

class CECC;
class CP11Token;

/// Checks an RSA private key or either half of an EC pair, and its size against the token's bounds. Returns the size in
/// bits.
CK_ULONG verifyImportedKey(const CP11Token& token, const CP11Object& key);

/// Loads the curve of CKA_EC_PARAMS into the context, and returns its size in bits.
CK_ULONG LoadCurve(const CP11Object& key, CECC& context);
/// The same after a dump of the attribute.
CK_ULONG LoadCurveLogged(const CP11Object& key, CECC& context);
/// Loads CKA_EC_POINT, which must lie on the context's curve. `notWrapped` is the code for a point that is not inside
/// an OCTET STRING.
void LoadPoint(const CP11Object& publicKey, CECC& context, CK_RV notWrapped);
/// Loads CKA_VALUE, which must be a private value of the context's curve.
void LoadPrivateValue(const CP11Object& privateKey, CECC& context);
