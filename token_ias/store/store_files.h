/// The two files of a certificate store: the certificates in "mscp", and their attributes, under the same name, in
/// "bk_p11". Failures are thrown as CP11Exception.
#pragma once

#include "token/stores/certificate_shelf.h"

class CCardAccess;

[[nodiscard]] store_files acquireMsCertStoreCtx(const CCardAccess& card, const char* name, EStoreUse use);

/// Writes those of the two that are not null. An empty store of attributes has no file. The caller raises the card's
/// change counter.
void updateMsCertStoreCtx(const CCardAccess& card, const char* name, const asn_msroots_store* certificates,
                          const asn_msroots_attribute_store* attributes);

/// Deletes both files, whatever they hold. Raises the card's change counter when there is one to delete.
void deleteMsCertStoreFiles(CCardAccess& card, const char* name);
