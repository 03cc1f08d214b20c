/// Switches secure messaging on and off, and repairs a card that has lost the static keys for it.
#include "common/log/log.h"
#include "deployment_keys.h"
#include "md/card_wrapper.h"

namespace {

constexpr uint8_t kRepairKeySet = 2;
constexpr uint8_t kRepairEnvironment = 12; // only cards that have it can be repaired
constexpr uint8_t kDiversifiedKeys = 1;

/// Each card has keys of its own then, which the static ones must not replace.
bool HasDiversifiedKeys(const c_ias_card& card)
{
    uint8_t version = 0;
    return card.get_value_byte(kCardKeyDiversification, &version) && version == kDiversifiedKeys;
}

void LogKeyDiversification(const c_ias_card& card)
{
    const uint8_t* version = nullptr;
    uint64_t length = 0;
    if (card.get_value_bytes(kCardKeyDiversification, &version, &length)) {
        LogPrint(LOG_DATA, "MA div key version :\n");
        LogDump(LOG_DATA, version, length);
    }
}

} // namespace

void CMDWrapper::PrepareSecureChannel(CMDNotify* notify)
{
    CheckCard();
    c_ias_applet& applet = Applet();
    c_ias_sm_provider* provider = applet.get_sm_provider();
    require_ias(provider != nullptr, kScardUnexpected);
    const bool wasLost = applet.is_session_lost();

    const unsigned long error = get_error_of([&] {
        bool running = false;
        require_ias(applet.secure_messaging_status(&running), applet);
        if (running)
            return;
        if (!applet.mutual_authenticate(kIasUsualKeySet)) {
            const unsigned long refusal = applet.get_last_error();
            require_ias(refusal == kScardWrongChv && CorrectMutualAuth(), refusal);
            require_ias(applet.mutual_authenticate(kIasUsualKeySet), applet);
        }
        LogPrint(LOG_INFO, "********** SM activated **********\n");
        provider->set_flags(kSmOn);
    });
    if (error == 0)
        return;
    if (wasLost) // the attempt at a repair has switched it off
        provider->set_lost();
    if (notify != nullptr)
        notify->OnSignDataEnd(error);
    throw c_ias_exception(error);
}

void CMDWrapper::RestoreSecureChannel()
{
    if (Applet().is_session_lost())
        PrepareSecureChannel(nullptr);
}

void CMDWrapper::SendEvenInPlain(const CSteps& send)
{
    if (!Applet().is_session_lost())
        return send();
    Applet().get_sm_provider()->switch_off();
    send();
    Applet().get_sm_provider()->set_lost();
}

void CMDWrapper::DeactivateSecureMessaging(bool reselect)
{
    c_ias_sm_provider* provider = m_card != nullptr ? Applet().get_sm_provider() : nullptr;
    if (provider == nullptr)
        return;
    if (provider->get_flags() != kSmOff)
        LogPrint(LOG_INFO, "********** SM deactivated **********\n");
    provider->switch_off();

    get_error_of([&] {
        OnCard([&] {
            c_ias_data_sw_version version;
            if (reselect)
                SelectApplet(Applet());
            else
                (void)Applet().get_data(version);
        });
    });
}

bool CMDWrapper::CorrectMutualAuth()
{
    LogEnter("CMDWrapper::CorrectMutualAuth()\n");
    return RunWithoutCard("CorrectMutualAuth", [this] {
        require_ias(m_card != nullptr, kScardUnexpected);
        LogKeyDiversification(*m_card);
        c_ias_sm_provider* provider = Applet().get_sm_provider();
        require_ias(provider != nullptr && Applet().get_apdu_logger() == nullptr, kScardUnexpected);
        provider->switch_off();

        OnCard([&] {
            c_ias_applet_env environment;
            require_ias(environment.set_byte(kObjectReference, kRepairEnvironment) && Applet().get_data(environment),
                        kScardUnexpected);
            require_ias(!HasDiversifiedKeys(*m_card), kScardUnexpected);

            const unsigned long error = get_error_of([this] { RewriteStaticKeys(); });
            provider->switch_off(); // nothing else is to be done with the rights of this session
            require_ias(error == 0, error);
            require_ias(SelectApplet(Applet()), Applet());
        });
    });
}

void CMDWrapper::RewriteStaticKeys()
{
    c_ias_applet& applet = Applet();
    require_ias(SelectApplet(applet) && applet.mutual_authenticate(kRepairKeySet), applet);
    applet.get_sm_provider()->set_flags(kSmOn);

    c_ias_applet_key_aes keys;
    require_ias(
        keys.set_byte(kObjectReference, kIasUsualKeySet) &&
            keys.set_bytes(kAesMacKey, deployment::kCardMacKey, sizeof deployment::kCardMacKey) &&
            keys.set_bytes(kAesEncryptionKey, deployment::kCardEncryptionKey, sizeof deployment::kCardEncryptionKey),
        kNteFail);
    require_ias(applet.put_data(keys), applet);
}
