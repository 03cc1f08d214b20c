/// Writes the card's store of root certificates, and keeps the store of their attributes in step with it.
#pragma once

#include "base/cardlib/transport/card_context.h"

// The attributes come first: those of certificates that are gone are dropped. When that fails, also because the card
// has no such file, `strict` returns the failure and leaves the certificates alone. A store that does not parse is
// SCARD_E_UNEXPECTED.

[[nodiscard]] BKMD_RESULT BKMD_SetRootStore(BKMD_CARD_DATA& card, const uint8_t* store, size_t length, bool strict);

/// Adds or removes one certificate; adding one that the store does not take is SCARD_E_UNEXPECTED. The flag, which may
/// be null, tells that the certificate to add was there already.
[[nodiscard]] BKMD_RESULT BKMD_ChangeRootCertificate(BKMD_CARD_DATA& card, const uint8_t* certificate, size_t length,
                                                     bool add, bool strict, bool* alreadyPresent);
