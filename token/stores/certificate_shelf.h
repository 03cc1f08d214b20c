/// The certificates of a card that belong to no key container, and the two files that hold them.
#pragma once

#include "crypto/certificates/cert_attribute_store.h"
#include "token/objects/object_shelf.h"
#include "token/stores/known_content.h"

#include <map>

class CObjectFiller;
class CP11CardToken;

// Values of CKA_CERTIFICATE_CATEGORY.
constexpr CK_ULONG kCategoryAuthority = 2;
constexpr CK_ULONG kCategoryOtherEntity = 3;

/// The certificates lie in "mscp", and their attributes, under the same name, in "bk_p11".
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

/// A card's class reads and writes the files. Failures are thrown as CP11Exception. Whoever changes the card holds it,
/// and has authenticated it.
class CCertificateShelf
{
protected:
    /// Certificates that are added get `category`.
    CCertificateShelf(CP11CardToken& token, const CObjectFiller& filler, CK_ULONG category);
    ~CCertificateShelf() = default;

    virtual store_files readFiles(EStoreUse use) = 0;
    /// The certificates are null when they have not changed.
    virtual void writeFiles(const asn_msroots_store* certificates, const asn_msroots_attribute_store& attributes) = 0;
    virtual void raiseFilesCounter() = 0;

    /// Makes the objects of the store. What is damaged is left out.
    void load();
    /// Adds a copy of the certificate, or gives its attributes to the equal one that the store has. Without a place
    /// for the handle, the certificate is one of the store's own, whose attributes have changed.
    void push(const CP11Object& certificate, CK_OBJECT_HANDLE* handle);
    /// Removes the certificate from the card and hands its object back, which is still in the token's object list.
    [[nodiscard]] std::unique_ptr<CP11Object> remove(CP11Object& certificate);

    CObjectShelf m_objects;

private:
    /// Gives the certificate its handle.
    CP11Object& add(std::unique_ptr<CP11Object> certificate);
    CP11Object* findByValue(const CP11Object& certificate) const;
    CKnownContent& getKnownAttributes(const CP11Object& certificate);

    CP11CardToken& m_token;
    const CObjectFiller& m_filler;
    const CK_ULONG m_category;
    // By issuer and serial number, as in the file: certificates that have the same ones share their attributes.
    std::map<std::vector<uint8_t>, CKnownContent> m_knownAttributes;
};
