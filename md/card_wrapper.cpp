/// The wrapper object, and the frame around each of its operations.
#include "md/card_wrapper.h"

#include "common/log/log.h"

#include <utility>

namespace {

constexpr uint8_t kPinPolicyTev = 2;

} // namespace

CMDWrapper::CMDWrapper(c_ias_card* card) : m_card(card) { CreatePinPolicy(); }

CMDWrapper::CMDWrapper(CMDPinFactory* pinFactory, c_ias_card* card) : CMDWrapper(card) { m_pinFactory = pinFactory; }

CMDWrapper::CMDWrapper(CMDWrapperConfig* config, c_ias_card* card) : CMDWrapper(card) { m_config = config; }

void CMDWrapper::CreatePinPolicy()
{
    uint8_t policy = 0;
    // The null test lets a wrapper be built without a card; it then simply has no policy from
    // here.
    if (m_card != nullptr && m_card->get_value_byte(kCardPinPolicy, &policy) && policy == kPinPolicyTev)
        m_pinPolicy = std::make_unique<CMDPinPolicy_Tev>();
}

std::unique_ptr<CMDPinPolicy> CMDWrapper::SetPinPolicy(std::unique_ptr<CMDPinPolicy> policy)
{
    return std::exchange(m_pinPolicy, std::move(policy));
}

bool CMDWrapper::BypassesCacheFile() const
{
    return m_config != nullptr && m_config->IsEnabledConfig(MD_CONFIG_BYPASS_CACHE_FILE);
}

bool CMDWrapper::Run(const char* name, const CSteps& steps)
{
    return RunWithoutCard(name, [&] { OnCard(steps); });
}

bool CMDWrapper::Run(const char* name, const CSteps& checkArguments, const CSteps& steps)
{
    return RunWithoutCard(name, [&] {
        // Tested before the arguments, so a missing card gives kScardInvalidParameter whatever
        // they are. Both tests run before OnCard opens a transaction.
        require_ias(m_card != nullptr, kScardInvalidParameter);
        checkArguments();
        OnCard(steps);
    });
}

bool CMDWrapper::RunWithoutCard(const char* name, const CSteps& steps) { return Leave(name, Attempt(name, steps)); }

bool CMDWrapper::Attempt(const char* name, const CSteps& steps)
{
    m_lastError = 0;
    // Steps may call other operations of this wrapper, which overwrite m_lastError. This
    // assignment comes last, so a nested error that the steps ignore still ends as 0 here.
    m_lastError = get_error_of(steps);
    if (m_lastError != 0)
        LogPrint(LOG_ERROR, "CMDWrapper::%s (0x%.8lx).\n", name, m_lastError);
    return m_lastError == 0;
}

bool CMDWrapper::Leave(const char* name, bool result)
{
    LogLeave("CMDWrapper::%s() [ %s ]\n", name, TrueFalse(result));
    return result;
}

void CMDWrapper::OnCard(const CSteps& steps)
{
    // Applet() dereferences m_card, and the two-argument Run arrives here without a test of its
    // own.
    require_ias(m_card != nullptr, kScardInvalidParameter);
    // Held until the function returns or throws. The applet check must stay inside it, or another
    // program could select its own applet between the check and the steps.
    const CChannelLocker locker(Applet().get_channel(), Applet().get_channel_connection());
    require_ias(locker.IsHeld(), kScardCommError);
    CheckCard();
    steps();
}

void CMDWrapper::CheckCard()
{
    require_ias(m_card != nullptr, kScardInvalidParameter);
    if (m_card->is_applet_checked())
        return;
    require_ias(EnsureAppletSelected(m_card), Applet());
    // Reached only after success, so a failed selection is tried again by the next operation.
    m_card->mark_applet_checked();
}
