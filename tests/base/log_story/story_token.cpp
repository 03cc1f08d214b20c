/// A token that does nothing but call the framework, so that the log holds only the framework's lines.
#include "common/edition.h"
#include "pkcs11/objects/rsa_key_object.h"
#include "pkcs11/slots/session.h"
#include "pkcs11/slots/token.h"
#include "pkcs11/slots/token_makers.h"
#include "reader/channel.h"

namespace {

class CStoryToken final : public CP11Token
{
public:
    using CP11Token::CP11Token;

    bool IsKnown() override { return !CP11Token::IsKnown(); }

    void Initialize() override
    {
        m_mechanisms.PushBack(new CP11Mechanism(CKM_RSA_PKCS_KEY_PAIR_GEN, CKF_GENERATE_KEY_PAIR, 512, 2048));
        m_cardConnection =
            m_slot->GetChannel()->Connect(m_slot->GetString(SLOT_A_NAME), CHANNEL_SHARE_SHARED, CHANNEL_PROTOCOL_T0);
        SetString(TOKEN_A_MODEL, m_cardConnection->GetReaderModel().c_str());
    }

    void OpenSession(CK_FLAGS flags, CK_VOID_PTR, CK_NOTIFY, CK_SESSION_HANDLE_PTR phSession) override
    {
        *phSession = addSession(flags, CKU_USER).GetULong(SESSION_A_ID);
    }

    void GenerateKeyPair(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_ATTRIBUTE_PTR pTemplate,
                         CK_ULONG ulCount, CK_ATTRIBUTE_PTR, CK_ULONG, CK_OBJECT_HANDLE_PTR,
                         CK_OBJECT_HANDLE_PTR) override
    {
        FindMechanism(pMechanism->mechanism);
        std::unique_ptr<CP11Object> publicKey = std::make_unique<CP11RSAPublicKey>();
        std::unique_ptr<CP11Object> privateKey = std::make_unique<CP11RSAPrivateKey>();
        for (CK_ULONG i = 0; i < ulCount; ++i)
            publicKey->SetAttribute(&pTemplate[i], P11_SET_GENERATE);
        publicKey->Validate(P11_SET_GENERATE);
        GetSession(hSession)->GenerateKeyPair(publicKey, privateKey, 1, 2);
    }

    /// Takes the value for a stored template.
    void SetAttributeValue(CK_SESSION_HANDLE, CK_OBJECT_HANDLE hObject, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG) override
    {
        GetSession(hObject, false);
        GetSession(hObject, true)->GetObject(hObject, true);
        CP11Template().Decode(CP11Object::ParseEncoded(pTemplate->pValue, pTemplate->ulValueLen).get());
    }

    /// Runs the whole search.
    void FindObjectsInit(CK_SESSION_HANDLE hSession, CK_ATTRIBUTE_PTR pTemplate, CK_ULONG ulCount) override
    {
        CP11Session* session = GetSession(hSession);
        session->FindObjectsInit(pTemplate, ulCount);
        CK_OBJECT_HANDLE found;
        session->FindObjects(&found, 1, &ulCount);
    }

    void SeedRandom(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pSeed, CK_ULONG ulSeedLen) override
    {
        GetSession(hSession)->SeedDataSet(pSeed, ulSeedLen);
    }
};

} // namespace

const edition_identity kEdition = {"storyp11", "1", "/nonexistent.cfg", "", ""};

const token_maker kTokenMakers[] = {
    [](CP11Slot* slot) -> std::unique_ptr<CP11Token> { return std::make_unique<CStoryToken>(slot); },
    nullptr,
};
