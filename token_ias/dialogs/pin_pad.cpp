/// The token's share in an entry on the PIN pad: times, language, lengths and prompts. The card's command is the
/// wrapper's.
#include "pinui/module/ui_pin_manager.h"
#include "token/card_token.h"
#include "token/pins/pin_pad_fields.h"
#include "token/pins/pin_settings.h"
#include "token_ias/card/card_access.h"
#include "token_ias/dialogs/pin_dialogs.h"

#include <PCSC/reader.h>
#include <algorithm>

namespace {

constexpr unsigned long kPukFlagsMask = 0xF0000000;

constexpr uint8_t kPinBlockString = 0x0F; // a block of the largest size, without a length in it

// Where the two PIN blocks of a command begin.
constexpr uint8_t kFirstBlock = 0;
constexpr uint8_t kSecondBlock = 16;

/// Which PINs the reader asks for in a change, and where it puts them.
struct change_layout
{
    uint8_t oldOffset;
    uint8_t newOffset;
    uint8_t confirmation;
    uint8_t promptCount;
    uint8_t prompts[3];
};

// For a first PIN the first block holds the card's default PIN, which no entry may overwrite.
constexpr change_layout kFirstPinAfterEntry = {
    kSecondBlock, kSecondBlock, kCurrentAndNew, 3, {kEnter, kEnterNew, kConfirm}};
constexpr change_layout kFirstPin = {kSecondBlock, kSecondBlock, kNewOnly, 2, {kEnterNew, kConfirm, kEnter}};
constexpr change_layout kChange = {kFirstBlock, kSecondBlock, kCurrentAndNew, 3, {kEnter, kEnterNew, kConfirm}};
constexpr change_layout kUnblockByAdminKey = {kFirstBlock, kFirstBlock, kNewOnly, 2, {kEnterNew, kConfirm, kConfirm}};

/// Null for an operation that is no change.
const change_layout* FindLayout(unsigned long operation, unsigned long flags)
{
    switch (operation & kOperationCodeMask) {
    case PINPAD_OP_MODIFY_NEW:
        return (operation & kPukFlagsMask) || (flags & MD_PIN_FLAG_NOT_INITIALIZED) ? &kFirstPin : &kFirstPinAfterEntry;
    case PINPAD_OP_MODIFY:
        return &kChange;
    case PINPAD_OP_UNBLOCK:
        return flags & MD_PIN_FLAG_ANY_UNBLOCK_STATE ? &kUnblockByAdminKey : &kChange;
    default:
        return nullptr;
    }
}

/// wPINMaxExtraDigit: the shortest length in the high byte, the longest in the low one. The manager may be null.
uint16_t GetLengths(const CP11CardToken& token, const CUIPinManager* manager, unsigned long operation)
{
    const auto join = [](uint64_t shortest, uint64_t longest) {
        return static_cast<uint16_t>((shortest << 8) + longest);
    };
    if (manager == nullptr)
        return join(token.GetULong(TOKEN_A_MIN_PIN_LEN), token.GetULong(TOKEN_A_MAX_PIN_LEN));
    if ((operation & kOperationCodeMask) == PINPAD_OP_UNBLOCK)
        return join(manager->GetParamLong(UI_PIN_PP_VALUE_NEW_MIN_SIZE),
                    manager->GetParamLong(UI_PIN_PP_VALUE_NEW_MAX_SIZE));
    return join(manager->GetParamLong(UI_PIN_PP_VALUE_CURRENT_MIN_SIZE),
                manager->GetParamLong(UI_PIN_PP_VALUE_CURRENT_MAX_SIZE));
}

template <typename Structure>
void FillCommonFields(Structure& structure, const CP11CardToken& token, uint16_t lengths)
{
    structure.bTimerOut = structure.bTimerOut2 = GetPinPadSeconds(token.GetULong(CKA_ICUSTOM_TOKEN_DLGTIMEOUT));
    structure.wLangId = GetPinPadLanguage(token.GetString(CKA_CUSTOM_TOKEN_LANGUAGE));
    structure.wPINMaxExtraDigit = lengths;
    structure.bmFormatString = kAsciiFromFirstByte;
    structure.bmPINBlockString = kPinBlockString;
    structure.bmPINLengthFormat = 0;
    std::fill(std::begin(structure.bTeoPrologue), std::end(structure.bTeoPrologue), uint8_t{0});
}

void FillPrompt(PIN_VERIFY_STRUCTURE& structure)
{
    structure.bEntryValidationCondition = kEndsWithEnter;
    structure.bNumberMessage = 1;
    structure.bMsgIndex = kEnter;
}

void FillLayout(PIN_MODIFY_STRUCTURE& structure, const change_layout& layout)
{
    structure.bInsertionOffsetOld = layout.oldOffset;
    structure.bInsertionOffsetNew = layout.newOffset;
    structure.bConfirmPIN = layout.confirmation;
    structure.bEntryValidationCondition = kEndsWithEnter;
    structure.bNumberMessage = layout.promptCount;
    structure.bMsgIndex1 = layout.prompts[0];
    structure.bMsgIndex2 = layout.prompts[1];
    structure.bMsgIndex3 = layout.prompts[2];
}

/// Calls a wrapper that knows the context, when there is one.
template <typename Call>
auto CallWrapper(const CCardAccess& card, PinPadOperationCtx* context, const Call& call)
{
    CMDWrapper wrapper = card.MakeWrapper();
    if (context != nullptr)
        wrapper.PinPadOperationCtxSet(context);
    return call(wrapper);
}

} // namespace

unsigned long CPinDialogs::PinPadDataInit(unsigned long operation)
{
    return CMethodFrame(m_token.GetDialect(), __func__, operation).Run([&] {
        return CallWrapper(m_card, m_pinPadOperation.get(),
                           [&](CMDWrapper& wrapper) { return wrapper.PinPadDataInit(operation); });
    });
}

unsigned long CPinDialogs::PinPadDataModify(unsigned long operation, void* structure, unsigned long size)
{
    return CMethodFrame(m_token.GetDialect(), __func__, operation, structure, size).Run([&] {
        const uint16_t lengths = GetLengths(m_token, m_activePinManager, operation);
        if ((operation & kOperationCodeMask) == PINPAD_OP_VERIFY) {
            auto& verify = *static_cast<PIN_VERIFY_STRUCTURE*>(structure);
            FillCommonFields(verify, m_token, lengths);
            FillPrompt(verify);
        } else {
            auto& modify = *static_cast<PIN_MODIFY_STRUCTURE*>(structure);
            FillCommonFields(modify, m_token, lengths);
            if (const change_layout* layout = FindLayout(operation, m_pinPadOperation ? m_pinPadOperation->flags : 0))
                FillLayout(modify, *layout);
        }
        return CallWrapper(m_card, m_pinPadOperation.get(),
                           [&](CMDWrapper& wrapper) { return wrapper.PinPadDataModify(operation, structure, size); });
    });
}

void CPinDialogs::PinPadDataFinal(unsigned long operation, const void* data, unsigned long length)
{
    CMethodFrame(m_token.GetDialect(), __func__, operation, data, length).Run([&] {
        m_isPinPadFinished = true;
        CallWrapper(m_card, m_pinPadOperation.get(),
                    [&](CMDWrapper& wrapper) { wrapper.PinPadDataFinal(operation, data, length); });
    });
}

bool CPinDialogs::IsSpeEnabled(const char* readerName)
{
    return CMethodFrame(m_token.GetDialect(), __func__, readerName).Run([&] {
        const auto* files = reinterpret_cast<const char*>(m_token.GetBytes(CKA_IAS_TOKEN_CONFIGURATION_PATH));
        return IsPinPadAllowed(readerName, files, [](const std::string& name, const std::string& entry) {
            return name.find(entry) != std::string::npos;
        });
    });
}

// --- the context

void CPinDialogs::CreatePinPadContext(unsigned long role, unsigned long flags, std::optional<unsigned long> unblockRole)
{
    ReleasePinPadContext();
    m_isPinPadFinished = false;
    CMDWrapper wrapper = m_card.MakeWrapper();
    if (unblockRole ? wrapper.PinPadOperationCtxInit2(&m_pinPadOperation, role, *unblockRole, flags)
                    : wrapper.PinPadOperationCtxInit(&m_pinPadOperation, role, flags))
        return;
    ReleasePinPadContext();
    throw CP11Exception(CKR_HOST_MEMORY);
}

CSecureBytes CPinDialogs::readSessionPin() const
{
    CSecureBytes pin(kSessionPinLength);
    pin.resize(CallWrapper(m_card, m_pinPadOperation.get(), [&](const CMDWrapper& wrapper) {
        return wrapper.PinPadOperationCtxGetData(pin.data(), pin.size());
    }));
    return pin;
}

CSecureBytes CPinDialogs::GetPinPadResult()
{
    if (m_pinPadOperation == nullptr)
        return {};
    if (!m_isPinPadFinished)
        PinPadDataFinal(PINPAD_OP_VERIFY, nullptr, 0);
    return readSessionPin();
}

void CPinDialogs::ReleasePinPadContext()
{
    if (m_pinPadOperation != nullptr)
        m_card.MakeWrapper().PinPadOperationCtxRelease(std::move(m_pinPadOperation));
}
