/// The checks of key material that an application brings. Failures are logged and thrown as CP11Exception.
#pragma once

#include "token/containers/new_keys.h"

class CECC;
class CP11Token;

/// Checks an RSA private key or either half of an EC pair, and its size against the token's bounds. Returns the size in
/// bits.
CK_ULONG verifyImportedKey(const CP11Token& token, const CP11Object& key);

/// Loads the curve of CKA_EC_PARAMS into the context, and returns its size in bits.
CK_ULONG LoadCurveLogged(const CP11Object& key, CECC& context);

/// The public point of either half of an EC pair: a private key's follows from its value.
[[nodiscard]] std::vector<uint8_t> GetPublicPoint(const CP11Object& ecKey);
