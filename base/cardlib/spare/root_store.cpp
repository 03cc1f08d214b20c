/*
 * Replaces the card's root certificates as a whole, or adds or removes one of them. A single
 * change reads the stored file, parses it, alters the parsed store and encodes it again, then
 * takes the same path as a full replacement. That path first brings the attribute file in line
 * with the new certificates and then writes the certificates themselves. The two files are written
 * by separate commands, so a failure of the second write leaves the attributes already changed.
 */
#include "base/cardlib/spare/root_store.h"

#include "base/cardlib/files/card_files.h"
#include "crypto/certificates/cert_attribute_store.h"

namespace {

/// Null when the bytes are no such store.
template <typename Owner, typename Store>
Owner Parse(int (*init)(const void*, uint64_t, Store**), const uint8_t* data, size_t length)
{
    Store* store = nullptr;
    const int result = init(data, length, &store);
    // The owner takes the pointer before the result is looked at, so a store left behind by a
    // failed init is released too.
    Owner owner(store);
    return result == 0 ? std::move(owner) : nullptr;
}

asn_msroots_store_ptr ParseCertificates(const uint8_t* data, size_t length)
{
    return Parse<asn_msroots_store_ptr>(asn_msroots_store_init, data, length);
}

// Calls the builder twice: without a destination it reports the length, then it fills the buffer
// of that size. The old contents of the buffer are lost, so whatever still needs them must run
// before.
template <typename Store>
BKMD_RESULT Encode(const BKMD_CARD_DATA& card, int (*build)(const Store*, uint8_t*, uint64_t*), const Store* store,
                   CCardBuffer& file)
{
    uint64_t length = 0;
    if (build(store, nullptr, &length) != 0)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = file.Resize(card, length))
        return result;
    return build(store, file.GetData(), &length) == 0 ? 0 : SCARD_E_UNEXPECTED;
}

BKMD_RESULT WriteAttributes(BKMD_CARD_DATA& card, const CCardBuffer& file)
{
    const BKMD_RESULT result =
        BKMD_WriteFile(card, BK_MD_DIR_VENDOR, BK_MD_FILE_ROOT_STORE, file.GetData(), file.GetLength());
    if (result != SCARD_E_FILE_NOT_FOUND)
        return result;
    // Like the certificates, their attributes are read before any login.
    return BKMD_CreateFile(card, BK_MD_DIR_VENDOR, BK_MD_FILE_ROOT_STORE, file.GetData(), file.GetLength(),
                           BK_MD_ACCESS_PUBLIC);
}

BKMD_RESULT SynchroniseAttributes(BKMD_CARD_DATA& card, const uint8_t* store, size_t length)
{
    CCardBuffer file;
    if (BKMD_RESULT result = BKMD_ReadFile(card, BK_MD_DIR_VENDOR, BK_MD_FILE_ROOT_STORE, &file))
        return result;
    const asn_msroots_store_ptr certificates = ParseCertificates(store, length);
    const auto attributes =
        Parse<asn_msroots_attribute_store_ptr>(asn_msroots_attribute_store_init, file.GetData(), file.GetLength());
    // Both stores must have parsed before their pointers are handed on. The synchronisation
    // changes the attributes in memory; the card sees them after the encoding below.
    if (!certificates || !attributes ||
        asn_msroots_attribute_store_synchronize(attributes.get(), certificates.get()) != 0)
        return SCARD_E_UNEXPECTED;
    if (BKMD_RESULT result = Encode(card, asn_msroots_attribute_store_build, attributes.get(), file))
        return result;
    return WriteAttributes(card, file);
}

/// The store answers alike for a certificate that it has and for one that it does not take; removing tells them apart.
bool Holds(const CCardBuffer& file, const uint8_t* certificate, size_t length)
{
    // Parses the bytes afresh, so that the trial removal does not touch the store the caller is
    // working on.
    const asn_msroots_store_ptr store = ParseCertificates(file.GetData(), file.GetLength());
    return store && asn_msroots_store_remove(store.get(), certificate, length) == 1;
}

} // namespace

BKMD_RESULT BKMD_SetRootStore(BKMD_CARD_DATA& card, const uint8_t* store, size_t length, bool strict)
{
    const BKMD_RESULT ofAttributes = SynchroniseAttributes(card, store, length);
    // Without `strict` a failure here is dropped, and the caller learns just the result of writing
    // the certificates.
    if (ofAttributes != 0 && strict)
        return ofAttributes;
    return BKMD_WriteFile(card, BK_MD_DIR_MSCP, BK_MD_FILE_ROOT_STORE, store, length);
}

BKMD_RESULT BKMD_ChangeRootCertificate(BKMD_CARD_DATA& card, const uint8_t* certificate, size_t length, bool add,
                                       bool strict, bool* alreadyPresent)
{
    CCardBuffer file;
    if (BKMD_RESULT result = BKMD_ReadFile(card, BK_MD_DIR_MSCP, BK_MD_FILE_ROOT_STORE, &file))
        return result;
    const asn_msroots_store_ptr store = ParseCertificates(file.GetData(), file.GetLength());
    if (!store)
        return SCARD_E_UNEXPECTED;

    // Negative is a failure and zero means that nothing changed. A removal that gives zero is no
    // error: the store is encoded and written all the same.
    const int changed = (add ? asn_msroots_store_set : asn_msroots_store_remove)(store.get(), certificate, length);
    const bool notAdded = add && changed == 0;
    // Holds needs the bytes as they were read, so it has to run before Encode reuses the buffer.
    if (changed < 0 || (notAdded && !Holds(file, certificate, length)))
        return SCARD_E_UNEXPECTED;
    // Set before the writing, so it may be filled in although the call fails later. For a removal
    // it is false.
    if (alreadyPresent != nullptr)
        *alreadyPresent = notAdded;

    if (BKMD_RESULT result = Encode(card, asn_msroots_store_build, store.get(), file))
        return result;
    return BKMD_SetRootStore(card, file.GetData(), file.GetLength(), strict);
}
