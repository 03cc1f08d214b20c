/// Commands on PINs and on the administrator's key.
#include "ias/applet/ias_applet.h"

#include "common/bytes/secure_bytes.h"
#include "crypto/keys/symmetric_ciphers.h"

namespace {

constexpr uint64_t kBlock = 8; // of a challenge, a response, a session PIN
constexpr uint64_t kMs3Des3KeyLength = 24;

bool has_status(uint8_t reference) { return reference == 0x11 || (reference >= 0x81 && reference <= 0x8F); }

} // namespace

/// Without a value the card would take a command for the question whether the PIN is verified.
bool c_ias_applet::send_pins(const char* name, const s_ias_command& command, CByteRun first, CByteRun second)
{
    CBuffer pins;
    if (first.size == 0 || !pins.Append(first.data, first.size) || !pins.Append(second.data, second.size))
        return refuse(kScardInvalidValue);
    s_ias_command full = command;
    full.data = {pins.GetData(), pins.GetLength()};
    full.secret = true;
    return send(name, full);
}

/// For questions that the status word answers.
bool c_ias_applet::ask(const char* name, const s_ias_command& command, bool* answer)
{
    s_ias_command question = command;
    question.le = kLeOfStatus;
    *answer = send(name, question);
    return *answer || check(get_last_sw() == 0x6300 || get_tries_left(get_last_sw()) >= 0, get_last_error());
}

bool c_ias_applet::pin_verify(uint8_t reference, const void* pin, uint64_t length)
{
    return send_pins(__func__, {0x00, 0x20, 0x00, reference}, {pin, length}, {});
}

bool c_ias_applet::pin_verify_status(uint8_t reference, bool* verified, uint8_t* tries)
{
    if (!has_status(reference))
        return refuse(kScardInvalidValue);
    if (tries != nullptr)
        forget_pin_state(reference); // it may be known without them
    const bool known = ask(__func__, {0x00, 0x20, 0x00, reference}, verified);
    const int left = get_tries_left(get_last_sw());
    if (left >= 0 && tries != nullptr)
        *tries = static_cast<uint8_t>(left);
    return known;
}

bool c_ias_applet::pin_unverify(uint8_t reference) { return send(__func__, {0x00, 0x20, 0xFF, reference}); }

bool c_ias_applet::pin_change(uint8_t reference, const void* current, uint64_t current_length, const void* changed,
                              uint64_t changed_length)
{
    if (changed_length == 0)
        return refuse(kScardInvalidValue);
    return send_pins(__func__, {0x00, 0x24, 0x00, reference}, {current, current_length}, {changed, changed_length});
}

bool c_ias_applet::pin_unblock(uint8_t reference, const void* puk, uint64_t puk_length, const void* changed,
                               uint64_t changed_length)
{
    if (changed_length == 0)
        return refuse(kScardInvalidValue);
    return send_pins(__func__, {0x00, 0x2C, 0x00, reference}, {puk, puk_length}, {changed, changed_length});
}

bool c_ias_applet::pin_unblock_ms_ext_auth(uint8_t reference, const void* changed, uint64_t length)
{
    return send_pins(__func__, {0x00, 0x2C, 0x10, reference}, {changed, length}, {});
}

bool c_ias_applet::pin_session_verify_init(uint8_t reference, const void* challenge)
{
    return send(__func__, {0x00, 0x20, 0xFB, reference, {challenge, kBlock}});
}

bool c_ias_applet::pin_session_verify_final(uint8_t reference, const void* challenge, void* session_pin)
{
    return read_exactly(__func__, {0x00, 0x20, 0xFD, reference, {challenge, kBlock}, kBlock}, session_pin, kBlock);
}

bool c_ias_applet::pin_session_verify(uint8_t reference, const void* session_pin, uint64_t length)
{
    return send_pins(__func__, {0x00, 0x20, 0xFE, reference}, {session_pin, length}, {});
}

bool c_ias_applet::get_challenge(void* challenge, uint64_t length)
{
    return read_exactly(__func__, {0x00, 0x84, 0x00, 0x00, {}, static_cast<int>(length)}, challenge, length);
}

bool c_ias_applet::gen_random(void* random)
{
    return read_exactly(__func__, {0x00, 0x84, 0x00, 0x01, {}, kBlock}, random, kBlock);
}

bool c_ias_applet::ms_3des3_authenticate(const void* response, uint64_t length)
{
    if (response == nullptr || length != kBlock)
        return refuse(kScardWrongChv);
    return send(__func__, {0x00, 0x82, 0x00, 0x31, {response, length}, kNoLe, true});
}

bool c_ias_applet::ms_3des3_authenticate_key(const void* key, uint64_t length)
{
    if (key == nullptr || length != kMs3Des3KeyLength)
        return refuse(kScardInvalidValue);
    uint8_t block[kBlock];
    uint64_t size = sizeof block;
    CScopedWipe wipe(block);
    CDES des; // one block: the mode doesn't matter
    if (!get_challenge(block, sizeof block))
        return false;
    if (!des.SetAttribute(SYM_A_VALUE, key, length) || !des.Init(SYM_DIR_ENCRYPT) ||
        !des.Process(block, sizeof block, block, &size))
        return finish(kNteFail);
    return ms_3des3_authenticate(block, sizeof block);
}

bool c_ias_applet::ms_3des3_authenticate_reset() { return send(__func__, {0x00, 0x82, 0xFF, 0x31}); }

bool c_ias_applet::ms_3des3_authenticate_status(bool* authenticated)
{
    return ask(__func__, {0x00, 0x82, 0x00, 0x31}, authenticated);
}
