/// Signing with the key of a container, and the PIN that a signature key asks for each time.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/containers/key_slot.h"
#include "md/notified_step.h"
#include "md/operations/card_algorithms.h"
#include "md/pins/pin_status.h"
#include "md/refusal.h"
#include "pinui/module/ui_pin_manager.h"

namespace {

/// The card takes the data in an element whose length has one byte.
constexpr uint64_t kMaxDataLength = 255;

void CheckSignArguments(const char* algorithm, const void* data, uint64_t length, const uint64_t* signatureLength)
{
    if (algorithm == nullptr || data == nullptr || length == 0 || length > kMaxDataLength || signatureLength == nullptr)
        Refuse(kScardInvalidParameter, "Invalid parameter [pMechanism=%p,pbData=%p,cbData=0x%.8lx,pulSignature=%p)].\n",
               static_cast<const void*>(algorithm), data, length, static_cast<const void*>(signatureLength));
}

void RequireSigningKey(const md_key_slot& slot, uint8_t index)
{
    if (slot.Allows(kKeyMaySign))
        return;
    LogPrint(LOG_ERROR, "Invalid key usage!\n");
    Refuse(kScardInvalidParameter, "Invalid parameter [bContainerIndex=%d].\n", index);
}

} // namespace

void CMDWrapper::AskForSignaturePin(unsigned long role)
{
    CUIPinManager manager;
    const unsigned long result =
        m_pinFactory->Authenticate(&manager, role, MD_PIN_FLAG_PINPAD | MD_PIN_FLAG_SIGNATURE, nullptr, nullptr);
    require_ias(result == 0, result);
    CheckCard();
    uint64_t length = 0;
    const uint8_t* pin = manager.GetParamBinary(UI_PIN_PP_VALUE_CURRENT, &length);
    if (pin != nullptr && length > 0) // else the card has checked the entry by now
        require_ias(AuthenticateRolePin(role, pin, length, nullptr, true), *this);
}

uint8_t CMDWrapper::PrepareSignaturePin(const md_key_slot& slot)
{
    uint8_t state = kSignPinNone;
    require_ias(m_card->sign_pin_state_read(&state), *m_card);
    const unsigned long role = state != kSignPinNone ? slot.ReadGuardingRole(*m_card, kKeySignEnvironment) : ROLE_USER;

    c_ias_applet_pin pin;
    ReadPinObject(GetPinReference(role), pin);
    if (NeedsFirstChange(GetPinReference(role), pin)) {
        const bool hasPinPad = CPinPad::CheckPinPad(Applet().get_channel(), Applet().get_channel_connection(), nullptr);
        RunFirstChange(role, hasPinPad ? MD_PIN_FLAG_PINPAD : 0);
    }

    const std::optional<bool> verified = QueryRolePin(Applet(), role);
    if (verified)
        LogPrint(LOG_INFO, "### ROLE_USER(SIG PIN) %sauthenticated!\n", *verified ? "" : "NOT ");
    if (!verified.value_or(false)) {
        require_ias(verified || Applet().get_last_error() != kScardCommError, Applet()); // no dialog without a card
        require_ias(m_pinFactory != nullptr, kScardSecurityViolation);
        AskForSignaturePin(role);
    }
    return state;
}

bool CMDWrapper::SignData(uint8_t index, const char* algorithm, const void* data, uint64_t length, void* signature,
                          uint64_t* signatureLength)
{
    LogEnter("CMDWrapper::SignData(0x%.8lx,%p,%p,0x%.8lx,%p,%p)\n", uint64_t{index},
             static_cast<const void*>(algorithm), data, length, signature, static_cast<void*>(signatureLength));
    const auto checkArguments = [&] { CheckSignArguments(algorithm, data, length, signatureLength); };
    return Run(__func__, checkArguments, [&] {
        const md_key_slot slot = RequireContainerSlot(*m_card, index, RefreshesKeyMap());
        RequireSigningKey(slot, index);
        const uint64_t needed = slot.ReadKeyKind(Applet(), index).get_signature_length();
        const uint8_t identifier = RequireSignatureAlgorithm(algorithm, length);
        if (signature == nullptr || *signatureLength < needed) {
            *signatureLength = needed;
            require_ias(signature == nullptr, kErrorMoreData);
            return;
        }
        c_ias_crt_dst dst;
        require_ias(dst.set_byte(kCrtAlgorithm, identifier) && dst.set_byte(kCrtKeyReference, slot.reference),
                    kErrorNotEnoughMemory);
        require_ias(Applet().get_sm_provider() != nullptr, kScardUnexpected);
        // A card without a signature PIN takes the user's PIN for it, and forgets that with the signature.
        const bool spendsUserPin = slot.info.is_signature_key() && PrepareSignaturePin(slot) == kSignPinNone;

        CMDNotify notify(m_card);
        require_ias(notify.OnSignDataBegin(0, index, slot.IsForSigning(), algorithm, data, length), notify);
        RunAndTell(notify, &CMDNotify::OnSignDataEnd, [&] {
            PrepareSecureChannel(nullptr);
            require_ias(Applet().mse_set(dst) && Applet().pso_hash_set(data, length) &&
                            Applet().pso_sign(signature, needed),
                        Applet());
        });
        *signatureLength = needed;

        if (spendsUserPin) {
            require_ias(m_pinFactory != nullptr, kScardCardNotAuthenticated);
            AskForSignaturePin(ROLE_USER);
        }
    });
}
