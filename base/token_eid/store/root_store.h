/// The card's root certificates, which stand in the two files named "msroots".
#pragma once

#include "base/cardlib/transport/card_buffer.h"
#include "token/stores/certificate_shelf.h"

namespace eid {

class CCardAccess;

/// It shows root certificates only. Any other that another program has put into the file stays there.
class CRootStore final : private CCertificateShelf
{
public:
    CRootStore(CP11CardToken& token, CCardAccess& card, const CObjectFiller& filler)
        : CCertificateShelf(token, filler, kCategoryAuthority), m_card(card)
    {}

    /// Reads the store. What is damaged is left out.
    void initCertCARoots();
    /// Appends the visible certificates to the token's object list.
    void updateCertCARoots(bool all);
    void releaseCertCARoots();
    [[nodiscard]] bool isMsRootsMember(const CP11Object& object) const;

    // See CCertificateShelf::push and CCertificateShelf::remove.
    void pushMsRootsCertificate(const CP11Object& certificate, CK_OBJECT_HANDLE* handle);
    [[nodiscard]] std::unique_ptr<CP11Object> removeMsRootsCertificate(CP11Object& certificate);

private:
    store_files readFiles(EStoreUse use) override;
    void writeFiles(const asn_msroots_store* certificates, const asn_msroots_attribute_store& attributes) override;
    void raiseFilesCounter() override;

    CCardAccess& m_card;
    // The files as they were last read, which a failed write puts back.
    CCardBuffer m_storedCertificates;
    CCardBuffer m_storedAttributes;
};

} // namespace eid
