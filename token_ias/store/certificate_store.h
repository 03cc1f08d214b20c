/// One of the card's stores for certificates that belong to no key container.
#pragma once

#include "token/stores/certificate_shelf.h"

class CCardAccess;

class CCertStore final : private CCertificateShelf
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

    // See CCertificateShelf::push and CCertificateShelf::remove.
    void pushTokenMsRootCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle);
    [[nodiscard]] std::unique_ptr<CP11Object> removeMsCertStore(CP11Object& certificate);
    /// Removes the whole store from the card. The objects stay in the token's object list until it is rebuilt.
    void destroyTokenMSCertStoreObjects();

private:
    store_files readFiles(EStoreUse use) override;
    void writeFiles(const asn_msroots_store* certificates, const asn_msroots_attribute_store& attributes) override;
    void raiseFilesCounter() override;

    CCardAccess& m_card;
    const char* const m_name;
    CObjectShelf m_destroyed; // no longer on the card, and perhaps still shown
};
