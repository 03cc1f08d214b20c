#include "base/token_eid/keys/private_keys.h"

#include "base/token_eid/card/card_access.h"
#include "base/token_eid/card/card_crypto.h"
#include "base/token_eid/containers/containers.h"
#include "base/token_eid/eid_dialect.h"
#include "base/token_eid/login/authenticator_worker.h"
#include "token/card_token.h"
#include "token/error_lines.h"
#include "token/operations/signature_context.h"
#include "token/require.h"

namespace eid {
namespace {

CSecureBytes GetOutput(CKeyAsymetric& key)
{
    CSecureBytes output(key.GetOutput(nullptr));
    key.GetOutput(output.data());
    return output;
}

void RequireRsaPrivateKey(const CP11Object& key, size_t blockLength)
{
    Require(key.GetULong(CKA_CLASS) == CKO_PRIVATE_KEY, CKR_KEY_TYPE_INCONSISTENT, kWrongClassLine);
    bool found = false;
    const CK_KEY_TYPE keyType = key.GetULong(CKA_KEY_TYPE, &found);
    Require(found && keyType == CKK_RSA, CKR_KEY_TYPE_INCONSISTENT, kWrongKeyTypeLine);
    CK_ULONG modulusLength = 0;
    key.GetBytes(CKA_MODULUS, &modulusLength);
    Require(modulusLength == blockLength, CKR_KEY_TYPE_INCONSISTENT);
}

void SignOnCard(BKMD_CARD_DATA& card, const CKeyContainer& container, CSecureBytes& block)
{
    CCardBuffer signature;
    RequireSuccess(
        BKMD_RSASign(card, container.GetIndex(), container.GetKeyNumber(), block.data(), block.size(), signature, true),
        "BKMD_RSASign");
    Require(signature.GetLength() == block.size(), CKR_DEVICE_ERROR);
    block.assign(signature.begin(), signature.end());
}

void DecryptOnCard(BKMD_CARD_DATA& card, const CKeyContainer& container, CSecureBytes& block)
{
    size_t length = block.size();
    RequireSuccess(BKMD_RSADecrypt(card, container.GetIndex(), container.GetKeyNumber(), block.data(), length),
                   "BKMD_RSADecrypt");
    Require(length == block.size(), CKR_DEVICE_ERROR); // else the end of the cryptogram would pass for plaintext
}

} // namespace

CK_ULONG CPrivateKeys::Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG)
{
    CSecureBytes block = GetOutput(key);
    applyKey(key, block, EUse::Sign);
    std::copy(block.begin(), block.end(), signature);
    return block.size();
}

CSecureBytes CPrivateKeys::Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length)
{
    CSecureBytes block(cryptogram, cryptogram + length);
    applyKey(key, block, EUse::Decrypt);
    RequireDone(key.Process(block.data(), block.size()), key);
    return GetOutput(key);
}

void CPrivateKeys::applyKey(const CKeyAsymetric& key, CSecureBytes& block, EUse use)
{
    const CCardLock lock = m_card.Lock();
    const CAuthenticatorWorker worker(m_login, true);
    cryptPrivateRSA(*m_token.GetObject(GetKeyHandle(key)), block, use);
}

void CPrivateKeys::cryptPrivateRSA(const CP11Object& key, CSecureBytes& block, EUse use)
{
    const auto work = [&] {
        RequireRsaPrivateKey(key, block.size());
        const CKeyContainer& container = *m_containers.findContainer(key.GetHandle(), ELookup::Exception);
        Require(!container.IsSuperseded(), CKR_OBJECT_HANDLE_INVALID); // the card has another key in its place
        LogPrint(LOG_INFO, "Container number : %d\n", container.GetIndex());
        LogPrint(LOG_INFO, "Key number : %d\n", container.GetKeyNumber());

        const CSecureBytes given = block;
        m_containers.runWithKey(container, [&] {
            CCardCrypto crypto(m_card.GetContext());
            Require(crypto.OpenSession(BK_MD_SM_LEVEL_KEY_USE) == 0, CKR_GENERAL_ERROR);
            (use == EUse::Sign ? SignOnCard : DecryptOnCard)(m_card.GetContext(), container, block);
        });
        // Deciphering is the same step for the key. Its check tells nothing of the padding, which is removed later.
        RequireRightResult(m_containers, container,
                           {KEY_MECH_RSA_RAW, {given.data(), given.size()}, {block.data(), block.size()}});
    };
    CLogFrame("CP11Token_eiD::cryptPrivateRSA", "%p,%p,%s", static_cast<const void*>(&key),
              static_cast<void*>(block.data()), use == EUse::Sign ? "SIGN" : "DECRYPT")
        .FailsWith(kEidDashFailure)
        .Run(work);
}

} // namespace eid
