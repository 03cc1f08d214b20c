/// One open session of a token: its objects, its search, and the cryptographic operations that are under way.
#pragma once

#include "common/bytes/secure_bytes.h"
#include "crypto/digest.h"
#include "crypto/keys/key_context.h"
#include "pkcs11/objects/object.h"
#include "pkcs11/objects/template.h"

#include <memory>
#include <vector>

class CP11Token;

enum ESessionAttribute : CK_ATTRIBUTE_TYPE
{
    SESSION_A_ID = 0x30000001, // the handle: the slot id from bit 16 up, the session's number below
    SESSION_A_STATE = 0x30000002,
    SESSION_A_FLAGS = 0x30000003,
};

/// Owns its objects, which are linked into the token's list as well. Knows nothing of the rules of cryptographic
/// operations: the token tests the contexts and raises the errors. Failures are thrown as CP11Exception.
class CP11Session : public CP11Base
{
public:
    CP11Session(CP11Token* token, CK_ULONG id);
    ~CP11Session() override;

    CP11Token* GetToken() const { return m_token; }
    void GetInfo(CK_SESSION_INFO* pInfo) const;

    // --- session objects

    /// Null when there is none, or an exception when there must be.
    CP11Object* GetObject(CK_OBJECT_HANDLE hObject, bool mustExist) const;
    const CTList<CP11Object*>& GetObjects() const { return m_objects; }
    /// Takes the object over; it stays the caller's on failure.
    void PushObject(std::unique_ptr<CP11Object>& object, CK_OBJECT_HANDLE handle);
    void DestroyObject(CP11Object* object);
    /// Deletes the private objects.
    void Logout();
    void releaseObjects();

    // --- search; it finds what was there when it began, and still is

    void FindObjectsInit(const CK_ATTRIBUTE* pTemplate, CK_ULONG ulCount);
    void FindObjects(CK_OBJECT_HANDLE* phObject, CK_ULONG ulMaxObjectCount, CK_ULONG* pulObjectCount);
    void FindObjectsFinal();

    // --- operations under way; a new context replaces the old one, null ends the operation

    void DigestCtxSet(std::unique_ptr<CDigest> context);
    void SignCtxSet(std::unique_ptr<CKeyContext> context);
    void VerifyCtxSet(std::unique_ptr<CKeyContext> context);
    void EncryptCtxSet(std::unique_ptr<CKeyContext> context);
    void DecryptCtxSet(std::unique_ptr<CKeyContext> context);
    CDigest* DigestCtxGet() const { return m_digestContext.get(); }
    CKeyContext* SignCtxGet() const { return m_signContext.get(); }
    CKeyContext* VerifyCtxGet() const { return m_verifyContext.get(); }
    CKeyContext* EncryptCtxGet() const { return m_encryptContext.get(); }
    CKeyContext* DecryptCtxGet() const { return m_decryptContext.get(); }

    // --- the login value, as the token has encrypted it; null and 0 forget it

    void SetEncryptedPin(const void* bytes, CK_ULONG length);
    const uint8_t* GetEncryptedPin(CK_ULONG* length) const;

    /// Keeps a copy of what an application gives as a seed. Null and 0 forget it; only one of them changes nothing.
    void SeedDataSet(const void* bytes, CK_ULONG length);

    // --- keys in software

    static void WriteKeyToCtx(const CP11Base* key, CKeyContext* context);
    // Fill the objects, which hold the caller's templates, and push them; they stay the caller's on failure.
    void GenerateKey(std::unique_ptr<CP11Object>& key, CK_OBJECT_HANDLE handle);
    void GenerateKeyPair(std::unique_ptr<CP11Object>& publicKey, std::unique_ptr<CP11Object>& privateKey,
                         CK_OBJECT_HANDLE publicHandle, CK_OBJECT_HANDLE privateHandle);

private:
    static void RequireSessionObject(const CP11Object* object);
    void ReleaseObjectsIf(bool (*isWanted)(const CP11Object* object));

    CP11Token* m_token;
    CTList<CP11Object*> m_objects; // in the order of their creation

    bool m_searching = false;
    bool m_asksForClass = false;
    std::vector<CK_OBJECT_HANDLE> m_found;
    size_t m_nextFound = 0;

    std::unique_ptr<CDigest> m_digestContext;
    std::unique_ptr<CKeyContext> m_signContext;
    std::unique_ptr<CKeyContext> m_verifyContext;
    std::unique_ptr<CKeyContext> m_encryptContext;
    std::unique_ptr<CKeyContext> m_decryptContext;
    CSecureBytes m_seed;
    CSecureBytes m_encryptedPin;
};
