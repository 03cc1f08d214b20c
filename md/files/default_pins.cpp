/// The PINs that some cards are delivered with, and the card's note on which of them are still in use.
#include "common/log/log.h"
#include "md/card_wrapper.h"

namespace {

constexpr struct
{
    unsigned long role;
    uint64_t flag; // on the card
} kDefaultPins[] = {{ROLE_USER, kPinDefaultUser}, {ROLE_ADMIN, kPinDefaultAdmin}};

/// 0 for a role without a default PIN.
uint64_t GetDefaultFlag(unsigned long role)
{
    for (const auto& pin : kDefaultPins)
        if (pin.role == role)
            return pin.flag;
    return 0;
}

} // namespace

bool CMDWrapper::UsesDefaultPins() const
{
    uint8_t value = 0;
    return m_card != nullptr && m_card->get_value_byte(kCardDefaultPins, &value) && value != 0;
}

bool CMDWrapper::CardPinDefaultIsSupported()
{
    LogEnter("CMDWrapper::CardPinDefaultIsSupported()\n");
    m_lastError = get_error_of([&] { require_ias(UsesDefaultPins(), kScardUnexpected); }); // an answer: no error line
    return Leave(__func__, m_lastError == 0);
}

bool CMDWrapper::CardPinDefaultConstruct(unsigned long role, uint8_t (&block)[kIasPinBlock])
{
    LogEnter("CMDWrapper::CardPinDefaultConstruct(0x%.8lx,%p)\n", role, static_cast<void*>(block));
    return RunWithoutCard(__func__, [&] {
        require_ias(m_card != nullptr, kScardInvalidParameter);
        require_ias(UsesDefaultPins() && GetDefaultFlag(role) != 0 &&
                        m_card->pin_default_construct(static_cast<int>(role), block),
                    kScardUnexpected);
    });
}

bool CMDWrapper::CardPinDefaultVerify(unsigned long role)
{
    LogEnter("CMDWrapper::CardPinDefaultVerify(0x%.8lx)\n", role);
    return Run(__func__, [&] {
        uint8_t block[kIasPinBlock];
        const CScopedWipe wipe(block);
        require_ias(CardPinDefaultConstruct(role, block), *this);
        RestoreSecureChannel();
        RequirePinAccepted(Applet().pin_verify(GetPinReference(role), block, sizeof block), nullptr);
    });
}

bool CMDWrapper::CardPinDefaultStateSet(unsigned long role, bool changed)
{
    LogEnter("CMDWrapper::CardPinDefaultStateSet(0x%.8lx,%s)\n", role, TrueFalse(changed));
    return Run(__func__, [&] {
        uint64_t state = 0;
        require_ias(UsesDefaultPins() && m_card->pin_default_state_read(&state), kScardUnexpected);
        const uint64_t flag = GetDefaultFlag(role);
        require_ias(m_card->pin_default_state_write(changed ? state & ~flag : state | flag), kScardUnexpected);
    });
}

bool CMDWrapper::CardPinDefaultStateGet(unsigned long* roles)
{
    LogEnter("CMDWrapper::CardPinDefaultStateGet(%p)\n", static_cast<void*>(roles));
    if (roles != nullptr)
        *roles = 0;
    return RunWithoutCard(__func__, [&] {
        require_ias(m_card != nullptr, kScardInvalidParameter);
        uint64_t state = 0;
        if (UsesDefaultPins())
            OnCard([&] { require_ias(m_card->pin_default_state_read(&state), kScardUnexpected); });
        for (const auto& pin : kDefaultPins)
            if (roles != nullptr && (state & pin.flag) != 0)
                *roles |= 1ul << pin.role;
    });
}
