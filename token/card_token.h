/// What the tokens of all cards share: the object functions, key generation, ciphers, digests and signatures.
#pragma once

#include "pkcs11/slots/token.h"
#include "token/method_frame.h"
#include "token/operations/mechanisms.h"
#include "token/vendor/vendor_constants.h"

#include <functional>
#include <vector>

class CCardKeys;
class CChannel;
class CObjectFiller;
class CTokenStore;

/// Never touches the card itself: token objects go to the store, and private keys of the card to CCardKeys. Sessions,
/// logins, C_GetMechanismInfo, random numbers and the refused functions are left to the card's own class.
class CP11CardToken : public CP11Token
{
public:
    // --- objects

    void CreateObject(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                      CK_OBJECT_HANDLE_PTR phObject) override;
    void CopyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount,
                    CK_OBJECT_HANDLE_PTR phNewObject) override;
    void DestroyObject(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject) override;
    void GetObjectSize(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ULONG_PTR pulSize) override;
    void GetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                           CK_ULONG ulCount) override;
    void SetAttributeValue(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate,
                           CK_ULONG ulCount) override;
    void FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount) override;
    void FindObjects(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE_PTR phObject, CK_ULONG ulMaxObjectCount,
                     CK_ULONG_PTR pulObjectCount) override;
    void FindObjectsFinal(CK_SESSION_HANDLE hSession) override;
    void GenerateKey(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                     CK_ULONG ulCount, CK_OBJECT_HANDLE_PTR phKey) override;
    void GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pPublicKeyTemplate,
                         CK_ULONG ulPublicKeyAttributeCount, CK_ATTRIBUTE_PTR pPrivateKeyTemplate,
                         CK_ULONG ulPrivateKeyAttributeCount, CK_OBJECT_HANDLE_PTR phPublicKey,
                         CK_OBJECT_HANDLE_PTR phPrivateKey) override;

    // --- cryptographic operations

    void EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey) override;
    void Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pEncryptedData,
                 CK_ULONG_PTR pulEncryptedDataLen) override;
    void EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen, CK_BYTE_PTR pEncryptedPart,
                       CK_ULONG_PTR pulEncryptedPartLen) override;
    void EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart,
                      CK_ULONG_PTR pulLastEncryptedPartLen) override;
    void DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey) override;
    void Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen, CK_BYTE_PTR pData,
                 CK_ULONG_PTR pulDataLen) override;
    void DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                       CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen) override;
    void DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen) override;
    void DigestInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism) override;
    void Digest(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pDigest,
                CK_ULONG_PTR pulDigestLen) override;
    void DigestUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen) override;
    void DigestKey(CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE hKey) override;
    void DigestFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pDigest, CK_ULONG_PTR pulDigestLen) override;
    void SignInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey) override;
    void Sign(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
              CK_ULONG_PTR pulSignatureLen) override;
    void SignUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen) override;
    void SignFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG_PTR pulSignatureLen) override;
    void VerifyInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey) override;
    void Verify(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen, CK_BYTE_PTR pSignature,
                CK_ULONG ulSignatureLen) override;
    void VerifyUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen) override;
    void VerifyFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSignature, CK_ULONG ulSignatureLen) override;

    // --- for the parts of a token

    const token_dialect& GetDialect() const { return m_dialect; }
    /// Null while the token is not connected to its card.
    CCardConnection* GetCardConnection() const { return m_cardConnection.get(); }
    const CTList<CP11Session*>& GetSessions() const { return m_sessions; }

    /// What an operation does around its work: the lines of its entry, with the arguments, and of its end; a failure
    /// goes through mapFailure. An operation without that mapping uses CMethodFrame alone.
    template <typename Work, typename... Args>
    void runOperation(const char* name, const Work& work, Args... args);

    /// Whether an operation has run since NoteEndOfWork. It may have left a PIN verified on the card, which the token's
    /// end must undo.
    bool HasWorkToEnd() const { return m_hasWorkToEnd; }
    void NoteEndOfWork() { m_hasWorkToEnd = false; }

    /// Takes back the card's authentication with the signature PIN; most operations begin with it. It never fails.
    virtual void endSigPin() {}

    /// The handle for a new object of any kind.
    [[nodiscard]] CK_OBJECT_HANDLE nextObjectHandle() { return ++m_lastObjectHandle; }
    /// Counts from the beginning again, once all objects are gone.
    void resetObjectHandles() { m_lastObjectHandle = getSpentHandles().objectHandle; }

    /// Fills CKA_ALLOWED_MECHANISMS with the table's mechanisms for the key's type that have any of these purposes.
    void setAllowedMechanisms(CP11Object& key, CK_FLAGS purposes) const;
    /// Whether the token knows public and private keys of this type: whether the table can generate them.
    bool hasKeyPairType(CK_KEY_TYPE keyType) const;

    /// For an operation that does not go through runOperation.
    void NoteWork() { m_hasWorkToEnd = true; }

    using CP11Token::getSessionCount;
    using CP11Token::logoutSessions;
    using CP11Token::updateSessionObjects;
    using CP11Token::updateSessionsState;

protected:
    CP11CardToken(CP11Slot* slot, const token_dialect& dialect) : CP11Token(slot), m_dialect(dialect) {}

    /// For the constructor of the card's class, which owns the three.
    void setParts(CTokenStore& store, CCardKeys& cardKeys, const CObjectFiller& filler);
    // A program that uses the card without a pause lets others in only now and then. So the card is probed and read in
    // one transaction.

    /// For IsKnown: connects, and asks the question. False also when the card can't be reached.
    bool probeCard(const std::function<bool(CChannel*, CCardConnection*)>& isKnown);
    /// For Initialize: reads the card over the connection of the probe. A failure finalises the token.
    void startCard(const std::function<void()>& readCard);
    /// Builds the mechanism table anew: the card's rows, then the digests and symmetric ciphers. The log shows it
    /// under the given name.
    void initMechanisms(const std::vector<mechanism_row>& cardRows, const char* name = "initMechanisms");

    /// The code that is reported for a failure: CKR_DEVICE_REMOVED for some, when the card has gone.
    virtual CK_RV mapFailure(CK_RV code) = 0;
    /// Answers one attribute of a vendor type, of an object or, without one, of the token.
    virtual void getVendorAttribute(CP11Session& session, CP11Object* object, CK_ATTRIBUTE& attribute) = 0;
    /// Offered the only entry of a C_SetAttributeValue; false when that is no setting of the token.
    virtual bool applyTokenSetting(CP11Session&, CK_ATTRIBUTE&) { return false; }
    /// Writes an application's template to the log, at LOG_DATA and without secret values.
    virtual void logTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count) const;

private:
    template <typename Work>
    void runMapped(const Work& work);
    void logCaptioned(const template_caption& caption, const CK_ATTRIBUTE* attributes, CK_ULONG count) const;
    /// Answers every entry, and returns the code of the first that failed.
    CK_RV answerAttributes(CP11Session& session, CP11Object* object, CK_ATTRIBUTE* attributes, CK_ULONG count);

    const token_dialect& m_dialect;
    CTokenStore* m_store = nullptr;
    CCardKeys* m_cardKeys = nullptr;
    const CObjectFiller* m_filler = nullptr;
    bool m_hasWorkToEnd = false;
};

template <typename Work, typename... Args>
void CP11CardToken::runOperation(const char* name, const Work& work, Args... args)
{
    m_hasWorkToEnd = true;
    CMethodFrame(m_dialect, name, args...).Run([&] { runMapped(work); });
}

template <typename Work>
void CP11CardToken::runMapped(const Work& work)
{
    try {
        work();
    } catch (const CP11Exception& e) {
        throw CP11Exception(mapFailure(e.GetCode()));
    }
}
