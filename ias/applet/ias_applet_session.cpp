/// How a session of secure messaging begins, and whether there is one.
#include "ias/applet/ias_applet.h"
#include "ias/applet/mutual_auth.h"

#include "common/log/log.h"

bool c_ias_applet::mutual_authenticate_status(bool* authenticated)
{
    const bool had_session = is_protecting();
    return ask(__func__, {0x00, 0x82, 0x00, 0x00}, authenticated) ||
           // Any refusal says no, and so does the end of the session, whoever ended it: callers then begin another one
           // before they send a PIN.
           check(get_last_error() == kScardWrongChv || (had_session && !is_protecting()), get_last_error());
}

bool c_ias_applet::secure_messaging_status(bool* running)
{
    *running = is_protecting() && !is_session_lost();
    // Within a transaction only our own commands can end a session, and the transport notices that.
    if (!*running || get_sm_provider()->get_epoch() != 0)
        return finish(0);
    return mutual_authenticate_status(running);
}

bool c_ias_applet::mutual_authenticate(int key_set, c_ias_sm_provider* provider)
{
    if (provider == nullptr)
        provider = get_sm_provider();
    LogEnter("c_ias_applet::mutual_authenticate(%d,%p)\n", key_set, static_cast<void*>(provider));
    const bool authenticated = authenticate_mutually(key_set, dynamic_cast<c_ias_aes_provider*>(provider));
    if (!authenticated && provider != nullptr)
        provider->end_session();
    LogLeave("c_ias_applet::mutual_authenticate( %s )\n", TrueFalse(authenticated));
    return authenticated;
}

bool c_ias_applet::authenticate_mutually(int key_set, c_ias_aes_provider* provider)
{
    const s_ias_aes_keys* keys = provider != nullptr ? provider->get_keys(key_set) : nullptr;
    if (keys == nullptr)
        return refuse(kNteBadAlgId);

    // All of it travels in plain.
    const unsigned long flags = provider->is_lost() ? kSmOn : provider->get_flags();
    provider->end_session();
    if (get_sm_provider() != nullptr)
        get_sm_provider()->end_session();

    c_ias_mutual_auth authentication(*keys);
    uint8_t serial[kCplcSerialLength];
    uint8_t challenge[kIasChallengeLength];
    if (!get_card_serial(serial) || !get_challenge(challenge, sizeof challenge))
        return false;
    uint8_t proof[c_ias_mutual_auth::kProofLength];
    if (!authentication.make_proof(challenge, serial, proof))
        return finish(kNteFail);
    CBuffer answer;
    const s_ias_command command{0x00, 0x82, 0x00, static_cast<uint8_t>(key_set), {proof, sizeof proof}, sizeof proof};
    if (!send("external_authenticate", command, &answer))
        return false;
    if (!authentication.begin_session(answer, *provider, get_channel_connection()->GetEpoch()))
        return finish(kScardUnexpected);
    provider->set_flags(flags);
    return true;
}
