/// What the card has answered in the running transaction. A command takes tens of milliseconds, and within a
/// transaction nobody else can change the card: so the states of PINs, PIN objects, public keys and public files are
/// asked for only once.
#pragma once

#include "common/bytes/byte_buffer.h"
#include "ias/transport/card_command.h"

#include <map>
#include <set>
#include <vector>

using c_ias_file_place = std::pair<uint16_t, uint16_t>; // the ids of its directory and its own

/// Has to see every command that is sent, because each one drops what it can change.
class c_ias_known_answers
{
public:
    /// Of the connection, before each command. With another epoch the public keys and files become earlier ones, and
    /// the rest is forgotten. In epoch 0 nothing is kept.
    void set_epoch(unsigned long epoch);

    /// False when the card has to be asked.
    [[nodiscard]] bool find(const s_ias_command& command, uint16_t* status, CBuffer& answer) const;
    /// After a command was sent. The status is 0 when no answer of the card came. `is_protected`: this one came under
    /// secure messaging.
    void learn(const s_ias_command& command, uint16_t status, const CBuffer& answer, bool is_protected);

    // What a file holds that needs no PIN to be read.

    /// False when the card has to be asked.
    [[nodiscard]] bool find_file(const c_ias_file_place& file, CBuffer& content) const;
    void learn_file(const c_ias_file_place& file, const CBuffer& content);

    // Public keys and files of earlier transactions: they count again when somebody knows that nobody has changed them.

    void recall_earlier();
    void forget_earlier() { m_earlier = {}; }

    /// For whatever may make the card take a verification back.
    void doubt_verified_pins();
    void forget_pin_state(uint8_t reference) { m_pin_states.erase(reference); }
    void forget_pin_states();

private:
    struct s_pin_state
    {
        uint16_t status;
        bool is_doubted = false; // it was verified, so at least it is not blocked
    };
    using c_objects = std::map<std::vector<uint8_t>, CBuffer>; // by the request
    struct s_public_data
    {
        void merge(s_public_data& older);

        c_objects keys;
        std::map<c_ias_file_place, CBuffer> files;
    };

    void learn_pin_state(uint8_t reference, uint16_t status);
    void learn_verification(const s_ias_command& command, uint16_t status);
    void forget_all();

    unsigned long m_epoch = 0;
    std::map<uint8_t, s_pin_state> m_pin_states; // by the PIN's reference
    std::set<uint8_t> m_missing_pins;            // for good, because a card gets no new ones
    std::set<uint8_t> m_denied_pins;             // missing too, unless it was another applet that has answered
    c_objects m_pin_objects;
    s_public_data m_public;
    s_public_data m_earlier;
};
