/// The context of a PIN-pad operation, from its creation to its release.
#include "common/log/log.h"
#include "md/card_wrapper.h"
#include "md/pins/pin_block.h"

#include <algorithm>

namespace {

/// The error line of these operations has a form of its own.
unsigned long RefuseArgument(const char* name)
{
    LogPrint(LOG_ERROR, "CMDWrapper::%s() [ 0x%.8lx ]\n", name, kScardInvalidParameter);
    return kScardInvalidParameter;
}

} // namespace

bool CMDWrapper::PinPadOperationCtxInit(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                        unsigned long flags)
{
    LogEnter("CMDWrapper::PinPadOperationCtxInit(%p,0x%.8lx,0x%.8lx)\n", static_cast<void*>(context), role, flags);
    return CreatePinPadContext(__func__, context, role, std::nullopt, flags);
}

bool CMDWrapper::PinPadOperationCtxInit2(std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                         unsigned long unblockRole, unsigned long flags)
{
    LogEnter("CMDWrapper::PinPadOperationCtxInit2(%p,0x%.8lx,0x%.8lx,0x%.8lx)\n", static_cast<void*>(context), role,
             unblockRole, flags);
    return CreatePinPadContext(__func__, context, role, unblockRole, flags);
}

bool CMDWrapper::CreatePinPadContext(const char* name, std::unique_ptr<PinPadOperationCtx>* context, unsigned long role,
                                     std::optional<unsigned long> unblockRole, unsigned long flags)
{
    unsigned long error = 0;
    if (context == nullptr || m_card == nullptr) {
        error = RefuseArgument(name);
    } else {
        *context = std::make_unique<PinPadOperationCtx>();
        PinPadOperationCtx& created = **context;
        created.role = role;
        created.unblockRole = unblockRole.value_or(ROLE_UNDEFINED);
        created.flags = flags;
        created.padRole = NeedsPaddingPattern(role, &error);
        created.padUnblockRole = unblockRole && NeedsPaddingPattern(*unblockRole, &error);
    }
    m_lastError = error;
    return Leave("PinPadOperationCtxInit", error == 0);
}

bool CMDWrapper::NeedsPaddingPattern(unsigned long role, unsigned long* error)
{
    CMDPinRules rules;
    if (!GetRolePinPolicyInfo(role, &rules.maxAdjacentChars, &rules.complexity1, &rules.complexity2))
        *error = m_lastError;
    return rules.IsAnySet();
}

bool CMDWrapper::PinPadOperationCtxSet(PinPadOperationCtx* context)
{
    LogEnter("CMDWrapper::PinPadOperationCtxSet(%p)\n", static_cast<void*>(context));
    m_lastError = context != nullptr ? 0 : RefuseArgument(__func__);
    if (context != nullptr)
        m_pinPadContext = context;
    return Leave(__func__, m_lastError == 0);
}

bool CMDWrapper::PinPadOperationCtxRelease(std::unique_ptr<PinPadOperationCtx> context)
{
    LogEnter("CMDWrapper::PinPadOperationCtxRelease(%p)\n", static_cast<void*>(context.get()));
    m_lastError = context != nullptr ? 0 : RefuseArgument(__func__);
    if (m_pinPadContext == context.get())
        m_pinPadContext = nullptr;
    context.reset();
    return Leave(__func__, m_lastError == 0);
}

uint64_t CMDWrapper::PinPadOperationCtxGetData(uint8_t* buffer, uint64_t size) const
{
    if (m_pinPadContext == nullptr || buffer == nullptr || size < m_pinPadContext->sessionPinLength)
        return 0;
    std::copy_n(m_pinPadContext->sessionPin, m_pinPadContext->sessionPinLength, buffer);
    return m_pinPadContext->sessionPinLength;
}
