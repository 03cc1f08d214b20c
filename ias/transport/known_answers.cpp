#include "ias/transport/known_answers.h"

#include "ias/transport/status_word.h"

#include <utility>

namespace {

constexpr uint16_t kStatusNotVerified = 0x6300;
constexpr uint16_t kStatusBlocked = 0x6983;
constexpr uint16_t kStatusNoSuchPin = 0x6A88;

// P1 of VERIFY.
constexpr uint8_t kWithPin = 0x00;
constexpr uint8_t kWithSessionPin = 0xFE;
constexpr uint8_t kUnverify = 0xFF;

enum class e_kind
{
    // What these tell can change at once outside a transaction.
    pin_state,    // a question
    pin_object,   // a question
    public_key,   // a question
    verification, // concerns the one PIN that it names

    harmless, // changes neither PINs nor keys nor files
    context,  // selects an applet or authenticates; may take verifications back
    key_use,  // may use up a verification, and count that in the PIN object
    key_change,
    file_change,
    unknown, // changing and unblocking PINs, too
};

e_kind get_kind_of_object(CByteRun request)
{
    const auto* tag = static_cast<const uint8_t*>(request.data);
    switch (request.size < 2 ? 0 : tag[0] << 8 | tag[1]) {
    case 0xFF21:
        return e_kind::pin_object;
    case 0xFF25: // RSA
    case 0xFF26: // EC
        return e_kind::public_key;
    default:
        return e_kind::harmless;
    }
}

e_kind get_kind(const s_ias_command& command)
{
    if (command.cla != 0)
        return e_kind::unknown;
    switch (command.ins) {
    case 0x20: // VERIFY
        return command.p1 == kWithPin && command.data.size == 0 ? e_kind::pin_state : e_kind::verification;
    case 0xCB: // GET DATA of an object
        return get_kind_of_object(command.data);
    case 0xA4: // SELECT; by name it may be an applet
        return command.p1 == 0x04 ? e_kind::context : e_kind::harmless;
    case 0x82: // EXTERNAL AUTHENTICATE; without anything it asks for a state
        return command.p1 == 0 && command.data.size == 0 ? e_kind::harmless : e_kind::context;
    case 0x86: // GENERAL AUTHENTICATE
        return e_kind::context;
    case 0x2A: // PERFORM SECURITY OPERATION
        return e_kind::key_use;
    case 0x47: // GENERATE KEY PAIR
    case 0xDB: // PUT DATA
        return e_kind::key_change;
    case 0x22: // MANAGE SECURITY ENVIRONMENT
    case 0x84: // GET CHALLENGE
    case 0xCA: // GET DATA
    case 0xB0: // READ BINARY
    case 0xB1:
        return e_kind::harmless;
    case 0xD6: // UPDATE BINARY
    case 0xD7:
    case 0xE0: // CREATE FILE
    case 0xE4: // DELETE FILE
        return e_kind::file_change;
    default:
        return e_kind::unknown;
    }
}

std::vector<uint8_t> get_request(const s_ias_command& command)
{
    const auto* bytes = static_cast<const uint8_t*>(command.data.data);
    return {bytes, bytes + command.data.size};
}

bool is_not_verified(uint16_t status) { return status == kStatusNotVerified || get_tries_left(status) >= 0; }

} // namespace

void c_ias_known_answers::set_epoch(unsigned long epoch)
{
    if (epoch == m_epoch)
        return;
    m_epoch = epoch;
    forget_pin_states();
    m_pin_objects.clear();
    m_public.merge(m_earlier);
    m_earlier = std::exchange(m_public, {});
}

void c_ias_known_answers::s_public_data::merge(s_public_data& older)
{
    keys.merge(older.keys);
    files.merge(older.files);
}

void c_ias_known_answers::recall_earlier()
{
    m_public.merge(m_earlier);
    forget_earlier();
}

bool c_ias_known_answers::find(const s_ias_command& command, uint16_t* status, CBuffer& answer) const
{
    const e_kind kind = get_kind(command);
    if (kind == e_kind::pin_state) {
        const auto state = m_pin_states.find(command.p2);
        const bool is_missing = m_missing_pins.count(command.p2) > 0;
        if (!is_missing && (state == m_pin_states.end() || state->second.is_doubted))
            return false;
        *status = is_missing ? kStatusNoSuchPin : state->second.status;
        answer.Clear();
        return true;
    }
    if (kind != e_kind::pin_object && kind != e_kind::public_key)
        return false;
    const c_objects& objects = kind == e_kind::pin_object ? m_pin_objects : m_public.keys;
    const auto object = objects.find(get_request(command));
    if (object == objects.end() || !answer.Set(object->second))
        return false;
    *status = kStatusOk;
    return true;
}

bool c_ias_known_answers::find_file(const c_ias_file_place& file, CBuffer& content) const
{
    const auto known = m_public.files.find(file);
    return known != m_public.files.end() && content.Set(known->second);
}

void c_ias_known_answers::learn_file(const c_ias_file_place& file, const CBuffer& content)
{
    if (m_epoch != 0)
        m_public.files[file] = content;
}

void c_ias_known_answers::learn(const s_ias_command& command, uint16_t status, const CBuffer& answer, bool is_protected)
{
    const e_kind kind = status == 0 ? e_kind::unknown : get_kind(command);
    if (m_epoch == 0 && kind <= e_kind::verification)
        return;
    switch (kind) {
    case e_kind::pin_state:
        learn_pin_state(command.p2, status);
        break;
    case e_kind::pin_object:
    case e_kind::public_key:
        if (status == kStatusOk)
            (kind == e_kind::pin_object ? m_pin_objects : m_public.keys)[get_request(command)] = answer;
        break;
    case e_kind::file_change:
        m_public.files.clear();
        forget_earlier();
        [[fallthrough]];
    case e_kind::harmless:
        if (status != kStatusOk) // perhaps for the lack of a right that was thought to be there
            doubt_verified_pins();
        break;
    case e_kind::context:
        doubt_verified_pins();
        m_denied_pins.clear();
        break;
    case e_kind::verification:
        learn_verification(command, status);
        break;
    case e_kind::key_change:
        m_public.keys.clear();
        forget_earlier();
        [[fallthrough]];
    case e_kind::key_use:
        m_pin_objects.clear();
        doubt_verified_pins();
        break;
    case e_kind::unknown:
        forget_all();
        break;
    }
    // Only our applet has the keys of a session, or describes a PIN, and none was selected since it denied the others.
    if (is_protected || (kind == e_kind::pin_object && status == kStatusOk))
        m_missing_pins.insert(m_denied_pins.begin(), m_denied_pins.end());
}

void c_ias_known_answers::learn_pin_state(uint8_t reference, uint16_t status)
{
    if (status == kStatusNoSuchPin)
        m_denied_pins.insert(reference);
    if (status == kStatusOk || is_not_verified(status) || status == kStatusBlocked || status == kStatusNoSuchPin)
        m_pin_states[reference] = {status};
    else
        m_pin_states.erase(reference);
}

void c_ias_known_answers::learn_verification(const s_ias_command& command, uint16_t status)
{
    const auto before = m_pin_states.find(command.p2);
    if (status == kStatusOk && command.p1 == kUnverify) {
        if (before != m_pin_states.end() && before->second.status == kStatusOk)
            before->second = {kStatusNotVerified};
        return;
    }
    m_pin_objects.clear(); // they tell the tries
    doubt_verified_pins();
    if (status == kStatusOk && (command.p1 == kWithPin || command.p1 == kWithSessionPin))
        m_pin_states[command.p2] = {kStatusOk};
    else
        m_pin_states.erase(command.p2);
}

void c_ias_known_answers::doubt_verified_pins()
{
    for (auto& [reference, state] : m_pin_states)
        state.is_doubted = state.status == kStatusOk;
}

void c_ias_known_answers::forget_pin_states()
{
    m_pin_states.clear();
    m_denied_pins.clear();
}

void c_ias_known_answers::forget_all()
{
    forget_pin_states();
    m_pin_objects.clear();
    m_public = {};
    m_earlier = {};
}
