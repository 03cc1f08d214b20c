/// The two files of a certificate store: the certificates in "mscp", and their attributes, under the same name, in
/// "bk_p11". Failures are thrown as CP11Exception.
#pragma once

#include "crypto/certificates/cert_attribute_store.h"

class CCardAccess;

struct store_files
{
    asn_msroots_store_ptr certificates;
    asn_msroots_attribute_store_ptr attributes;
};

/// Why the files are read, which decides about one that is damaged. A missing file is always an empty store.
enum class EStoreUse
{
    Show,   // it counts as empty
    Change, // it counts as empty when its last write was not finished; any other damage is CKR_GENERAL_ERROR
};

[[nodiscard]] store_files acquireMsCertStoreCtx(const CCardAccess& card, const char* name, EStoreUse use);

/// Writes those of the two that are not null. An empty store of attributes has no file. The caller raises the card's
/// change counter.
void updateMsCertStoreCtx(const CCardAccess& card, const char* name, const asn_msroots_store* certificates,
                          const asn_msroots_attribute_store* attributes);
