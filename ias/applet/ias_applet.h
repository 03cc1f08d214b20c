/// The commands of the card's applet.
#pragma once

#include "ias/records/card_data.h"
#include "ias/records/card_templates.h"
#include "ias/transport/applet_transport.h"

#include <optional>

class c_ias_aes_provider;

/// Each operation returns true on success; otherwise get_last_error tells why, and get_last_sw what the card said. One
/// thread at a time.
class c_ias_applet : public c_ias_applet_transport
{
public:
    using c_ias_applet_transport::c_ias_applet_transport;

    // Files. `fcp` takes what the card tells about the file, or is null.
    [[nodiscard]] bool select_file(uint16_t id, c_ias_fcp* fcp = nullptr);
    /// A file in the current directory.
    [[nodiscard]] bool select_file_df(uint16_t id, c_ias_fcp* fcp = nullptr);
    /// The applet by its identifier, or a directory by its name.
    [[nodiscard]] bool select_file_name(const void* name, uint64_t length, c_ias_fcp* fcp = nullptr);
    /// From the master file on, which the path leaves out.
    [[nodiscard]] bool select_file_path(const void* path, uint64_t length, c_ias_fcp* fcp = nullptr);
    /// A file of the master file or of a directory there, whatever is selected. Takes one command, unless the card
    /// wants each step of a path by itself.
    [[nodiscard]] bool select_file_in(uint16_t directory, uint16_t id, c_ias_fcp* fcp = nullptr);
    [[nodiscard]] bool create_file(const c_ias_fcp& fcp);
    /// 0 stands for the current file; another one is selected first.
    [[nodiscard]] bool delete_file(uint16_t id);
    /// Replaces the contents of `out`. Beyond the end of the file it fails with kScardEof and gives what there is.
    [[nodiscard]] bool read_binary(uint32_t offset, uint64_t length, CBuffer& out);
    [[nodiscard]] bool read_binary(uint16_t id, uint32_t offset, uint64_t length, CBuffer& out);
    [[nodiscard]] bool update_binary(uint32_t offset, uint64_t length, const void* data);

    // Data objects and keys. Keys need secure messaging.
    [[nodiscard]] bool get_data(c_ias_data& object, bool log = true);
    /// The PIN or environment whose reference the object holds.
    [[nodiscard]] bool get_data(c_ias_applet_object& object);
    /// Its public part.
    [[nodiscard]] bool get_data(c_ias_applet_key& key);
    [[nodiscard]] bool put_data(const c_ias_applet_key_aes& key);
    [[nodiscard]] bool put_data_update(const c_ias_applet_key_rsa& key);
    /// With `parts` also the private value.
    [[nodiscard]] bool put_data_update(const c_ias_applet_key_ecc& key, bool parts);
    [[nodiscard]] bool put_data_update(const c_ias_applet_key_ms_3des3& key);
    [[nodiscard]] bool resize(const c_ias_applet_key_rsa& key, uint16_t bits);
    [[nodiscard]] bool invalidate(const c_ias_applet_key& key);
    [[nodiscard]] bool generate_key_pair(const c_ias_applet_key& key);
    /// From the CPLC, unless that was read before.
    [[nodiscard]] bool get_card_serial(uint8_t (&serial)[kCplcSerialLength]);
    /// How often the card was reset and this applet selected, and the identifier of the selected applet.
    [[nodiscard]] bool get_reset_select_info(uint16_t* resets, uint16_t* selects, void* identifier, uint64_t capacity,
                                             uint64_t* length);

    // Operations with keys.
    [[nodiscard]] bool mse_set(const c_ias_crt& crt);
    [[nodiscard]] bool pso_hash_set(const void* data, uint64_t length);
    /// The signature has exactly the length given.
    [[nodiscard]] bool pso_sign(void* signature, uint64_t length);
    [[nodiscard]] bool pso_decipher_rsa(const void* data, uint64_t length, void* output, uint64_t* output_length,
                                        uint64_t capacity);

    // PINs, by reference. Values are whole blocks, as the card wants them.
    [[nodiscard]] bool pin_verify(uint8_t reference, const void* pin, uint64_t length);
    /// True when the card tells the state. `tries` is written when it tells how many a PIN has left.
    [[nodiscard]] bool pin_verify_status(uint8_t reference, bool* verified, uint8_t* tries = nullptr);
    bool pin_unverify(uint8_t reference);
    [[nodiscard]] bool pin_change(uint8_t reference, const void* current, uint64_t current_length, const void* changed,
                                  uint64_t changed_length);
    [[nodiscard]] bool pin_unblock(uint8_t reference, const void* puk, uint64_t puk_length, const void* changed,
                                   uint64_t changed_length);
    /// For an administrator who has authenticated with the key.
    [[nodiscard]] bool pin_unblock_ms_ext_auth(uint8_t reference, const void* changed, uint64_t length);

    // A session PIN stands for one that was typed on the reader; the challenge has 8 bytes, and so has the session PIN.
    [[nodiscard]] bool pin_session_verify_init(uint8_t reference, const void* challenge);
    [[nodiscard]] bool pin_session_verify_final(uint8_t reference, const void* challenge, void* session_pin);
    [[nodiscard]] bool pin_session_verify(uint8_t reference, const void* session_pin, uint64_t length);

    // Random numbers of the card.
    [[nodiscard]] bool get_challenge(void* challenge, uint64_t length);
    [[nodiscard]] bool gen_random(void* random); // 8 bytes

    // The administrator's key.
    [[nodiscard]] bool ms_3des3_authenticate(const void* response, uint64_t length);
    [[nodiscard]] bool ms_3des3_authenticate_key(const void* key, uint64_t length);
    bool ms_3des3_authenticate_reset();
    [[nodiscard]] bool ms_3des3_authenticate_status(bool* authenticated);

    // The session of secure messaging.
    [[nodiscard]] bool mutual_authenticate_status(bool* authenticated);
    /// Whether the next command would travel protected. Asks the card only outside a transaction.
    [[nodiscard]] bool secure_messaging_status(bool* running);
    /// Begins a session in the provider, or in the applet's own. It is used at once in place of a running or a lost
    /// one; otherwise whoever wants it used sets the provider's flags.
    [[nodiscard]] bool mutual_authenticate(int key_set, c_ias_sm_provider* provider = nullptr);

private:
    bool select(const char* name, uint8_t p1, const void* target, uint64_t length, c_ias_fcp* fcp);
    bool select(const char* name, uint8_t p1, uint16_t id, c_ias_fcp* fcp);
    bool read_piece(uint32_t offset, uint64_t length, CBuffer& out);
    bool write_piece(uint32_t offset, uint64_t length, const uint8_t* data);
    /// The answer has exactly this length; otherwise it fails with the error given.
    bool read_exactly(const char* name, const s_ias_command& command, void* out, uint64_t length,
                      unsigned long error = kScardUnexpected);
    bool send_object(const char* name, const s_ias_command& command, const c_ias_applet_object& object,
                     std::initializer_list<uint32_t> ids = {}, CBuffer* answer = nullptr);
    bool read_object(c_ias_applet_object& object, unsigned long error);
    bool send_pins(const char* name, const s_ias_command& command, CByteRun first, CByteRun second);
    bool ask(const char* name, const s_ias_command& command, bool* answer);
    bool authenticate_mutually(int key_set, c_ias_aes_provider* provider);

    uint8_t m_serial[kCplcSerialLength] = {};
    bool m_has_serial = false;
    std::optional<bool> m_takes_path[2]; // to a file in a directory, and in the master file; once that is known
};
