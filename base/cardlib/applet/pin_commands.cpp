#include "base/cardlib/applet/pin_commands.h"

#include "base/cardlib/applet/applet_info.h"
#include "base/cardlib/transport/applet_command.h"

using namespace cardlib;

namespace {

constexpr uint8_t kInsVerify = 0x20;

/// The instructions 24 and 26 swap their meaning between old and new applets.
struct pin_instructions
{
    uint8_t change;
    uint8_t unblock;
    uint8_t deauthenticate;
    uint8_t unblockMark; // in the length byte of the first value
};
constexpr pin_instructions kOldApplet = {0x28, 0x26, 0x24, 0x00};
constexpr pin_instructions kNewApplet = {0x24, 0x24, 0x26, 0x80};

constexpr uint8_t kPinPadding[kLongestOwnerPin] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                                                   0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

/// A value for one of the card's PIN entries.
class CPinValue
{
public:
    CPinValue(const BKMD_CARD_INFO& info, uint32_t role, uint32_t kind, const void* data, size_t length)
        : m_info(info), m_kind(kind), m_index(FindPinIndex(info, role, kind)), m_bytes{data, length}
    {}

    bool IsUsable() const { return m_index != BK_MD_INDEX_NONE && (m_bytes.data != nullptr || m_bytes.size == 0); }
    uint8_t GetIndex() const { return m_index; }
    uint32_t GetKind() const { return m_kind; }

    CByteRun GetBytes() const { return m_bytes; }
    CByteRun GetPadding() const { return {kPinPadding, GetPaddedLength() - m_bytes.size}; }
    size_t GetPaddedLength() const { return IsOwnerPin() ? m_info.maximumOwnerPinLength : m_bytes.size; }

    /// As the proof of a role.
    BKMD_RESULT CheckAsPresented() const
    {
        if (IsPin())
            return IsTooLong() ? SCARD_W_WRONG_CHV : 0;
        if (m_kind == BKMD_AUTHENTICATION_DESKEY)
            return m_bytes.size == kDesBlockLength ? 0 : SCARD_W_WRONG_CHV;
        if (m_kind == BKMD_AUTHENTICATION_SESSION_PIN)
            return m_bytes.size == m_info.sessionPinLength ? 0 : SCARD_E_INVALID_PARAMETER;
        return SCARD_E_INVALID_VALUE;
    }

    /// As the entry's new value.
    BKMD_RESULT CheckAsNew() const
    {
        if (m_kind == BKMD_AUTHENTICATION_PIN)
            return IsTooLong() ? SCARD_E_INVALID_PARAMETER : 0;
        if (m_kind == BKMD_AUTHENTICATION_DESKEY)
            return m_bytes.size == kThreeKeyDesLength || m_bytes.size == kThreeKeyDesLength + 1 ? 0 : SCARD_W_WRONG_CHV;
        return SCARD_E_INVALID_VALUE;
    }

    bool BreaksLengthLimits() const
    {
        const BKMD_PIN_INFO& pin = m_info.pins[m_index];
        return IsPin() && pin.lengthLimitsValid &&
               (m_bytes.size < pin.minimumLength || m_bytes.size > pin.maximumLength);
    }

private:
    bool IsPin() const
    {
        return m_kind == BKMD_AUTHENTICATION_PIN || m_kind == BKMD_AUTHENTICATION_PIN_GENERATE_SESSION;
    }
    bool IsOwnerPin() const { return IsPin() && m_info.pins[m_index].kind == BK_MD_PIN_TYPE_OWNER_PIN; }
    bool IsTooLong() const { return m_bytes.size > GetPaddedLength(); }

    const BKMD_CARD_INFO& m_info;
    const uint32_t m_kind;
    const uint8_t m_index;
    const CByteRun m_bytes;
};

BKMD_RESULT GetInstructions(BKMD_CARD_DATA& card, pin_instructions& instructions)
{
    bool old = false;
    const BKMD_RESULT result = IsOldApplet(card, old);
    instructions = old ? kOldApplet : kNewApplet;
    return result;
}

BKMD_RESULT CheckPinAnswer(const BKMD_CARD_DATA& card, bool breaksLengthLimits, int* triesLeft)
{
    const BKMD_RESULT result = BKMD_CheckPinStatus(card, triesLeft);
    return result == SCARD_W_WRONG_CHV && breaksLengthLimits ? SCARD_E_INVALID_CHV : result;
}

BKMD_RESULT TakeSessionPin(const BKMD_CARD_DATA& card, CCardBuffer* sessionPin)
{
    if (sessionPin == nullptr || card.transport.GetDataLength() != card.info.sessionPinLength)
        return SCARD_E_UNEXPECTED;
    sessionPin->Clear();
    return sessionPin->Append(card, card.transport.response, card.transport.GetDataLength());
}

BKMD_RESULT CheckChange(const CPinValue& presented, const CPinValue& fresh)
{
    if (presented.GetKind() != BKMD_AUTHENTICATION_PIN && presented.GetKind() != BKMD_AUTHENTICATION_DESKEY)
        return SCARD_E_INVALID_VALUE;
    if (BKMD_RESULT result = presented.CheckAsPresented())
        return result;
    return fresh.CheckAsNew();
}

BKMD_RESULT SetValue(BKMD_CARD_DATA& card, bool unblock, const CPinValue& presented, const CPinValue& fresh,
                     uint8_t tryLimit, int* triesLeft, bool secure)
{
    if (!presented.IsUsable() || !fresh.IsUsable())
        return SCARD_E_INVALID_VALUE;
    card.info.pinStateChanged = true;
    if (BKMD_RESULT result = CheckChange(presented, fresh))
        return result;
    pin_instructions applet;
    if (BKMD_RESULT result = GetInstructions(card, applet))
        return result;
    // The card would take such a length for the mark, and a part of the value for the new one.
    if ((presented.GetPaddedLength() & applet.unblockMark) != 0)
        return SCARD_E_INVALID_VALUE;

    const uint8_t head[] = {static_cast<uint8_t>(presented.GetPaddedLength() | (unblock ? applet.unblockMark : 0)),
                            tryLimit};
    const CTransportWipe wipe(card.transport);
    if (BKMD_RESULT result = Send(
            card, {unblock ? applet.unblock : applet.change, presented.GetIndex(), fresh.GetIndex()},
            {{head, sizeof head}, presented.GetBytes(), presented.GetPadding(), fresh.GetBytes(), fresh.GetPadding()},
            kWithLe | SecuredIf(secure)))
        return result;
    return CheckPinAnswer(card, presented.BreaksLengthLimits() || fresh.BreaksLengthLimits(), triesLeft);
}

} // namespace

BKMD_RESULT BKMD_Authenticate(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, const void* value, size_t length,
                              CCardBuffer* sessionPin, int* triesLeft, bool secure)
{
    if (BKMD_RESULT result = LoadStaticInfoOnce(card))
        return result;
    const CPinValue pin(card.info, role, kind, value, length);
    if (!pin.IsUsable())
        return SCARD_E_INVALID_VALUE;
    if (BKMD_RESULT result = pin.CheckAsPresented())
        return result;

    // The numbers of the two kinds with session PINs are their bits in P1.
    const uint32_t sessionBits = kind & (BKMD_AUTHENTICATION_SESSION_PIN | BKMD_AUTHENTICATION_PIN_GENERATE_SESSION);
    const CTransportWipe wipe(card.transport);
    if (BKMD_RESULT result = Send(card, {kInsVerify, pin.GetIndex() | sessionBits, 0x00},
                                  {pin.GetBytes(), pin.GetPadding()}, kWithLe | SecuredIf(secure)))
        return result;
    if (BKMD_RESULT result = CheckPinAnswer(card, pin.BreaksLengthLimits(), triesLeft))
        return result;
    return kind == BKMD_AUTHENTICATION_PIN_GENERATE_SESSION ? TakeSessionPin(card, sessionPin) : 0;
}

BKMD_RESULT BKMD_ChangeAuthenticator(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, const void* value,
                                     size_t length, const void* newValue, size_t newLength, uint8_t tryLimit,
                                     int* triesLeft, bool secure)
{
    if (BKMD_RESULT result = LoadStaticInfoOnce(card))
        return result;
    return SetValue(card, false, {card.info, role, kind, value, length}, {card.info, role, kind, newValue, newLength},
                    tryLimit, triesLeft, secure);
}

BKMD_RESULT BKMD_Unblock(BKMD_CARD_DATA& card, uint32_t role, uint32_t kind, const void* value, size_t length,
                         uint32_t targetRole, uint32_t targetKind, const void* newValue, size_t newLength,
                         uint8_t tryLimit, int* triesLeft, bool secure)
{
    if (BKMD_RESULT result = LoadStaticInfoOnce(card))
        return result;
    return SetValue(card, true, {card.info, role, kind, value, length},
                    {card.info, targetRole, targetKind, newValue, newLength}, tryLimit, triesLeft, secure);
}

BKMD_RESULT BKMD_Deauthenticate(BKMD_CARD_DATA& card, uint32_t role)
{
    pin_instructions applet;
    if (BKMD_RESULT result = GetInstructions(card, applet))
        return result;
    if (BKMD_RESULT result = SendHeader(card, {applet.deauthenticate, role, 0x00}))
        return result;
    return BKMD_Transport_CheckStatus(card.transport, kAnyLength);
}
