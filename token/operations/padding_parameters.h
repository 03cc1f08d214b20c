/// The parameters of RSA's PSS and OAEP paddings, as far as cards and software keys can follow them.
#pragma once

#include "crypto/digest.h"
#include "pkcs11/api/cryptoki.h"

/// For a PSS mechanism: one SHA for hash and mask, and a salt as long as that hash or of length 0; otherwise
/// CKR_MECHANISM_PARAM_INVALID. The hash is not compared with the one that the mechanism names.
void checkPssParams(const CK_MECHANISM& mechanism);

/// The one SHA that OAEP is to use for hash and mask, without a label; otherwise CKR_ARGUMENTS_BAD.
digest_type GetOaepDigest(const CK_MECHANISM& mechanism);
