/// The card command that a PIN pad completes with the digits, and the steps to a session PIN around the entry.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/pins/pin_block.h"

#include <PCSC/reader.h>

#include <cstddef>

namespace {

constexpr unsigned long kOperationMask = 0xFFFF; // above it stand flags, which change no command

constexpr uint8_t kVerify = 0x20;
constexpr uint8_t kChange = 0x24;
constexpr uint8_t kUnblock = 0x2C;
// P1
constexpr uint8_t kForSessionPin = 0xFC;
constexpr uint8_t kNewPinOnly = 0x10;

constexpr unsigned long kHeaderLength = 5;

CSecureBytes EmptyBlock(bool pattern) { return MakePinBlock({nullptr, 0}, kIasPinBlock, pattern); }

/// What the first entry in the life of a PIN replaces.
CSecureBytes MakeDefaultBlock(c_ias_card& card, const PinPadOperationCtx& context)
{
    if (context.role != ROLE_USER && context.role != ROLE_ADMIN)
        return EmptyBlock(context.padRole);
    uint8_t block[kIasPinBlock];
    const CScopedWipe wipe(block);
    require_ias(card.pin_default_construct(static_cast<int>(context.role), block), card);
    return {std::begin(block), std::end(block)};
}

/// Empty for an operation that has none.
CSecureBytes MakeCommand(c_ias_card& card, const PinPadOperationCtx& context, unsigned long operation)
{
    const auto command = [&context](uint8_t ins, uint8_t p1, const CSecureBytes& first) {
        const CSecureBytes last = EmptyBlock(context.padRole);
        CSecureBytes bytes{0x00, ins, p1, GetPinReference(context.role),
                           static_cast<uint8_t>(first.size() + last.size())};
        bytes.insert(bytes.end(), first.begin(), first.end());
        bytes.insert(bytes.end(), last.begin(), last.end());
        return bytes;
    };
    switch (operation) {
    case PINPAD_OP_VERIFY:
        return command(kVerify, context.flags & MD_PIN_FLAG_RETURN_VALUE ? kForSessionPin : 0, {});
    case PINPAD_OP_MODIFY_NEW:
        return command(context.flags & MD_PIN_FLAG_NOT_INITIALIZED ? kChange : kUnblock, 0,
                       MakeDefaultBlock(card, context));
    case PINPAD_OP_MODIFY:
        return command(kChange, 0, EmptyBlock(context.padRole));
    case PINPAD_OP_UNBLOCK:
        if (context.flags & MD_PIN_FLAG_ANY_UNBLOCK_STATE)
            return command(kUnblock, kNewPinOnly, {});
        return command(kUnblock, 0, EmptyBlock(context.padUnblockRole));
    default:
        return {};
    }
}

/// The structures are packed, so their fields are not aligned.
template <typename Structure>
void PlaceCommand(const CSecureBytes& command, void* structure, unsigned long size)
{
    require_ias(structure != nullptr, kScardInvalidParameter);
    require_ias(size >= offsetof(Structure, abData) + command.size(), kScardInsufficientBuffer);
    auto* bytes = static_cast<uint8_t*>(structure);
    const auto length = static_cast<uint32_t>(command.size());
    memcpy(bytes + offsetof(Structure, ulDataLength), &length, sizeof length);
    memcpy(bytes + offsetof(Structure, abData), command.data(), command.size());
}

unsigned long GetLongestCommand(unsigned long operation)
{
    switch (operation) {
    case PINPAD_OP_VERIFY:
        return kHeaderLength + kIasPinBlock;
    case PINPAD_OP_MODIFY_NEW:
    case PINPAD_OP_MODIFY:
    case PINPAD_OP_UNBLOCK:
        return kHeaderLength + 2 * kIasPinBlock;
    default:
        return 0;
    }
}

bool WantsSessionPin(const PinPadOperationCtx* context)
{
    return context != nullptr && (context->flags & MD_PIN_FLAG_RETURN_VALUE) != 0;
}

void BeginSessionPin(c_ias_applet& applet, PinPadOperationCtx& context)
{
    require_ias(applet.gen_random(context.challenge) &&
                    applet.pin_session_verify_init(GetPinReference(context.role), context.challenge),
                applet);
}

void FetchSessionPin(c_ias_applet& applet, PinPadOperationCtx& context)
{
    require_ias(applet.pin_session_verify_final(GetPinReference(context.role), context.challenge, context.sessionPin),
                applet);
    context.sessionPinLength = sizeof context.sessionPin;
}

} // namespace

unsigned long CMDWrapper::PinPadDataInit(unsigned long operation)
{
    LogEnter("CMDWrapper::PinPadDataInit(0x%.8lx)\n", operation);
    const unsigned long length = GetLongestCommand(operation & kOperationMask);
    LogLeave("CMDWrapper::PinPadDataInit() [ 0x%.8lx ]\n", length);
    return length;
}

unsigned long CMDWrapper::PinPadDataModify(unsigned long operation, void* structure, unsigned long size)
{
    LogEnter("CMDWrapper::PinPadDataModify(0x%.8lx,%p,0x%.8lx)\n", operation, structure, size);
    operation &= kOperationMask;
    const unsigned long error = get_error_of([&] {
        require_ias(m_pinPadContext != nullptr, kScardInvalidHandle);
        // The reader sends the PIN to whichever applet is selected.
        OnCard([&] {
            const CSecureBytes command = MakeCommand(*m_card, *m_pinPadContext, operation);
            if (operation == PINPAD_OP_VERIFY)
                PlaceCommand<PIN_VERIFY_STRUCTURE>(command, structure, size);
            else if (!command.empty())
                PlaceCommand<PIN_MODIFY_STRUCTURE>(command, structure, size);
            if (WantsSessionPin(m_pinPadContext))
                BeginSessionPin(Applet(), *m_pinPadContext);
        });
    });
    LogLeave("CMDWrapper::PinPadDataModify() [ 0x%.8lx ]\n", error);
    return error;
}

void CMDWrapper::PinPadDataFinal(unsigned long operation, const void* data, unsigned long length)
{
    LogEnter("CMDWrapper::PinPadDataFinal(0x%.8lx,%p,0x%.8lx)\n", operation, data, length);
    const unsigned long error = get_error_of([this] {
        if (WantsSessionPin(m_pinPadContext))
            OnCard([this] { FetchSessionPin(Applet(), *m_pinPadContext); });
        DeactivateSecureMessaging(false);
    });
    if (error != 0)
        LogPrint(LOG_ERROR, "CMDWrapper::PinPadDataFinal( 0x%.8lx )\n", error);
    LogLeave("CMDWrapper::PinPadDataFinal() [ ]\n");
}
