/// A token whose store and card keys only take notes, and the application's calls to it.
#pragma once

#include "pkcs11/objects/container.h"
#include "pkcs11/slots/session.h"
#include "tests/pkcs11/object_helpers.h"
#include "tests/token/templates.h"
#include "token/card_token.h"
#include "token/objects/object_filler.h"
#include "token/operations/card_keys.h"
#include "token/token_store.h"
#include "token_ias/ias_dialect.h"

#include <gtest/gtest.h>

/// Differs from kIasDialect in every value. A token with it has raw RSA and no EC keys.
extern const token_dialect kOtherDialect;

constexpr CK_BYTE kCardByte = 0x5A; // all that the "card" ever answers with
constexpr CK_ULONG kCardPlaintextLength = 32;

// Vendor attributes of this token.
constexpr CK_ATTRIBUTE_TYPE kAnswered = 0x80002001;   // has the length 1 for an object, 2 for the token
constexpr CK_ATTRIBUTE_TYPE kUnanswered = 0x80002002; // throws CKR_OK
constexpr CK_ATTRIBUTE_TYPE kCardError = 0x80002003;
constexpr CK_ATTRIBUTE_TYPE kSetting = 0x80002004;

class CCardlessToken final : public CP11CardToken, CTokenStore, CCardKeys
{
public:
    /// With one session, in which the user is logged in.
    explicit CCardlessToken(const token_dialect& dialect = kIasDialect);

    /// Opens a further session; the calls below use the last one.
    void Open(CK_STATE state);
    void SetState(CK_STATE state) { GetSession(session)->SetULong(SESSION_A_STATE, state); }
    CK_OBJECT_HANDLE AddHardwareFeature();
    void BuildMechanisms();

    // The object functions, with their codes. New handles are in `made` and `madePrivate`.
    CK_RV Create(const Attrs& attributes);
    CK_RV Copy(CK_OBJECT_HANDLE object, const Attrs& attributes = {});
    CK_RV Change(CK_OBJECT_HANDLE object, const Attrs& attributes);
    CK_RV Remove(CK_OBJECT_HANDLE object);
    CK_RV Generate(CK_MECHANISM mechanism, const Attrs& attributes);
    CK_RV Generate(CK_MECHANISM mechanism, const Attrs& publicKey, const Attrs& privateKey);
    /// Create, which has to succeed.
    CK_OBJECT_HANDLE Add(const Attrs& attributes);

    /// The code of a function with the session as its first argument.
    template <typename... Params, typename... Args>
    CK_RV Call(void (CP11CardToken::*function)(CK_SESSION_HANDLE, Params...), Args... args)
    {
        return GetCode([&] { (this->*function)(session, args...); });
    }

    using Init = void (CP11CardToken::*)(CK_SESSION_HANDLE, CK_MECHANISM_PTR, CK_OBJECT_HANDLE);
    using Convert = void (CP11CardToken::*)(CK_SESSION_HANDLE, CK_BYTE_PTR, CK_ULONG, CK_BYTE_PTR, CK_ULONG_PTR);
    CK_RV Start(Init function, CK_MECHANISM mechanism, CK_OBJECT_HANDLE key) { return Call(function, &mechanism, key); }
    /// A function with input and output; what it wrote, or the length that it told, is in `output` and `told`.
    CK_RV Feed(Convert function, Bytes input, CK_ULONG room = 1024);
    /// Both, which have to succeed.
    Bytes Run(Init init, Convert function, CK_MECHANISM mechanism, CK_OBJECT_HANDLE key, const Bytes& input);

    std::vector<CK_MECHANISM_TYPE> GetAllowed(CK_OBJECT_HANDLE key) const;
    /// The first letters of the session's operations: Digest, Sign, Verify, Encrypt, deCrypt.
    std::string GetRunning() const;

    CK_SESSION_HANDLE session = 0;
    CK_OBJECT_HANDLE made = 0;
    CK_OBJECT_HANDLE madePrivate = 0;
    Bytes output;
    CK_ULONG told = 0;

    std::string cardCalls;      // what the store and the keys were asked to do
    Bytes givenToCard;          // by the last signature or decryption
    CK_RV cardFailure = CKR_OK; // what each of these calls throws
    bool isCardGone = false;    // CKR_DEVICE_ERROR becomes CKR_DEVICE_REMOVED
    int signaturePinEnds = 0;
    CP11Container container;

private:
    void Note(const std::string& call);
    CK_OBJECT_HANDLE Keep(std::unique_ptr<CP11Object> object);

    void endSigPin() override { ++signaturePinEnds; }
    CK_RV mapFailure(CK_RV code) override { return isCardGone && code == CKR_DEVICE_ERROR ? CKR_DEVICE_REMOVED : code; }
    void getVendorAttribute(CP11Session&, CP11Object* object, CK_ATTRIBUTE& attribute) override;
    bool applyTokenSetting(CP11Session&, CK_ATTRIBUTE& attribute) override;

    void Store(CP11Object& object, const char* containerName, EStoreReason reason, CK_OBJECT_HANDLE* handle) override;
    void Rewrite(CP11Object&) override { Note("rewrite"); }
    void Destroy(CP11Object& object) override;
    void GeneratePair(CP11Object& publicKey, CP11Object& privateKey, bool showAll, CK_OBJECT_HANDLE* publicHandle,
                      CK_OBJECT_HANDLE* privateHandle) override;
    CP11Container& FindContainer(CK_OBJECT_HANDLE) override { return container; }

    using CP11CardToken::Decrypt;
    using CP11CardToken::Sign;
    CK_ULONG GetSignatureLength(CKeyAsymetric& key) override { return GetSignatureSize(key); }
    CK_ULONG Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG room) override;
    CSecureBytes Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length) override;

    CObjectFiller m_objectFiller;
};

/// The class whose functions the tests name.
using Token = CP11CardToken;

inline CK_MECHANISM Mechanism(CK_MECHANISM_TYPE type) { return {type, nullptr, 0}; }

template <typename Parameter>
CK_MECHANISM Mechanism(CK_MECHANISM_TYPE type, Parameter& parameter)
{
    return {type, &parameter, sizeof parameter};
}
