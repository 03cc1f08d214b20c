/// One of the card's stores for certificates that belong to no key container.
#pragma once

#include "token/object_shelf.h"

class CCardAccess;
class CObjectFiller;
class CP11CardToken;

// Values of CKA_CERTIFICATE_CATEGORY.
constexpr CK_ULONG kCategoryAuthority = 2;
constexpr CK_ULONG kCategoryOtherEntity = 3;

/// Failures are thrown as CP11Exception. Whoever changes the card holds it, and has authenticated it.
class CCertStore
{
public:
    /// `name` is that of the store's two files; certificates that are added get `category`.
    CCertStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler, const char* name,
               CK_ULONG category);

    /// Reads the store. What is damaged is left out.
    void initMsCertStoreCertificates();
    /// Appends the visible certificates to the token's object list.
    void updateMsCertStoreCertificates(bool all);
    void releaseMsCertStoreCertificates();
    [[nodiscard]] bool findMsCertStore(const CP11Object& object) const;

    /// Adds a copy of the certificate, or gives its attributes to the equal one that the store has. Without a place
    /// for the handle, the certificate is one of the store's own, whose attributes have changed.
    void pushTokenMsRootCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle);
    /// Removes the certificate from the card and hands its object back, which is still in the token's object list.
    [[nodiscard]] std::unique_ptr<CP11Object> removeMsCertStore(CP11Object& certificate);
    /// Removes every certificate from the card. Their objects stay in the token's object list until it is rebuilt.
    void destroyTokenMSCertStoreObjects();

private:
    /// Gives the certificate its handle.
    CP11Object& add(std::unique_ptr<CP11Object> certificate);
    CP11Object* findByValue(const CP11Object& certificate) const;

    CP11CardToken& m_token;
    CCardAccess& m_card;
    const CObjectFiller& m_filler;
    const char* const m_name;
    const CK_ULONG m_category;
    CObjectShelf m_objects;
    CObjectShelf m_destroyed; // no longer on the card, and perhaps still shown
};
