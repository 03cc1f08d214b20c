// Encryption and decryption: RSA in one part, secret keys in one or several.

#include "token/operations/card_keys.h"
#include "token/operations/cipher_context.h"
#include "token/operations/operation_rules.h"
#include "token/require.h"

namespace {

/// The data of a call, and where its result goes.
struct cipher_data
{
    // The output may be null, which asks for the length only. The number behind outputLength goes
    // both ways: on entry it is the room in the output, on return the length written or needed.
    const CK_BYTE* input;
    CK_ULONG inputLength;
    CK_BYTE* output;
    CK_ULONG* outputLength;
};

/// Also forgets the data that an earlier call has given. Returns whether the private key's step is the card's.
bool StartRsa(const CP11CardToken& token, CKeyAsymetric& key, const cipher_direction& direction)
{
    // The direction is tested first, so encryption with a public key runs in software even if the
    // key is on the card. The handle is the one that LoadKey stored in the context.
    const bool isOnCard = direction.rsaKeyClass == CKO_PRIVATE_KEY && IsCardKey(token, GetKeyHandle(key));
    RequireDone(key.Init(direction.rsaOperation | (isOnCard ? token.GetDialect().cardKeyFlag : 0)), key);
    return isOnCard;
}

void Start(CP11CardToken& token, const cipher_direction& direction, CK_SESSION_HANDLE hSession,
           const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE hKey)
{
    token.endSigPin();
    std::unique_ptr<CKeyContext> context = prepareCipherContext(token, hSession, mechanism, hKey, direction);
    CP11Session& session = *token.GetSession(hSession);
    // Checked only once the new context is complete, so errors in the mechanism or the key are
    // reported first. When an operation is already running, the new context is destroyed and the
    // running one stays.
    Require((session.*direction.getContext)() == nullptr, CKR_OPERATION_ACTIVE);
    // StartRsa's answer is not needed yet; DecryptRsa starts the key once more and asks then.
    if (context->IsType(KEY_CTX_T_ASYMETRIC))
        StartRsa(token, static_cast<CKeyAsymetric&>(*context), direction);
    else
        RequireDone(static_cast<CKeySymetric&>(*context).Init(direction.blockDirection), *context);
    (session.*direction.setContext)(std::move(context));
}

void LogLengths(const token_dialect& dialect, const cipher_direction& direction, CK_ULONG room, CK_ULONG need)
{
    LogPrint(LOG_INFO, "*%s = 0x%.8lx\n", direction.lengthName, dialect.toLogged(room));
    LogPrint(LOG_INFO, "ulSize      = 0x%.8lx\n", dialect.toLogged(need));
}

// The next three return whether the result was written; false when only its length was asked for.

bool ProcessBlocks(const token_dialect& dialect, const cipher_direction& direction, CKeySymetric& key, cipher_data data)
{
    CK_ULONG need = 0;
    // The first pass has no output and only measures, the second one writes. Encrypting 20 bytes
    // with CKM_AES_CBC_PAD needs 32, for instance, as the padding fills up the second block of 16.
    RequireDone(key.Process(data.input, data.inputLength, nullptr, &need), key);
    // Logged before HasRoom, which answers through the same variable that still holds the caller's
    // room here.
    LogLengths(dialect, direction, *data.outputLength, need);
    if (!HasRoom(need, data.output, data.outputLength))
        return false;
    RequireDone(key.Process(data.input, data.inputLength, data.output, data.outputLength), key);
    return true;
}

bool EncryptRsa(const token_dialect& dialect, CKeyAsymetric& key, cipher_data data)
{
    const CK_ULONG keyBytes = GetKeyBytes(key);
    // Only the outer limit, without regard to padding. With a modulus of 256 bytes PKCS #1 v1.5
    // leaves 245 for the data, and holding to that is left to Process.
    Require(data.inputLength <= keyBytes, CKR_DATA_LEN_RANGE);
    LogLengths(dialect, kEncryption, *data.outputLength, keyBytes);
    // The cryptogram is as long as the modulus whatever the input: 5 bytes under a 2048-bit key
    // still need 256. So the room can be checked before the key is used.
    if (!HasRoom(keyBytes, data.output, data.outputLength))
        return false;
    RequireDone(key.Process(data.input, data.inputLength), key);
    *data.outputLength = key.GetOutput(data.output);
    return true;
}

bool DecryptRsa(const CP11CardToken& token, CCardKeys& cardKeys, CKeyAsymetric& key, cipher_data data)
{
    const CK_ULONG keyBytes = GetKeyBytes(key);
    Require(data.inputLength == keyBytes, CKR_DATA_LEN_RANGE);
    LogLengths(token.GetDialect(), kDecryption, *data.outputLength, keyBytes);
    // The answer to a query is the modulus length, an upper bound that needs no use of the private
    // key. It may be 256 when the plaintext turns out to have 32 bytes. The result is false, which
    // keeps the operation open for the real call.
    if (data.output == nullptr)
        return HasRoom(keyBytes, data.output, data.outputLength);

    // Only the decryption tells how long the plaintext is; after a short buffer it runs a second time.
    CSecureBytes plaintext;
    // The key was started when the operation began, but an attempt with a short buffer has used it
    // since. Starting it again drops that data, and the card's Decrypt requires a freshly started
    // context.
    if (StartRsa(token, key, kDecryption)) {
        plaintext = cardKeys.Decrypt(key, data.input, data.inputLength);
    } else {
        RequireDone(key.Process(data.input, data.inputLength), key);
        // GetOutput is called twice: without a buffer it gives the length, then it fills the
        // buffer of that size.
        plaintext.resize(key.GetOutput(nullptr));
        key.GetOutput(plaintext.data());
    }
    // With room for 16 bytes and a plaintext of 32 under a 2048-bit key, the length becomes 256,
    // not 32, and the call fails with nothing copied. It is set before the throw, so that the
    // caller knows what room is sure to be enough.
    const bool fits = plaintext.size() <= *data.outputLength;
    *data.outputLength = fits ? plaintext.size() : keyBytes;
    Require(fits, CKR_BUFFER_TOO_SMALL);
    std::copy(plaintext.begin(), plaintext.end(), data.output);
    return true;
}

// Runs a complete encryption or decryption in one call. Secret keys take the same path in both
// directions; processRsa supplies the RSA step, in which the two differ.
template <typename ProcessRsa>
void ProcessWhole(CP11CardToken& token, const cipher_direction& direction, CK_SESSION_HANDLE hSession, cipher_data data,
                  const ProcessRsa& processRsa)
{
    token.endSigPin();
    RunStep(token, hSession, direction.setContext, [&](CP11Session& session) {
        RequireInput(data.input, data.inputLength, data.outputLength);
        auto& key = GetRunning<CKeyContext>((session.*direction.getContext)());
        const bool isRsa = key.IsType(KEY_CTX_T_ASYMETRIC);
        LogPrint(LOG_INFO, "Key type : %s\n", isRsa ? "KEY_CTX_T_ASYMETRIC" : "KEY_CTX_T_SYMETRIC");
        // The context is dropped only when a result was written. After a query for the length it
        // stays in the session, so the same data can be sent again with a buffer.
        if (isRsa ? processRsa(static_cast<CKeyAsymetric&>(key))
                  : ProcessBlocks(token.GetDialect(), direction, static_cast<CKeySymetric&>(key), data))
            (session.*direction.setContext)(nullptr);
    });
}

/// Only secret keys take their data in parts.
CKeySymetric& GetBlockKey(const CP11Session& session, const cipher_direction& direction)
{
    auto& key = GetRunning<CKeyContext>((session.*direction.getContext)());
    // The cast below is valid only because of this check. An RSA key therefore fails in the Update
    // and Final calls, although its Init succeeded.
    Require(key.IsType(KEY_CTX_T_SYMETRIC), CKR_KEY_FUNCTION_NOT_PERMITTED);
    return static_cast<CKeySymetric&>(key);
}

void ProcessPart(CP11CardToken& token, const cipher_direction& direction, CK_SESSION_HANDLE hSession, cipher_data data)
{
    token.endSigPin();
    RunStep(token, hSession, direction.setContext, [&](CP11Session& session) {
        RequireInput(data.input, data.inputLength, data.outputLength);
        CKeySymetric& key = GetBlockKey(session, direction);
        // The caller's buffer and room go straight to the key, without a separate measuring pass.
        // The context stays in the session, since only Finish ends an operation in parts.
        RequireDone(key.Update(data.input, data.inputLength, data.output, data.outputLength), key);
    });
}

void Finish(CP11CardToken& token, const cipher_direction& direction, CK_SESSION_HANDLE hSession, CK_BYTE* output,
            CK_ULONG* length)
{
    token.endSigPin();
    RunStep(token, hSession, direction.setContext, [&](CP11Session& session) {
        Require(length != nullptr, CKR_ARGUMENTS_BAD);
        CKeySymetric& key = GetBlockKey(session, direction);
        RequireDone(key.Final(output, length), key);
        // A null output only asks for the length of the last part, so the context has to survive
        // for the call that fetches it. If Final fails, the line above throws and this one is not
        // reached.
        if (output != nullptr)
            (session.*direction.setContext)(nullptr);
    });
}

} // namespace

void CP11CardToken::EncryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    // The mechanism and the key are checked inside the work, so their failures are thrown within
    // runOperation.
    const auto work = [&] { Start(*this, kEncryption, hSession, pMechanism, hKey); };
    runOperation(__func__, work, hSession, pMechanism, hKey);
}

void CP11CardToken::Encrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pData, CK_ULONG ulDataLen,
                            CK_BYTE_PTR pEncryptedData, CK_ULONG_PTR pulEncryptedDataLen)
{
    const cipher_data data{pData, ulDataLen, pEncryptedData, pulEncryptedDataLen};
    // Needs neither the token nor the card, since the public key's step is done in software.
    const auto rsa = [&](CKeyAsymetric& key) { return EncryptRsa(m_dialect, key, data); };
    const auto work = [&] { ProcessWhole(*this, kEncryption, hSession, data, rsa); };
    runOperation(__func__, work, hSession, pData, ulDataLen, pEncryptedData, pulEncryptedDataLen);
}

void CP11CardToken::EncryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pPart, CK_ULONG ulPartLen,
                                  CK_BYTE_PTR pEncryptedPart, CK_ULONG_PTR pulEncryptedPartLen)
{
    const cipher_data data{pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen};
    const auto work = [&] { ProcessPart(*this, kEncryption, hSession, data); };
    runOperation(__func__, work, hSession, pPart, ulPartLen, pEncryptedPart, pulEncryptedPartLen);
}

void CP11CardToken::EncryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastEncryptedPart,
                                 CK_ULONG_PTR pulLastEncryptedPartLen)
{
    const auto work = [&] { Finish(*this, kEncryption, hSession, pLastEncryptedPart, pulLastEncryptedPartLen); };
    runOperation(__func__, work, hSession, pLastEncryptedPart, pulLastEncryptedPartLen);
}

void CP11CardToken::DecryptInit(CK_SESSION_HANDLE hSession, CK_MECHANISM_PTR pMechanism, CK_OBJECT_HANDLE hKey)
{
    // The direction makes LoadKey demand a private key if it is RSA, and the right to decrypt for
    // any key. A wrong handle thus fails here, before any data is sent.
    const auto work = [&] { Start(*this, kDecryption, hSession, pMechanism, hKey); };
    runOperation(__func__, work, hSession, pMechanism, hKey);
}

void CP11CardToken::Decrypt(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedData, CK_ULONG ulEncryptedDataLen,
                            CK_BYTE_PTR pData, CK_ULONG_PTR pulDataLen)
{
    const cipher_data data{pEncryptedData, ulEncryptedDataLen, pData, pulDataLen};
    // Unlike encryption, this takes the token and the card's keys along, because the private key
    // may be one that only the card can use.
    const auto rsa = [&](CKeyAsymetric& key) { return DecryptRsa(*this, *m_cardKeys, key, data); };
    const auto work = [&] { ProcessWhole(*this, kDecryption, hSession, data, rsa); };
    runOperation(__func__, work, hSession, pEncryptedData, ulEncryptedDataLen, pData, pulDataLen);
}

void CP11CardToken::DecryptUpdate(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pEncryptedPart, CK_ULONG ulEncryptedPartLen,
                                  CK_BYTE_PTR pPart, CK_ULONG_PTR pulPartLen)
{
    const cipher_data data{pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen};
    const auto work = [&] { ProcessPart(*this, kDecryption, hSession, data); };
    runOperation(__func__, work, hSession, pEncryptedPart, ulEncryptedPartLen, pPart, pulPartLen);
}

void CP11CardToken::DecryptFinal(CK_SESSION_HANDLE hSession, CK_BYTE_PTR pLastPart, CK_ULONG_PTR pulLastPartLen)
{
    // While pLastPart is null the decryption stays open, and a new DecryptInit in this session is
    // refused with CKR_OPERATION_ACTIVE.
    const auto work = [&] { Finish(*this, kDecryption, hSession, pLastPart, pulLastPartLen); };
    runOperation(__func__, work, hSession, pLastPart, pulLastPartLen);
}
