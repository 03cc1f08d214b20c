/*
 * Proves terminal and card to each other by certificates, then switches on secure messaging with
 * fresh keys. authenticate() ends an older session and has agree_on_keys() send the terminal's
 * certificate, check the card's, make a one-time key pair on the card's curve and derive a common
 * secret. prove() signs the card's challenge together with the new point, and begin_session()
 * compares the card's MAC with its own. A step that fails throws, and authenticate() keeps the
 * error code. Card and credential must be set beforehand.
 */
#include "ias/card/auth_asym.h"

#include "common/log/log.h"
#include "ias/card/ias_card.h"
#include "ias/card/key_gen_logger.h"
#include "ias/card/root_files.h"
#include "ias/records/cv_certificate.h"
#include "ias/transport/aes_provider.h"

#include <cstring>

namespace {

constexpr int kCredentialCount = 2;
constexpr uint64_t kChallengeLength = 8;
constexpr uint64_t kRandomLength = 16; // what the card adds to the common secret
constexpr size_t kSessionKeyLength = 16;

bool is_same(CByteRun run, const void* data, uint64_t length)
{
    // The lengths are compared first, since is_same_secret() takes one length for both sides.
    return run.size == length && is_same_secret(run.data, data, length);
}

/// The card's own certificate, not another card's.
void check_certificate(const c_ias_cv_certificate& certificate, c_ias_applet& applet)
{
    // The signature comes before the holder: a holder's name says nothing until the certificate is
    // known to be genuine.
    certificate.check_signature();
    uint8_t serial[kCplcSerialLength];
    require_ias(applet.get_card_serial(serial), applet);
    require_ias(is_same(certificate.get_holder(), serial, sizeof serial), kNteBadSignature);
}

CBuffer generate_key(CECC& key, uint32_t curve)
{
    set_curve(key, curve);
    CBuffer point;
    uint64_t length = 0;
    // The first GetAttribute() has no buffer and asks for the length, the second fills in the
    // point.
    require_ias(key.GenerateKey() && key.GetAttribute(ECC_A_PUBLIC_POINT, nullptr, &length) &&
                    point.Alloc(length) != nullptr && key.GetAttribute(ECC_A_PUBLIC_POINT, point.GetData(), &length),
                kNteFail);
    return point;
}

/// ECDSA with SHA-256.
CBuffer sign(CByteRun private_key, const CBuffer& data)
{
    CECC key;
    load_private_key(key, private_key);
    require_ias(key.SetParam(KEY_P_MECHANISM, KEY_MECH_ECDSA | DIGEST_SHA256) && key.Init(KEY_OP_SIGN) &&
                    key.Process(data.GetData(), data.GetLength()),
                kNteFail);
    CBuffer signature;
    require_ias(signature.Alloc(key.GetOutput(nullptr)) != nullptr, kNteFail);
    key.GetOutput(signature.GetData());
    return signature;
}

/// The terminal shows that it has made this point just now, and for this card.
CBuffer prove(c_ias_applet& applet, CByteRun private_key, const CBuffer& point)
{
    uint8_t challenge[kChallengeLength];
    uint8_t serial[kCplcSerialLength];
    // The serial is asked for first, so that the signed answer is the next command after the
    // challenge.
    require_ias(applet.get_card_serial(serial) && applet.get_challenge(challenge, sizeof challenge), applet);
    // The card has to put together the same bytes to check the signature: 8 of the challenge, then
    // the serial, then the point.
    CBuffer signed_data(challenge, sizeof challenge, true);
    signed_data.Append(serial, sizeof serial);
    signed_data.Append(point.GetData(), point.GetLength());
    const CBuffer signature = sign(private_key, signed_data);

    // Challenge and serial aren't sent along, as the card knows them.
    c_tlv parts("80", point.GetLength(), point.GetData());
    parts.append_item("9E", signature.GetLength(), signature.GetData());
    const c_tlv proof("7C", parts);
    CBuffer answer;
    require_ias(applet.send("general_authenticate",
                            {0x00, 0x86, 0x00, 0x00, {proof.get_data(), proof.get_length()}, kLeAll}, &answer),
                applet);
    return answer;
}

/// The card shows that it has come to the same keys.
void begin_session(c_ias_aes_provider& provider, unsigned long epoch, CSecureBytes secret, const CBuffer& point,
                   const CBuffer& answer)
{
    const c_tlv parts(answer.GetData(), answer.GetLength(), 1);
    uint64_t length = 0;
    const uint8_t* random = parts.find_value("7C/81", &length);
    require_ias(random != nullptr && length == kRandomLength, kNteBadData);
    // The card's random bytes go behind the secret. The order matters, because the session keys
    // are derived from the whole.
    secret.insert(secret.end(), random, random + length);

    const uint8_t* token = parts.find_value("7C/82", &length);
    uint8_t mac[kIasMacLength];
    // The session has to begin before make_mac(), which needs the new keys. The card's token must
    // be the MAC of the terminal's point; another value shows that the keys differ, and the
    // session is ended again.
    if (!provider.begin_session(secret.data(), secret.size(), kSessionKeyLength, epoch) ||
        !provider.make_mac(point.GetData(), point.GetLength(), mac) || !is_same({token, length}, mac, sizeof mac)) {
        provider.end_session();
        throw c_ias_exception(kNteFail);
    }
}

} // namespace

void c_ias_auth_asym::set_credential(const CByteRun* credential, int count)
{
    // Anything but a full pair clears both runs, so that authenticate() fails with
    // kScardInvalidHandle instead of using an earlier credential.
    const bool complete = credential != nullptr && count == kCredentialCount;
    m_certificate = complete ? credential[0] : CByteRun{nullptr, 0};
    m_private_key = complete ? credential[1] : CByteRun{nullptr, 0};
}

bool c_ias_auth_asym::authenticate()
{
    LogEnter("c_ias_auth_asym::authenticate()\n");
    m_last_error = get_error_of([this] {
        require_ias(m_card != nullptr && m_certificate.data != nullptr && m_private_key.data != nullptr,
                    kScardInvalidHandle);
        c_ias_applet& applet = *m_card->get_applet();
        // The cast also gives null for a provider of another kind, which couldn't hold these keys.
        auto* provider = dynamic_cast<c_ias_aes_provider*>(applet.get_sm_provider());
        require_ias(provider != nullptr, kErrorInvalidHandle);
        provider->end_session(); // all of it travels in plain
        agree_on_keys(applet, *provider);
        // Reached only when the card's MAC was right. After a failure neither the flags nor the
        // logger are touched.
        provider->set_flags(kSmOn);
        applet.set_apdu_logger(m_logger);
        if (m_logger != nullptr)
            m_logger->enable();
    });
    LogLeave("c_ias_auth_asym::authenticate( 0x%.8lx )\n", m_last_error);
    return m_last_error == 0;
}

void c_ias_auth_asym::agree_on_keys(c_ias_applet& applet, c_ias_aes_provider& provider) const
{
    const c_ias_cv_certificate own_certificate(m_certificate.data, m_certificate.size);
    // The card needs the public key in this certificate to check the signature that prove() makes,
    // so it goes first.
    require_ias(applet.send("verify_certificate", {0x00, 0x2A, 0x00, 0xBE, own_certificate.get_value()}), applet);

    CBuffer answer;
    require_ias(applet.send("get_certificate", {0x00, 0xCA, 0x7F, 0x21, {}, kLeAll}, &answer), applet);
    const c_ias_cv_certificate certificate(answer.GetData(), answer.GetLength());
    check_certificate(certificate, applet);

    CECC key;
    CSecureBytes secret;
    // Both points must lie on one curve for Agree(), so the card's certificate decides which. The
    // key pair lasts for this call only, so each session gets a new secret.
    const CBuffer point = generate_key(key, certificate.get_curve());
    const CByteRun card_point = certificate.get_public_point();
    require_ias(key.Agree(card_point.data, card_point.size, secret), kNteBadKey);
    answer = prove(applet, m_private_key, point);
    begin_session(provider, applet.get_channel_connection()->GetEpoch(), std::move(secret), point, answer);
}
