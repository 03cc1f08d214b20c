#include "token_ias/keys/private_keys.h"

#include "token/card_token.h"
#include "token/require.h"
#include "token_ias/card/card_access.h"
#include "token_ias/card/pin_refusals.h"
#include "token_ias/containers/containers.h"
#include "token_ias/ias_dialect.h"
#include "token_ias/keys/card_algorithms.h"
#include "token_ias/login/authenticator_worker.h"
#include "token_ias/login/login_state.h"
#include "token_ias/variant/seal_signing.h"

namespace {

/// Passes a wrapper's requests on to the dialogs, and notices when one of them changes a PIN.
class CPinChangeWatch final : public CMDPinFactory
{
public:
    explicit CPinChangeWatch(CMDPinFactory& dialogs) : m_dialogs(dialogs) {}

    bool HasSeenChange() const { return m_hasSeenChange; }

    unsigned long UnblockAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                       unsigned long* length) override
    {
        return m_dialogs.UnblockAuthenticator(manager, role, flags, data, length);
    }
    unsigned long ChangeAuthenticator(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                                      unsigned long* length) override
    {
        const unsigned long result = m_dialogs.ChangeAuthenticator(manager, role, flags, data, length);
        m_hasSeenChange |= result == CKR_OK;
        return result;
    }
    unsigned long Authenticate(CUIPinManager* manager, unsigned long role, unsigned long flags, uint8_t* data,
                               unsigned long* length) override
    {
        return m_dialogs.Authenticate(manager, role, flags, data, length);
    }

private:
    CMDPinFactory& m_dialogs;
    bool m_hasSeenChange = false;
};

} // namespace

CK_ULONG CPrivateKeys::GetSignatureLength(CKeyAsymetric& key)
{
    const bool isEc = m_token.GetObject(GetKeyHandle(key))->GetULong(CKA_KEY_TYPE) == CKK_EC;
    return GetKeyBytes(key) * (isEc ? 2 : 1);
}

CK_ULONG CPrivateKeys::Sign(CKeyAsymetric& key, CK_BYTE* signature, CK_ULONG room)
{
    const CChannelLocker lock = m_card.Lock();
    const CP11Object& object = *m_token.GetObject(GetKeyHandle(key));
    const CKeyContainer& container = *m_containers.findContainer(object.GetHandle(), ELookup::Exception);
    const unsigned long role = readSigningRole(container.GetIndex());
    const signing_pin pin = chooseSigningPin(m_token, m_login.GetPinCache(), container, role,
                                             {&m_login.GetAuthenticator(), m_login.IsEmulated()});

    const CAuthenticatorWorker worker(*pin.authenticator, !pin.isEmulated);
    const signing_input input = PrepareSigningInput(key);
    const std::vector<uint8_t> made =
        m_containers.runWithKey(container, [&] { return signPrivate(object, input, room); });
    if (pin.isEmulated && role == ROLE_3)
        m_card.MakeWrapper().DeactivateSecureMessaging(false); // selecting the applet again could undo the login
    afterSigning(m_card, pin);
    RequireRightSignature(m_containers, container, input, {made.data(), made.size()});

    std::copy(made.begin(), made.end(), signature);
    return made.size();
}

std::vector<uint8_t> CPrivateKeys::signPrivate(const CP11Object& key, const signing_input& input, CK_ULONG room)
{
    const char* name = key.GetULong(CKA_KEY_TYPE) == CKK_EC ? "signPrivateECC" : "signPrivateRSA";
    const char* algorithm = GetSigningAlgorithm(input);
    const CSecureBytes& value = input.value;
    std::vector<uint8_t> signature;
    CMethodFrame(kIasDialect, name, algorithm, &key, value.data(), value.size(), &room).Run([&] {
        CPinChangeWatch dialogs(*m_card.GetPinFactory());
        CMDWrapper wrapper(&dialogs, m_card.GetCard());
        const uint8_t index = findIndex(key);

        uint64_t length = 0;
        if (!wrapper.SignData(index, algorithm, value.data(), value.size(), nullptr, &length))
            throw CP11Exception(GetPinRefusal(wrapper.GetLastError()).value_or(CKR_DEVICE_ERROR));
        Require(length <= room, CKR_DATA_LEN_RANGE);

        signature.resize(length);
        const bool isSigned = wrapper.SignData(index, algorithm, value.data(), value.size(), signature.data(), &length);
        if (dialogs.HasSeenChange()) // or closing a session would take it for another program's change
            (void)m_card.ReadCacheFile(MD_OPERATION_CHANGE_CACHE_PIN);
        if (!isSigned)
            failSigning(index, wrapper.GetLastError());
        signature.resize(length);
    });
    return signature;
}

void CPrivateKeys::failSigning(uint8_t index, unsigned long error)
{
    for (const CK_RV outcome : {CKR_FUNCTION_CANCELED, CKR_PIN_LOCKED, CKR_PIN_INCORRECT})
        Require(error != outcome, outcome); // the wrapper passes on what the dialog returned
    const std::optional<CK_RV> refusal = GetPinRefusal(error);
    if (refusal && readSigningRole(index) == ROLE_3)
        m_login.GetPinCache().clearPinCache();
    throw CP11Exception(refusal.value_or(CKR_DEVICE_ERROR));
}

CSecureBytes CPrivateKeys::Decrypt(CKeyAsymetric& key, const CK_BYTE* cryptogram, CK_ULONG length)
{
    const CChannelLocker lock = m_card.Lock();
    const CAuthenticatorWorker worker(m_login.GetAuthenticator(), true);
    const CP11Object& object = *m_token.GetObject(GetKeyHandle(key));
    CSecureBytes block(cryptogram, cryptogram + length);
    // The card checks the padding. Any further command after a refusal would tell it apart from a success by the time,
    // also where the application hides it, and so help somebody who tries out cryptograms.
    cryptPrivateRSA(GetDecryptionAlgorithm(key), object, block);
    return block;
}

void CPrivateKeys::cryptPrivateRSA(const char* algorithm, const CP11Object& key, CSecureBytes& block)
{
    uint64_t length = 0;
    CMethodFrame(kIasDialect, __func__, reinterpret_cast<CK_ULONG>(algorithm), &key, block.data(), block.size(),
                 &length)
        .Run([&] {
            CMDWrapper wrapper = m_card.MakeWrapper();
            const uint8_t index = findIndex(key);
            Require(wrapper.DecryptData(index, algorithm, block.data(), block.size(), nullptr, &length, 0),
                    CKR_DEVICE_ERROR);
            Require(
                wrapper.DecryptData(index, algorithm, block.data(), block.size(), block.data(), &length, block.size()),
                CKR_DEVICE_ERROR);
            block.resize(length);
        });
}

uint8_t CPrivateKeys::findIndex(const CP11Object& key) const
{
    return m_containers.findContainer(key.GetHandle(), ELookup::Exception)->GetIndex();
}

unsigned long CPrivateKeys::readSigningRole(uint8_t index) const
{
    uint32_t role = ROLE_UNDEFINED;
    return m_card.MakeWrapper().GetContainerRole(index, &role, true) ? role : ROLE_UNDEFINED;
}
